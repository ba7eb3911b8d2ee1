/*
 * Tests which file a patient's record gets when names, folders or archives leave room for doubt.
 * One group runs the same cases through every listed program: it writes a sample practice,
 * replaces its documents by the rows of the test, puts files into the folder and reads the export
 * back. The later tests build the index directly, or change a sample by hand, for shared paths,
 * patients' own archives, spellings of names and equal copies.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { describe, expect, test } from 'vitest';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { Database } from '../core/database.ts';
import { findDocument, indexDocuments } from './documents.ts';
import { listNamedFiles } from './named-files.ts';
import { writeGecamedSample } from './sample/gecamed.ts';
import { writeGestomedSample } from './sample/gestomed.ts';
import { writeMedicusSample } from './sample/medicus.ts';
import { writeMediproSample } from './sample/medipro.ts';
import { writePraxisSample } from './sample/praxis.ts';
import { writeDbf } from './sample/write-dbf.ts';
import { writeParadoxTables } from './sample/write-paradox.ts';
import { writeTables } from './sample/write-tables.ts';
import type { LeftOut, NamedFile } from './source.ts';
import { importSources } from './sources.ts';
import { everythingOf, readExport, stage, temporaryFolder } from './testing.ts';

const anna = { name: 'Anna', surname: 'Weber', matricule: withCheckDigits('19800307123') };
const rosa = { name: 'Rosa', surname: 'Klein', matricule: withCheckDigits('19751130456') };
const doctors = [{ firstName: 'Anne', lastName: 'Thill', providerCode: '90000136' }];

interface Row {
  /**
   * Counted from 1, in the order of the people given to the writer.
   */
  patient: number;
  path: string;
  isDeleted?: boolean;
}

/** Writes the practice of these people, whose only documents are those of the rows. */
const programs: Record<
  string,
  (folder: string, people: { card: typeof anna; doctor: number }[], rows: Row[]) => void | Promise<void>
> = {
  // The sample brings documents of its own, so its table is replaced and only the rows of the test
  // count.
  async gestomed(folder, people, rows) {
    await writeGestomedSample(folder, people);
    await replaceDbf(
      join(folder, 'DOCUMENT.DBF'),
      rows.map(({ patient, path, isDeleted }) => ({ CLT_NO: patient, DOC_NO: path, '*': isDeleted })),
    );
  },
  async medicus(folder, people, rows) {
    await writeMedicusSample(folder, { doctors, people });
    // Medicus keeps the ending in a field of its own: "C:\DOCS\1\scan.pdf" is split into
    // "C:\DOCS\1\scan" and "pdf".
    await replaceDbf(
      join(folder, 'comm/DOCEXT.DBF'),
      rows.map(({ patient, path, isDeleted }) => ({
        ...{ PAT_CLE: patient, DOC_FIC: path.replace(/\.\w+$/, ''), DOC_EXT: path.split('.').at(-1) },
        ...{ DOC_DCRE: '2024-05-06', '*': isDeleted },
      })),
    );
  },
  // A document and its patient are in two tables, joined by the row's position plus 1. Both must
  // therefore be made from the same rows in the same order.
  medipro(folder, people, rows) {
    writeMediproSample(folder, 'csv', { doctors, people });
    writeTables(folder, 'csv', {
      ext_docs: rows.map(({ path, isDeleted }, id) => ({
        ...{ id_ext_document: id + 1, nom_originale: path, Date_Doc: '06/05/2024', supprimer: !!isDeleted },
      })),
      nn_docs_attach: rows.map(({ patient }, id) => ({
        ...{ DOCUMENT_ID_: id + 1, TABLE_ID_: 1, FICHE_ID_: patient, PATIENT_ID_: patient },
      })),
    });
  },
  async praxis(folder, people, rows) {
    await writePraxisSample(folder, { doctors, people });
    // The sample's own files would otherwise be indexed along with those of the test.
    rmSync(join(folder, 'Documents'), { recursive: true });
    // The deleted mark of a row isn't written here, so tests that need one must leave Praxis out.
    const Dsf = rows.map(({ patient, path }, id) => ({
      ...{ REFPAT: `P0000${patient}`, DSFDATE: '2024-05-06', UID: String(id), DSFDATA: path },
    }));
    writeParadoxTables(join(folder, 'Data'), { Dsf });
  },
  gecamed(folder, people, rows) {
    writeGecamedSample(folder, 'dump', { doctors, people });
    const dump = join(folder, 'gecamed.pgdump');
    // The paths are handed out in the order in which the dump lists its documents, without a look
    // at the row's patient or deleted mark. There must be at least as many rows as matches, or
    // reading `path` of undefined throws.
    const next = rows.values();
    // Backslashes are doubled because the dump's text format uses them as escapes; "\N" stands for
    // null there.
    const written = readFileSync(dump, 'utf8').replace(
      /\d+\.txt\tRapport\.txt/g,
      () => `${next.next().value!.path.replaceAll('\\', '\\\\')}\t\\N`,
    );
    writeFileSync(dump, written);
    rmSync(join(folder, 'gecamed.fileszip'));
  },
};

