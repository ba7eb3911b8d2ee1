/*
 * Runs the connection operations through dispatch against HTTP servers on loopback addresses, each
 * of which plays a computer that may serve the doctor. `machine` builds such a server from a proof
 * function, and `computer` adds a proven name and latest entry. The servers stay open until the
 * end and the tests share one data folder, so tokens, addresses and noted computers outlast the
 * test that stored them. A test therefore sets what it relies on first. `seen` gathers the
 * requests, to show that the token isn't sent.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { proofOfComputer, proofOfServer } from '#shared/server-proof.ts';
import { dispatch } from '../app/dispatch.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import {
  getDoctorClientToken,
  getDoctorName,
  getDoctorServerIpAndPort,
  getServerComputer,
  getServerState,
  setDoctorClientToken,
  setDoctorName,
  setDoctorServerIpAndPort,
  setIsClient,
  setServerComputer,
  setServerState,
  setUserDataFolder,
} from '../core/data/installation.ts';
import { onChange } from '../core/events.ts';
import { provesToken } from '../network/discovery.ts';
import { freePort } from '../server/testing-ports.ts';

// The loopback network takes the place of the practice's.
vi.mock('../network/lan.ts', () => ({ lanAddresses: async () => [{ ip: '127.0.0.1', junk: false }] }));

const folder = mkdtempSync(join(tmpdir(), 'vuzo-connection-'));
const doctor = DoctorCode.from('90000001');
/**
 * Holds the URL and headers of each request to a fake server, across all tests unless one empties
 * it. Request bodies aren't recorded.
 */
const seen: string[] = [];
const servers: Server[] = [];

/** A fake server that claims to serve the doctor, and answers the challenge with `prove`. */
async function machine(
  prove: (challenge: string, address: string) => string | Promise<string>,
  also: (challenge: string, address: string) => object = () => ({}),
  host = '127.0.0.1',
  port = 0,
) {
  // `prove` and `also` run before the path is looked at, so also when only the name is asked for;
  // a parameter missing from the URL reaches them as null.
  const server = createServer(async (request, response) => {
    seen.push(`${request.url} ${JSON.stringify(request.headers)}`);
    const { pathname, searchParams } = new URL(request.url!, 'http://x');
    const name = { code_prestataire: doctor, title_name_surname: 'Dr Anna Weber', id: 7 };
    const asked = [searchParams.get('challenge')!, searchParams.get('address')!] as const;
    const proof = { proof: await prove(...asked), ...also(...asked) };
    response.end(JSON.stringify(pathname === '/api/doctor/name' ? name : proof));
  });
  servers.push(server);
  // Port 0 lets the system pick a free port, so the address can only be read once the server
  // listens.
  await new Promise<void>((done) => server.listen(port, host, done));
  return `${host}:${(server.address() as AddressInfo).port}`;
}

beforeAll(() => setUserDataFolder(folder));
afterAll(() => {
  for (const server of servers) server.close();
  rmSync(folder, { recursive: true });
});

const caller = { window: 'w', address: null, doctor, password: null };
/**
 * Gives the operation's result or the code of its refusal, so that both can be compared as plain
 * values.
 */
const connect = (token: string, addresses: string[]) =>
  dispatch('connect-doctor', { doctor, token, addresses }, caller).catch((error) => error.code);

