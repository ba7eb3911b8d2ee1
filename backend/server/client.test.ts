/*
 * Tests the client side of a practice network against fake servers on loopback addresses. listen()
 * starts one that proves a token, gives fixed answers and records what it receives in `told`,
 * which the tests search for paths, tokens and passwords. The tests depend on their order: they
 * share the stored addresses and tokens as well as `server`, and several use the server that an
 * earlier one left running. A test that replaces it for a while has to put it back.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type IncomingMessage, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { z } from 'zod';
import type { Desktop } from '#desktop/desktop.ts';
import { proofOfServer } from '#shared/server-proof.ts';
import { dispatch, runCall } from '../app/dispatch.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import {
  getDoctorServerIpAndPort,
  getPractice,
  setDoctorClientToken,
  setDoctorServerIpAndPort,
  setIsClient,
  setServerComputer,
  setStoredUserPassword,
  setUserDataFolder,
} from '../core/data/installation.ts';
import { sha256Hex } from '../core/data/sha256.ts';
import { operation } from '../core/operation.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { work } from '../core/processes/work.ts';
import { testMigrationContext } from '../db/testing.ts';
import { askPracticeServer } from '../network/client.ts';
import { findServerAgain } from '../network/discovery.ts';
import { alternativeServerPort } from '../network/ports.ts';
import { isServerAway, practiceClient } from '../network/practice-client.ts';
import { readOthersHeader } from '../network/routes.ts';
import { sessionOf } from '../sessions/sessions.ts';
import { freePort } from './testing-ports.ts';

const folder = mkdtempSync(join(tmpdir(), 'vuzo-client-'));
const doctor = DoctorCode.from('90000001');
/**
 * One string for each request to a server of listen(): the URL, the body and the headers as JSON,
 * separated by spaces.
 */
const told: string[] = [];
/**
 * The server that listen() started last, and the one that close() ends.
 */
let server: Server;
/**
 * While true, the fake server answers 403 to everything outside /api/doctor/, so its proof and
 * name can still be had.
 */
let refusesPasswords = false;

/** A fake practice server that proves the given token. */
async function listen(port: number, token: string): Promise<void> {
  server = createServer(async (request, response) => {
    // Recorded before the answer is chosen, so refused requests are in the list too.
    told.push(`${request.url} ${await text(request)} ${JSON.stringify(request.headers)}`);
    const { pathname } = new URL(request.url!, 'http://x');
    // A path that isn't listed here is answered with 'data', which the tests take as the sign that
    // a request got through.
    const answers: Record<string, unknown> = {
      '/api/doctor/proof': proofIn(request, token),
      '/api/doctor/name': { code_prestataire: doctor },
      '/api/removed-doctors': [sha256Hex('copied')],
      '/api/users/signed-in': { success: true, user: null, installId: '0123456789abcdef' },
      '/api/calendar/settings/doctor-external-id': { doctorExternalId: '7' },
      '/api/calendar/appointment-persons': [{ id: 1, practiceId: 4, name: 'Dr Weber' }],
      '/api/patients/search': [],
      '/api/patient-aggregate/identity/1': { matricule: '1985031512345', person: null },
      '/api/calendar/practice-mode': { practice: { practiceId: 4, practiceName: 'Cabinet' } },
    };
    if (refusesPasswords && !pathname.startsWith('/api/doctor/'))
      return response.writeHead(403).end('{"authError":"invalid_user_password"}');
    response.end(JSON.stringify(answers[pathname] ?? 'data'));
  });
  // once() rejects when the server emits an error, so listen() fails on a port that is taken. The
  // search for a free pair of ports relies on this.
  await once(server.listen(port, '127.0.0.1'), 'listening');
}
/**
 * The proof is made from the token, the challenge and the address in the query. A server that was
 * started with another token therefore gives one that the client can't accept.
 */
function proofIn({ url }: IncomingMessage, token: string) {
  const { searchParams } = new URL(url!, 'http://x');
  const [challenge, address] = [searchParams.get('challenge'), searchParams.get('address')];
  return { proof: proofOfServer(token, challenge ?? '', address ?? '') };
}
/**
 * Connections that are kept alive would hold back the 'close' event, so they are ended first.
 */
async function close(): Promise<void> {
  server.close();
  server.closeAllConnections();
  await once(server, 'close');
  await wait(20);
}