async function replaceDbf(path: string, rows: Parameters<typeof writeDbf>[1]) {
  rmSync(path);
  await writeDbf(path, rows);
}

const reasons = (records: readonly { kind: string }[]) =>
  records.flatMap((record) => (record.kind === 'left-out' ? (record as LeftOut).because : []));

describe.each(Object.keys(programs))('of two patients in %s', (key) => {
  /** What each of them gets: the place of her file in the folder, or why it stays behind. */
  async function documentsOf(rows: Row[], files: string[], cards = [anna, rosa]) {
    const folder = temporaryFolder();
    await programs[key]!(
      folder,
      cards.map((card) => ({ card, doctor: 0 })),
      rows,
    );
    // Each file contains its own place, so no two have the same content and none can pass as a
    // copy of another.
    for (const file of files) {
      mkdirSync(dirname(join(folder, file)), { recursive: true });
      writeFileSync(join(folder, file), `%PDF-1.4 ${file}`);
    }
    const source = importSources.find((each) => each.key === key)!;
    // Gives one list per patient, in the order of the cards. Records other than files and those
    // left behind are dropped.
    return readExport(source, await stage(source, folder), everythingOf(source)).map(({ records }) =>
      records.flatMap((record) => {
        if (record.kind === 'left-out') return record.because;
        return record.kind === 'file' && 'path' in record.file ? relative(folder, record.file.path) : [];
      }),
    );
  }
  // The same file name twice; only the folder tells whose it is.
  const own = [
    { patient: 1, path: 'C:\\DOCS\\1\\scan.pdf' },
    { patient: 2, path: 'C:\\DOCS\\2\\scan.pdf' },
  ];

  test('each gets her own document, and never the other one’s', async () => {
    const [first, second] = ['DOCS/1/scan.pdf', 'DOCS/2/scan.pdf'];
    expect(await documentsOf(own, [first!, second!])).toEqual([[first], [second]]);
    // Rosa's record agrees with the remaining file over three parts, "DOCS/2/scan.pdf", and Anna's
    // over the name alone. So it isn't free for Anna, whose document counts as missing.
    expect(await documentsOf(own, [second!])).toEqual([['file-missing'], [second]]);
    expect(await documentsOf(own, [first!])).toEqual([[first], ['file-missing']]);
  });

  test('nobody gets what a scanner has written over the page before', async () => {
    // Both records write the same path and one file is there, so it can't be told whose page it
    // holds.
    const scans = [1, 2].map((patient) => ({ patient, path: 'C:\\SCANS\\Scan1.pdf' }));
    const [first, second] = await documentsOf(scans, ['Scan1.pdf']);
    expect(first).toEqual(['file-of-others']);
    expect(second).toEqual([key === 'praxis' ? 'other-person' : 'file-of-others']);
  });

  // Praxis leaves it with the first of them.
  test.skipIf(key === 'praxis')('a file goes to both only if they write the same path', async () => {
    // The leaflet goes to both, but a bare "scan.pdf" to neither, unless both cards are of the
    // same person.
    const same = (path: string) => [1, 2].map((patient) => ({ patient, path }));
    expect(await documentsOf(same('DOCS\\leaflet.pdf'), ['leaflet.pdf'])).toEqual([
      ['leaflet.pdf'],
      ['leaflet.pdf'],
    ]);
    const nobody = [['file-of-others'], ['file-of-others']];
    expect(await documentsOf(same('scan.pdf'), ['scan.pdf'])).toEqual(nobody);
    // The paths differ in their folders, and the file lies in neither. Both agree with it over the
    // name alone, so neither has the better claim.
    expect(await documentsOf(own, ['scan.pdf'])).toEqual(nobody);
    // Two cards of one person.
    expect(await documentsOf(same('scan.pdf'), ['scan.pdf'], [anna, anna])).toEqual([
      ['scan.pdf'],
      ['scan.pdf'],
    ]);
  });

  // The exact name is tried before any other ending, so each record finds its own picture although
  // the other would do as a substitute.
  test.skipIf(key === 'gecamed')('two pictures that differ only in their ending both come', async () => {
    const pictures = ['scan.jpg', 'scan.jpeg'];
    const rows = pictures.map((path) => ({ patient: 1, path }));
    expect(await documentsOf(rows, pictures)).toEqual([pictures, []]);
  });

  test.skipIf(key === 'gecamed' || key === 'praxis')(
    'a deleted record only keeps what lies in its own folder',
    async () => {
      const [misfiled, right] = [{ patient: 1, isDeleted: true }, { patient: 2 }];
      const rows = (one: string, other: string) => [
        { ...misfiled, path: one },
        { ...right, path: other },
      ];
      // The deleted record yields nothing for its patient, and it doesn't keep the other one from
      // getting the file.
      expect(await documentsOf(rows('scan.pdf', 'scan.pdf'), ['scan.pdf'])).toEqual([[], ['scan.pdf']]);
      // Here the deleted record writes the file's whole place, folder included. The file stays
      // with it, and the bare name of the other patient finds nothing.
      expect(await documentsOf(rows('DOCS\\1\\scan.pdf', 'scan.pdf'), ['DOCS/1/scan.pdf'])).toEqual([
        [],
        ['file-missing'],
      ]);
    },
  );
});

