/*
 * Drives the certificate commands against a simulated CNS, from sending and revoking to the
 * archives of originals. `econnectorPractice` gives a test its practice: `ask` runs a command,
 * `cns.documents` holds what was deposited, and `econnector.local.next` sets how the next exchange
 * goes wrong. Most expectations come in pairs, what the CNS has and what the certificate's row
 * says, since the two must agree after a failure as well.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { brotliCompressSync, brotliDecompressSync } from 'node:zlib';
import { expect, onTestFinished, test } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { text } from '#stand-ins/cns/dom.ts';
import { dispatch } from '../../app/dispatch.ts';
import type { Ask } from '../../app/testing.ts';
import { setDesktop } from '../../core/processes/desktop.ts';
import { deploy, econnectorPractice } from '../econnector/testing.ts';
import { settleInterruptedSends } from './certificate-send.ts';
import { packCnsOriginalsArchive, readCnsOriginalsArchive } from './originals-archive.ts';

/**
 * A valid leave of four days. The tests spread it and change the one field they are about.
 */
const leave = {
  startDateOfWorkIncapacity: '2025-03-04',
  endDateOfWorkIncapacity: '2025-03-07',
  icd10Code: 'J06.9',
};
const certificateType = 'certificate-travail';

async function addLeave(ask: Ask) {
  const { lastInsertRowId: id } = await ask('add-certificate-travail-by-patient-id', {
    patientId: 1,
    ...leave,
  });
  // Made once for each certificate, so that calling `send` again repeats the same request. After a
  // refusal the id can still be used for a new attempt.
  const requestId = crypto.randomUUID();
  return {
    id,
    read: async () => (await ask('get-certificate-travail', { id }))!,
    // Without a payload the stored certificate is sent as it is. `base` is the row that the user
    // has seen.
    send: (payload?: object, saas = false, base?: object) =>
      ask('econnector-send-edited-dmcmal', {
        identifiantExterneDocument: requestId,
        certificateEdit: { id, patientId: 1, payload },
        saas,
        base,
      }),
    resolve: (received: boolean) =>
      ask('econnector-resolve-certificate-send', { certificateType, id, patientId: 1, received }),
  };
}

test.each([false, true])(
  'a sick leave is sent once, archived, and revoked for another (saas: %s)',
  async (saas) => {
    const { ask, cns, econnector } = await econnectorPractice();
    if (saas) await deploy(ask);
    const [first, second] = [await addLeave(ask), await addLeave(ask)];
    // Ends a day before its start on 2025-03-04, which is refused before anything is sent.
    await expect(first.send({ ...leave, endDateOfWorkIncapacity: '2025-03-03' }, saas)).rejects.toThrow(
      'cns_certificate_period',
    );
    // Two years pass the checks of the application; here the refusal and its reason come from the
    // CNS.
    await expect(first.send({ ...leave, endDateOfWorkIncapacity: '2027-03-03' }, saas)).rejects.toMatchObject(
      {
        detail: { reasons: expect.stringContaining('Période trop longue') },
      },
    );
    // Neither refused edit has reached the row.
    expect(await first.read()).toMatchObject({ end_date_of_work_incapacity: '2025-03-07' });
    await first.send({ ...leave, endDateOfWorkIncapacity: '2025-03-09' }, saas);
    // Repeats a completed request, so it returns the first result and deposits nothing, although
    // `leave` ends on another day than the edit before.
    await first.send(leave, saas);
    await second.send(undefined, saas);
    // One document for each certificate: the first with the end of its edit, the second with its
    // stored end.
    expect(cns.documents.map(({ xml }) => text(xml, 'dateFin'))).toEqual(['2025-03-09', '2025-03-07']);
    const [documentId, replacing] = cns.documents.map(({ id }) => id) as [string, string];
    expect(await first.read()).toMatchObject({
      identifiant_externe_document: documentId,
      end_date_of_work_incapacity: '2025-03-09',
      cns_send_status: null,
    });
    expect((await ask('find-cns-originals', { documentId }))?.names).toEqual([
      'volet-1.pdf',
      'volet-2.pdf',
      'volet-3.pdf',
    ]);
    // The originals of a certificate can't be read by the command for a mémoire, even with the
    // right identifier.
    await expect(ask('read-cns-memoire-original', { documentId, name: 'volet-1.pdf' })).rejects.toThrow(
      'not_found',
    );
    // The answer kept in the row has lost its PDFs, so nothing is left to move.
    expect(await ask('count-legacy-cns-pdfs')).toBe(0);

    const revocation = {
      identifiantExterneDocumentAnnule: documentId,
      certificateId: first.id,
      motif: 'Erreur',
      type: 2,
      replacedById: second.id,
      saas,
    };
    const revoke = (changes: object) =>
      ask('econnector-revoke-document', {
        ...revocation,
        identifiantExterneDocumentRemplacant: replacing,
        ...changes,
      });
    // The second certificate holds another document, so this is refused without asking the CNS.
    await expect(revoke({ certificateId: second.id })).rejects.toThrow('cns_document_not_held');
    // A replacing document that it doesn't know is refused by the CNS itself.
    await expect(revoke({ identifiantExterneDocumentRemplacant: 'unknown' })).rejects.toThrow(
      'cns_document_refused',
    );
    expect((await first.read()).revoked_at).toBeNull();
    // 'cut' loses the answer, so whether the revocation took effect stays open. It must be set on
    // the connector that this run uses.
    (saas ? econnector.deployed : econnector.local).next('cut');
    await expect(revoke({})).rejects.toThrow('cns_withdrawal_unconfirmed');
    await ask('settle-certificate-revocation', {
      ...revocation,
      identifiantExterneDocumentRemplacant: replacing,
      isWithdrawn: true,
    });
    // The successor is recorded because the second certificate holds the replacing document.
    expect(await first.read()).toMatchObject({ revoked_at: expect.any(String), replaced_by_id: second.id });
    expect(await ask('get-cns-exchange-report')).toHaveLength(2);
  },
);

