/*
 * Turns the rows of laboratory results, imaging and specialist's reports, and the files that hang
 * on them, into import records. documentRecord handles one row: it works out a day, a title and
 * text, sends the files through writeScans and attachments, and writes a text record for what they
 * don't carry. The generators for files yield their records and also return whether there was a
 * file; that answer decides how much text documentRecord still writes. patientAttachments takes
 * the files that hang on no record of their own and shares attachedDocument with attachments.
 */
import { printedDay } from '#shared/dates.ts';
import {
  blockText,
  cleanText,
  entryDay,
  importDay,
  joinBlocks,
  joinLines,
  labelled,
  recordId,
  textOrRtf,
  titleText,
  valueText,
} from '#shared/imports/values.ts';
import { fold } from '#shared/text.ts';
import type { Database } from '../../core/database.ts';
import { fileRecord } from '../documents.ts';
import { fileNameIn } from '../named-files.ts';
import type { ImportRecord, LeftOut, NamedFile } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { namesOf } from './files.ts';
import { scanName, textRecord } from './papers.ts';
import { idColumn, type RecordTable, recordTables, rowsOf } from './store.ts';

type Converted = Generator<ImportRecord | LeftOut>;
type DocumentTable = 'biologie' | 'radio' | 'cr_specialiste';

/** What a record is called without a title of its own. */
const titles: Record<DocumentTable, string> = {
  biologie: 'Résultats de laboratoire',
  radio: 'Imagerie médicale',
  cr_specialiste: 'Rapport de spécialiste',
};
const SCAN_TITLE = 'Document scanné';

/**
 * One file to write. `names` holds the names it may lie under, and writeScans reports it by the
 * first that isn't empty.
 */
interface Scan {
  reference: string;
  names: NamedFile['names'];
  title: string;
  description: string;
}

/** A laboratory's, imaging or specialist's record: its files, and its text where it says more than they do. */
export function* documentRecord(
  db: Database,
  table: DocumentTable,
  row: StagedRow,
  ref: string,
  withFiles = true,
): Converted {
  const days = recordTables[table].days.map((column) => importDay(row[column]));
  // The first column with a readable day wins, so the order of `days` in recordTables counts.
  const day = days.find(Boolean) ?? null;
  if (table === 'biologie') {
    const entries = datedEntries(row);
    // datedEntries gives either nothing or an undated piece plus at least one dated one, so a
    // single dated line is enough to get here.
    if (entries.length > 1) {
      yield* datedLabTexts(db, row, ref, day, entries);
      // The text has already gone out in records of its own, so the files get an empty head and
      // don't repeat it.
      if (withFiles) yield* attachments(db, table, row, day, noHead);
      return;
    }
  }
  const { title, isTyped, blocks, lines } = partsOf(db, table, row, day);
  const scans: Scan[] = [];
  // `texte` holds either a file name or a report. partsOf makes the same test and blanks the text
  // then, so that a file name isn't printed as a finding.
  const imaging = table === 'radio' ? scanName(row.texte) : null;
  if (imaging)
    scans.push({
      reference: `${ref}:scan`,
      names: [imaging],
      title: titleText(row.libelle) || SCAN_TITLE,
      description: joinLines(lines),
    });
  if (table === 'radio')
    for (const photo of rowsOf(db, 'photos', 'DOC_ID', row.id_radiologie ?? null))
      if (valueText(photo.nom_fichier))
        scans.push({
          reference: `photos:${photo.id_photo}`,
          names: [valueText(photo.nom_fichier)],
          title: titleText(photo.titre) || title,
          description: joinLines(lines),
        });
  const text = joinBlocks([...blocks, joinLines(lines)]);
  const asText = {
    isLetter: true,
    countedAs: table === 'biologie' ? 'labResults' : 'scannedDocuments',
  } as const;
  // What only names its files needs no text beside them.
  const says = isTyped || text ? joinBlocks([title, text]) : '';
  // The scans come first and carry `says` as their fallback. Without `withFiles` neither generator
  // runs, and the whole text becomes a record below.
  const hasFile = withFiles && (yield* writeScans(db, scans, row.PATIENT_ID_, day, says));
  const attached =
    withFiles && (yield* attachments(db, table, row, day, { title, isTyped, text: joinLines(lines) }));
  // Without a file, everything goes into one text record. With one, `lines` already stand in the
  // description of each file, so just the longer blocks get a record beside it.
  if (!hasFile && !attached) yield* textRecord(ref, title, day, says, asText);
  else if (blocks.length) yield* textRecord(ref, title, day, joinBlocks([title, ...blocks]), asText);
}

