/*
 * Runs the three protocols against one real server, started once for all tests, and checks how
 * addresses are parsed. The transfer test follows a user's path: confirm the key, fail on a wrong
 * password and a wrong directory, then upload, list, download and break off an upload.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { serverCertificate } from '#stand-ins/cns/certificates.ts';
import { startProftpd } from '#stand-ins/healthnet/proftpd.ts';
import { parseHealthNetServer } from './address.ts';
import { connect } from './connect.ts';
import type { TransportError } from './transport.ts';

const people = { username: 'die', password: 'secret' };
let server: Awaited<ReturnType<typeof startProftpd>>;
beforeAll(async () => {
  const { key, cert } = serverCertificate();
  server = await startProftpd({ key: String(key), cert: String(cert), ...people });
}, 30_000);
afterAll(() => server.close());

/**
 * Turns a rejection into a value and a success into null, so that a test can look at the error's
 * fields.
 */
const failure = (attempt: Promise<unknown>) =>
  attempt.then(
    () => null,
    (error) => error as TransportError,
  );

test.each(['ftp', 'ftps', 'sftp'] as const)(
  'files travel over %s, to a server whose key is known',
  async (way) => {
    const login = { address: parseHealthNetServer(server.addresses[way]), ...people, trustedKey: null };
    // Plain FTP shows no key, so there is nothing to confirm. For the others the first attempt
    // must fail, and its error supplies the fingerprint trusted from here on.
    const unknown = way === 'ftp' ? null : await failure(connect(login));
    if (unknown)
      expect(unknown).toMatchObject({ problem: 'keyUnknown', key: expect.stringMatching(/^SHA256:/) });
    const trusting = { ...login, trustedKey: unknown?.key ?? null };
    expect(await failure(connect({ ...trusting, password: 'wrong' }))).toMatchObject({
      problem: 'credentials',
    });
    const elsewhere = { ...login.address, directory: '/none' };
    expect(await failure(connect({ ...trusting, address: elsewhere }))).toMatchObject({
      problem: 'directory',
    });

    const transport = await connect(trusting);
    // Each of these characters takes two bytes in UTF-8, so the file has 200,000 bytes and needs
    // several pieces.
    const bytes = Buffer.from('é'.repeat(100_000));
    await transport.upload(`${way}.XML`, bytes);
    expect(await transport.list()).toContainEqual({ name: `${way}.XML`, size: bytes.length });
    expect((await transport.download(`${way}.XML`)).equals(bytes)).toBe(true);
    const stop = () => {
      throw new Error('the disk is full');
    };
    expect(await failure(transport.upload(`${way}-half.XML`, bytes, stop))).not.toBeNull();
    transport.close();
    const half = readdirSync(server.folder).find((name) => name === `${way}-half.XML`);
    // The server may keep a partial file or none; both pass, as long as the whole file isn't
    // there.
    expect(half ? readFileSync(join(server.folder, half)).length : 0).toBeLessThan(bytes.length);
  },
);

// Covers the defaults and the tidying: no scheme means FTP, a missing port becomes 21 or 22, a
// final slash goes, and capitals and escaped spaces are accepted.
test.each([
  ['server:2121/in/', { protocol: 'ftp', host: 'server', port: 2121, directory: '/in' }],
  ['sftp://server', { protocol: 'sftp', host: 'server', port: 22, directory: '/' }],
  ['FTPS://server/a%20b', { protocol: 'ftps', host: 'server', port: 21, directory: '/a b' }],
])('the address %s is understood', (typed, address) => {
  expect(parseHealthNetServer(typed)).toEqual(address);
});

test.each(['', 'http://server', 'sftp://'])('the address %j is refused', (typed) => {
  expect(() => parseHealthNetServer(typed)).toThrow('healthnet:server');
});
