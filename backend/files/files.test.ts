/*
 * Runs documents through their whole life against a practice made for each test: stored, listed,
 * moved, read back and deleted, with refusals checked along the way. Most steps go through the
 * program's own requests by `ask`, or over HTTP in the last test, while `storeDocument`,
 * `writeBytes` and direct SQL set up states that a request wouldn't leave behind. Rows and the
 * disk are checked separately, because a transaction covers only the rows. Within a test the steps
 * build on each other, so their order matters.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import { expect, onTestFinished, test } from 'vitest';
import { fileNameFor } from '#shared/files/file-types.ts';
import { testPractice } from '../app/testing.ts';
import type { DoctorData } from '../core/database.ts';
import { legacyStoredFilePath } from '../db/migration-context.ts';
import { startTestServer } from '../server/testing.ts';
import { createUser } from '../users/users.ts';
import { filesRootOfDoctor, setFilesBaseFolder } from './documents-folder.ts';
import { readDocument } from './file-rows.ts';
import { storeDocument } from './store-document.ts';
import { removeKilledUploads, removeStoredFile, writeBytes } from './stored-bytes.ts';

/**
 * Returns the new patient's id. A test that needs several patients gives each one a different
 * `matricule`.
 */
const addCard = ({ db }: DoctorData, matricule = '1980010112345') =>
  db.run`INSERT INTO patients (title, name, surname, address, matricule)
    VALUES ('Madame', 'Anne', 'Weber', '', ${matricule})`.id;
/**
 * The text defaults to the name, so `a.pdf` holds the five letters "a.pdf" and no real PDF. Tests
 * that depend on recognized bytes pass their own text.
 */
const part = (name: string, text = name) => ({ name, bytes: Buffer.from(text) });
/**
 * Counts files only, so folders that stay behind empty don't matter.
 */
