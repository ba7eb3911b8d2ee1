/*
 * Runs whole exports against a test practice and opens the files that come out.
 * `practiceWithRecord` fills a record for patient 1 and replaces the desktop: the save dialog
 * answers with a path in the practice's folder, and a function given by the test stands in for the
 * PDF renderer. A test can therefore make a chosen section fail, cancel in the middle or look at
 * the HTML. The tests cover absent sections, cancelling, well-formed Word output, a colleague's
 * data, replaced lab results and the contents of the archive.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { PDFDocument } from '@cantoo/pdf-lib';
import { strFromU8, unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { dossierSectionKeys } from '#shared/files/dossier.ts';
import { parseXml } from '#shared/xml/read.ts';
import { resultFiles } from '#stand-ins/lab-program.ts';
import { addDoctor, testPractice } from '../app/testing.ts';
import { packCnsOriginalsArchive } from '../cns/documents/originals-archive.ts';
import { insert } from '../core/database.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { pdfFromTextPages, readDocument, storeDocument } from '../files/files.ts';
import { saveRegiboxFileFromClient } from '../labs/inbox/save-delivery.ts';
import { listPatientDocuments } from '../record/record.ts';
import type { ExportRequest } from './export-dossier.ts';

/** `render` takes the browser's place. */
async function practiceWithRecord(
  render: (html: string) => Promise<Uint8Array> = () => pdfFromTextPages([['']]),
) {
  const practice = testPractice();
  const { ask, db, folder } = practice;
  // The slash can't stand in a file name, so it shows whether names are cleaned. The tests below
  // rely on this patient having id 1.
  db.run`INSERT INTO patients (title, surname, name, address, matricule) VALUES ('', 'Thill/X', 'Jos', '', 1962110754321)`;
  const typeId = db.value<number>`SELECT id FROM consultation_data_types WHERE is_health_parameters IS NOT 1`!;
  // The first entry holds markup characters, a control character that XML forbids and a line
  // break. The second isn't valid JSON, so every export here also has to cope with an unreadable
  // row.
  for (const data of [JSON.stringify({ [typeId]: 'Toux <sèche>\u0001\n& fièvre' }), '{broken'])
    db.run`INSERT INTO consultation_data (patient_id, data, created_at) VALUES (1, ${data}, '2025-03-04 10:00:00')`;
  await ask('add-text', { patientId: 1, text: 'Repos strict', created_at: '2025-03-04 10:00:00' });
  await ask('add-text', {
    patientId: 1,
    text: 'Cher confrère',
    is_letter: true,
    created_at: '2025-03-05 10:00:00',
  });
  const saved: string[] = [];
  // `push` returns the new length, so one less is the index of the path just added. The dialog
  // thus answers with that path, and `saved` counts how often a place was asked for.
  const save = async ({ name }: { name: string }) => saved[saved.push(join(folder, name)) - 1];
  // Only the two members that an export needs are filled in, hence the cast.
  setDesktop({ hidden: { pdf: render }, dialogs: { save } } as unknown as Desktop);
  const workKey = randomUUID();
  // The widest selection. A test narrows it through `run`, whose argument is spread last.
  const everything = { sections: dossierSectionKeys, fixedTypes: [], consultationTypes: [typeId] };
  return {
    ...{ ...practice, saved, workKey },
    run: (request: Partial<ExportRequest>) =>
      ask('export-patient-dossier', { workKey, patientId: 1, format: 'pdf', ...everything, ...request }),
  };
}

test('the PDF names the sections that it lacks, and fails when only the cover is left', async () => {
  // Two ways to fail: the prescription breaks while it is rendered, the letter only when its bytes
  // are merged.
  const { run, saved } = await practiceWithRecord(async (html) => {
    if (html.includes('Repos strict')) throw new Error('the page crashed');
    return html.includes('Cher confrère') ? Buffer.from('no PDF') : pdfFromTextPages([['']]);
  });
  const { filePath, absent, archive } = await run({});
  expect(filePath).toMatch(/dossier-Thill_X-Jos-\d{8}\.pdf$/);
  // Both failures end up in one list, in this order. There is no archive, although files were
  // asked for, because the patient has none.
  expect([absent, archive]).toEqual([['Prescription du 04/03/2025', 'Lettre du 05/03/2025'], null]);
  expect((await PDFDocument.load(readFileSync(filePath))).getPageCount()).toBe(4);
  // The letter is the only section besides the cover, and it can't be merged.
  await expect(run({ sections: ['letters'], consultationTypes: [] })).rejects.toThrow('dossier_empty');
  // The refusal comes before a place is asked for, so the one path is from the first export.
  expect(saved).toHaveLength(1);
});