test('a new certificate that the CNS refuses leaves nothing behind, and one that it may have can be checked', async () => {
  const { ask, econnector } = await econnectorPractice();
  // Uses one request id throughout. That works only because a refused certificate takes its row
  // with it; a row left behind would be found again by the id.
  const send = (payload: object) =>
    ask('econnector-send-dmcmal', { identifiantExterneDocument: 'request', patientId: 1, payload });
  const listed = () => ask('get-certificate-travail-by-patient-id', { patientId: 1 });
  await expect(send({ ...leave, icd10Code: null })).rejects.toThrow('cns_certificate_diagnosis');
  // Gets as far as being stored, and is removed again when the CNS refuses it.
  await expect(send({ ...leave, endDateOfWorkIncapacity: '2027-03-03' })).rejects.toThrow(
    'cns_document_refused',
  );
  await expect(
    ask('econnector-send-dmcmat', { identifiantExterneDocument: 'request', patientId: 1 }),
  ).rejects.toThrow('cns_certificate_due_date');
  expect(await listed()).toEqual([]);
  // The CNS may have this one, so the row stays as 'unknown' and the error tells its id.
  econnector.local.next('cut');
  const lost = await send(leave).catch((error) => error);
  expect(await listed()).toMatchObject([{ id: lost.detail.certificateId, cns_send_status: 'unknown' }]);
});

test('a new certificate that is sent again while the first send runs is stored and deposited once', async () => {
  const { ask, cns } = await econnectorPractice();
  await deploy(ask);
  const ids = { identifiantExterneDocument: 'request', patientId: 1, saas: true };
  const find = () => ask('find-certificate-of-send', { certificateType, requestId: 'request' });
  expect(await find()).toBeNull();
  // Both start at once with the same request, as when a user presses the button again.
  const sends = [1, 2].map(() => ask('econnector-send-dmcmal', { ...ids, payload: leave }));
  // Polled, because the row appears only once the first send has stored it.
  await expect.poll(find).toEqual({ id: 1, isRunning: true });
  const [first, second] = await Promise.all(sends);
  expect(await find()).toEqual({ id: 1, isRunning: false });
  // The second call waits for the send of the first and gets its answer.
  expect(second).toEqual(first);
  expect(cns.documents).toHaveLength(1);
  expect(await ask('get-certificate-travail-by-patient-id', { patientId: 1 })).toHaveLength(1);
});

test('a certificate that a colleague has extended is not sent with its old end', async () => {
  const { ask, cns } = await econnectorPractice();
  const { id, read, send } = await addLeave(ask);
  // Read before the colleague's change, so it still shows the old end.
  const seen = await read();
  await ask('update-certificate-travail', { id, ...leave, endDateOfWorkIncapacity: '2025-03-20' });
  const present = await read();
  // Refused with an edit and without one. The refusal brings the present row along, for the user
  // to compare.
  for (const payload of [leave, undefined])
    await expect(send(payload, false, seen)).rejects.toMatchObject({
      code: 'changed_meanwhile',
      detail: { present },
    });
  expect(cns.documents).toEqual([]);
  // A repetition of the same send gets its first answer, though the certificate has changed by it.
  expect(await send(undefined, false, present)).toEqual(await send(undefined, false, present));
  // Two calls, one document, and it has the colleague's end.
  expect(cns.documents.map(({ xml }) => text(xml, 'dateFin'))).toEqual(['2025-03-20']);
});

