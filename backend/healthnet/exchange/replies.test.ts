/*
 * Checks what replies do to prescriptions, memos, payments and billing files. The first two tests
 * hand a reply straight to applyRetaut; the others run whole exchanges with a simulated CNS.
 * There, memos are billed and sent, cns.answerAll or the test itself puts replies into cns.folder,
 * and the next run fetches them. The results are mostly read back through the same operations that
 * the application offers, so the order of send, answer and run matters in each test.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { localDay } from '#shared/dates.ts';
import { markAsCopy, renewInstallId } from '../../db/install-id.ts';
import { authorisedCourse, dietitianPractice } from '../testing.ts';
import { exchangePractice } from '../testing-exchange.ts';
import { applyRetaut } from './retaut.ts';

/**
 * A reply to one request for authorisation. Its 2.7 authorised sessions are expected to come out
 * as 2, so the fraction is cut off, not rounded.
 */
const retaut = (reference: string, decision: string) => `<fichierRETDIE>
  <demande><referenceDemande>${reference}</referenceDemande></demande>
  <retourOrganisme><decisionOrganisme><decision>${decision}</decision><prestation>
    <codeActeAutorise>ZD11</codeActeAutorise><nombreAutorise>2.7</nombreAutorise></prestation></decisionOrganisme>
  </retourOrganisme></fichierRETDIE>`;

// A reply is written as request and decision: '1 acc' accepts R1, in lower case, which has to
// count like ACC. The last two columns are the expected status and the request whose reply stands
// in the end.
test.each([
  ['a late acceptance wins over a refusal', ['2 REF', '1 acc'], 'ok', '1'],
  ['a late refusal changes nothing', ['2 ACC', '1 REF'], 'ok', '2'],
  ['of two refusals the one to the last request counts', ['2 REF', '1 REF'], 'ko', '2'],
  ['a repeated answer replaces itself', ['2 SUS', '2 ACC'], 'ok', '2'],
])('%s', async (_, replies, status, answered) => {
  const { ask, ...here } = dietitianPractice();
  const { id } = await ask('create-healthnet-ordonnance', { patientId: 1 });
  // The prescription was asked for twice, and R2 is the current reference. A reply to R1 can find
  // it only through the history.
  here.db
    .run`UPDATE cns_ordonnances SET status = 'sent', reference = 'R2', references_history = '["R1","R2"]'`;
  for (const [at, reply] of replies.entries()) {
    const [request, decision = ''] = reply.split(' ');
    applyRetaut(here, `reply ${at}`, retaut(`R${request}`, decision));
  }
  const { ordonnances } = await ask('get-healthnet-patient', { patientId: 1 });
  // Replies to different requests are kept side by side, so the one that doesn't stand goes to the
  // history: '2 REF' and '1 acc' leave 2 - 1 = 1 there. '2 SUS' and '2 ACC' answer the same
  // request, so the second takes the first one's place and the history stays empty.
  expect(ordonnances[0]).toMatchObject({
    id,
    status,
    reply: { reference: `R${answered}`, lines: [{ authorized: 2, requested: 1 }] },
    replyHistory: { length: new Set(replies.map((reply) => reply[0])).size - 1 },
  });
});

test('a late refusal doesn’t take away the title that the patient had already', async () => {
  const { ask, ...here } = dietitianPractice();
  const { id } = await authorisedCourse({ ask });
  // Gives the authorised course the reference that the refusal names, so that the refusal reaches
  // it. It then lands in the history, while the acceptance and the status 'ok' stand.
  here.db.run`UPDATE cns_ordonnances SET reference = 'R1', references_history = '["R1"]' WHERE id = ${id}`;
  applyRetaut(here, 'reply', retaut('R1', 'REF'));
  const { ordonnances } = await ask('get-healthnet-patient', { patientId: 1 });
  expect(ordonnances[0]).toMatchObject({
    status: 'ok',
    reply: { decision: 'ACC' },
    replyHistory: { length: 1 },
  });
});

