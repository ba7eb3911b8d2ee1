/*
 * Turns a record of an export into rows of a patient, in two steps. For files and laboratory
 * results, storeBytes first reads the bytes, which may wait on a drive, and returns a prepared
 * document. The writer under the record's kind then gets that document as `stored` and inserts it
 * without waiting, so it can run inside a transaction. The other kinds skip the first step and are
 * written from the record alone. Texts, medicines, visits and documents carry the batch id of
 * their run.
 */
import type { MedicationBlock } from '#shared/records/chronic-lists.ts';
import type { DoctorData } from '../../core/database.ts';
import { type PreparedDocument, prepareDocument } from '../../files/files.ts';
import { prepareDelivery } from '../../labs/labs.ts';
import { insertMedicationsList, insertText } from '../../prescriptions/prescriptions.ts';
import {
  addImportedText,
  type FixedDataHome,
  homeOfImportedText,
  importChronicTreatmentList,
  insertConsultationData,
  memos,
} from '../../record/record.ts';
import { readImportFile } from '../documents.ts';
import type { ImportRecord, MedicineLine } from '../source.ts';
import { fixedTypeOf, type Lookups } from './lookups.ts';

/** What the writing of a record needs besides the record. */
export interface Writing {
  here: DoctorData;
  patientId: number;
  batchId: number;
  lookups: Lookups;
  /** Keeps a text for the patient's home at a colleague's, whose database has a transaction of its own. */
  writeAt(home: FixedDataHome, type: number, text: string): void;
}

/**
 * Narrows the union to one kind, so that each writer below sees the fields of its own records and
 * a new kind without a writer doesn't compile.
 */
type Of<Kind extends ImportRecord['kind']> = Extract<ImportRecord, { kind: Kind }>;

/** Writes a record through the functions that its owners use. Returns false if the patient has it already. */
export const recordWriters: {
  [Kind in ImportRecord['kind']]: (writing: Writing, record: Of<Kind>, stored?: Stored) => unknown;
} = {
  visit: ({ here, patientId, batchId, lookups }, { at, texts, accident }) =>
    insertConsultationData(here, patientId, {
      data: lookups.visitData(texts),
      createdAt: at,
      accidentNr: accident?.number,
      accidentDate: accident?.date,
      batchId,
    }) !== null,
  text: (writing, record) => writeText(writing, record),
  medicines: (
    { here, patientId, batchId },
    { at, lines, attachedText, validUntil, accident, isDateUnknown },
  ) =>
    insertMedicationsList(here, patientId, {
      ...headOf({ at, validUntil, accident, batchId }),
      medicationBlocks: lines.map(blockOf),
      attached_text: attachedText,
      isDateUnknown,
    }),
  'chronic-list'({ here, patientId }, { name, versions }) {
    // Taking the first version apart proves to the type checker that the list isn't empty. Without
    // versions, `first` is undefined and nothing is written.
    const [first, ...later] = versions.map(({ date, lines }) => ({ date, blocks: lines.map(blockOf) }));
    return first && importChronicTreatmentList(here, patientId, { name, versions: [first, ...later] });
  },
  'fixed-text'({ here, patientId, writeAt }, { type, text }) {
    const typeId = fixedTypeOf(here.db, type);
    const home = homeOfImportedText(here, patientId, typeId);
    // A home in this database is written at once, within the current transaction. For a
    // colleague's, true is returned before his database has been touched.
    if (home.doctor === here.doctor) return addImportedText(home, typeId, text);
    writeAt(home, typeId, text);
    return true;
  },
  memo({ here, patientId }, { at, text }) {
    // Spacing doesn't count but capitals do: "Appeler  la fille" is the same memo as "Appeler la
    // fille", "appeler la fille" is another.
    const isSame = (memo: { text: string | null }) => comparable(memo.text) === comparable(text);
    if (!text.trim() || memos.list(here.db, [patientId]).some(isSame)) return false;
    return memos.insert(here, patientId, { text, created_at: at, updated_at: at });
  },
  // Without a prepared document, the fallback is written as an ordinary text. If that is missing
  // too, the empty text makes writeText return false.
  file: (writing, record, stored) =>
    stored
      ? stored.insert({ patient: writing.patientId })
      : writeText(writing, { at: record.at, text: record.fallback ?? '' }),
  'lab-result'({ here, patientId }, { title, comments }, stored) {
    // There is no fallback here: the caller must pass what storeBytes has prepared, or this
    // throws.
    const { id, changed } = stored!.insert({ patient: patientId }) as { id: number | null; changed: boolean };
    // A delivery that changes nothing leaves the title and description of the stored file alone.
    if (changed && (title || comments))
      here.db.run`UPDATE files SET title = ${title}, description = ${comments} WHERE id = ${id}`;
    return changed;
  },
};

type Stored = PreparedDocument<unknown>;

/**
 * Also serves files that only have a fallback, which is why everything but the date and the text
 * may be absent.
 */
function writeText(
  { here, patientId, batchId }: Writing,
  record: Pick<Of<'text'>, 'at' | 'text'> & Partial<Of<'text'>>,
) {
  const { at, text, isLetter, isAnalysis, validUntil, accident } = record;
  if (!text.trim()) return false;
  return insertText(here, patientId, {
    ...headOf({ at, validUntil, accident, batchId }),
    text,
    is_letter: isLetter,
    is_analys: isAnalysis,
  });
}

/**
 * The columns that texts and medication lists share. Without an accident, its date and number stay
 * undefined.
 */
const headOf = ({
  at,
  validUntil,
  accident,
  batchId,
}: Pick<Of<'text'>, 'at' | 'validUntil' | 'accident'> & { batchId: number }) => ({
  created_at: at,
  valid_until: validUntil,
  incident_date: accident?.date,
  incident_number: accident?.number,
  isImport: true,
  batchId,
});

/**
 * `Number(cnsId) || null` gives null for a missing, empty, zero or non-numeric id, while "0123"
 * becomes 123.
 */
const blockOf = ({ name, instructions, cnsId }: MedicineLine): MedicationBlock => ({
  line1: name,
  line2: instructions,
  cnsId: Number(cnsId) || null,
  hideFromSearch: true,
});

const comparable = (text: string | null): string => (text ?? '').replace(/\s+/g, ' ').trim();

/** Puts the bytes of a document on disk, before the transaction that names them. Other records have none. */
export async function storeBytes(
  here: DoctorData,
  record: ImportRecord,
  batchId: number,
): Promise<PreparedDocument<unknown> | undefined> {
  if (record.kind === 'file') {
    const { title, description, at } = record;
    return prepareDocument(here, {
      source: 'import',
      parts: [await readImportFile(record.file)],
      details: { title, description, createdAt: at },
      isImport: true,
      batchId,
    });
  }
  // The remaining kinds leave here without any reading.
  if (record.kind !== 'lab-result') return undefined;
  const { name, at, xml, pdf } = record;
  // The XML is either the content itself, as a string, or a file of the export that is still to be
  // read.
  const bytes = typeof xml === 'string' ? Buffer.from(xml) : (await readImportFile(xml)).bytes;
  // Without a PDF, the spread adds no `document` key at all. With one, `type` comes after the
  // file's own fields and so wins over them.
  return prepareDelivery(here, {
    xml: { name, bytes, arrivedAt: at },
    ...(pdf && { document: { ...(await readImportFile(pdf)), type: 'pdf', arrivedAt: at } }),
    contentType: LAB_RESULT,
    silent: true,
    batchId,
  });
}

/** The label of lab results, which every practice has. */
const LAB_RESULT = 1;