test('an edit whose answer was lost is stored once the user has found it at the CNS', async () => {
  const { ask, econnector } = await econnectorPractice();
  const { send, read, resolve } = await addLeave(ask);
  econnector.local.next('cut');
  await expect(send({ ...leave, icd10Code: 'A00' })).rejects.toThrow('cns_document_unconfirmed');
  // The edit waits in the send and must not show in the certificate while its fate is open.
  expect(await read()).toMatchObject({ icd10_code: 'J06.9' });
  // The user has found the document at the CNS, which completes the send and stores its edit.
  await resolve(true);
  expect(await read()).toMatchObject({ icd10_code: 'A00', sent_at: expect.any(String) });
});

test('a lost answer freezes the certificate until the user settles it', async () => {
  const { ask, cns, econnector } = await econnectorPractice();
  const { send, read, resolve } = await addLeave(ask);
  // Nothing arrives at the CNS this time, yet the sender can't tell. Only the user's word releases
  // the certificate for another send.
  econnector.local.next('refuse');
  await expect(send()).rejects.toThrow('cns_document_unconfirmed');
  expect(await resolve(false)).toEqual({ status: 'released' });

  econnector.local.next('cut');
  await expect(send()).rejects.toThrow('cns_document_unconfirmed');
  // While the first send is open, another edit is neither sent nor stored.
  await expect(send({ ...leave, icd10Code: 'A00' })).rejects.toThrow('cns_document_unconfirmed');
  expect(await read()).toMatchObject({ cns_send_status: 'unknown', icd10_code: 'J06.9' });
  await resolve(true);
  // The cut send did arrive, and it is the only one that did.
  expect(cns.documents).toHaveLength(1);
  expect(await read()).toMatchObject({
    identifiant_externe_document: cns.documents[0]?.id,
    sent_at: expect.stringMatching(/^\d{4}-/),
  });
  // Once settled, the outcome can't be turned round.
  await expect(resolve(false)).rejects.toThrow('cns_send_settled');
});

test('a send that a crash has cut off reads as unconfirmed after the next start, a running one does not', async () => {
  const { ask, cns, db } = await econnectorPractice();
  const [cut, running] = [await addLeave(ask), await addLeave(ask)];
  // Leaves the row as a crash would: it says 'sending' while no send runs.
  db.run`UPDATE certificates_travail SET cns_send_state = 'sending' WHERE id = ${cut.id}`;
  const { deposit } = cns;
  // Settles in the middle of the other deposit, so that one call meets both cases: a row whose
  // send is gone and a row whose send is still running.
  cns.deposit = ((root: Parameters<typeof deposit>[0]) => {
    settleInterruptedSends();
    return deposit(root);
  }) as never;
  await running.send();
  expect(await cut.read()).toMatchObject({ cns_send_status: 'unknown' });
  expect(await running.read()).toMatchObject({ cns_send_status: null, sent_at: expect.any(String) });
  // The certificate that was cut off isn't stuck: the user can release it like one with a lost
  // answer.
  expect(await cut.resolve(false)).toEqual({ status: 'released' });
});

const period = { startDateOfIncapacity: '2025-03-04', endDateOfIncapacity: '2025-03-05' };
// Each case has the type in the command's name, the form's data, and the texts expected in the
// deposit, where '' stands for an element that is absent or empty. In the first, the form has both
// codes but only 07 is deposited, and 'u 123456789' becomes 'U123456789'. The two dmcrf cases
// start from the child's card and from the parent's, so the number on the card lands in
// `matricule` or in `matriculeParent`.
test.each([
  [
    'dmcmal',
    {
      dateDebutIncap: '2025-03-04',
      dateFinIncap: '2025-03-04',
      codeDiagnostic: '07',
      codeIcd10: 'J06.9',
      isAccident: true,
      accidentNumber: 'u 123456789',
    },
    { codeDiagnostic: '07', codeIcd10: '', numeroAccident: 'U123456789', acquitte: 'false' },
  ],
  [
    'dmcrf',
    { ...period, patientType: 'minor', parentPatientMatricule: '1962110754321' },
    { identifiantUnique: '1962110754321', matricule: '1985031512345', acquitte: '' },
  ],
  [
    'dmcrf',
    {
      ...period,
      patientType: 'parent',
      minorNoMatricule: true,
      minorBirthDate: '2020-01-02',
      minorPatientLastName: 'Petit',
    },
    {
      matriculeParent: '1985031512345',
      dateNaissance: '2020-01-02',
      nomPatient: 'Petit',
      nomDestinataire: 'Muller',
    },
  ],
  [
    'dmcmat',
    { date: '2025-03-01', datePresumee: '2025-08-01' },
    { datePresumee: '2025-08-01', dateEtablissement: '2025-03-01', acquitte: 'true' },
  ],
] as const)('a new %s is stored once and says what its form says', async (type, data, expected) => {
  const { ask, cns } = await econnectorPractice();
  const send = () =>
    ask(`econnector-send-${type}`, { identifiantExterneDocument: 'request', patientId: 1, data });
  // The same request twice gives one result, and the report below shows a single deposit.
  expect(await send()).toEqual(await send());
  expect(await ask('get-cns-exchange-report')).toHaveLength(1);
  expect(Object.keys(expected).map((name) => text(cns.documents[0]!.xml, name))).toEqual(
    Object.values(expected),
  );
});