beforeAll(() => {
  setUserDataFolder(folder);
  setDesktop({ secure: testMigrationContext.secure } as Desktop);
  setIsClient(true);
});
afterAll(async () => {
  await close();
  rmSync(folder, { recursive: true });
});

/**
 * Gives the answer or the code of the refusal. The password goes along so that a test can look for
 * it in `told`.
 */
const ask = () =>
  dispatch('get-patients', {}, { window: 'w', address: null, doctor, password: 'p4ssword' }).catch(
    (error) => error.code,
  );

test('secrets of other doctors go along only to the machine that serves them too', async () => {
  const port = await freePort();
  await listen(port, 's3cret');
  const [beside, elsewhere] = ['90000002', '90000003'].map(DoctorCode.from) as [DoctorCode, DoctorCode];
  // The second doctor has the host of the first but another port, the third has another host. It
  // is the host that decides whose secrets go along.
  for (const [each, address, token] of [
    [doctor, `127.0.0.1:${port}`, 's3cret'],
    [beside, '127.0.0.1:54383', 'beside'],
    [elsewhere, '127.0.0.9:54384', 'elsewhere'],
  ] as const) {
    setDoctorServerIpAndPort(address, each);
    setDoctorClientToken(token, each);
    // Each password contains its doctor's code, which shows whose password a request carries.
    setStoredUserPassword(each, `p4ssword at ${each}`);
  }
  const practice = operation('GET practice', { needs: 'user', others: true, run: () => null });
  await askPracticeServer(practice, {}, { doctor, password: 'p4ssword' });
  // A GET has no body, so the first brace of the record is where the headers begin.
  const headers = JSON.parse(told.at(-1)!.slice(told.at(-1)!.indexOf('{')));
  expect(readOthersHeader(headers['x-other-doctors'])).toEqual({
    [doctor]: { token: 's3cret', password: `p4ssword at ${doctor}` },
    [beside]: { token: 'beside', password: `p4ssword at ${beside}` },
  });

  // Nor when the people are asked for, or when every remembered password is tried.
  const caller = { window: 'w', address: null, doctor: null, password: null };
  // With passwords refused, the client has reason to go on to the others that it remembers.
  refusesPasswords = true;
  await dispatch('get-practice-users', {}, caller).catch(() => {});
  await dispatch('open-doctor', { doctor }, caller).catch(() => {});
  refusesPasswords = false;
  expect(told.filter((request) => request.includes(`p4ssword at ${beside}`))).toHaveLength(2);
  expect(told.join()).not.toContain(elsewhere);
  await close();
});

test('a doctor who was moved to the other range of ports is found there', async () => {
  // The server listens on the alternative port while the client is told the usual one: for 54440
  // that is 44440. If 44440 is taken, the next pair is 54441 and 44441.
  let port = 54440;
  // Any connection of this machine may have taken one of these.
  while (
    !(await listen(alternativeServerPort(port)!, 's3cret').then(
      () => true,
      () => false,
    ))
  )
    port++;
  setDoctorServerIpAndPort(`127.0.0.1:${port}`, doctor);
  setDoctorClientToken('s3cret', doctor);
  // Finding the server also stores its new address, which the next line reads back.
  expect(await findServerAgain(doctor, false)).toBe(true);
  expect(getDoctorServerIpAndPort(doctor)).toBe(`127.0.0.1:${port - 10_000}`);
  await close();
});

test('a machine that takes over the server’s address is told neither token nor password', async () => {
  const port = await freePort();
  setDoctorServerIpAndPort(`127.0.0.1:${port}`, doctor);
  // Nothing listens on the port yet. An empty token is still answered with missing_token and not
  // with server_unreachable, so the token is looked at first.
  setDoctorClientToken('', doctor);
  expect(await ask()).toBe('missing_token');
  setDoctorClientToken('s3cret', doctor);
  expect(await ask()).toBe('server_unreachable');

  await listen(port, 's3cret');
  expect(await ask()).toBe('data');
  expect(told.at(-1)).toContain('s3cret');
  await close();
  // Forgets the requests to the real server, which rightly contain the token. Only what the second
  // machine hears is searched.
  told.length = 0;
  await listen(port, 'guess');
  expect(await ask()).toBe('invalid_token');
  // Without this the next check would also pass if the machine had never been asked anything.
  expect(told.length).toBeGreaterThan(0);
  expect(told.join()).not.toMatch(/s3cret|p4ssword/);
  await close();
  // This server stays open, and the following tests reach the doctor through it.
  await listen(port, 's3cret');
  expect(await ask()).toBe('data');
});