function partsOf(db: Database, table: DocumentTable, row: StagedRow, day: string | null) {
  const reported = importDay(row.date_rapport);
  // Printed only where it differs from the record's own day, which is shown anyway.
  const documentDay = reported && reported !== day ? [`Date du document : ${printedDay(reported)}`] : [];
  if (table === 'biologie') {
    const typed = titleText(row.titre);
    const remark = textOrRtf(row.Remarque);
    return {
      title: typed || titles.biologie,
      isTyped: !!typed,
      blocks: [remark, labValues(db, row)].filter(Boolean),
      lines: [],
    };
  }
  if (table === 'radio') {
    const typed = titleText(row.libelle);
    const text = scanName(row.texte) ? '' : textOrRtf(row.texte);
    // Without a typed title, a text of one line has become the title and is dropped from the
    // blocks, else it would appear twice. A text with a line break is kept whole.
    return {
      title: typed || titleText(text) || titles.radio,
      isTyped: !!(typed || text),
      blocks: [typed || text.includes('\n') ? text : '', textOrRtf(row.remarque)].filter(Boolean),
      lines: documentDay,
    };
  }
  const typed = titleText(row.resume);
  const text = textOrRtf(row.texte);
  const doctor = [row.medecin_nom, row.medecin_fonction].map(valueText).filter(Boolean).join(' — ');
  // `isTyped` depends on `resume` alone here. A text that begins with "bon pour", in capitals or
  // not, is left out, but the doctor's lines stay.
  return {
    title: typed || titles.cr_specialiste,
    isTyped: !!typed,
    blocks: [/^bon pour/i.test(text) ? '' : text].filter(Boolean),
    lines: [
      ...documentDay,
      labelled('Médecin', doctor),
      blockText(row.medecin_adresse),
      labelled('Remarque', textOrRtf(row.remarque)),
    ].filter(Boolean),
  };
}

function labValues(db: Database, row: StagedRow): string {
  return joinLines(
    rowsOf(db, 'nn_biologie', 'BIOLOGIE_ID_', row.id_biologie ?? null).map((value) => {
      // Gives lines such as "Glucose : 95". The numeric column goes before the written one, a
      // value without a known type stands alone, and one without either value gives an empty
      // string.
      const [type] = rowsOf(db, 'type_biologies', 'id_type_biologie', value.TYPE_BIOLOGIES_ID_ ?? null);
      const text = valueText(value.Valeur_num) || valueText(value.Valuer_text);
      return text && [valueText(type?.nom), text].filter(Boolean).join(' : ');
    }),
  );
}

/** Some doctors collect years of results in one remark, each beginning with its date. */
function datedEntries(row: StagedRow): { day: string | null; text: string }[] {
  const remark = blockText(row.Remarque);
  // A date counts at the start of a line, not within a sentence. One that entryDay can't read
  // starts no entry, and its line stays in the piece before.
  const starts = Array.from(
    remark.matchAll(/^\s*(\d{1,2}\/\d{1,2}\/\d{2,4})\b/gm),
    ({ index, 1: written }) => ({
      index,
      day: entryDay(written),
    }),
  ).filter(({ day }) => day);
  if (!starts.length) return [];
  // Each piece runs to the next date, the last one to the end. "Stable", "1/2/20 Hb 12" and
  // "5/3/20 Hb 13" on three lines give an undated "Stable" and two dated entries that keep their
  // written date.
  const pieces = starts.map(({ index, day }, at) => ({
    day,
    text: remark.slice(index, starts[at + 1]?.index).trim(),
  }));
  // The undated piece is there even when empty, because datedLabTexts takes the first element as
  // what came before the dates.
  return [{ day: null, text: remark.slice(0, starts[0]!.index).trim() }, ...pieces];
}

function* datedLabTexts(
  db: Database,
  row: StagedRow,
  ref: string,
  day: string | null,
  [before, ...entries]: ReturnType<typeof datedEntries>,
): Converted {
  const heading = titles.biologie;
  // What has no date of its own, the opening text and the values in the tables, goes under the
  // plain `ref` on the record's day.
  const rest = joinBlocks([before!.text, labValues(db, row)]);
  const asText = { isLetter: true, countedAs: 'labResults' } as const;
  yield* textRecord(ref, heading, day, rest && joinBlocks([heading, rest]), asText);
  // Numbered from 1, as in `ref:1` and `ref:2`, so that no entry shares the reference of the
  // undated text. The numbers follow the order in the remark.
  for (const [index, entry] of entries.entries())
    yield* textRecord(`${ref}:${index + 1}`, heading, entry.day, joinBlocks([heading, entry.text]), asText);
}

/** What the record says of the files that hang on it. */
interface Head {
  title: string;
  /** Somebody has typed the title; else it only names the kind of record. */
  isTyped: boolean;
  /**
   * Added at the end of each file's description.
   */
  text: string;
}
const noHead: Head = { title: '', isTyped: false, text: '' };

