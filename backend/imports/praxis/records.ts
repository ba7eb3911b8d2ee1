import { localDay } from '#shared/dates.ts';
import { importDay, importTime, joinBlocks, joinLines, valueText } from '#shared/imports/values.ts';
import { CHRONIC_TREATMENT_TYPE } from '#shared/records/fixed-data.ts';
import type { Database } from '../../core/database.ts';
import { distinctReferences } from '../distinct-references.ts';
import { fileNameIn } from '../named-files.ts';
import { ofPeriod } from '../selection.ts';
import type { ImportChoices, ImportFile, ImportRecord, LeftOut, SourcePerson } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { blobText, type Content, documentPlainText, labXmlOf, looksLikeXml, pictureIn } from './contents.ts';
import { openDocument, ownFileOf, referencedPath } from './document-files.ts';
import { fixedTexts } from './fixed-data.ts';
import { selectionOf } from './selection.ts';
import { rowsOf } from './store.ts';

type Converted = Generator<ImportRecord | LeftOut>;

export function* praxisRecords(db: Database, person: SourcePerson, choices: ImportChoices): Converted {
  const selection = selectionOf(db, choices);
  const [patient] = rowsOf(db, 'Patients', 'PATCODE', person.reference);
  if (!patient) return;
  const context: Context = {
    db,
    patient,
    lastDay: person.lastRecordAt,
    takes: (row) => selection.takesRecord(patient.REFDOC ? row.REFDOC || patient.REFDOC : null, person),
    refer: distinctReferences(),
  };
  yield* ofPeriod(allRecords(context), choices);
  if (person.isOwn) yield* permanentRecords(patient, choices);
}

interface Context {
  db: Database;
  patient: StagedRow;
  lastDay: string | null;
  takes(row: StagedRow): boolean;
  refer(key: string): string;
}

function* allRecords(context: Context): Converted {
  const { db, patient, takes, refer } = context;
  const code = patient.PATCODE!;
  for (const row of rowsOf(db, 'Mds', 'REFPAT', code)) {
    const reference = refer(`Mds:${valueText(row.MDSDATEE)} ${valueText(row.MDSTIMEE)}`);
    if (takes(row)) yield* visit(row, { reference, ...momentOf(context, row.MDSDATEE, row.MDSTIMEE) });
  }
  for (const row of rowsOf(db, 'Dsf', 'REFPAT', code)) {
    const reference = refer(`Dsf:${row.UID || `${valueText(row.DSFDATE)} ${valueText(row.DSFTIME)}`}`);
    if (takes(row))
      yield* documents(context, row, { reference, ...momentOf(context, row.DSFDATE, row.DSFTIME) });
  }
  const reports = db.all<StagedRow>`SELECT report.* FROM own_lab_patients JOIN own_Labo AS report ON row_number = row
    WHERE patient = ${code} ORDER BY row`;
  for (const row of reports) {
    const [received, created] = [row.DATERECEIVED, row.DATECREATED];
    const reference = refer(`Labo:${row.UID || received || created || ''}`);
    if (!takes(row)) continue;
    const head = { reference, ...momentOf(context, importDay(received) ? received : created) };
    yield labResult(context, row, row.XML, head) ?? unreadable(labName(context, row));
  }
  // One at a time: pictures are large.
  const scans = db.all<StagedRow>`SELECT row_number, UID, DATEDSF, REFDOC FROM own_Scan WHERE REFPAT = ${code}
    ORDER BY row_number`;
  for (const row of scans) {
    const reference = refer(`Scan:${row.UID || valueText(row.DATEDSF)}`);
    if (takes(row)) yield* scan(db, row, { reference, ...momentOf(context, row.DATEDSF) });
  }
}

type Head = Pick<ImportRecord, 'reference' | 'at' | 'isUndated'>;

/** Without a date, a record stands at the patient's last known one. */
function momentOf(
  { lastDay }: Context,
  date: string | null | undefined,
  time: string | null | undefined = date,
): Pick<Head, 'at' | 'isUndated'> {
  const day = importDay(date);
  if (day) return { at: `${day} ${importTime(time) ?? '00:00:00'}` };
  return { at: `${lastDay ?? localDay()} 00:00:00`, isUndated: true };
}

/** Says in a text that its date is none of its own. */
const remarkOn = ({ isUndated }: Head): string => (isUndated ? '(Sans date dans Praxis)' : '');

const unreadable = (what: string): LeftOut => ({ kind: 'left-out', because: 'unreadable', what });

function* visit(row: StagedRow, head: Head): Converted {
  const [code, note] = [valueText(row.ICD10E), documentPlainText(row.NOTABENE)];
  const text = joinBlocks([documentPlainText(row.MDSDATA), note && `NB : ${note}`]);
  const texts = [
    ...(text ? [{ type: 'examination' as const, text: joinLines([remarkOn(head), text]) }] : []),
    ...(code ? [{ type: 'diagnosis' as const, text: `Diagnostic (CIM-10) : ${code}` }] : []),
  ];
  if (texts.length) yield { kind: 'visit', ...head, texts };
}