test('a reply to a file that was marked as rejected takes its memos back from the one that waits', async () => {
  const { ask, cns, db, billed } = await exchangePractice();
  const [first, second] = [await billed(1), await billed(2)];
  const { fileId } = await ask('send-healthnet-billing');
  await ask('reject-healthnet-billing', { id: fileId, reason: 'illisible' });
  // The server can't be reached, so the next file waits.
  db.run`UPDATE healthnet_connections SET trusted_key = 'other'`;
  const again = await ask('send-healthnet-billing');
  expect((await ask('get-healthnet-file', again)).memos).toHaveLength(2);
  // The second file holds this memo but hasn't left, so the memo can still be edited. It now has
  // one line less than what the first file carried, and the late reply has to cope with that
  // difference.
  await ask('edit-healthnet-memo', {
    id: second.id,
    keepLineIds: second.lines.map(({ id }) => id).slice(0, 1),
  });

  // Only the first file has reached the server, so this answers the one that was marked as
  // rejected.
  cns.answerAll();
  // The first call returns the key that the server shows, and the second confirms it. From then on
  // the waiting file could leave, which the check of 'queued' and 'waiting' below rules out until
  // the run.
  const [{ key } = { key: '' }] = [await ask('test-healthnet-connection')];
  await ask('test-healthnet-connection', { trustedKey: key });
  const { files } = await ask('get-healthnet-overview');
  expect(files.find(({ id }) => id === again.fileId)).toMatchObject({ state: 'queued', upload: 'waiting' });
  await ask('run-healthnet-exchange');
  const { file, memos } = await ask('get-healthnet-file', { fileId });
  // The run applies the late reply to the first file, which turns from rejected to replied and has
  // both memos again. Had the waiting file taken them along as well, the CNS would have got them
  // twice.
  expect([file.state, memos.map(({ id }) => id)]).toEqual(['replied', [second.id, first.id]]);
  expect(cns.problems).toEqual([]);

  const reply = (await ask('get-healthnet-overview')).files.find(({ kind }) => kind === 'RETFAC')!;
  // Asking for a reply by its id opens the billing file that it answers, not the reply itself.
  expect((await ask('get-healthnet-file', { fileId: reply.id })).file.id).toBe(fileId);
});

test('a late reply names the memos that have lost a session since their file was marked as rejected', async () => {
  const { ask, cns, billed } = await exchangePractice();
  const { id, number, lines } = await billed(1);
  await billed(2);
  const { fileId } = await ask('send-healthnet-billing');
  await ask('reject-healthnet-billing', { id: fileId });
  // The CNS answers the memo as it was sent, with its second session, while only the first is left
  // here. The file gets both memos back, and sentTwice names just the one that was changed, not
  // the untouched one.
  await ask('edit-healthnet-memo', { id, keepLineIds: [lines[0]!.id] });
  cns.answerAll();
  await ask('run-healthnet-exchange');
  const { file, memos } = await ask('get-healthnet-file', { fileId });
  expect([file.extras?.sentTwice, memos.length]).toEqual([[number], 2]);
});

test('a reply that names one of two memos leaves the other sent, and its own reply pays it once', async () => {
  const { ask, cns, db, billed } = await exchangePractice({
    answers: (memo) => (memo === '2' ? 'later' : 'now'),
    pays: ({ reference, net }) => (reference === '1-2' ? 0 : net),
  });
  const [first, second] = [await billed(1), await billed(2)];
  const { fileId } = await ask('send-healthnet-billing');
  const answer = async () => {
    cns.answerAll();
    await ask('run-healthnet-exchange');
  };
  const listed = async (segment: 'send' | 'sent' | 'contested') =>
    (await ask('find-healthnet-memos', { segment })).memos.map(({ id }) => id);
  const totals = async () => {
    const [period] = await ask('get-report-totals', { from: localDay(), to: localDay(), cut: 'free' });
    return { owed: period!.printed.sum, paid: period!.paid.sum };
  };
  await answer();
  expect([await listed('sent'), await listed('contested')]).toEqual([[second.id], [first.id]]);
  // The totals are in cents: one line of memo 1 brought 44 euros, and the 8800 still owed are the
  // two lines of memo 2.
  expect(await totals()).toEqual({ owed: 2400 + 8800, paid: 4400 });
  // Memo 2 has left and has no answer yet, so it can't be billed anew: the CNS may still pay it.
  const lines = second.lines.map(({ id, date, code }) => ({ lineId: id, date, code }));
  await expect(ask('rebill-healthnet-memo', { id: second.id, lines })).rejects.toMatchObject({
    code: 'healthnet:locked',
  });

  // The first answer came last month, which is closed.
  db.run`UPDATE cns_files SET reply_at = datetime('now', '-40 days') WHERE kind = 'RETFAC'`;
  // Now memo 2 is paid, and the 8800 leave what is owed. The report for today shows 8800 as paid,
  // not 13200, since the 4400 of the first reply belong to the day 40 days ago. The file itself
  // adds up both replies, 44 + 88.
  await answer();
  expect([await listed('sent'), await listed('contested')]).toEqual([[], [first.id]]);
  expect(await totals()).toEqual({ owed: 2400, paid: 8800 });
  const { file } = await ask('get-healthnet-file', { fileId });
  expect(file.extras?.paid).toBe(44 + 88);
});

