/*
 * Runs the window channel beside a practice server with two doctors and checks over real HTTP
 * which tokens and proofs each of them accepts. The practice server starts first, then the
 * channel, and the setup waits for the owner file, from which the tests take the channel's port
 * and token as a window would. The first test calls the channel itself, the second a doctor's port
 * with proofs made from the channel's token.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { proofOfServer } from '#shared/server-proof.ts';
import { runCall, runOperation } from '../app/dispatch.ts';
import { operationsForWindows } from '../app/operations.ts';
import { setIsClient } from '../core/data/installation.ts';
import { AT_SERVER_HEADER, atServerProof, windowChannelFile } from '../network/window-channel.ts';
import { startTestServer } from './testing.ts';
import { windowChannel } from './window-channel.ts';

let practice: Awaited<ReturnType<typeof startTestServer>>;
let state: string;
let owner: { port: number; token: string; pid: number };
const channel = windowChannel(operationsForWindows, runOperation);

beforeAll(async () => {
  state = mkdtempSync(join(tmpdir(), 'companion-'));
  // Set before the channel starts, because its start already begins to write the owner file
  // through the companion.
  vi.stubEnv('VUZO_COMPANION', join(import.meta.dirname, '../../stand-ins/companion/companion.ts'));
  vi.stubEnv('VUZO_COMPANION_STATE', state);
  practice = await startTestServer();
  setIsClient(false);
  await channel.start?.({ runCall });
  // `start` returns before the owner file is written, and a failed attempt is repeated after a
  // pause, hence the wait of up to a minute.
  await vi.waitUntil(() => existsSync(windowChannelFile()), 60_000);
  owner = JSON.parse(readFileSync(windowChannelFile(), 'utf8'));
});
afterAll(async () => {
  await channel.stop?.();
  await practice.stop();
  vi.unstubAllEnvs();
  rmSync(state, { recursive: true });
});

const get = (path: string, headers: Record<string, string> = {}, port = owner.port) =>
  fetch(`http://127.0.0.1:${port}/api/${path}`, { headers });
const call = (name: string, headers: Record<string, string>) =>
  fetch(`http://127.0.0.1:${owner.port}/api/computer/${name}`, {
    method: 'POST',
    headers: { ...headers, 'content-type': 'application/json' },
    body: '{}',
  });

test('only who has read the owner file is answered, and only the service can prove that it wrote it', async () => {
  expect((await call('get-lan-addresses', {})).status).toBe(403);
  // This token is valid at the first doctor's own port, but the channel has a token of its own.
  expect((await call('get-lan-addresses', { authorization: practice.doctors[0].token })).status).toBe(403);
  expect((await call('get-lan-addresses', { authorization: owner.token })).status).toBe(200);
  expect((await get('doctor/name')).status).toBe(403);

  const address = `127.0.0.1:${owner.port}`;
  const { proof } = await (await get(`doctor/proof?challenge=x&address=${address}`)).json();
  expect(proof).toBe(proofOfServer(owner.token, 'x', address));
  // Port 1 isn't the channel's, so it refuses to make a proof for that address.
  expect((await get('doctor/proof?challenge=x&address=127.0.0.1:1')).status).toBe(422);
});

test('a call at a doctor’s port is one of this computer only with a proof made for that port', async () => {
  const [{ port, token }, other] = practice.doctors;
  // The caller has a valid token for the first doctor but asks about the second, so the outcome
  // depends on the extra header alone.
  const askAboutOther = (headers: Record<string, string>) =>
    fetch(`http://127.0.0.1:${port}/api/settings/remote-backups/files/restore-status`, {
      method: 'POST',
      headers: { authorization: token, 'content-type': 'application/json', ...headers },
      body: JSON.stringify({ doctorCode: other.doctor }),
    }).then(({ status }) => status);
  expect(await askAboutOther({})).toBe(403);
  // Made with the right token but for the second doctor's port, so the first doctor's port refuses
  // it.
  expect(await askAboutOther({ [AT_SERVER_HEADER]: atServerProof(owner.token, other.port) })).toBe(403);
  expect(await askAboutOther({ [AT_SERVER_HEADER]: atServerProof(owner.token, port) })).toBe(200);
});