/** The files that hang on a record. Returns whether there was one. */
export function* attachments(
  db: Database,
  table: 'biologie' | 'radio' | 'cr_specialiste' | 'comptes_rendus',
  row: StagedRow,
  day: string | null,
  head: Head,
): Generator<ImportRecord | LeftOut, boolean> {
  const id = row[idColumn(table)];
  // `is_on_record` here and its negation in patientAttachments divide the places between the two,
  // so that neither writes the other's.
  const documents = db.all<StagedRow>`SELECT document.* FROM own_attachments AS place
    JOIN own_ext_docs AS document ON id_ext_document = place.document
    WHERE place.source = ${table} AND record = ${id} AND is_on_record ORDER BY row_number`;
  for (const document of documents)
    yield* attachedDocument(db, document, row.PATIENT_ID_, day ?? importDay(document.Date_Doc), head);
  // Counts the documents that hang here, even if writeScans didn't find their files.
  return documents.length > 0;
}

/**
 * The files that hang on the patient, or on a record that keeps none. They belong to whoever wrote the record, else to the
 * patient's doctor: often, the secretary has scanned them.
 */
export function* patientAttachments(
  db: Database,
  patient: string,
  takes: (author: string | null) => boolean,
): Converted {
  const documents = db.all<StagedRow>`SELECT document.*, place.source AS place, place.record
    FROM own_attachments AS place JOIN own_ext_docs AS document ON id_ext_document = place.document
    WHERE place.patient = ${patient} AND NOT is_on_record ORDER BY row_number`;
  for (const document of documents) {
    const table = document.place as RecordTable | null;
    // The record serves for its author and its day. A place without a source table has neither.
    const [record] = table ? rowsOf(db, table, idColumn(table), document.record ?? null) : [];
    const days = table ? recordTables[table].days.map((column) => importDay(record?.[column])) : [];
    // The file's own date goes first here, while attachments puts the record's day first.
    const day = importDay(document.Date_Doc) ?? days.find(Boolean) ?? null;
    if (takes(recordId(record?.DA_OWNER))) yield* attachedDocument(db, document, patient, day, noHead);
  }
}

function* attachedDocument(
  db: Database,
  document: StagedRow,
  patient: string | null | undefined,
  day: string | null,
  head: Head,
): Converted {
  const own = titleText(document.titre);
  // True for an empty title, "Scan 12", "image" or "003", but not for "Scan thorax".
  const isGeneric = /^(document|scan|image|fichier|sans titre)?\s*\d*$/i.test(own);
  const original = valueText(document.nom_originale);
  const title = head.isTyped || isGeneric ? head.title || SCAN_TITLE : own;
  // Whether the file's own title may go unmentioned. Under the typed title "Radio thorax",
  // "radio_thorax.pdf" adds nothing, but "Genou gauche" is kept as a "Fichier" line. A title used
  // as it stands matches itself.
  const isNamed = isGeneric || [title, original].some((known) => isVariant(own, known));
  const page = valueText(document.page).replace(/^0$/, '');
  const scan = {
    reference: `ext_docs:${document.id_ext_document}`,
    names: namesOf(document),
    title,
    description: cleanText(
      joinLines([
        page && `Page ${page}`,
        textOrRtf(document.remarque),
        isNamed ? '' : `Fichier : ${own}`,
        head.text,
      ]),
    ),
  };
  // No fallback is passed, because documentRecord takes care of the text itself.
  yield* writeScans(db, [scan], patient, day ?? importDay(document.date_read), '');
}

/** "Radio thorax" and "radio_thorax.pdf". */
function isVariant(one: string, other: string): boolean {
  // The extension must go before the punctuation does, else "pdf" would remain as letters of the
  // name.
  const letters = (name: string) => fold(name.replace(/\.\w{2,4}$/, '')).replace(/[^a-z0-9]/g, '');
  return letters(one) === letters(other);
}

/** Returns whether a file was found. The first one carries the record's text, in case that it can't be read. */
function* writeScans(
  db: Database,
  scans: readonly Scan[],
  patient: string | null | undefined,
  day: string | null,
  fallback: string,
): Generator<ImportRecord | LeftOut, boolean> {
  let hasFile = false;
  for (const { reference, names, title, description } of scans) {
    // Every scan gets the fallback until one gives a file, and those after it go without, so the
    // text isn't repeated over all pages.
    const record = fileRecord(
      db,
      { names, patient: patient ?? null, what: fileNameIn(names.find(Boolean) ?? '') || title },
      {
        reference,
        at: day && `${day} 00:00:00`,
        title,
        description: description || null,
        ...(!hasFile && fallback && { fallback }),
      },
    );
    hasFile ||= record.kind === 'file';
    yield record;
  }
  return hasFile;
}