test('a memo that the CNS has lost can be sent again, and comes back if it is answered after all', async () => {
  const { ask, cns, db, billed } = await exchangePractice({
    answers: (memo) => (memo === '1' ? 'now' : 'later'),
  });
  const memos = [await billed(1), await billed(2)];
  const { fileId } = await ask('send-healthnet-billing');
  const release = ({ id }: { id: number }) => ask('release-healthnet-memo', { id });
  // As long as the file has no reply at all, none of its memos counts as lost. After the first
  // reply, memo 1 is locked because it was answered, and only memo 2, which that reply passed
  // over, can be released.
  await expect(release(memos[1]!)).rejects.toMatchObject({ code: 'healthnet:locked' });
  cns.answerAll();
  await ask('run-healthnet-exchange');
  await expect(release(memos[0]!)).rejects.toMatchObject({ code: 'healthnet:locked' });
  await release(memos[1]!);
  const { total } = await ask('find-healthnet-memos', { segment: 'send' });
  expect(total).toBe(1);
  // The server can't be reached, so the next file waits.
  db.run`UPDATE healthnet_connections SET trusted_key = 'other'`;
  await ask('send-healthnet-billing');
  // The CNS now answers memo 2 from the first file, while the second file, which holds it too,
  // still waits here.
  cns.answerAll();
  const [{ key } = { key: '' }] = [await ask('test-healthnet-connection')];
  await ask('test-healthnet-connection', { trustedKey: key });
  await ask('run-healthnet-exchange');
  const found = await ask('get-healthnet-file', { fileId });
  // Memo 2 belongs to the first file again and is paid there. Since the second file never left
  // with it, the memo wasn't sent twice, and sentTwice stays unset.
  expect(found.memos.map((memo) => [memo.fileId, memo.lines[0]!.paid])).toEqual([
    [fileId, 44],
    [fileId, 44],
  ]);
  expect(found.file.extras?.sentTwice).toBeUndefined();
  expect(cns.problems).toEqual([]);
});

test('a file that the CNS refuses as a whole is rejected with its reason, and its memos can be sent again', async () => {
  const { ask, cns, billed } = await exchangePractice({
    // Refuses a file as a whole if its reference ends in A, as that of the first file does. The
    // next file gets another reference and passes.
    refuses: (reference) => reference.endsWith('A') && 'fichier illisible',
  });
  const memo = await billed(1);
  const { fileId } = await ask('send-healthnet-billing');
  cns.answerAll();
  await ask('run-healthnet-exchange');
  const { file } = await ask('get-healthnet-file', { fileId });
  expect(file).toMatchObject({ state: 'rejected', rejectReason: 'CDG1 fichier illisible' });
  // The refusal concerns the file, not the memo. It may go to the CNS again, but billing the
  // patient for it stays locked.
  await expect(
    ask('bill-healthnet-patient', { id: memo.id, decisionDate: localDay() }),
  ).rejects.toMatchObject({ code: 'healthnet:locked' });
  await ask('send-healthnet-billing');
  cns.answerAll();
  await ask('run-healthnet-exchange');
  expect([...cns.paid.keys()]).toEqual(['1-1', '1-2']);
  const { memos } = await ask('get-healthnet-patient', { patientId: memo.patientId });
  expect(memos[0]!.lines.map(({ paid }) => paid)).toEqual([44, 44]);
});