test('PDFs inside older answers move to the patient’s files once', async () => {
  const { ask, db } = await econnectorPractice();
  const cnsResponse = JSON.stringify({ statut: true, pdfBase64: btoa('%PDF-1.4') });
  // One answer belongs to a known document, the other to none.
  for (const identifiantExterneDocument of ['old', null])
    await ask('add-certificate-travail-by-patient-id', {
      patientId: 1,
      ...leave,
      identifiantExterneDocument,
      sentAt: '2025-03-04 10:00:00',
      cnsResponse,
    });
  expect(await ask('count-legacy-cns-pdfs')).toBe(1);
  // The answer without an identifier stays in the table, since its archive would have no document
  // to be filed under.
  expect(await ask('move-legacy-cns-pdfs')).toEqual({ moved: 1, alreadyInDossier: 0, leftInTable: 1 });
  // A second run finds nothing more to move.
  expect(await ask('move-legacy-cns-pdfs')).toMatchObject({ moved: 0, alreadyInDossier: 0 });
  expect(db.all`SELECT name FROM files`).toEqual([{ name: 'ecit-travail-old.tar.br' }]);
});

test('several originals are saved in a chosen folder, beside what lies there', async () => {
  const { doctor } = await econnectorPractice();
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // The first dialog returns the folder, the second null, as when the user cancels.
  const choices = [folder, null];
  setDesktop({ dialogs: { folder: async () => choices.shift()! } } as unknown as Desktop);
  // The size is that of '%PDF-1.4', 8 bytes. The upload holds both documents in one stream of 16
  // bytes, which has to be cut by these sizes.
  const document = { fileName: 'Thill - Volet 1', size: 8 };
  const save = () =>
    dispatch(
      'save-cns-original-pdfs',
      { documents: [document, document] },
      {
        ...{ window: 'w', address: null, doctor, password: null },
        transfer: { upload: Readable.from([Buffer.from('%PDF-1.4%PDF-1.4')]) },
      },
    );
  await save();
  expect(await save()).toEqual({ success: false, filePaths: [] });
  // Both documents have the same name, so the second gets a number instead of overwriting the
  // first. The cancelled save has added nothing.
  expect(readdirSync(folder).sort()).toEqual(['Thill - Volet 1 (2).pdf', 'Thill - Volet 1.pdf']);
  expect(readFileSync(join(folder, 'Thill - Volet 1.pdf'), 'utf8')).toBe('%PDF-1.4');
});

test('tar reads our archives, and damaged or unsafe ones are refused', async () => {
  const pack = (name: string) =>
    packCnsOriginalsArchive([{ name, data: Buffer.alloc(1000, 'a') }], new Date());
  // Without the compression, the system's own `tar` must be able to read the archive.
  const tar = brotliDecompressSync(await pack('volet-1.pdf'));
  expect(String(execFileSync('tar', ['-xO', 'volet-1.pdf'], { input: tar }))).toBe('a'.repeat(1000));
  // Changes the first byte of the name, so that the header no longer fits its checksum. The copy
  // keeps `tar` itself intact for the other cases.
  const altered = Buffer.from(tar).fill('x', 0, 1);
  // In order: an archive that isn't compressed, one that ends within the file's data (512 bytes of
  // header and 388 of 1000), one with a damaged header, and one whose file name leads out of its
  // folder.
  for (const archive of [
    tar,
    brotliCompressSync(tar.subarray(0, 900)),
    brotliCompressSync(altered),
    await pack('../a.pdf'),
  ])
    await expect(readCnsOriginalsArchive(archive)).rejects.toThrow('cns_originals_damaged');
});