test('a cancelled export saves nothing', async () => {
  // `practice` is assigned by the time this runs, as rendering starts only with `run`. The page
  // itself succeeds, and the export stops at its next report of progress.
  const practice = await practiceWithRecord(async () => {
    await practice.ask('cancel-work', { key: practice.workKey });
    return pdfFromTextPages([['']]);
  });
  await expect(practice.run({})).rejects.toThrow('cancelled');
  expect(practice.saved).toEqual([]);
});

test('the Word document is well-formed whatever was typed', async () => {
  const { run } = await practiceWithRecord();
  const parts = unzipSync(readFileSync((await run({ format: 'docx' })).filePath));
  // Each part is parsed, not just the body, as one malformed part spoils the file.
  for (const part of Object.values(parts)) parseXml(strFromU8(part));
  const xml = strFromU8(parts['word/document.xml']!);
  expect(xml).not.toContain('\u0001');
  // The typed line break became an element without text, so the two lines touch here. The `s` flag
  // lets the dots cross line breaks.
  expect(parseXml(xml).textContent).toMatch(
    /Thill\/X Jos.*Toux <sèche>& fièvre.*Repos strict.*Lettres.*Cher confrère/s,
  );
});

test('a field that is empty here says that a colleague notes something, but neither who nor what', async () => {
  const { run } = await practiceWithRecord();
  const { ask, db } = addDoctor();
  // The same name and matricule as patient 1, but another id, so the two records can't be matched
  // by id.
  db.run`INSERT INTO patients (id, title, surname, name, address, matricule)
    VALUES (40, '', 'Thill/X', 'Jos', '', 1962110754321)`;
  await ask('create-chronic-treatment-list', { patientId: 40, texts: ['Xarelto'] });
  const { filePath } = await run({ format: 'docx', fixedTypes: [2, 3] });
  const text = parseXml(strFromU8(unzipSync(readFileSync(filePath))['word/document.xml']!)).textContent;
  // The two headings side by side show the difference: one field has data at a colleague's, the
  // other has none anywhere.
  expect(text).toMatch(
    /Traitements chroniques\s*D’autres données sont notées chez un confrère du cabinet\.\s*Allergies\s*Aucune donnée\./,
  );
  expect(text).not.toMatch(/Xarelto|20000002/);
});

test('a lab result that a later one replaced is marked in the list of files, and among the documents for an e-mail', async () => {
  const pages: string[] = [];
  // Keeps the HTML of each page, since the list of files is checked there and not in the PDF.
  const { run, ...practice } = await practiceWithRecord((html) => {
    pages.push(html);
    return pdfFromTextPages([['']]);
  });
  for (const status of ['Partiel', 'Complet'] as const) {
    const { xml } = resultFiles({ matricule: '1962110754321', status });
    const posted = { xml: { name: `${status}.xml`, bytes: xml }, patientId: 1, contentType: 1 };
    await saveRegiboxFileFromClient(practice, posted);
  }
  await run({ sections: ['files'], consultationTypes: [] });
  // Each piece after a `<tr` is one row, and the file name picks out the two results.
  const rows = pages.flatMap((page) => page.split('<tr')).filter((row) => row.includes('.xml'));
  // The result that still counts comes first, the replaced one second. The list of documents below
  // has the same order.
  expect(rows.map((row) => row.includes('Remplacé'))).toEqual([false, true]);
  const [files] = listPatientDocuments(practice, 1);
  expect(files!.documents.map(({ isReplaced }) => isReplaced)).toEqual([false, true]);
});