test('a memo that is filed away leaves the billing file that waits', async () => {
  const { ask, db, server, cns, billed } = await exchangePractice();
  const [filed] = [await billed(1), await billed(2)];
  // With a trusted key that isn't the server's, the file can't leave, so it still waits when memo
  // 1 is filed away.
  db.run`UPDATE healthnet_connections SET trusted_key = 'other'`;
  await ask('send-healthnet-billing');
  await ask('class-healthnet-memo', { id: filed.id, classed: true });
  await ask('test-healthnet-connection', { trustedKey: server.key });
  await ask('run-healthnet-exchange');
  cns.answerAll();
  // Only the lines of memo 2 arrive. Memo 1 was taken out of the file after it had been queued, so
  // what leaves has to follow the memos as they are at the run.
  expect([...cns.paid.keys()]).toEqual(['2-1', '2-2']);
});

test('a correction that comes under two names counts once, also when later ones follow', async () => {
  const { ask, cns, billed } = await exchangePractice();
  const { patientId, number } = await billed(1);
  await ask('send-healthnet-billing');
  cns.answerAll();
  // Writes a reply that holds nothing but a correction. The name goes into the file name only, so
  // two calls with the same kind and amount give the same content under two names.
  const correct = (name: string, kind: 'stornos' | 'ajouts', amount: number) =>
    writeFileSync(
      join(cns.folder, `F39000012202601_DIE_RETFAC_01_20260110_${name}.XML`),
      `<retourFacturation><fichierFacturation>
        <referenceFichierFacturation>2026-01A</referenceFichierFacturation></fichierFacturation>
        <${kind}><facture><referenceFacture>${number}</referenceFacture><montantNetPaye>${amount}</montantNetPaye>
        </facture></${kind}></retourFacturation>`,
    );
  correct('2026-01A', 'stornos', 10);
  correct('2026-01Ab', 'stornos', 10);
  await ask('run-healthnet-exchange');
  correct('2026-01Ac', 'ajouts', 1);
  await ask('run-healthnet-exchange');
  const { memos } = await ask('get-healthnet-patient', { patientId });
  // The correction names the memo but no line, and it lands on the last one: 44 - 10 + 1 = 35.
  // Counting the storno under both names would give 25.
  expect(memos[0]!.lines.map(({ paid }) => paid)).toEqual([44, 35]);
});

// Here pays is what the CNS grants afterwards for the two lines of the first memo, asked says
// which of them the new memo asks for again, and left is the net amount per code that remains in
// it. With pays [20, 0], ZD11 keeps 44 - 20 = 24 and ZD13 its full 44.
test.each<
  [string, { asked?: number[]; hasLeft?: boolean; pays: [number, number]; left: Record<string, number> }]
>([
  ['asks only for the other line once one is paid', { pays: [44, 0], left: { ZD13: 44 } }],
  [
    'asks for the rest of one and for the other once a part is paid',
    { pays: [20, 0], left: { ZD11: 24, ZD13: 44 } },
  ],
  ['is deleted once both are paid', { pays: [44, 44], left: {} }],
  ['stays if what it doesn’t ask for is paid', { asked: [1], pays: [44, 0], left: { ZD13: 44 } }],
  ['is deleted once all that it asks for is paid', { asked: [1], pays: [0, 44], left: {} }],
  ['stays as it is once it has left', { hasLeft: true, pays: [44, 44], left: { ZD11: 44, ZD13: 44 } }],
])('a memo that asks the CNS again %s', async (_, { asked = [0, 1], hasLeft = false, pays, left }) => {
  // The first answer pays nothing, so both lines are contested and can be asked for again.
  const { ask, cns, billed } = await exchangePractice({ pays: () => 0 });
  const { id, patientId, number, lines } = await billed(1);
  const exchange = async () => {
    await ask('send-healthnet-billing');
    cns.answerAll();
    await ask('run-healthnet-exchange');
  };
  await exchange();
  // The second act is corrected.
  const corrected = lines.map(({ id, date }, at) => ({ lineId: id, date, code: ['ZD11', 'ZD13'][at]! }));
  await ask('rebill-healthnet-memo', { id, lines: asked.map((at) => corrected[at]!) });
  // Once the new memo has left, later payments for the first one no longer change it: it keeps
  // both lines at 44 although both are paid.
  if (hasLeft) await exchange();
  const paid = pays.map(
    (amount, at) => `<prestation><referencePrestation>${number}-${at + 1}</referencePrestation>
      <montantNetPaye>${amount}</montantNetPaye></prestation>`,
  );
  // The reference X belongs to no file of this practice. Corrections count all the same, because
  // they apply to a memo that any file has carried; an answer would need the reference of a file
  // that carried it.
  writeFileSync(
    join(cns.folder, 'F39000012202601_DIE_RETFAC_01_20270110_2026-01X.XML'),
    `<retourFacturation><fichierFacturation><referenceFichierFacturation>X</referenceFichierFacturation>
      </fichierFacturation><ajouts><facture><referenceFacture>${number}</referenceFacture>${paid.join('')}
      </facture></ajouts></retourFacturation>`,
  );
  expect(await ask('run-healthnet-exchange')).toMatchObject({ received: 1 });
  const { memos } = await ask('get-healthnet-patient', { patientId });
  const again = memos.filter((memo) => memo.rebillOf === id && !memo.deletedAt);
  const first = memos.find((memo) => memo.id === id)!;
  // The first memo counts as rebilled only while a memo that asks again is left. When that one is
  // deleted because nothing remains to ask for, the mark has to go too.
  expect([first.rebilled, ...first.lines.map((line) => line.paid)]).toEqual([again.length > 0, ...pays]);
  expect(Object.fromEntries(again.flatMap((memo) => memo.lines.map(({ code, net }) => [code, net])))).toEqual(
    left,
  );
});