/** A row holds a text, a laboratory's report or the name of a file, and may have a file of its own beside it. */
function* documents(context: Context, row: StagedRow, head: Head): Converted {
  const { db } = context;
  const text = blobText(row.DSFDATA);
  const title = valueText(row.TITLE);
  const isLab = valueText(row.CLASSDSF).toUpperCase() === 'LAB';
  if (isLab || looksLikeXml(text)) {
    const result = labResult(context, row, text, head);
    if (result) yield result;
    else if (isLab && text) yield unreadable(labName(context, row));
    if (result || isLab) return;
  }
  const isOfReport = db.value`SELECT 1 FROM own_lab_files WHERE pdf = ${row.row_number}`;
  const path = referencedPath(text);
  if (path) {
    const file = fileNameIn(path);
    // It comes with the report.
    if (isOfReport && pdfNamed(context, path)) return;
    const first = db.get<{ row: number; patient: string }>`SELECT row, REFPAT AS patient FROM own_files
      JOIN own_Dsf ON row_number = row WHERE file = ${file} AND (path IN (${file}, ${path}) OR ${path === file})
      ORDER BY row LIMIT 1`;
    if (String(first?.row) === String(row.row_number))
      yield* externalDocument(context, row, path, title, head);
    // Nobody can tell whose it is: it stays with the first, and the report names it for the other.
    else if (first && first.patient !== context.patient.PATCODE)
      yield { kind: 'left-out', because: 'other-person', what: file };
    return;
  }
  const ownFile = ownFileOf(db, row.UID);
  if (ownFile)
    yield* externalDocument(context, row, ownFile, title, { ...head, reference: `${head.reference} file` });
  const picture = text ? null : pictureFile(row.DSFDATA, `document_${row.UID || row.row_number}`);
  if (picture) yield { kind: 'file', ...head, file: picture, title: title || null };
  const written = documentPlainText(text);
  if (written)
    yield { kind: 'text', ...head, text: joinLines([remarkOn(head), joinBlocks([title, written])]) };
}

function* externalDocument(
  context: Context,
  row: StagedRow,
  path: string,
  title: string,
  head: Head,
): Converted {
  const opened = openDocument(context.db, path, context.patient.PATCODE!);
  if ('kind' in opened) {
    yield opened;
    return;
  }
  const { content } = opened;
  if ('file' in content) yield { kind: 'file', ...head, file: content.file, title: title || null };
  else if ('text' in content)
    yield { kind: 'text', ...head, text: joinLines([remarkOn(head), joinBlocks([title, content.text])]) };
  else yield labResult(context, row, content.labXml, head) ?? unreadable(fileNameIn(path));
}

const labName = ({ patient }: Context, row: StagedRow): string =>
  `labo_praxis_${patient.PATCODE}_${row.UID ?? ''}.xml`;

/** The report with its PDF, or null for anything else than a report. */
function labResult(context: Context, row: StagedRow, content: Content, head: Head): ImportRecord | null {
  const { db } = context;
  const xml = labXmlOf(content);
  if (!xml) return null;
  const name = labName(context, row);
  const named = db.value<string>`SELECT file FROM own_lab_files WHERE lab = ${row.row_number}`;
  const pdf = named && pdfNamed(context, named);
  return {
    kind: 'lab-result',
    ...head,
    name,
    xml,
    title: valueText(row.TITLE) || null,
    ...(pdf && { pdf: { ...pdf, name: name.replace(/xml$/, 'pdf') } }),
  };
}

function pdfNamed({ db, patient }: Context, path: string): ImportFile | null {
  const opened = openDocument(db, path, patient.PATCODE!);
  const file = 'content' in opened && 'file' in opened.content ? opened.content.file : null;
  return file && /\.pdf$/i.test(file.name) ? file : null;
}

function* scan(db: Database, row: StagedRow, head: Head): Converted {
  const image = db.value<Content>`SELECT IMG FROM own_Scan WHERE row_number = ${row.row_number}`;
  const file = pictureFile(image, `scan_${row.UID || row.row_number}`);
  if (file) yield { kind: 'file', ...head, file, title: 'Scan importé (Praxis)' };
}

/** The picture in a cell, under a name that says its kind. */
function pictureFile(content: Content, stem: string): ImportFile | null {
  if (!(content instanceof Uint8Array) || !content.length) return null;
  const { extension, start } = pictureIn(content) ?? { extension: 'bin', start: 0 };
  return { name: `${stem}.${extension}`, bytes: content.subarray(start) };
}

/** The fixed texts of the card, each in the doctor's type that the user has chosen for it. */
function* permanentRecords(patient: StagedRow, choices: ImportChoices): Converted {
  const undated = { at: `${localDay()} 00:00:00`, isUndated: true };
  for (const [type, text] of fixedTexts(patient, choices)) {
    const reference = `patient:${patient.PATCODE}:${type}`;
    if (type !== CHRONIC_TREATMENT_TYPE) yield { ...undated, kind: 'fixed-text', reference, type, text };
    else {
      const lines = text.split('\n').map((name) => ({ name, instructions: '', quantity: 1, cnsId: null }));
      yield {
        ...undated,
        kind: 'chronic-list',
        reference,
        name: null,
        versions: [{ date: localDay(), lines }],
      };
    }
  }
}