// The last column says whether patient "0" gets the file. Accents, case and a missing title make
// no difference between titles; two days for one patient suggest that the file was written over.
test.each<[string, Partial<NamedFile>[], boolean]>([
  ['the same leaflet', [{ title: 'Diabète', day: '1' }, { title: 'DIABETE', day: '2' }, { day: '3' }], true],
  ['different titles', [{ title: 'IRM genou' }, { title: 'Labo' }], false],
  ['pages of several days for one patient', [{ day: '1' }, { day: '2' }, { patient: '0', day: '3' }], false],
])('of %s under one path, everybody gets the file: %#', async (_, records, isShared) => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, 'feuille.pdf'), 'x');
  const db = new Database(':memory:');
  const names = ['C:\\DOCS\\feuille.pdf'];
  // The position serves as the patient unless the record names one, so in the last case the first
  // and third records both belong to "0".
  const files = records.map((record, index) => ({ patient: String(index), names, ...record }));
  // Must come before the index, which notes for each file, while it is written, the record that
  // agrees with it best.
  listNamedFiles(db, files, () => []);
  await indexDocuments(db, folder);
  expect(typeof findDocument(db, names, '0') !== 'string').toBe(isShared);
});

test('nobody gets a document out of another patient’s ZIP file', async () => {
  const folder = temporaryFolder();
  const people = [anna, rosa].map((card) => ({ card, doctor: 0 }));
  writeGecamedSample(folder, 'xml', { doctors, people });
  const gecamed = importSources.find(({ key }) => key === 'gecamed')!;
  // Relies on the sorted names putting Anna's export before Rosa's.
  const [ofAnna, ofRosa] = readdirSync(folder)
    .filter((name) => name.endsWith('.xml'))
    .sort();
  const nameIn = (file: string) => /\d+\.txt/.exec(readFileSync(join(folder, file), 'utf8'))![0];
  const written = readFileSync(join(folder, ofAnna!), 'utf8');
  // Anna's export now names the file that lies in Rosa's archive.
  writeFileSync(join(folder, ofAnna!), written.replace(nameIn(ofAnna!), nameIn(ofRosa!)));
  const [first, second] = readExport(gecamed, await stage(gecamed, folder), everythingOf(gecamed));
  // A file in a patient's own archive is found only through its holder, so for Anna it is missing
  // rather than ambiguous.
  expect(reasons(first!.records)).toEqual(['file-missing']);
  expect(second!.records.filter(({ kind }) => kind === 'file')).toHaveLength(1);
});

test('a name is found however its accents are written, and with another ending only if the exact one isn’t there', async () => {
  const folder = temporaryFolder();
  // The accents are stored as separate characters here, while the search below writes them
  // composed and with other capitals.
  for (const name of ['Échographie rénale.pdf'.normalize('NFD'), 'a.jpg', 'a.jpeg', 'b.JPEG', 'c.tiff'])
    writeFileSync(join(folder, name), name);
  const db = new Database(':memory:');
  await indexDocuments(db, folder);
  // "a.jpeg" and "a.jpg" are both there and each finds itself. "b.jpg" and "c.tif" fall back on
  // "b.JPEG" and "c.tiff", and "d.jpg" has nothing to fall back on.
  const found = ['échographie Rénale.pdf', 'a.jpeg', 'a.jpg', 'b.jpg', 'c.tif', 'd.jpg'].map((name) => {
    const document = findDocument(db, [name], null);
    // Composed again, as the index returns the name the way the disk has it.
    return typeof document === 'string' ? document : document.file.name.normalize();
  });
  expect(found).toEqual(['Échographie rénale.pdf', 'a.jpeg', 'a.jpg', 'b.JPEG', 'c.tiff', 'file-missing']);
});

test('files of one name and size in two archives are the same only with the same content', async () => {
  const folder = temporaryFolder();
  const pack = (archive: string, files: Record<string, string>) =>
    writeFileSync(
      join(folder, archive),
      zipSync(Object.fromEntries(Object.entries(files).map(([name, text]) => [name, strToU8(text)]))),
    );
  // "Anna" and "Rosa" are both four bytes long, so the size can't tell the two scans apart and the
  // checksum has to.
  pack('a.zip', { 'scan.txt': 'Anna', 'copy.txt': 'Jos' });
  pack('b.zip', { 'scan.txt': 'Rosa', 'copy.txt': 'Jos' });
  const db = new Database(':memory:');
  await indexDocuments(db, folder);
  expect(findDocument(db, ['scan.txt'], null)).toBe('file-ambiguous');
  // Both copies hold "Jos" and count as one document. Which archive it is taken from is left open.
  expect(findDocument(db, ['copy.txt'], null)).toMatchObject({ file: { entry: 'copy.txt', size: 3 } });
});