test('in an association, only the replies to this member change what he was paid, also after he has left', async () => {
  const { ask, cns, server, billed } = await exchangePractice();
  const connect = (associationCode: string) =>
    ask('save-healthnet-connection', { server: server.address, username: 'die', associationCode });
  await connect('39999999');
  const { patientId, number } = await billed(1);
  await ask('send-healthnet-billing');
  const [reply = ''] = cns.answerAll();
  expect(reply).toContain('F39999999');
  // A storno of 44 for another member's memo, which has the same number and the same file
  // reference as ours. If it counted, 44 euros would be missing from this memo.
  const foreign = `<retourFacturation><fichierFacturation>
    <referenceFichierFacturation>2026-01A</referenceFichierFacturation></fichierFacturation>
    <stornos><facture><referenceFacture>${number}</referenceFacture><montantNetPaye>44</montantNetPaye></facture></stornos>
    </retourFacturation>`;
  writeFileSync(join(cns.folder, 'F39999999202601_DIE_RETFAC_01_20260110_2026-01A.XML'), foreign);
  // The member leaves the association before he fetches anything. Both replies still carry its
  // code in their names, and both are received, but only the answer to his own file may change the
  // payments.
  await connect('');
  expect(await ask('run-healthnet-exchange')).toMatchObject({ received: 2, error: null });
  const { memos } = await ask('get-healthnet-patient', { patientId });
  expect(memos[0]!.lines.map(({ paid }) => paid)).toEqual([44, 44]);
});

test('replies to others and files that are no replies are left alone, and hold up no reply', async () => {
  const { ask, cns, billed, db } = await exchangePractice();
  const memo = await billed(1);
  await ask('send-healthnet-billing');
  const [reply = ''] = cns.answerAll();
  const text = readFileSync(join(cns.folder, reply), 'utf8');
  const put = (name: string, content: string) => writeFileSync(join(cns.folder, name), content);
  // The first three names differ from a reply to this practice in the provider's code, in the DIE
  // part or at the start, and those files leave no row in cns_files. The fourth has a fitting
  // name, so it is fetched and stored as an error with its reason. Only the genuine reply counts
  // as received, and the run itself reports no error.
  put(reply.replace('39000012', '39000099'), text);
  put(reply.replace('_DIE_', '_KIN_'), text);
  put(`A${reply}`, 'notes');
  put(reply.replace('A.XML', 'X.XML'), `<!DOCTYPE r [<!ENTITY e SYSTEM "file:///etc/passwd">]>${text}`);
  expect(await ask('run-healthnet-exchange')).toMatchObject({ received: 1, error: null });
  const known = db.all`SELECT state, reject_reason AS reason FROM cns_files WHERE direction = 'down' ORDER BY id`;
  expect(known).toEqual([
    { state: 'replied', reason: null },
    { state: 'error', reason: 'XML with a DOCTYPE is refused' },
  ]);
  const { memos } = await ask('get-healthnet-patient', { patientId: memo.patientId });
  expect(memos[0]!.lines.map(({ paid }) => paid)).toEqual([44, 44]);
});