test('a colleague whose server is away holds nobody up, and is named', async () => {
  setDesktop({ secure: testMigrationContext.secure, send: () => {} } as unknown as Desktop);
  const colleague = DoctorCode.from('90000004');
  // Nobody listens on this port, so the connection is refused until the hanging server below takes
  // it.
  setDoctorServerIpAndPort(`127.0.0.1:${await freePort()}`, colleague);
  setDoctorClientToken('s3cret', colleague);
  const client = practiceClient();
  await client.start?.({} as never);
  onTestFinished(async () => {
    await client.stop?.();
    setDoctorClientToken('', colleague);
  });
  // The colleague must be known to be away before the call begins, since the short time measured
  // below depends on it.
  await vi.waitFor(() => expect(isServerAway(colleague)).toBe(true), 20_000);
  const everywhere = operation('desktop', {
    needs: 'nothing',
    run: (_, call) => call.ofPractice(operation('GET anything', { needs: 'user', run: () => '' }), {}),
  });
  // It hangs now, as a computer does that was switched off.
  const hanging = createServer(() => {}).listen(Number(getDoctorServerIpAndPort(colleague)!.split(':')[1]));
  onTestFinished(() => void hanging.close().closeAllConnections());
  const started = Date.now();
  const outcome = await runCall(everywhere, {}, { window: 'w', address: null, doctor, password: null });
  // The hanging server never answers, so a call that waited for it would take longer than this.
  expect(Date.now() - started).toBeLessThan(1500);
  expect(outcome).toMatchObject({
    answers: [{ doctor }],
    failed: expect.arrayContaining([{ doctor: colleague, code: 'server_unreachable' }]),
  });
});

test('while the own server is switched off, a call of the whole practice waits for it only once', async () => {
  const [own, colleague] = ['90000007', '90000008'].map(DoctorCode.from) as [DoctorCode, DoctorCode];
  const asked: string[] = [];
  // Accepts requests and notes their URLs but never answers, as a computer that is switched off
  // leaves the caller waiting.
  const hanging = createServer(({ url }) => void asked.push(url!)).listen(0, '127.0.0.1');
  await once(hanging, 'listening');
  setDoctorServerIpAndPort(`127.0.0.1:${(hanging.address() as AddressInfo).port}`, own);
  setDoctorServerIpAndPort(`127.0.0.1:${await freePort()}`, colleague);
  for (const each of [own, colleague]) setDoctorClientToken('s3cret', each);
  onTestFinished(() => {
    hanging.close().closeAllConnections();
    for (const each of [own, colleague]) setDoctorClientToken('', each);
  });
  const caller = { window: 'w', address: null, doctor: own, password: null };
  expect(await dispatch('search-practice-patients', { q: 'muller' }, caller)).toMatchObject({
    failed: expect.arrayContaining([{ doctor: colleague, code: 'server_unreachable' }]),
  });
  // The call has several questions to ask, yet the server that doesn't answer is asked for its
  // proof only once.
  expect(asked.filter((url) => url.includes('/proof'))).toHaveLength(1);
});

