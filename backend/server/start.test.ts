/*
 * Tests how practice servers start, stop and report failures, with real ports and real files in
 * one test installation. Its servers run in this process and are shared by the tests, which
 * therefore run in order and write a file they have damaged back before the next one. Most cases
 * switch the role off, spoil something while nobody is served, and switch it on again to see which
 * doctors are still reached.
 */
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { type AddressInfo, connect, createServer as createForwarder } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { DoctorCode } from '../core/data/doctor-code.ts';
import { getDbPath, setIsServer } from '../core/data/installation.ts';
import { closeDatabase } from '../db/doctor-databases.ts';
import { proofAt, provesToken } from '../network/discovery.ts';
import { addPorts, getMultiPorts, getMultiPortsConfigPath, setMultiPortsConfig } from '../network/ports.ts';
import { serverStartFailures, startPracticeServer } from './practice-server.ts';
import { startTestServer } from './testing.ts';

let practice: Awaited<ReturnType<typeof startTestServer>>;
beforeAll(async () => {
  practice = await startTestServer();
});
afterAll(() => practice.stop());

/** Switches the role off and on again, with something done in between. */
async function restart(meanwhile: () => unknown): Promise<void> {
  // Without the role a pass wants no doctors, so it stops every server and clears the old
  // failures. Only after that pass are the ports free for whatever is done in between.
  setIsServer(false);
  await startPracticeServer();
  await meanwhile();
  setIsServer(true);
  await startPracticeServer();
}
/**
 * Asks without a token. 'unreachable' means that no connection came about, not that the server
 * refused.
 */
const codeAt = (port: number) =>
  fetch(`http://127.0.0.1:${port}/api/doctor/name`).then(
    async (response) => ((await response.json()) as { code_prestataire?: string }).code_prestataire,
    () => 'unreachable',
  );

test('new doctors get ports and tokens of their own, and who has them keeps them', () => {
  const [weber, klein, wolff] = ['1', '2', '3'].map(DoctorCode.from) as [DoctorCode, DoctorCode, DoctorCode];
  const ports = [{ port: 54383, codePrestataire: weber, serverToken: 'kept' }];
  // The list passed in is extended in place, and the doctors left without a port are returned.
  // Klein gets 54382, and Wolff gets 54384 because Weber holds 54383.
  expect(addPorts(ports, [weber, klein, wolff])).toEqual([]);
  expect(ports.map(({ port }) => port)).toEqual([54383, 54382, 54384]);
  expect(ports[0]!.serverToken).toBe('kept');
  expect(new Set(ports.map(({ serverToken }) => serverToken)).size).toBe(3);

  // There are ports for 100 doctors, so the last of 101 is handed back.
  const many = Array.from({ length: 101 }, (_, index) => DoctorCode.from(String(index + 1)));
  expect(addPorts([], many)).toEqual([many[100]]);
});

test('a doctor whose port is taken moves to another one with the same token', async () => {
  const [{ port, doctor, token }, colleague] = practice.doctors;
  const squatter = createServer();
  // The port is already in the file, so it is tried ten times with half a second after each before
  // another is taken. This test therefore lasts at least five seconds.
  await restart(() => once(squatter.listen(port), 'listening'));
  const moved = getMultiPorts().find(({ codePrestataire }) => codePrestataire === doctor)!;
  expect(moved.port).not.toBe(port);
  expect(moved.serverToken).toBe(token);
  expect([await codeAt(moved.port), await codeAt(colleague.port)]).toEqual([doctor, colleague.doctor]);
  squatter.close();
  setMultiPortsConfig(getMultiPorts().map((entry) => (entry === moved ? { ...entry, port } : entry)));
});

test('one unreadable database is told, and the doctors after it are served', async () => {
  const [first, second] = practice.doctors;
  const file = join(getDbPath(first.doctor), 'db.db');
  const content = readFileSync(file);
  await restart(() => {
    // Stopping a server doesn't close its database, which has to be closed before its file is
    // overwritten.
    closeDatabase(first.doctor);
    writeFileSync(file, 'no database');
  });
  // The failure has a port because the server keeps listening although its database can't be
  // opened.
  expect(serverStartFailures()).toEqual([
    { doctorName: first.doctor, reason: 'database_damaged', detail: { file }, port: expect.any(Number) },
  ]);
  expect(await codeAt(second.port)).toBe(second.doctor);
  writeFileSync(file, content);
  await restart(() => {});
  expect(serverStartFailures()).toEqual([]);
});

test('the port is that of the key, and a damaged entry costs the others nothing', () => {
  const whole = readFileSync(getMultiPortsConfigPath(), 'utf8');
  const kept = { port: 54390, codePrestataire: 1, serverToken: 'kept' };
  writeFileSync(
    getMultiPortsConfigPath(),
    JSON.stringify({
      54385: { codePrestataire: '2' },
      54391: kept,
      54392: { ...kept, codePrestataire: 'x' },
    }),
  );
  // The key 54391 wins over the 54390 inside the entry, and the numeric code becomes text. The
  // entry without a token and the one with the code 'x' are dropped.
  expect(getMultiPorts()).toEqual([{ port: 54391, codePrestataire: '1', serverToken: 'kept' }]);
  writeFileSync(getMultiPortsConfigPath(), whole);
});

test('workstations are let in while the file of the ports is out of reach', async () => {
  const [, { port, token }] = practice.doctors;
  const whole = readFileSync(getMultiPortsConfigPath(), 'utf8');
  // Nothing is restarted, so the servers go on with the entries they were started with. The file
  // is written back before the expectation, so that a failure here doesn't spoil the next tests.
  writeFileSync(getMultiPortsConfigPath(), '{');
  const proven = await provesToken(`127.0.0.1:${port}`, token, null);
  writeFileSync(getMultiPortsConfigPath(), whole);
  expect(proven).not.toBe(null);
});

test('a server behind a forwarded port is told from a wrong token', async () => {
  const [, { port, token }] = practice.doctors;
  // Passes the bytes on in both directions from a port that the real server doesn't know as its
  // own. The token is right, so only the address can be the reason for the rejection, while a
  // wrong token at the true address gives null.
  const forwarding = createForwarder((socket) => void socket.pipe(connect(port, '127.0.0.1')).pipe(socket));
  await once(forwarding.listen(0, '127.0.0.1'), 'listening');
  const address = `127.0.0.1:${(forwarding.address() as AddressInfo).port}`;
  await expect(proofAt(address, token)).rejects.toThrow('not_my_address');
  expect(await proofAt(`127.0.0.1:${port}`, 'wrong')).toBe(null);
  forwarding.close();
});

test('an unreadable file of the ports is left as it is, and nobody is served', async () => {
  const whole = readFileSync(getMultiPortsConfigPath(), 'utf8');
  // Cut off after 40 characters the file is no longer JSON. Reading it is tried five times, and
  // the pass then ends before any ports are added or saved, which would overwrite the tokens still
  // in it.
  await restart(() => writeFileSync(getMultiPortsConfigPath(), whole.slice(0, 40)));
  expect(serverStartFailures()).toMatchObject([{ reason: 'portsFile', path: getMultiPortsConfigPath() }]);
  expect(await codeAt(practice.doctors[1].port)).toBe('unreachable');
  expect(readFileSync(getMultiPortsConfigPath(), 'utf8')).toBe(whole.slice(0, 40));
  // Serves the doctors again, so that the installation is whole when it is stopped.
  await restart(() => writeFileSync(getMultiPortsConfigPath(), whole));
});
