import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { proofOfServer } from '#shared/server-proof.ts';
import { dispatch } from '../app/dispatch.ts';
import { setDesktop } from '../core/desktop.ts';
import { DoctorCode } from '../core/doctor-code.ts';
import {
  setDoctorClientToken,
  setDoctorServerIpAndPort,
  setIsClient,
  setUserDataFolder,
} from '../core/installation.ts';
import { testSurroundings } from '../db/testing.ts';
import { freePort } from './testing.ts';

const folder = mkdtempSync(join(tmpdir(), 'vuzo-client-'));
const doctor = DoctorCode.from('90000001');
const told: string[] = [];
let server: Server;

/** A machine at the address that knows the token, or says so. */
async function listen(port: number, token: string): Promise<void> {
  server = createServer((request, response) => {
    told.push(`${request.url} ${JSON.stringify(request.headers)}`);
    const { pathname, searchParams } = new URL(request.url!, 'http://x');
    const proof = proofOfServer(
      token,
      searchParams.get('challenge') ?? '',
      searchParams.get('address') ?? '',
    );
    const answers: Record<string, unknown> = {
      '/api/doctor/proof': { proof },
      '/api/doctor/name': { code_prestataire: doctor },
    };
    response.end(JSON.stringify(answers[pathname] ?? 'data'));
  });
  await once(server.listen(port, '127.0.0.1'), 'listening');
}
async function close(): Promise<void> {
  server.close();
  server.closeAllConnections();
  await once(server, 'close');
  await wait(20);
}

beforeAll(() => {
  setUserDataFolder(folder);
  setDesktop({ secure: testSurroundings.secure } as Desktop);
  setIsClient(true);
});
afterAll(async () => {
  await close();
  rmSync(folder, { recursive: true });
});

const ask = () =>
  dispatch('get-patients', {}, { window: 'w', address: null, doctor, password: 'p4ssword' }).catch(
    (error) => error.code,
  );

test('a machine that takes over the server’s address is told neither token nor password', async () => {
  const port = await freePort();
  setDoctorServerIpAndPort(`127.0.0.1:${port}`, doctor);
  expect(await ask()).toBe('missing_token');
  setDoctorClientToken('s3cret', doctor);
  expect(await ask()).toBe('server_unreachable');

  await listen(port, 's3cret');
  expect(await ask()).toBe('data');
  expect(told.at(-1)).toContain('s3cret');
  await close();
  told.length = 0;
  await listen(port, 'guess');
  expect(await ask()).toBe('invalid_token');
  expect(told.length).toBeGreaterThan(0);
  expect(told.join()).not.toMatch(/s3cret|p4ssword/);
  await close();
  await listen(port, 's3cret');
  expect(await ask()).toBe('data');
});