test('a search and a record go on without a colleague whose computer sleeps, unless a program decides by its result', async () => {
  const colleague = DoctorCode.from('90000006');
  // He was there a moment ago, so only the next question finds out.
  const sleeping = createServer((request, response) => {
    // Proves its token but leaves every other request open, so the client takes him for present
    // and then waits.
    if (request.url!.includes('/proof')) response.end(JSON.stringify(proofIn(request, 'copied')));
  }).listen(0, '127.0.0.8');
  await once(sleeping, 'listening');
  setDoctorServerIpAndPort(`127.0.0.8:${(sleeping.address() as AddressInfo).port}`, colleague);
  // The fake server lists the hash of this token under /api/removed-doctors.
  setDoctorClientToken('copied', colleague);
  // The own server is a copy of his, from which he was removed.
  setServerComputer('his own', colleague);
  onTestFinished(() => setDoctorClientToken('', colleague));
  const settled: string[] = [];
  const ask = async (name: string, operation: string, input: object) => {
    const caller = { window: 'w', address: null, doctor, password: null };
    const answer = await dispatch(operation, input, caller);
    // Notes the order in which the calls end, which is what this test is about.
    settled.push(name);
    return answer;
  };
  const [person, program, record, slow] = [
    ask('person', 'search-practice-patients', { q: 'muller' }),
    ask('program', 'search-practice-patients', { q: 'muller', waitsForAll: true }),
    ask('record', 'get-colleagues-fixed-data', { patientId: 1 }),
    ask('slow', 'get-colleagues-fixed-data', { patientId: 1, waitsForAll: true }),
  ];
  const withoutHim = {
    failed: expect.arrayContaining([{ doctor: colleague, code: 'server_unreachable' }]),
  };
  expect(await person).toMatchObject(withoutHim);
  // The search for a person is the first to give up on the colleague. The record is still waiting
  // at this point, as are both calls with waitsForAll.
  expect(settled).toEqual(['person']);
  expect(await record).toMatchObject({
    failed: expect.arrayContaining([
      expect.objectContaining({ doctorCode: colleague, code: 'server_unreachable' }),
    ]),
  });
  expect(settled).toEqual(['person', 'record']);
  // Ending the open connections releases the two calls that wait for all. The search then reports
  // the colleague as failed like the others.
  sleeping.close().closeAllConnections();
  expect(await program).toMatchObject(withoutHim);
  // Awaited so that no call outlives the test.
  await slow;
});

test('a colleague is away or there as his present address answers, whatever the former one does later', async () => {
  const send = vi.fn();
  setDesktop({ secure: testMigrationContext.secure, send } as unknown as Desktop);
  const colleague = DoctorCode.from('90000005');
  const former = await freePort();
  setDoctorServerIpAndPort(`127.0.0.1:${former}`, colleague);
  setDoctorClientToken('s3cret', colleague);
  const client = practiceClient();
  await client.start?.({} as never);
  onTestFinished(async () => {
    await client.stop?.();
    setDoctorClientToken('', colleague);
  });
  // Polls for up to 20 seconds, because the client finds out by its own repeated attempts.
  const becomesAway = (isAway: boolean) =>
    vi.waitFor(() => expect(isServerAway(colleague)).toBe(isAway), 20_000);
  await becomesAway(true);
  expect(isServerAway(doctor)).toBe(false);

  // The last attempt at the former address is still under way when the new one answers.
  const hanging = createServer(() => {}).listen(former);
  // Waits until an attempt of the client has arrived at the former address, where it stays
  // unanswered.
  await once(hanging, 'request');
  // Lets the shared fake server accept WebSocket connections, which the client needs to report
  // 'reconnected'.
  new WebSocketServer({ server });
  setDoctorServerIpAndPort(`127.0.0.1:${(server.address() as AddressInfo).port}`, colleague);
  await vi.waitFor(() => expect(send).toHaveBeenCalledWith('all', 'reconnected', colleague), 20_000);
  hanging.close().closeAllConnections();
  // Gives the failure of the old attempt time to arrive. It must not mark the colleague as away,
  // now that his present address answers.
  await wait(300);
  expect(isServerAway(colleague)).toBe(false);

  const dead = await freePort();
  setDoctorServerIpAndPort(`127.0.0.1:${dead}`, colleague);
  await becomesAway(true);
  // listen() overwrites `server`, so the shared one is kept here and put back at the end.
  // Otherwise close() would leave the later tests without it.
  const served = server;
  await listen(dead, 's3cret');
  // The new server has no WebSocket side, so its answers over HTTP are enough for him to count as
  // there.
  await becomesAway(false);
  await close();
  server = served;
});