const filesOnDisk = ({ doctor }: DoctorData) =>
  readdirSync(filesRootOfDoctor(doctor), { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  );

test('a document and its twin are listed, moved and deleted as one', async () => {
  const practice = testPractice();
  const { ask, db } = practice;
  const [anne, other] = [addCard(practice), addCard(practice, '1990010112345')];
  const fileId = await storeDocument(practice, {
    source: 'regibox',
    parts: [part('result.PDF'), part('result.xml')],
    patient: anne,
    details: { title: 'Bilan', description: 'À revoir', createdAt: '2026-01-05 08:00:00' },
    notify: 'unread',
  });
  // The description is left out and must stay. The new date is ignored, because this source fixes
  // the date of its documents: the list still shows 2026-01-05.
  await ask('update-file', { fileId, title: 'Bilan sanguin', createdAt: '2020-01-01' });
  expect(await ask('get-patient-files', { patientId: anne })).toMatchObject([
    {
      type: 'pdf',
      title: 'Bilan sanguin',
      description: 'À revoir',
      created_at: '2026-01-05 08:00:00',
      child_file_type: 'xml',
    },
  ]);

  await ask('move-file', { fileId, patientId: other });
  // One distinct value proves that the twin went along with its root.
  expect(db.all`SELECT DISTINCT patient_id FROM files`).toEqual([{ patient_id: other }]);
  await expect(ask('move-file', { fileId, patientId: 999 })).rejects.toThrow('patient_missing');
  // Somebody else had seen it without a patient.
  const late = ask('move-file', { fileId, patientId: anne, before: null });
  await expect(late).rejects.toThrow('file_moved_meanwhile');
  // `before` is out of date here as well, but the document already is where it should go, so the
  // move is accepted.
  await ask('move-file', { fileId, patientId: other, before: anne });

  // Its patient's card is deleted: some windows show it without a patient, others still with him.
  for (const [index, isShown] of [false, true].entries()) {
    // Gives 1990010112340 and then 1990010112341, which differ from the numbers of the two
    // patients above.
    const removed = addCard(practice, `199001011234${index}`);
    await ask('move-file', { fileId, patientId: removed });
    await ask('delete-patient', { id: removed });
    // After the deletion both views count as current: null in the first round, the deleted
    // patient's id in the second. Once the document is with Anne, the same `before` no longer fits
    // and the next move is refused.
    const before = isShown ? removed : null;
    await ask('move-file', { fileId, patientId: anne, before });
    await expect(ask('move-file', { fileId, patientId: other, before })).rejects.toThrow(
      'file_moved_meanwhile',
    );
  }
  // The one notice made on storing is still unread, and moving from patient to patient added none.
  expect(await ask('count-new-notifications')).toBe(1);

  await ask('delete-file', { fileId });
  // The sum is zero only if both tables are empty.
  expect(db.value`SELECT (SELECT count(*) FROM files) + (SELECT count(*) FROM notifications)`).toBe(0);
  // The twin's bytes go after the answer.
  await expect.poll(() => filesOnDisk(practice)).toEqual([]);
});

test('while the documents’ disk is away, no document is deleted', async () => {
  const practice = testPractice();
  const { ask, db } = practice;
  const disk = mkdtempSync(join(tmpdir(), 'vuzo-disk-'));
  onTestFinished(() => rmSync(disk, { recursive: true, force: true }));
  // Has to come before storing, so that the bytes land in the folder that is renamed below.
  await setFilesBaseFolder(practice, disk);
  const fileId = await storeDocument(practice, { source: 'scan', parts: [part('scan.pdf')] });
  // Stands for a disk that was unplugged. The deletion checks the disk before it touches any row,
  // which is why the row is still there afterwards.
  renameSync(disk, `${disk}-away`);
  await expect(ask('delete-file', { fileId })).rejects.toMatchObject({
    code: 'FILES_DISK_UNAVAILABLE',
    detail: { folder: filesRootOfDoctor(practice.doctor) },
  });
  expect(db.value`SELECT count(*) FROM files`).toBe(1);
  renameSync(`${disk}-away`, disk);
  await ask('delete-file', { fileId });
  // Needs no polling: without a twin, the only bytes are removed before the request is answered.
  expect(filesOnDisk(practice)).toEqual([]);
});

test('a preview of an unknown source is refused', async () => {
  const { ask } = testPractice();
  // The last two are names that every plain object inherits, so a bare lookup by source would find
  // something for them.
  for (const source of ['elsewhere', '__proto__', 'constructor'])
    await expect(ask('read-file-preview', { source })).rejects.toThrow('not_found');
});

test('a killed upload leaves nothing, and no other bytes are removed', async () => {
  const practice = testPractice();
  const { db, doctor } = practice;
  const upload = (name: string) => storeDocument(practice, { source: 'upload', parts: [part(name)] });
  await upload('kept.pdf');
  const undone = await upload('undone.pdf');
  // The upload was completed, so its bytes must survive the cleanup even though no row points to
  // them any more.
  db.run`DELETE FROM files WHERE id = ${undone}`;
  const before = filesOnDisk(practice).length;
  // Killed before its row was written, and right after that.
  await writeBytes(doctor, { type: 'pdf', bytes: Buffer.from('no row') });
  const { uuid } = await writeBytes(doctor, { type: 'tar.gz', bytes: Buffer.from('a row') });
  db.run`INSERT INTO files (uuid, name, type) VALUES (${uuid}, 'a', 'tar.gz')`;
  await removeKilledUploads(doctor);
  // Of the two writes above, the one without a row is gone and the one with a row has stayed.
  expect(filesOnDisk(practice).length).toBe(before + 1);
  removeStoredFile(doctor, { uuid, type: 'tar.gz' });
  expect(filesOnDisk(practice).length).toBe(before);
});

test('a document stays reachable without its patient, and at the path of early releases', async () => {
  const practice = testPractice();
  const patient = addCard(practice);
  const fileId = await storeDocument(practice, { source: 'upload', patient, parts: [part('a.pdf')] });
  const earlier = legacyStoredFilePath(practice.doctor, patient, fileId, 'pdf');
  mkdirSync(dirname(earlier), { recursive: true });
  // Moves the bytes away from their present path, so that the next read can only find them at the
  // earlier one.
  renameSync((await readDocument(practice, fileId)).path, earlier);
  expect(readFileSync((await readDocument(practice, fileId)).path, 'utf8')).toBe('a.pdf');

  // The earlier path was built with the patient's id, yet the bytes must still be found when the
  // row no longer names him. The document was stored without a notice, so the move makes an unread
  // one.
  await practice.ask('move-file', { fileId, patientId: null });
  expect(await practice.ask('get-notifications', {})).toMatchObject([{ file_id: fileId, read_at: null }]);
  expect(existsSync((await readDocument(practice, fileId)).path)).toBe(true);
});

test('a document that fails leaves neither row nor bytes', async () => {
  const practice = testPractice();
  // Breaks off after ten bytes, so the first part and the beginning of the second must both be
  // undone.
  async function* brokenOff() {
    yield Buffer.alloc(10);
    throw new Error('cut');
  }
  const failures = [
    ['cut', { parts: [part('a.pdf'), { name: 'a.xml', bytes: Readable.from(brokenOff()) }] }],
    ['file_empty', { parts: [part('a.pdf', '')] }],
    ['patient_missing', { parts: [part('a.pdf')], patient: 999 }],
  ] as const;
  for (const [message, document] of failures)
    await expect(storeDocument(practice, { source: 'upload', ...document })).rejects.toThrow(message);
  // `place` can name a document that is already there, and its answer is returned in place of a
  // new id. By then the new bytes are on the disk and have to go again.
  expect(
    await storeDocument(practice, { source: 'regibox', parts: [part('a.pdf')], place: () => 'repeat' }),
  ).toBe('repeat');
  expect(practice.db.value`SELECT count(*) FROM files`).toBe(0);
  expect(filesOnDisk(practice)).toEqual([]);
});

test('a document whose name has no real ending opens by what its bytes are', async () => {
  const practice = testPractice();
  // Source, name, bytes and the expected type. A known ending such as `hl7` wins over the bytes.
  // "Muller" gives way to a recognized PDF, but stays as the type when the bytes tell nothing.
  const documents = [
    ['upload', 'Compte rendu Dr. Muller', '%PDF-1.4', 'pdf'],
    ['from-patient', 'Photo', 'GIF89a', 'gif'],
    ['upload', 'Message.hl7', '%PDF-1.4', 'hl7'],
    ['upload', 'Note Dr. Muller', 'texte', 'muller'],
  ] as const;
  for (const [source, name, text, type] of documents) {
    const id = await storeDocument(practice, { source, parts: [part(name, text)] });
    expect((await readDocument(practice, id)).path).toMatch(new RegExp(`\\.${type}$`));
  }

  // Earlier versions stored the PDF as ".muller".
  const { row, path } = await readDocument(practice, 1);
  // The file's ending and the row's type change together, because stored bytes are looked up by
  // uuid and type.
  renameSync(path, path.replace(/pdf$/, 'muller'));
  practice.db.run`UPDATE files SET type = 'muller' WHERE id = ${row.id}`;
  expect(await practice.ask('get-file-type', { fileId: row.id })).toBe('pdf');
});

test('names and types never become paths or programs, and CNS originals stay', async () => {
  const practice = testPractice();
  const patient = addCard(practice);
  const store = async (source: 'upload' | 'from-patient' | 'cns-original', name: string, type?: string) =>
    readDocument(
      practice,
      await storeDocument(practice, { source, patient, parts: [{ ...part(name), type }] }),
    );

  // A type that isn't a plain ending becomes `bin`. The single dots in the pattern match the path
  // separator of any platform.
  expect((await store('upload', 'a', '../../../x')).path).toMatch(/documents.\w\w.\w{32}\.bin$/);
  // U+202E reverses the text after it, so this name would be displayed as if it ended in
  // "exe.jpg".
  const { row } = await store('from-patient', '../photo\u202Egpj.exe');
  expect(fileNameFor(row.name, row.type)).toBe('_photogpj.exe.bin');
  await expect(practice.ask('open-file-with-system', { fileId: row.id })).rejects.toThrow(
    'patient_file_blocked',
  );

  const original = await store('cns-original', 'originals', 'tar.br');
  await expect(practice.ask('delete-file', { fileId: original.row.id })).rejects.toThrow('deleteRefused');
  expect(existsSync(original.path)).toBe(true);
  // Three documents were stored, but the protected original isn't listed.
  expect(await practice.ask('get-patient-files', { patientId: patient })).toHaveLength(2);
});

test('another program uploads a form and reads the file back, but only with a password', async () => {
  const server = await startTestServer();
  onTestFinished(server.stop);
  const [here] = server.doctors;
  await createUser(here, 'chef');
  const headers = { authorization: here.token, 'x-user-password': 'chef' };
  const api = `http://127.0.0.1:${here.port}/api/files`;
  const post = (body: FormData) => fetch(`${api}/patient/1`, { method: 'POST', headers, body });
  addCard(here);

  const form = new FormData();
  form.set('createNotification', 'true');
  expect(await (await post(form)).json()).toEqual({ error: 'No file uploaded' });
  form.set('file', new Blob(['<script>1</script>']), 'page');
  // The name has no ending, so the type comes from this field, in lower case.
  form.set('fileType', 'HTML');
  const { id } = (await (await post(form)).json()) as { id: number };
  const { row, path } = await readDocument(here, id);
  expect([row.source, row.type, readFileSync(path, 'utf8')]).toEqual(['scan', 'html', '<script>1</script>']);

  const preview = `${api}/preview?source=FILES&fileUuid=${row.uuid}`;
  // The page is served as plain text, so a browser shows its script and doesn't run it.
  expect((await fetch(preview, { headers })).headers.get('content-type')).toBe('text/plain');
  expect((await fetch(preview, { headers: { authorization: here.token } })).ok).toBe(false);
  for (const [query, error] of [
    [`source=mail&fileUuid=${row.uuid}`, 'Unknown source'],
    [`source=files&fileUuid=${row.uuid!.replaceAll('-', '')}`, 'Invalid file uuid'],
  ])
    expect(await (await fetch(`${api}/preview?${query}`, { headers })).json()).toEqual({ error });

  // Encoding turns each slash into %2F. Otherwise `fetch` would resolve the `..` itself and the
  // server would never see that name.
  const template = (name: string) =>
    fetch(`http://127.0.0.1:${here.port}/api/html/v2/${encodeURIComponent(name)}`, { headers });
  expect(await (await template('lettre')).json()).toMatchObject({ html: expect.stringContaining('{') });
  expect((await template('../../package')).status).toBe(404);
});
