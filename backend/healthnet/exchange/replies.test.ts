import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { authorisedCourse, dietitianPractice } from '../testing.ts';
import { exchangePractice } from '../testing-exchange.ts';
import { applyRetaut } from './retaut.ts';

const retaut = (reference: string, decision: string) => `<fichierRETDIE>
  <demande><referenceDemande>${reference}</referenceDemande></demande>
  <retourOrganisme><decisionOrganisme><decision>${decision}</decision><prestation>
    <codeActeAutorise>ZD11</codeActeAutorise><nombreAutorise>2.7</nombreAutorise></prestation></decisionOrganisme>
  </retourOrganisme></fichierRETDIE>`;

test.each([
  ['a late acceptance wins over a refusal', ['2 REF', '1 acc'], 'ok', '1'],
  ['a late refusal changes nothing', ['2 ACC', '1 REF'], 'ok', '2'],
  ['of two refusals the one to the last request counts', ['2 REF', '1 REF'], 'ko', '2'],
  ['a repeated answer replaces itself', ['2 SUS', '2 ACC'], 'ok', '2'],
])('%s', async (_, replies, status, answered) => {
  const { ask, ...here } = dietitianPractice();
  const { id } = await ask('create-healthnet-ordonnance', { patientId: 1 });
  here.db
    .run`UPDATE cns_ordonnances SET status = 'sent', reference = 'R2', references_history = '["R1","R2"]'`;
  for (const [at, reply] of replies.entries()) {
    const [request, decision = ''] = reply.split(' ');
    applyRetaut(here, `reply ${at}`, retaut(`R${request}`, decision));
  }
  const { ordonnances } = await ask('get-healthnet-patient', { patientId: 1 });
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
  await ask('edit-healthnet-memo', {
    id: second.id,
    keepLineIds: second.lines.map(({ id }) => id).slice(0, 1),
  });

  cns.answerAll();
  const [{ key } = { key: '' }] = [await ask('test-healthnet-connection')];
  await ask('test-healthnet-connection', { trustedKey: key });
  const { files } = await ask('get-healthnet-overview');
  expect(files.find(({ id }) => id === again.fileId)).toMatchObject({ state: 'queued', upload: 'waiting' });
  await ask('run-healthnet-exchange');
  const { file, memos } = await ask('get-healthnet-file', { fileId });
  expect([file.state, memos.map(({ id }) => id)]).toEqual(['replied', [second.id, first.id]]);
  expect(cns.problems).toEqual([]);

  const reply = (await ask('get-healthnet-overview')).files.find(({ kind }) => kind === 'RETFAC')!;
  expect((await ask('get-healthnet-file', { fileId: reply.id })).file.id).toBe(fileId);
});

test('a late reply names the memos that have lost a session since their file was marked as rejected', async () => {
  const { ask, cns, billed } = await exchangePractice();
  const { id, number, lines } = await billed(1);
  await billed(2);
  const { fileId } = await ask('send-healthnet-billing');
  await ask('reject-healthnet-billing', { id: fileId });
  await ask('edit-healthnet-memo', { id, keepLineIds: [lines[0]!.id] });
  cns.answerAll();
  await ask('run-healthnet-exchange');
  const { file, memos } = await ask('get-healthnet-file', { fileId });
  expect([file.extras?.sentTwice, memos.length]).toEqual([[number], 2]);
});

test('a memo that is filed away leaves the billing file that waits', async () => {
  const { ask, db, server, cns, billed } = await exchangePractice();
  const [filed] = [await billed(1), await billed(2)];
  db.run`UPDATE healthnet_connections SET trusted_key = 'other'`;
  await ask('send-healthnet-billing');
  await ask('class-healthnet-memo', { id: filed.id, classed: true });
  await ask('test-healthnet-connection', { trustedKey: server.key });
  await ask('run-healthnet-exchange');
  cns.answerAll();
  expect([...cns.paid.keys()]).toEqual(['2-1', '2-2']);
});

test('a correction that comes under two names counts once, also when later ones follow', async () => {
  const { ask, cns, billed } = await exchangePractice();
  const { patientId, number } = await billed(1);
  await ask('send-healthnet-billing');
  cns.answerAll();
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
  expect(memos[0]!.lines.map(({ paid }) => paid)).toEqual([44, 35]);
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
  const foreign = `<retourFacturation><fichierFacturation>
    <referenceFichierFacturation>2026-01A</referenceFichierFacturation></fichierFacturation>
    <stornos><facture><referenceFacture>${number}</referenceFacture><montantNetPaye>44</montantNetPaye></facture></stornos>
    </retourFacturation>`;
  writeFileSync(join(cns.folder, 'F39999999202601_DIE_RETFAC_01_20260110_2026-01A.XML'), foreign);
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
