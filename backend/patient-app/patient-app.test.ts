import { expect, test, vi } from 'vitest';
import { MAIN_EXECUTOR } from '#shared/tasks/main-executor.ts';
import { shippedInstructions } from '#shared/tasks/shipped.ts';
import { resultFiles, type SentResult } from '#stand-ins/lab-program.ts';
import { writeNote } from '#stand-ins/online/documents.ts';
import { onlineStorage } from '#stand-ins/online/storage.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { askAs, testPractice } from '../app/testing.ts';
import { retryOutbox } from '../db/outbox.ts';
import { deleteFile, moveFile, updateFileData } from '../files/file-rows.ts';
import { pdfFromTextPages, storeDocument } from '../files/files.ts';
import { saveRegiboxFileFromClient } from '../labs/inbox/save-delivery.ts';
import { testAccount, testOnlineBackend } from '../online/testing.ts';
import { writeCard } from '../patients/cards/card.ts';
import { setPatientBackendId } from '../patients/patients.ts';
import { jean } from '../patients/testing.ts';
import { insertMedicationsList } from '../prescriptions/medication-lists.ts';
import { insertText } from '../prescriptions/texts.ts';

const png = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);

/** The default would be short on a busy computer. */
const until = (check: () => void) => vi.waitFor(check, 60_000);

/** A doctor with two patients, Anna and Jos, who both use the app. */
async function practiceWithApp() {
  const here = testPractice();
  const { db, ask } = here;
  const service = await testOnlineBackend(here);
  const { backend } = service;
  backend.accounts.push(testAccount({ id: 501 }), testAccount({ id: 502, firstName: 'Jos' }));
  const add = (surname: string, account: number) => {
    const id = writeCard(db, null, { ...jean, surname, matricule: String(account) });
    setPatientBackendId(here, id, account);
    return id;
  };
  const [anna, jos] = [add('Muster', 501), add('Thill', 502)];
  const prescribe = (text: string) =>
    ask('add-text', { patientId: anna, text, created_at: '2026-03-04 09:00:00' });
  const sent = () =>
    backend.documents.map(({ accountId, content }) => [accountId, JSON.parse(String(content)).text]);
  const markOf = (id: number) => db.value`SELECT backend_prescription_id FROM texts WHERE id = ${id}`;
  return { ...here, ...service, anna, jos, prescribe, sent, markOf };
}

test('a prescription is sealed for its patient, follows an edit, and goes with a deletion', async () => {
  const { ask, prescribe, sent, markOf, backend } = await practiceWithApp();
  const { id } = await prescribe('Repos');
  await until(() => expect(markOf(id)).toBe(backend.documents[0]!.id));
  expect(sent()).toEqual([[501, 'Repos']]);

  await ask('update-text', { id, text: 'Repos, 5 jours', created_at: '2026-03-04 09:00:00' });
  await until(() => expect(sent()).toEqual([[501, 'Repos, 5 jours']]));
  await ask('delete-text', { id });
  await until(() => expect(sent()).toEqual([]));
});

test('prescriptions and documents from earlier stay in the record', async () => {
  const { anna, prescribe, sent, ...here } = await practiceWithApp();
  const old = { created_at: '2009-03-04 09:00:00', isImport: true };
  insertText(here, anna, { ...old, text: 'Ancienne' });
  insertMedicationsList(here, anna, {
    ...old,
    medicationBlocks: [{ line1: 'Exemple 5 mg' }],
    attached_text: 'Ancien conseil',
  });
  const parts = [{ name: 'scan.png', bytes: png }] as const;
  await storeDocument(here, { source: 'scan', parts, patient: anna, isImport: true });
  expect(here.db.value`SELECT count(*) FROM outbox`).toBe(0);
  await prescribe('Repos');
  await until(() => expect(sent()).toEqual([[501, 'Repos']]));
});

test('a lost answer leaves no second copy, and an edit meanwhile wins', async () => {
  const { ask, prescribe, sent, markOf, standIn, ...here } = await practiceWithApp();
  await prescribe('Premier');
  await until(() => expect(sent()).toHaveLength(1));
  // The key is known now, so this cuts the registration after it was accepted.
  standIn.next('cut');
  const { id } = await prescribe('Perdu');
  await until(() => expect(sent()).toHaveLength(2));
  await until(() => expect(here.db.value`SELECT count(*) FROM outbox WHERE attempts > 0`).toBe(1));
  await ask('update-text', { id, text: 'Retrouvé', created_at: '2026-03-04 09:00:00' });
  retryOutbox(here);
  await until(() => expect(markOf(id)).toBeTruthy());
  await until(() =>
    expect(sent()).toEqual([
      [501, 'Premier'],
      [501, 'Retrouvé'],
    ]),
  );
});