test('no two entries of the archive share a name, and what is missing is listed', async () => {
  const practice = await practiceWithRecord(async (html) => {
    if (html.includes('Ferritine')) throw new Error('the page crashed');
    return pdfFromTextPages([['']]);
  });
  // Deletes the stored file but leaves its row in the database, as if it had been lost from the
  // disk.
  const lose = async (id: number) => rmSync((await readDocument(practice, id)).path);
  // Names that clash when case is ignored, one without an extension, one that already has a
  // number, and one that would lead out of the folder.
  const names = ['lost.pdf', 'scan.pdf', 'SCAN.pdf', 'scan-1.pdf', 'scan', '../a:b.pdf'];
  for (const name of names) {
    // The content is the original name, so the archive shows which file ended up under which name.
    const parts = [{ name, type: 'pdf', bytes: Buffer.from(name) }] as const;
    await storeDocument(practice, { source: 'upload', patient: 1, parts });
  }
  await lose(1);
  const { archive } = await practice.run({});
  expect(archive?.missing).toEqual(['lost.pdf']);
  const entries = Object.entries(unzipSync(readFileSync(archive!.filePath!)));
  // The last stored file is named first. `scan` takes `scan.pdf` and `scan-1.pdf` keeps its name,
  // so `SCAN.pdf` finds both taken and gets 2, and the first `scan.pdf` gets 3. The list of
  // missing files gives the id and the name.
  expect(Object.fromEntries(entries.map(([name, bytes]) => [name, strFromU8(bytes)]))).toEqual({
    '.._a_b.pdf': '../a:b.pdf',
    'scan.pdf': 'scan',
    'scan-1.pdf': 'scan-1.pdf',
    'SCAN-2.pdf': 'SCAN.pdf',
    'scan-3.pdf': 'scan.pdf',
    'MISSING_FILES.txt': '1\tlost.pdf',
  });

  const result =
    '<File><Record><Result><DescriptionInternal>Hb</DescriptionInternal></Result></Record></File>';
  // One result that can be printed, one XML file that isn't a lab result, and one result whose
  // page fails to render.
  for (const [name, xml] of [
    ['result.xml', result],
    ['other.xml', '<a/>'],
    ['unprinted.xml', result.replace('Hb', 'Ferritine')],
  ] as const) {
    const parts = [{ name, type: 'xml', bytes: Buffer.from(xml) }] as const;
    await storeDocument(practice, { source: 'upload', patient: 1, parts });
  }
  const { filePath, missing } = (await practice.run({})).archive!;
  // The XML of the unprinted result is in the archive, so only its PDF counts as missing.
  expect(missing).toEqual(['unprinted.pdf', 'lost.pdf']);
  expect(Object.keys(unzipSync(readFileSync(filePath!)))).toEqual(
    expect.arrayContaining(['result.xml', 'result.pdf', 'other.xml', 'unprinted.xml']),
  );
  expect(Object.keys(unzipSync(readFileSync(filePath!)))).not.toContain('other.pdf');

  // With file 1 already gone, this removes the rest: five from the first loop and three from the
  // second.
  for (const id of [2, 3, 4, 5, 6, 7, 8, 9]) await lose(id);
  const second = await practice.run({});
  // The document is still saved, and the refusal concerns the archive alone.
  expect([existsSync(second.filePath), second.archive?.refusal]).toEqual([true, 'dossier_files_unreadable']);
});

test('the archive tells which of the CNS’s certificates were cancelled', async () => {
  const practice = await practiceWithRecord();
  const bytes = await packCnsOriginalsArchive(
    [{ name: 'volet-1.pdf', data: Buffer.from('%PDF-') }],
    new Date(),
  );
  // A1 is valid and A2 was revoked. The id links each certificate to the file stored for it.
  for (const [id, revoked_at] of [
    ['A1', null],
    ['A2', '2025-03-06'],
  ] as const) {
    insert(practice.db, 'certificates_travail', {
      patient_id: 1,
      identifiant_externe_document: id,
      revoked_at,
    });
    await storeDocument(practice, {
      ...{ source: 'cns-original', patient: 1, details: { cnsDocumentId: id } },
      parts: [{ name: `${id}.tar.br`, type: 'tar.br', bytes }],
    });
  }
  const { archive } = await practice.run({});
  // Each packed original is opened into a folder named after its document, and the mark goes
  // before the extension.
  expect(Object.keys(unzipSync(readFileSync(archive!.filePath!))).sort()).toEqual([
    'A1/volet-1.pdf',
    'A2/volet-1 (annulé).pdf',
  ]);
});