test('only a machine that knows the token is taken for the practice server, and none is told the token', async () => {
  // It proves the token only for its own address. `genuine` is read when a request comes in, by
  // which time it has been assigned.
  const genuine = await machine((challenge, address) =>
    address === genuine ? proofOfServer('s3cret', challenge, address) : 'not mine',
  );
  const guessing = await machine((challenge, address) => proofOfServer('guess', challenge, address));
  // It passes the challenge on with the address it was asked about, which is its own. The genuine
  // server therefore answers "not mine", and relaying that gains nothing.
  const relaying = await machine(async (challenge, address) => {
    const answer = await fetch(
      `http://${genuine}/api/doctor/proof?challenge=${challenge}&address=${address}`,
    );
    return ((await answer.json()) as { proof: string }).proof;
  });

  // Nothing answers on port 1, so no server was found at all. In the next call two servers claim
  // the doctor but fail the proof, which gives the other code.
  expect(await connect('s3cret', ['127.0.0.1:1'])).toBe('server_not_found');
  expect(await connect('s3cret', [guessing, relaying])).toBe('invalid_token');
  // This expects that no token was ever stored for the doctor, so the test has to run before those
  // that store one.
  expect(getDoctorClientToken(doctor)).toBe(null);

  expect(await connect('s3cret', [guessing, relaying, genuine])).toBe('saved');
  // Without addresses only the known one is tried. It proves the same token that is already
  // stored, so nothing is written.
  expect(await connect('s3cret', [])).toBe('unchanged');
  expect(getDoctorServerIpAndPort(doctor)).toBe(genuine);
  expect(seen.join()).not.toContain('s3cret');
});

test('the choice of an account knows how its server stands, and takes a new name from the true one only', async () => {
  const check = (address: string) => {
    setDoctorServerIpAndPort(address, doctor);
    return dispatch('check-doctor-server', {}, caller);
  };
  setDoctorClientToken('s3cret', doctor);
  setDoctorName('Dr Anna Thill', doctor);
  expect(await check('127.0.0.1:1')).toMatchObject({ isOnline: false });
  // This server names the right doctor but can't prove the token, so it counts as online while its
  // name, "Dr Anna Weber", is not taken over.
  expect(await check(await machine(() => 'guess'))).toMatchObject({ isOnline: true, requiresToken: true });
  expect(getDoctorName(doctor)).toBe('Dr Anna Thill');
  const genuine = await machine((challenge, address) => proofOfServer('s3cret', challenge, address));
  expect(await check(genuine)).toMatchObject({ isOnline: true, requiresToken: false });
  expect(getDoctorName(doctor)).toBe('Dr Anna Weber');
});

test('an override address takes the known port, and a typed name outlasts the server’s', async () => {
  const genuine = await machine((challenge, address) => proofOfServer('s3cret', challenge, address));
  const port = genuine.split(':')[1];
  setDoctorServerIpAndPort(`moved.invalid:${port}`, doctor);
  await dispatch('connect-doctor', { doctor, token: 's3cret', host: 'http://127.0.0.1/' }, caller);
  expect(getDoctorServerIpAndPort(doctor)).toBe(genuine);
  // The known server answers too and rejects this token. As it wasn't among the given addresses,
  // its rejection is left out and the code stays "server_not_found".
  expect(await connect('of the new server', ['127.0.0.1:1'])).toBe('server_not_found');

  // Adding a doctor by hand marks the name as typed, so the check that follows proves the server
  // but leaves "Anna" in place.
  await dispatch('add-manual-doctor', { name: 'Anna', host: '127.0.0.1', port, password: 's3cret' }, caller);
  await dispatch('check-doctor-server', {}, caller);
  expect(getDoctorName(doctor)).toBe('Anna');
});

/** A server that says which computer it is, and when its latest entry was made. */
const computer = (name: string, lastEntry: string | null, host?: string) =>
  machine(
    (...asked) => proofOfServer('s3cret', ...asked),
    (...asked) => {
      const serving = { computer: name, lastEntry };
      // The proof covers the name and the latest entry along with the challenge and address, so it
      // fits only the values sent with it.
      return { ...serving, computerProof: proofOfComputer('s3cret', ...asked, serving) };
    },
    host,
  );