test('a misfiled scan leaves the wrong person’s app, even if the service was away', async () => {
  const { anna, jos, backend, standIn, ...here } = await practiceWithApp();
  const holders = () => backend.documents.map(({ accountId, content }) => [accountId, String(content)]);
  const parts = [{ name: 'scan.png', bytes: png }] as const;
  const id = await storeDocument(here, { source: 'scan', parts, patient: anna });
  await until(() => expect(holders()).toEqual([[501, String(png)]]));

  standIn.next('refuse');
  moveFile(here, id, jos);
  await until(() => expect(here.db.value`SELECT count(*) FROM outbox WHERE attempts > 0`).toBe(1));
  expect(holders()).toEqual([[501, String(png)]]);
  retryOutbox(here);
  await until(() => expect(holders()).toEqual([[502, String(png)]]));
  await deleteFile(here, id);
  await until(() => expect(holders()).toEqual([]));
});

test('pages that an AI has filed stay out of the app, and those that a person files go there', async () => {
  const { ask, anna, ...here } = await practiceWithApp();
  const bytes = await pdfFromTextPages([['un'], ['deux'], ['trois']]);
  const fileId = await storeDocument(here, { source: 'scan', parts: [{ name: 'pile.pdf', bytes }] });
  const { uuid } = (
    await ask('create-task', { source: 'scan', fileId, assignee: { ai: shippedInstructions[0]!.uuid } })
  ).task;
  const ai = askAs(here.doctor, null, MAIN_EXECUTOR);
  const { doctor: toDoctor } = here;
  await ai('split-scan', { uuid, pages: [1], toDoctor, toPatientId: anna });
  const { task: unsure } = await ai('split-scan', { uuid, pages: [2], toDoctor });
  await ask('split-scan', { uuid: unsure.uuid, pages: 'rest', toDoctor, toPatientId: anna });
  await ask('split-scan', { uuid, pages: [3], toDoctor, toPatientId: anna });
  await until(() => expect(here.db.value`SELECT count(*) FROM outbox`).toBe(0));
  expect(
    here.db
      .all`SELECT source, title, backend_file_id IS NOT NULL AS isInApp FROM files WHERE patient_id = ${anna}`,
  ).toEqual([
    { source: 'scan-ai', title: 'Page 1 de « pile.pdf »', isInApp: 0 },
    { source: 'scan-ai', title: 'Page 1 de « Page 2 de « pile.pdf » »', isInApp: 0 },
    { source: 'scan', title: 'Page 3 de « pile.pdf »', isInApp: 1 },
  ]);
});

test('a copy leaves the app of an account that its card loses, and follows the card to the next', async () => {
  const { ask, anna, jos, prescribe, sent, backend, ...here } = await practiceWithApp();
  backend.accounts.push(testAccount({ id: 503 }));
  await prescribe('Repos');
  await until(() => expect(sent()).toEqual([[501, 'Repos']]));
  setPatientBackendId(here, anna, 503);
  await until(() => expect(sent()).toEqual([[503, 'Repos']]));
  // Jos's card turns out to be a second one of Anna's, whose account was linked last and stays.
  here.db
    .run`UPDATE patients SET matricule = matricule || '0', no_matricule = 1, surname = 'Muster' WHERE id = ${anna}`;
  here.db
    .run`UPDATE patients SET surname = 'Muster', backend_patient_id_changed_at = '2099-01-01 10:00:00' WHERE id = ${jos}`;
  await ask('merge-patients', { id: jos, otherId: anna });
  await until(() => expect(sent()).toEqual([[502, 'Repos']]));
});

test('an old document isn’t sent because its title changes, and none is forgotten while an agreement is missing', async () => {
  const { ask, anna, backend, ...here } = await practiceWithApp();
  const parts = [{ name: 'scan.png', bytes: png }] as const;
  const store = () => storeDocument(here, { source: 'scan', parts, patient: anna });
  await ask('set-patient-mobile-documents', { value: { scans: false } });
  const old = await store();
  await until(() => expect(here.db.value`SELECT count(*) FROM outbox`).toBe(0));
  await ask('set-patient-mobile-documents', { value: {} });
  updateFileData(here, old, { title: 'Ancien' });
  const id = await store();
  await until(() => expect(backend.documents).toHaveLength(1));

  const [doctor] = backend.doctors;
  const { signed } = doctor!;
  doctor!.signed = [];
  await deleteFile(here, id);
  await until(() => expect(here.db.value`SELECT count(*) FROM outbox WHERE attempts > 0`).toBe(1));
  doctor!.signed = signed;
  retryOutbox(here);
  await until(() => expect(backend.documents).toEqual([]));
});