test('changes wait for a server that restarts, and arrive once and in their order', async () => {
  const change = operation('PUT colour', { needs: 'user', input: { colour: z.string() }, run: () => null });
  const save = (colour: string) =>
    askPracticeServer(change, { colour }, { window: 'w', doctor, password: null });
  await save('red');
  const { port } = server.address() as AddressInfo;
  await close();
  told.length = 0;
  // Neither is awaited yet: both are held back until the server listens again.
  const saves = [save('green'), save('blue')];
  // Only changes wait. A question fails at once while the server is down.
  expect(await ask()).toBe('server_unreachable');
  saves.push(save('yellow'));
  // Also if the application is closed meanwhile.
  const stopped = practiceClient().stop!();
  await listen(port, 's3cret');
  // Stopping ends only after the waiting changes were sent, so `told` is complete here.
  await stopped;
  // Requests that carry no colour give an empty list and drop out. A change that was sent twice
  // would appear twice.
  expect(told.flatMap((request) => /\{"colour":"(\w+)/.exec(request)?.[1] ?? [])).toEqual([
    'green',
    'blue',
    'yellow',
  ]);
  expect(await Promise.all(saves)).toEqual(['data', 'data', 'data']);
});

test('a client leaves the parsing to the server, and shows its own long work', async () => {
  refusesPasswords = false;
  const caller = { window: 'test', address: null, doctor, password: null };
  // The transform would make 42 of 21. The server must receive 21, or it would double the amount a
  // second time.
  const double = operation('GET double', {
    needs: 'user',
    input: { amount: z.number().transform((amount) => amount * 2) },
    run: () => {},
  });
  await runCall(double, { amount: 21, undeclared: 1 }, caller);
  // The space ends the URL in the record, so it also shows that the undeclared field was left out.
  expect(told.at(-1)).toContain('/api/double?amount=21 ');

  await work('scan', doctor, async () => 'page');
  // The fake server would answer 'data' here, so 'page' shows that the client looked in its own
  // work.
  expect(await dispatch('get-work', { key: 'scan' }, caller)).toMatchObject({ result: 'page' });
});

test('a client reaches the online agenda through its server', async () => {
  await dispatch('agenda-own-practices', {}, { window: 'test', address: null, doctor, password: null });
  // The 7 is the external id that the fake server gives for this doctor, as the text '7'.
  expect(told.at(-1)).toContain('/api/calendar/practices/by-doctors {"doctorIds":[7]}');
});

test('a client shows the practice that its server moved online', async () => {
  const caller = { window: 'test', address: null, doctor, password: null };
  const practice = { practiceId: 4, practiceName: 'Cabinet' };
  // The practice comes from the fake server's answer to /api/calendar/practice-mode, and the
  // client keeps it in its own installation.
  expect(await dispatch('agenda-practice-persons', {}, caller)).toMatchObject({ practice });
  expect(getPractice()).toEqual(practice);
});

test('a window that closes ends a request for an answer, but never one that changes something', async () => {
  const ends = async (isStoppable?: true) => {
    const post = operation('POST anything', { needs: 'user', isStoppable, run: () => null });
    // The signal is aborted before the request starts, so a request that heeds it never succeeds.
    const signal = AbortSignal.abort();
    return askPracticeServer(post, {}, { doctor, password: null, signal }).catch(({ code }) => code);
  };
  // Without isStoppable the signal is ignored and the change arrives.
  expect(await ends()).toBe('data');
  expect(await ends(true)).toBe('server_unreachable');
});

test('after a change of server, a page names the database it came from, and changes come from the new server', async () => {
  setDesktop({ secure: testMigrationContext.secure, send: () => {} } as unknown as Desktop);
  const client = practiceClient();
  // Resolves at the first WebSocket connection to whichever server is current when it is called.
  // It has to be called before the client connects, or the connection would be missed.
  const connected = () => once(new WebSocketServer({ server }), 'connection');
  const atFormer = connected();
  await client.start?.({} as never);
  onTestFinished(() => client.stop?.() as Promise<void>);
  await atFormer;
  const caller = { window: 'w', address: null, doctor: null, password: null };
  await dispatch('open-doctor', { doctor }, caller);
  // listen() is about to replace `server`, and close() would no longer reach this one.
  const former = server;
  onTestFinished(() => void former.close().closeAllConnections());

  const port = await freePort();
  await listen(port, 'another');
  const atNew = connected();
  // Moves the doctor to the new server while window 'w' still has him open from the former one.
  await dispatch('connect-doctor', { doctor, token: 'another', addresses: [`127.0.0.1:${port}`] }, caller);
  await atNew;
  await dispatch('get-patients', {}, { ...caller, ...sessionOf('w') });
  // The header carries the installId that the fake server gave under /api/users/signed-in.
  expect(told.at(-1)).toContain('"x-account-database":"0123456789abcdef"');
});