test('a workstation goes to another computer only if somebody says so, and his colleagues then follow', async () => {
  const lastEntry = '2026-03-03 10:15:00';
  const [server, copy] = [await computer('server', lastEntry), await computer('copy', lastEntry)];
  const [colleague, elsewhere] = ['90000002', '90000003'].map(DoctorCode.from) as [DoctorCode, DoctorCode];
  for (const each of [doctor, colleague, elsewhere]) {
    setDoctorClientToken('s3cret', each);
    setDoctorServerIpAndPort(server, each);
    // This first successful search also notes "server" as the computer of each doctor, which the
    // later refusals are measured against.
    expect(await dispatch('find-server', { everywhere: false }, { ...caller, doctor: each })).toBe(true);
  }
  // After the server's death, the copy has its address.
  for (const each of [doctor, colleague]) setDoctorServerIpAndPort(copy, each);
  // Emptied here so that the check for the token below covers just the requests made to the copy.
  seen.length = 0;
  const refusal = { code: 'server_unreachable', detail: { other: { address: copy, lastEntry } } };
  await expect(dispatch('find-server', { everywhere: false }, caller)).rejects.toMatchObject(refusal);
  // On a client, an ordinary operation such as this one meets the same refusal as the search. The
  // setting stays on for the tests below.
  setIsClient(true);
  await expect(dispatch('get-patients', {}, caller)).rejects.toMatchObject(refusal);
  expect(await dispatch('check-doctor-server', {}, caller)).toMatchObject({ isOtherComputer: true });
  expect(seen.join()).not.toContain('s3cret');

  // No token is given, so the stored one is used. Address and token are unchanged, yet the call
  // matters: naming the address accepts the copy as the doctor's computer.
  expect(await dispatch('connect-doctor', { doctor, addresses: [copy] }, caller)).toBe('unchanged');
  expect(await dispatch('find-server', { everywhere: false }, caller)).toBe(true);
  // The colleague has the copy's address too and follows without being asked, a little later,
  // hence the poll. The third doctor still has the former address and keeps "server".
  await expect.poll(() => getServerComputer(colleague)).toBe('copy');
  expect(getServerComputer(elsewhere)).toBe('server');
});

test('whoever stayed at the former server is there again, although an earlier version noted his colleague’s new one', async () => {
  const [colleague, stayed] = ['90000006', '90000004'].map(DoctorCode.from) as [DoctorCode, DoctorCode];
  const [server, copy] = [await computer('server', null), await computer('copy', null, '127.0.0.9')];
  const find = () =>
    dispatch('find-server', { everywhere: false }, { ...caller, doctor: stayed }).catch(({ code }) => code);
  setDoctorClientToken('s3cret', stayed);
  // Runs whether the test passes or fails, so the token doesn't stay behind for later tests.
  onTestFinished(() => setDoctorClientToken('', stayed));
  setServerState(null, stayed);
  setDoctorServerIpAndPort(server, stayed);
  for (const each of [colleague, stayed]) setServerComputer('a new one', each);
  setDoctorServerIpAndPort(server, colleague);
  // The noted "a new one" doesn't match the computer that answers, and the colleague has the same
  // address, so the search is refused.
  expect(await find()).toBe('server_unreachable');
  // Now the colleague goes to the copy while the other doctor still has the former address. That
  // lets the next search succeed and correct the noted computer to "server".
  setDoctorServerIpAndPort(copy, colleague);
  await expect(provesToken(copy, 's3cret', stayed)).rejects.toThrow('server_unreachable');
  expect(await find()).toBe(true);
  expect(getServerComputer(stayed)).toBe('server');
});

test.each([
  ['the server with a new address', '127.0.0.9', '2026-03-03 10:15:01', true],
  ['its restored backup', '127.0.0.1', '2026-01-01 08:00:00', true],
  ['a database that can’t be read', '127.0.0.9', null, true],
  ['a clone with older entries', '127.0.0.9', '2026-01-01 08:00:00', false],
])('%s is followed without a question: %s, %s, %s', async (_, host, lastEntry, isFollowed) => {
  const colleague = DoctorCode.from('90000005');
  const find = (each = doctor) =>
    dispatch('find-server', { everywhere: false }, { ...caller, doctor: each }).catch(({ code }) => code);
  const server = await computer('cloned', '2026-03-03 10:15:00');
  for (const each of [doctor, colleague]) {
    setDoctorClientToken('s3cret', each);
    // Forgets what the previous row noted, so that the first search accepts this row's server as
    // the known one.
    setServerComputer(null, each);
    setServerState(null, each);
    setDoctorServerIpAndPort(server, each);
    expect(await find(each)).toBe(true);
  }
  const found = await computer('cloned', lastEntry, host);
  for (const each of [doctor, colleague]) setDoctorServerIpAndPort(found, each);
  expect(await find()).toBe(isFollowed || 'server_unreachable');
  // Only the refused clone goes on, to be chosen by hand.
  if (isFollowed) return;

  // A choice holds for the colleagues too.
  await dispatch('connect-doctor', { doctor, addresses: [found] }, caller);
  expect(await find()).toBe(true);
  await expect.poll(() => find(colleague)).toBe(true);
});