test('a prescription whose first attempt failed isn’t sent any more once its category is off; what a patient has stays', async () => {
  const { ask, prescribe, sent, markOf, standIn, ...here } = await practiceWithApp();
  await prescribe('Premier');
  await until(() => expect(sent()).toHaveLength(1));
  const waiting = () => here.db.value`SELECT count(*) FROM outbox WHERE attempts > 0`;
  const failed: number[] = [];
  // The second one reaches the service, but its answer is lost.
  for (const fault of ['refuse', 'cut'] as const) {
    standIn.next(fault);
    failed.push((await prescribe(fault)).id);
    await until(() => expect(waiting()).toBe(failed.length));
  }
  await ask('set-patient-mobile-documents', { value: { texts: false } });
  retryOutbox(here);
  await until(() => expect(here.db.value`SELECT count(*) FROM outbox`).toBe(0));
  expect([sent(), failed.map(markOf)]).toEqual([[[501, 'Premier']], [null, null]]);
});

test('a final lab result replaces the partial one in the app, and an imported one isn’t sent', async () => {
  const { anna, backend, ...here } = await practiceWithApp();
  async function deliver(result: Partial<SentResult>, silent = false, other?: SentResult) {
    const { pdf, xml: own } = resultFiles({ matricule: '1985031512345', ...result });
    const xml = other
      ? Buffer.from(
          `<all>${[own, resultFiles(other).xml].map((each) => each.toString('latin1').replace(/^<.*>/, '')).join('')}</all>`,
          'latin1',
        )
      : own;
    const document = { name: 'a.pdf', type: 'pdf', bytes: pdf };
    const parts = { document, xml: { name: 'a.xml', bytes: xml } };
    await saveRegiboxFileFromClient(here, { ...parts, contentType: 1, patientId: anna, silent });
    await until(() => expect(here.db.value`SELECT count(*) FROM outbox`).toBe(0));
    return pdf;
  }
  // The two files arrive in any order.
  const contents = () => backend.documents.map(({ content }) => String(content)).sort();
  await deliver({ status: 'Partiel', value: 11 });
  expect(contents()).toHaveLength(2);
  const final = await deliver({ value: 14 });
  await deliver({ reference: 'R-9', value: 12 }, true);
  const own = [String(final), expect.stringMatching(/"14"|:14\b/)];
  expect(contents()).toEqual(own);
  // Somebody else's values stand beside hers.
  await deliver({ reference: 'R-2' }, false, { matricule: '1962110754321', surname: 'THILL', name: 'Jos' });
  expect(contents()).toEqual(own);
});

test('the PDF that came with two patients’ results isn’t sent to the one in whose record somebody files it', async () => {
  const { anna, jos, backend, ask, ...here } = await practiceWithApp();
  const [own, other] = [
    { matricule: '1985031512345', reference: 'R-1' },
    { matricule: '1962110754321', surname: 'THILL', name: 'Jos', value: 7.1 },
  ].map((result) => resultFiles(result));
  const [first, second] = [own, other].map((files) => files!.xml.toString('latin1'));
  const xml = Buffer.from(first!.replace('</File>', second!.slice(second!.indexOf('<Record>'))), 'latin1');
  await saveRegiboxFileFromClient(here, {
    ...{ document: { name: 'a.pdf', type: 'pdf', bytes: own!.pdf }, xml: { name: 'a.xml', bytes: xml } },
    contentType: 1,
  });
  const files = here.db.all<{ id: number }>`SELECT id FROM files ORDER BY id`;
  for (const [index, patientId] of [anna, jos, anna].entries())
    await ask('move-file', { fileId: files[index]!.id, patientId });
  await until(() => expect(here.db.value`SELECT count(*) FROM outbox`).toBe(0));
  expect(backend.documents.map(({ accountId }) => accountId).sort()).toEqual([501, 502]);
});

test('what a patient wrote is opened for the doctor, with its picture', async () => {
  const { ask, anna, jos, backend } = await practiceWithApp();
  await testStandIn('VUZO_ONLINE_STORAGE', onlineStorage);
  const [account, doctor] = [backend.accounts[0]!, backend.doctors[0]!];
  // The doctor had other keys before a restore.
  writeNote(backend, account, { ...doctor, publicKey: account.publicKey }, 'Ancienne note');
  writeNote(backend, account, doctor, 'J’ai mal au dos.', [png]);
  const notes = await ask('get-consultation-notes', { patientId: anna });
  expect(notes).toMatchObject({
    ...{ text: 'J’ai mal au dos.', unreadable: 1 },
    files: [{ type: 'png', isImage: true }],
  });
  expect(await ask('get-consultation-notes', { patientId: jos })).toMatchObject({ text: null, files: [] });

  const [file] = notes.files;
  const asked = { patientId: anna, noteId: Number(file!.noteUuid), fileId: Number(file!.uuid) };
  const saved = await ask('save-consultation-note-file', asked);
  expect(await ask('save-consultation-note-file', asked)).toEqual(saved);
  const stored = await ask('get-patient-files', { patientId: anna });
  expect(stored).toMatchObject([{ source: 'from-patient', type: 'png' }]);
  // It came from the patient, so it doesn't go back.
  expect(backend.documents).toEqual([]);
});
