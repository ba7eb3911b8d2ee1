/*
 * Runs the exchange from end to end against a counterpart whose files lie in a local folder.
 * `exchangePractice` supplies the practice with its commands, the counterpart and the server, on
 * which a test sets the next failures in advance. Memos are billed first, then sent; `answerAll`
 * writes the replies, and only the next run fetches and books them, so a check on payments has to
 * follow that run. The tests on imports reach the same server through a relay that stays silent
 * until it is told to pass data on.
 */
import { once } from 'node:events';
import { appendFileSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { type AddressInfo, connect, createServer } from 'node:net';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { localDay } from '#shared/dates.ts';
import { billingPeriod } from '#shared/healthnet/billing-month.ts';
import { element } from '#shared/xml/write.ts';
import { addDoctor } from '../../app/testing.ts';
import { holdWrites } from '../../db/hold-writes.ts';
import { healthNetConfig } from '../config.ts';
import { healthnet } from '../feature.ts';
import { typedOrdonnance } from '../testing.ts';
import { exchangePractice } from '../testing-exchange.ts';
import { runScheduledHealthNetExchange } from './run.ts';

test('the month’s memos leave in one file, and its reply says what was paid', async () => {
  // In cents: 1000 here comes back as a payment of 10 below. A ZD12 line has a net of 44, so 34 of
  // it stay open.
  const pays = ({ code, net }: { code: string; net: number }) => (code === 'ZD12' ? 1000 : net);
  const { ask, cns, billed } = await exchangePractice({ pays });
  const [first, second] = [await billed(1), await billed(2)];
  const { fileId } = await ask('send-healthnet-billing');
  expect((await ask('get-healthnet-file', { fileId })).file).toMatchObject({
    state: 'sent',
    totals: { count: 2, brut: 200, net: 176 },
  });
  // The first file has no reply yet, and that is enough to refuse another. The same command
  // further down goes through, since the reply has arrived by then.
  await expect(ask('send-healthnet-billing')).rejects.toMatchObject({ code: 'healthnet:facLimit' });
  cns.answerAll();
  expect(cns.problems).toEqual([]);
  // Nothing is sent here because the send command has already uploaded the file itself.
  expect(await ask('run-healthnet-exchange')).toEqual({ connected: true, sent: 0, received: 1, error: null });
  const { file, memos } = await ask('get-healthnet-file', { fileId });
  // Two memos, each with 44 + 10 paid, make 108.
  expect(file).toMatchObject({ state: 'replied', extras: { paid: 108 } });
  expect(memos.map(({ number, lines }) => [number, ...lines.map(({ paid }) => paid)])).toEqual([
    [second.number, 44, 10],
    [first.number, 44, 10],
  ]);

  // The memos come with the latest first, so this is the ZD12 line of the second memo, the one
  // that was paid short.
  const [, contested] = memos[0]!.lines;
  const lines = [{ lineId: contested!.id, date: contested!.date, code: 'ZD12' }];
  const again = await ask('rebill-healthnet-memo', { id: second.id, lines });
  // Only the unpaid rest is billed again: 44 − 10 = 34.
  expect(again).toMatchObject({ rebillOf: second.id, lines: [{ net: 34 }] });
  // The re-billing exists now, so the same line of the same memo can't be claimed twice.
  await expect(ask('rebill-healthnet-memo', { id: second.id, lines })).rejects.toMatchObject({
    code: 'healthnet:locked',
  });
  // The first memo takes the other way out: the patient is billed for the open 34, and bears all
  // of it.
  expect(await ask('bill-healthnet-patient', { id: first.id, decisionDate: first.date })).toMatchObject({
    mode: 'BILL',
    refusal: 'Exemple : acte non pris en charge',
    lines: [{ brut: 34, part: 34 }],
  });

  // The re-billing is paid short as well: 10 of its 34. Re-billing it in turn must start from its
  // own rest, 34 − 10 = 24, and not from the 44 of the first memo.
  await ask('send-healthnet-billing');
  cns.answerAll();
  await ask('run-healthnet-exchange');
  const [{ id: lineId, date, code } = contested!] = again.lines;
  const third = await ask('rebill-healthnet-memo', { id: again.id, lines: [{ lineId, date, code }] });
  expect(third).toMatchObject({ lines: [{ net: 24 }] });
});

test('the billing files are numbered anew each year', async () => {
  const { ask, db, billed } = await exchangePractice();
  const thisYear = Number(localDay().slice(0, 4));
  // One file on either side of the new year. Only this year's counts, so the next number is 02; if
  // last year's counted too, it would be 03.
  for (const createdAt of [`${thisYear - 1}-12-31 12:00:00`, `${thisYear}-01-01 12:00:00`])
    db.run`INSERT INTO cns_files (kind, direction, name, state, created_at)
      VALUES ('FAC', 'up', '', 'replied', ${createdAt})`;
  await billed(1);
  const { file } = await ask('get-healthnet-file', await ask('send-healthnet-billing'));
  expect(file.name).toMatch(`F39000012${thisYear}02_`);
});

test('a deleted re-billing opens the contested memo again', async () => {
  // With nothing paid, the whole memo is contested and can be billed again.
  const { ask, cns, billed } = await exchangePractice({ pays: () => 0 });
  const { id } = await billed(1, [8]);
  await ask('send-healthnet-billing');
  cns.answerAll();
  await ask('run-healthnet-exchange');
  // Reads the memo afresh at each call, as the flag changes on the contested memo while the
  // commands act on its re-billing.
  const find = async () =>
    (await ask('get-healthnet-patient', { patientId: 1 })).memos.find((memo) => memo.id === id)!;
  const [line] = (await find()).lines;
  const lines = [{ lineId: line!.id, date: line!.date, code: line!.code }];
  const again = await ask('rebill-healthnet-memo', { id, lines });
  expect(await find()).toMatchObject({ rebilled: true });
  await ask('delete-healthnet-memo', { id: again.id });
  expect(await find()).toMatchObject({ rebilled: false });
  // The memo is not just unlocked: it also counts again among those that wait for the user.
  expect(await ask('get-healthnet-alerts')).toMatchObject({ contested: 1 });
});

test('a reference that somebody else has used stops the file, until the user takes the next one', async () => {
  const { ask, cns, billed } = await exchangePractice();
  const { number } = await billed(1);
  // The first file of a month ends in A, so a reply that already bears `A` collides with the one
  // about to be sent.
  const month = billingPeriod(localDay(), healthNetConfig());
  // The answer to a file that left after the backup that was restored since: it knows the memo's number too.
  const foreign = element('retourFacturation', [
    element('fichierFacturation', [
      element('referenceFichierFacturation', `${month}A`),
      element('facture', [
        element('referenceFacture', number),
        element('prestation', [
          element('referencePrestation', `${number}-1`),
          element('montantNetPaye', '7.00'),
        ]),
      ]),
    ]),
  ]);
  // The eight digits after the F are this practice's code; with another code the download would
  // pass the reply over.
  const name = `F39000012202601_DIE_RETFAC_01_20260101_${month}A.XML`;
  writeFileSync(join(cns.folder, name), String(foreign));
  const { fileId } = await ask('send-healthnet-billing');
  const { file } = await ask('get-healthnet-file', { fileId });
  // The file is kept but not uploaded. Under a used reference, its reply couldn't be told from the
  // foreign one.
  expect(file).toMatchObject({ state: 'queued', upload: 'stopped', rejectReason: 'referenceTaken' });
  // Rejecting the stopped file frees its memo, which the next file takes along under the letter B.
  await ask('reject-healthnet-billing', { id: fileId });
  const next = await ask('send-healthnet-billing');
  expect((await ask('get-healthnet-file', next)).file).toMatchObject({
    state: 'sent',
    reference: `${month}B`,
  });
  cns.answerAll();
  await ask('run-healthnet-exchange');
  const { memos } = await ask('get-healthnet-file', next);
  // The foreign reply names the same memo with 7.00 paid. That amount must not be booked, although
  // number and line match.
  expect(memos[0]!.lines.map(({ paid }) => paid)).toEqual([44, 44]);

  // The foreign reply isn't dropped either: the user finds it in the overview as unmatched.
  const stray = (await ask('get-healthnet-overview')).files.find(({ state }) => state === 'unmatched')!;
  expect((await ask('get-healthnet-file', { fileId: stray.id })).file.name).toBe(name);
});

test('two doctors of a practice can’t send under one association', async () => {
  const { ask, server } = await exchangePractice();
  const other = addDoctor('39000023');
  const connection = { server: server.address, username: 'die', associationCode: '39999999' };
  await ask('save-healthnet-connection', connection);
  await expect(other.ask('save-healthnet-connection', connection)).rejects.toMatchObject({
    code: 'healthnet:associationShared',
  });
});

// Without `afterBytes` the line breaks only when the whole file has arrived. The sender sees a
// failure both times, and just the server's copy tells the cases apart.
test.each([
  ['before its end', { kind: 'cut', afterBytes: 1000 }],
  ['once it is complete', { kind: 'cut' }],
] as const)('an upload that breaks %s is settled by what the server holds', async (_, failure) => {
  const { ask, cns, server, billed } = await exchangePractice();
  await billed(1);
  server.next(failure);
  const { fileId } = await ask('send-healthnet-billing');
  const stateOf = async () => (await ask('get-healthnet-file', { fileId })).file;
  expect(await stateOf()).toMatchObject({ state: 'queued' });
  expect(await ask('run-healthnet-exchange')).toMatchObject({ sent: 1, error: null });
  expect(await stateOf()).toMatchObject({ state: 'sent' });
  cns.answerAll();
  await ask('run-healthnet-exchange');
  // Two entries are the two lines of the one memo, and the counterpart has no complaint about the
  // second attempt.
  expect([cns.problems, cns.billed.size, (await stateOf()).state]).toEqual([[], 2, 'replied']);
});

test('only the reply or the user can tell whether a file arrived that the CNS has taken away', async () => {
  // The counterpart removes what it has read, so a missing file doesn't prove that the upload
  // failed.
  const { ask, cns, server, billed } = await exchangePractice({ takesAway: true });
  await billed(1);
  server.next({ kind: 'cut' });
  const { fileId } = await ask('send-healthnet-billing');
  const [reply] = cns.answerAll();
  const text = readFileSync(join(cns.folder, reply!), 'utf8');
  // A reply cut short can't be read. It counts as not received and is tried again with each run,
  // without an error for the run.
  writeFileSync(join(cns.folder, reply!), text.slice(0, 300));
  expect(await ask('run-healthnet-exchange')).toMatchObject({ sent: 0, received: 0, error: null });
  const { file } = await ask('get-healthnet-file', { fileId });
  // Sending again could bill the memo twice, so the file stays as it is.
  expect(file).toMatchObject({ state: 'queued', upload: 'unknown' });
  writeFileSync(join(cns.folder, reply!), text);
  // The same answer under a second name. Both are received, yet the lines show 44 and not 88: a
  // repeated reply adds nothing.
  writeFileSync(join(cns.folder, reply!.replace('.XML', 'b.XML')), text);
  expect(await ask('run-healthnet-exchange')).toMatchObject({ received: 2 });
  const answered = await ask('get-healthnet-file', { fileId });
  expect(answered.file.state).toBe('replied');
  expect(answered.memos[0]!.lines.map(({ paid }) => paid)).toEqual([44, 44]);
  // Only the two replies lie there, so the billing file was not uploaded a second time.
  expect(readdirSync(cns.folder)).toHaveLength(2);
});

test('the sessions of a patient whose card was deleted are still billed', async () => {
  const { ask, cns, billed } = await exchangePractice();
  await billed(1);
  await ask('delete-patient', { id: 1 });
  await ask('send-healthnet-billing');
  cns.answerAll();
  expect([cns.problems, cns.billed.size]).toEqual([[], 2]);
});

test('a file that the server refuses holds up no other, and leaves with the next run', async () => {
  const { ask, db, cns, server, billed } = await exchangePractice();
  const { id } = await ask('create-healthnet-ordonnance', { patientId: 1 });
  await ask('save-healthnet-ordonnance', { ...typedOrdonnance, pathologies: ['EX1'], actes: [], id });
  const images = [readFileSync('resources/VuzoTray.png').toString('base64')];
  await ask('scan-healthnet-ordonnance', { id, images });
  db.run`UPDATE cns_ordonnances SET status = 'queued' WHERE id = ${id}`;
  await billed(2);
  // Hits just the first upload of the run. One of the two files still arrives, which is why a
  // single reply follows.
  server.next({ kind: 'refuse' });
  await ask('send-healthnet-billing');
  expect(cns.answerAll()).toHaveLength(1);
  expect(await ask('get-healthnet-overview')).toMatchObject({ connection: { lastError: 'refused' } });
  expect(await ask('run-healthnet-exchange')).toMatchObject({ sent: 1, received: 1, error: null });
});

test('a server that falls silent doesn’t keep the program from ending', async () => {
  const { ask, cns, server, billed } = await exchangePractice();
  await billed(1);
  server.next({ kind: 'stall' });
  const sending = ask('send-healthnet-billing');
  // The file appears in the folder once its upload has begun, so the stop below meets a transfer
  // that hangs halfway.
  await expect.poll(() => readdirSync(cns.folder)).toHaveLength(1);
  const start = Date.now();
  await healthnet.stop!();
  expect(Date.now() - start).toBeLessThan(10_000);
  // The command is still waiting on the silent server; hanging up lets it settle before the test
  // ends.
  server.hangUp();
  await sending;
});

test('an import doesn’t wait for a run by the clock on a dead line, which leaves its file to the next one', async () => {
  const { ask, db, doctor, server, billed } = await exchangePractice();
  await billed(1);
  server.next({ kind: 'refuse' });
  const { fileId } = await ask('send-healthnet-billing');
  const state = () => db.value`SELECT state FROM cns_files WHERE id = ${fileId}`;
  const line = await deadLine(server.port);
  // Written straight to the row: saving through the command would see another host and drop the
  // stored password and the confirmed key. The relay leads to the same server, so both remain
  // valid.
  db.run`UPDATE healthnet_connections SET server = ${line.address}`;

  let hasEnded = false;
  const run = runScheduledHealthNetExchange().then(() => {
    hasEnded = true;
  });
  await line.reached;
  await holdWrites([doctor], async () => {
    expect(hasEnded).toBe(false);
    line.revive();
    // The run has to end while writes are held. If it waited for the import, which itself waits
    // here, neither would ever finish.
    await run;
    // One that is due meanwhile ends, too.
    await runScheduledHealthNetExchange();
    // The line works again, but the run gave up its turn and left the file queued.
    expect(state()).toBe('queued');
  });
  await runScheduledHealthNetExchange();
  expect(state()).toBe('sent');
});

test('what an import brings while a run by the clock connects counts when that one fetches the replies', async () => {
  const { ask, cns, db, doctor, server, billed } = await exchangePractice();
  await billed(1);
  await ask('send-healthnet-billing');
  cns.answerAll();
  const line = await deadLine(server.port);
  db.run`UPDATE healthnet_connections SET server = ${line.address}`;
  const run = runScheduledHealthNetExchange();
  await line.reached;
  await holdWrites([doctor], async () => {
    // Files of the doctor's other place come without their index.
    db.run`DELETE FROM cns_file_memos`;
    // Marks the files as not indexed, as they would come from elsewhere. The run started before
    // this, so it must index after it has connected, or the reply finds no memos to book on.
    db.run`UPDATE cns_files SET indexed_at = NULL`;
  });
  line.revive();
  await run;
  // Both lines of the memo at 44 each.
  expect(db.value`SELECT sum(paid) FROM cns_memo_lines`).toBe(88);
});

test('an import waits while a run by the clock sends, and all end that start at once', async () => {
  const { ask, cns, db, doctor, server, billed } = await exchangePractice();
  await billed(1);
  // The refusal meets the send command and leaves the file queued; the stall then meets the
  // scheduled run in the middle of its upload.
  for (const failure of ['refuse', 'stall'] as const) server.next({ kind: failure });
  await ask('send-healthnet-billing');
  const run = runScheduledHealthNetExchange();
  await expect.poll(() => readdirSync(cns.folder)).toHaveLength(1);
  let hasBegun = false;
  const held = holdWrites([doctor], async () => {
    hasBegun = true;
  });
  await wait(200);
  // Unlike a run that is still connecting, one that is sending makes the import wait.
  expect(hasBegun).toBe(false);
  server.hangUp();
  await Promise.all([run, held]);

  // A scheduled run, a run by the user and an import at the same moment. That they all end shows
  // that none waits for another in a circle.
  const all = [
    runScheduledHealthNetExchange(),
    ask('run-healthnet-exchange'),
    holdWrites([doctor], () => wait(50)),
  ];
  await Promise.all(all);
  cns.answerAll();
  await ask('run-healthnet-exchange');
  expect([cns.problems, db.value`SELECT sum(paid) FROM cns_memo_lines`]).toEqual([[], 88]);
});

test('on a full disk a reply waits, and the reason is told', async () => {
  const { ask, db, cns, billed } = await exchangePractice();
  await billed(1);
  const { fileId } = await ask('send-healthnet-billing');
  const [reply = ''] = cns.answerAll();
  // A comment after the XML leaves the reply readable but makes it a megabyte larger, still below
  // the size limit for replies.
  appendFileSync(join(cns.folder, reply), `<!--${'x'.repeat(1_000_000)}-->`);
  // Capped at its present size, the database can't grow, which acts like a full disk.
  db.script(`PRAGMA max_page_count = ${db.value`PRAGMA page_count`}`);
  expect(await ask('run-healthnet-exchange')).toMatchObject({ received: 0, error: 'disk_full' });
  db.script('PRAGMA max_page_count = 1000000');
  expect(await ask('run-healthnet-exchange')).toMatchObject({ received: 1, error: null });
  expect((await ask('get-healthnet-file', { fileId })).file.state).toBe('replied');
});

test('a wrong password and a changed key are told apart', async () => {
  const { ask, db, server } = await exchangePractice();
  const test = () => ask('test-healthnet-connection');
  expect(await test()).toMatchObject({ server: true, credentials: true });
  db.run`UPDATE healthnet_connections SET trusted_key = 'SHA256:other'`;
  expect(await test()).toMatchObject({ server: true, error: 'keyChanged', key: server.key });
  expect(await ask('run-healthnet-exchange')).toMatchObject({ connected: false, error: 'keyChanged' });
  // The key is stored because the server accepts the password under it.
  await ask('test-healthnet-connection', { trustedKey: server.key });
  // The host is unchanged, so the key confirmed above survives the save, and the next failure is
  // down to the password alone.
  await ask('save-healthnet-connection', { server: server.address, username: 'die', password: 'wrong' });
  expect(await test()).toMatchObject({ server: true, credentials: false, error: 'credentials' });
});

/** A server that takes connections and says nothing, until it is revived and passes them on. */
async function deadLine(port: number) {
  // Both promises resolve once and stay so: after `revive`, later connections are passed on
  // without delay.
  const reached = Promise.withResolvers<void>();
  const alive = Promise.withResolvers<void>();
  const relay = createServer(async (socket) => {
    reached.resolve();
    await alive.promise;
    const onward = connect(port, '127.0.0.1');
    // A socket error without a listener would end the test process, and lines are cut on purpose
    // here.
    for (const end of [socket, onward]) end.on('error', () => {});
    // What the client sent during the silence has waited in the socket's buffer and goes out
    // first.
    socket.pipe(onward).pipe(socket);
  });
  relay.listen(0, '127.0.0.1');
  await once(relay, 'listening');
  onTestFinished(() => void relay.close());
  const { port: own } = relay.address() as AddressInfo;
  return { address: `sftp://127.0.0.1:${own}/`, reached: reached.promise, revive: alive.resolve };
}