test('a restored server with another password is named, and its address kept only once that is typed', async () => {
  const find = () =>
    dispatch('find-server', { everywhere: true }, caller).catch(({ detail }) => detail.other);
  const proves =
    (token: string) =>
    (...asked: [string, string]) =>
      proofOfServer(token, ...asked);
  // The port is free, so nobody answers at the known address until a server is started there
  // further down.
  const former = `127.0.0.1:${await freePort()}`;
  const port = Number(former.split(':')[1]);
  setDoctorClientToken('s3cret', doctor);
  setDoctorServerIpAndPort(former, doctor);
  const restored = await machine(proves('new'), undefined, '127.0.0.7', port);
  expect(await find()).toEqual({ address: restored, lastEntry: null });
  const goOn = dispatch('connect-doctor', { doctor, addresses: [restored] }, caller);
  // The restored server knows only "new", while the stored token is "s3cret". The refusal leaves
  // the former address in place.
  await expect(goOn).rejects.toMatchObject({ code: 'invalid_token', detail: { isTried: true } });
  expect(getDoctorServerIpAndPort(doctor)).toBe(former);

  // The former one was only restarting, or has another address since.
  await machine(proves('s3cret'), undefined, '127.0.0.1', port);
  expect(await find()).toBe(true);
  expect(getDoctorServerIpAndPort(doctor)).toBe(former);
  // Nobody listens at 127.0.0.3. The search meets both running servers and settles on the one that
  // proves the stored token.
  setDoctorServerIpAndPort(`127.0.0.3:${port}`, doctor);
  expect(await find()).toBe(true);
  expect(getDoctorServerIpAndPort(doctor)).toBe(former);

  expect(await connect('new', [restored])).toBe('saved');
  expect(getDoctorServerIpAndPort(doctor)).toBe(restored);

  // The new server has the former one's address, but the search found an old computer first.
  setServerComputer('former', doctor);
  setDoctorServerIpAndPort(await computer('successor', null), doctor);
  // The restored server rejects this token, then the known address proves it. Since it differs
  // from the stored "new", it counts as newly typed, so the successor is accepted although
  // "former" was noted and another address was given.
  expect(await connect('s3cret', [restored])).toBe('saved');
  expect(await find()).toBe(true);
  expect(seen.join()).not.toContain('s3cret');
});

test('a workstation notes its server’s latest entry without a word, and goes on if its disk is full', async () => {
  const first = await computer('server', '2026-03-03 10:15:00');
  const later = await computer('server', '2026-03-03 10:16:00');
  const last = await computer('server', '2026-03-03 10:17:00');
  setDoctorClientToken('s3cret', doctor);
  setServerComputer(null, doctor);
  const find = (address: string) => provesToken(address, 's3cret', doctor);
  expect(await find(first)).toBe(first);
  const announced: string[] = [];
  // onChange returns the function that ends the listening, which is called when the test is over.
  onTestFinished(onChange(({ kind }) => void announced.push(kind)));
  expect(await find(later)).toBe(later);
  expect(announced).toEqual([]);
  expect(getServerState(doctor)?.lastEntry).toBe('2026-03-03 10:16:00');
  // Nothing can be written in its place.
  mkdirSync(join(folder, 'doctors', doctor, `serverState.json.${process.pid}.tmp`));
  // The directory stands where the temporary file would go, so the new entry can't be noted. The
  // proof itself succeeded, and the address is still returned.
  expect(await find(last)).toBe(last);
});
