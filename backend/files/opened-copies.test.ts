/*
 * Plays a user who opens a stored form in another program and saves it there, with a fake desktop
 * that records the opened path and answers the save dialog. openForm prepares the practice and
 * returns the helpers: edit writes into the copy's folder as a program would, look searches for
 * changes and lists those on offer, and listRecord reads the stored files. Session and clock
 * outlast a test, so they are reset after each one.
 */
import { readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { addDoctor, testPractice } from '../app/testing.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { setSession } from '../sessions/sessions.ts';
import { readDocument } from './file-rows.ts';
import { findEditedCopies, takeOverCopies } from './opened-copies.ts';
import { storeDocument } from './store-document.ts';

afterEach(() => {
  setSession('test', null);
  vi.useRealTimers();
});

/** An insurer's form in a record, opened in another program. */
async function openForm() {
  const practice = testPractice();
  const patient = practice.db.run`INSERT INTO patients (title, name, surname, address, matricule)
    VALUES ('Madame', 'Anne', 'Weber', '', '1980010112345')`.id;
  const store = (name: string, title?: string) =>
    storeDocument(practice, {
      ...{ source: 'regibox', patient, details: { title, contentType: 3 } },
      parts: [{ name, bytes: Buffer.from('empty') }],
    });
  const saveTo = join(practice.folder, 'saved.pdf');
  const opened: string[] = [];
  setDesktop({
    shell: { openPath: async (path: string) => void opened.push(path) },
    dialogs: { save: async () => saveTo },
  } as unknown as Desktop);
  // The list of copies lives in a module and outlasts a single test, so it is emptied and read
  // anew from the folder.
  await takeOverCopies();
  // The installId tells databases apart: with another one, the same file id means a different
  // document.
  const signInAt = (installId: string) => {
    const { doctor } = practice;
    setSession('test', { doctor, user: null, password: null, account: { doctor, installId } });
  };
  signInAt('here');
  const fileId = await store('form.pdf', 'Formulaire');
  await practice.ask('open-file-with-system', { fileId });
  const path = opened[0]!;
  /** As most programs save: another file takes the place of the first. */
  const edit = (text: string, name = 'Formulaire.pdf') => {
    writeFileSync(`${path}.tmp`, text);
    renameSync(`${path}.tmp`, join(dirname(path), name));
  };
  // A change is offered only when two looks in a row find the same signature, so one look would
  // not be enough.
  const look = async () => {
    await findEditedCopies();
    await findEditedCopies();
    return practice.ask('list-edited-copies');
  };
  const listRecord = () =>
    practice.db
      .all`SELECT name, title, source, patient_id AS patient, content_type AS label FROM files ORDER BY id`;
  return { ...practice, signInAt, patient, store, fileId, path, saveTo, edit, look, listRecord };
}

test('what was filled in elsewhere is added to the record, also after a restart, and after each further change', async () => {
  const { ask, edit, look, path, patient, fileId, listRecord, ...practice } = await openForm();
  // A name that starts with "~" counts as a program's passing file and must not be offered.
  writeFileSync(join(dirname(path), '~$Formulaire.pdf'), 'a lock');
  expect(await look()).toEqual([]);
  edit('filled in');
  // This first look only notes the signature of the new content.
  await findEditedCopies();
  expect(await ask('list-edited-copies')).toEqual([]);
  // A restart clears away copies older than one day. This one is three days old and stays only
  // because its change has had no answer. Just Date is faked, so real timers keep running.
  vi.useFakeTimers({ now: Date.now() + 3 * 24 * 60 * 60 * 1000, toFake: ['Date'] });
  await takeOverCopies();
  const [form] = await look();
  expect(form).toMatchObject({ name: 'Formulaire.pdf', isNew: false, fileId });

  // From two windows at once.
  await Promise.all([ask('add-edited-copy', form), ask('add-edited-copy', form)]);
  const original = { name: 'form.pdf', title: 'Formulaire', source: 'regibox', patient, label: 3 };
  // The added document takes over title, patient and label, but has the copy's own file name and
  // counts as an upload.
  const added = { ...original, name: 'Formulaire.pdf', source: 'upload' };
  // Two calls with the same form have added one document, not two.
  expect(listRecord()).toEqual([original, added]);
  const textOf = async (id: number) => readFileSync((await readDocument(practice, id)).path, 'utf8');
  expect([await textOf(fileId), await textOf(fileId + 1)]).toEqual(['empty', 'filled in']);
  expect(await look()).toEqual([]);

  // The first file differs again from the signature that was settled when it was added. The second
  // was never settled, so it is offered as a new file.
  edit('and signed');
  edit('a letter to it', 'Lettre.pdf');
  const [again, letter] = await look();
  await ask('ignore-edited-copy', again);
  await ask('add-edited-copy', letter);
  // An added file gets its title from its own name, not from the form.
  expect(listRecord().at(-1)).toEqual({ ...added, name: 'Lettre.pdf', title: 'Lettre' });
  expect(await look()).toEqual([]);

  // Both files have been answered and two days have passed, so nothing holds the folder any
  // longer, and it goes together with its JSON file.
  vi.setSystemTime(Date.now() + 2 * 24 * 60 * 60 * 1000);
  await takeOverCopies();
  expect(readdirSync(dirname(dirname(path)))).toEqual([]);
});

test('an edited copy of a page that only an AI has filed is held back from the patient’s app, too', async () => {
  const { ask, db, edit, look, listRecord } = await openForm();
  db.run`UPDATE files SET source = 'scan-ai'`;
  edit('filled in');
  const [form] = await look();
  await ask('add-edited-copy', form);
  // The copy keeps the source of its original here, where that of another document would become
  // "upload".
  expect(listRecord()).toMatchObject([{ source: 'scan-ai' }, { source: 'scan-ai' }]);
});

test('an edited copy whose document can’t take it is saved elsewhere', async () => {
  const { ask, edit, look, fileId, saveTo } = await openForm();
  edit('filled in');
  await look();
  await ask('delete-file', { fileId });
  const [form] = await look();
  // After this refusal the copy is listed without a document, but what was filled in isn't lost.
  await expect(ask('add-edited-copy', form)).rejects.toThrow('File not found');
  expect(await look()).toMatchObject([{ fileId: null }]);
  await ask('save-edited-copy', form);
  // Saving elsewhere is an answer too, so the copy is no longer offered.
  expect([await look(), readFileSync(saveTo, 'utf8')]).toEqual([[], 'filled in']);
});

test('an edited copy is offered to no record of another server', async () => {
  const { ask, edit, look, signInAt, fileId } = await openForm();
  edit('filled in');
  expect(await look()).toMatchObject([{ fileId }]);
  // Doctor and file id stay the same. Only the installId differs, and that must be enough to hide
  // the document.
  signInAt('another practice');
  const [form] = await look();
  expect(form).toMatchObject({ fileId: null });
  await expect(ask('add-edited-copy', form)).rejects.toThrow('not_found');
});

test('only the windows in which a copy was opened tell of it', async () => {
  const { ask, fileId, look, path } = await openForm();
  const colleague = addDoctor();
  // The window now has the colleague's session, while `ask` is still that of the first practice.
  setSession('test', { doctor: colleague.doctor, user: null, password: null });
  const folder = dirname(dirname(path));
  const before = readdirSync(folder);
  await ask('open-file-with-system', { fileId });
  // Each copy has a folder and a JSON file beside it, both named after its id. The new name
  // without ".json" is therefore the second copy's folder.
  const id = readdirSync(folder).find((name) => !before.includes(name) && !name.endsWith('.json'))!;
  writeFileSync(join(folder, id, 'Formulaire.pdf'), 'changed');
  expect(await look()).toEqual([]);
  expect(await colleague.ask('list-edited-copies')).toMatchObject([{ fileId: null }]);
});

test('a file that may be a program isn’t opened, whoever sent it', async () => {
  const { ask, store } = await openForm();
  for (const name of ['Resultat.exe', 'Resultat.pdf.lnk', 'Resultat.docm', 'Resultat'])
    await expect(ask('open-file-with-system', { fileId: await store(name) })).rejects.toThrow(
      'file_type_not_opened',
    );
  // Not being refused is the check here.
  await ask('open-file-with-system', { fileId: await store('Empreinte.stl') });
});