test('after a restored backup, the answer to a file that left since settles its memos, in parts too', async () => {
  const { ask, cns, db, billed } = await exchangePractice({
    answers: (memo) => (memo === '2' ? 'later' : 'now'),
  });
  const memos = [await billed(1), await billed(2)];
  await ask('send-healthnet-billing');
  // Puts the database back to where a backup from before the sending would have it: the memos
  // wait, and nothing is known of the file. The CNS has the file nevertheless.
  db.script(`
    UPDATE cns_memos SET file_id = NULL;
    DELETE FROM cns_files;
    DELETE FROM cns_file_memos;
  `);
  markAsCopy(db);
  renewInstallId(db);
  // Billed after the copy was marked, so its id lies above the last one from before. The lost file
  // can't have carried it, and it has to go on waiting through both answers.
  const fresh = await billed(1, [3]);
  const states = async () => {
    cns.answerAll();
    await ask('run-healthnet-exchange');
    const { memos } = await ask('find-healthnet-memos', { segment: 'send' });
    return memos.map(({ id }) => id);
  };
  // The first answer names memo 1 only, so memo 2 waits on beside the fresh one. The second answer
  // finds the file that the first has recorded and adds memo 2 to it, instead of recording
  // another.
  expect(await states()).toEqual([fresh.id, memos[1]!.id]);
  expect(await states()).toEqual([fresh.id]);
  const { files } = await ask('get-healthnet-overview');
  const lost = files.find(({ kind }) => kind === 'FAC')!;
  const found = await ask('get-healthnet-file', { fileId: lost.id });
  expect(found.memos.flatMap(({ lines }) => lines.map(({ paid }) => paid))).toEqual([44, 44, 44, 44]);
  expect(found.file).toMatchObject({ state: 'replied', extras: { paid: 176 } });
  expect(found.file.extras?.sentTwice).toBeUndefined();
});

test('after a restored backup, memos that left again in another month’s file keep their first payment, also in a copy', async () => {
  const { ask, cns, db, billed } = await exchangePractice({ pays: () => 0 });
  const { number, patientId } = await billed(1, [8]);
  // The memo exists before the copy is marked, so a lost file may have carried it. It then leaves
  // again in this month's file, where the CNS pays 0.
  markAsCopy(db);
  renewInstallId(db);
  await ask('send-healthnet-billing');
  cns.answerAll();
  const pay = (amount: number) =>
    `<facture><referenceFacture>${number}</referenceFacture><montantNetPaye>${amount}</montantNetPaye></facture>`;
  // An answer stands inside fichierFacturation and a correction beside it. The difference matters:
  // only an answer makes a file that is unknown here count as lost and be recorded.
  const reply = (month: string, answer: string, corrections = '') =>
    writeFileSync(
      join(cns.folder, `F39000012202601_DIE_RETFAC_01_20270110_${month}.XML`),
      `<retourFacturation><fichierFacturation><referenceFichierFacturation>${month}</referenceFichierFacturation>
        ${answer}</fichierFacturation>${corrections}</retourFacturation>`,
    );
  const paid = async () => {
    await ask('run-healthnet-exchange');
    const { memos } = await ask('get-healthnet-patient', { patientId });
    return memos[0]!.lines[0]!.paid;
  };
  reply('2020-01A', pay(40));
  // The 40 come from the lost file 2020-01A, and the 0 from this month's file doesn't undo them.
  // The memo is now in two files that have left, so sentTwice names it.
  expect(await paid()).toBe(40);
  const { files } = await ask('get-healthnet-overview');
  expect(files.find(({ name }) => name === '2020-01A')!.extras?.sentTwice).toEqual([number]);
  // As an import leaves them.
  db.script('DELETE FROM cns_file_memos; UPDATE cns_files SET indexed_at = NULL');
  reply('2020-02A', '', `<ajouts>${pay(4)}</ajouts>`);
  // The second reply only adds 4 to the memo. The sum is 40 + 4 = 44 only if the emptied index is
  // filled again before the payments are settled, since they are worked out from the replies found
  // there.
  expect(await paid()).toBe(44);
});
