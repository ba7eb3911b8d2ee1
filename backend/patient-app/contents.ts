/*
 * Decides whether a row of the practice's database has a copy in the patient app, and what that
 * copy holds. `readOriginal` reads only the database and returns the patient, the category and a
 * version, so a caller can compare versions before it asks for the content. Files are looked up on
 * disk only in `content()`, while prescriptions are built whole at once and hashed. The document
 * itself goes into the `sealed` part, and `open` holds only details such as its type or extension.
 */
import { extname } from 'node:path';
import type { MobileDocumentCategory } from '#shared/files/mobile-categories.ts';
import { personOfReport } from '#shared/labs/person.ts';
import { readMeta } from '#shared/prescriptions/prescription.ts';
import { sha256Hex } from '../core/data/sha256.ts';
import { type DoctorData, sql } from '../core/database.ts';
import { type FileRow, getFileData, resolveStoredFile } from '../files/files.ts';
import { SEVERAL_PEOPLE, storedLabReport } from '../labs/labs.ts';
import { getAnalysesList } from '../letters/letters.ts';
import { getMedicationsList, texts } from '../prescriptions/prescriptions.ts';
import type { Content, Shelf } from './service.ts';

/** The tables whose rows have copies in the patient app. */
export const copiedTables = ['files', 'medications_list', 'analyses_list', 'texts'] as const;
export type CopiedTable = (typeof copiedTables)[number];

/** What a row's copy should be. */
export interface Original {
  patientId: number;
  category: MobileDocumentCategory;
  /** Changes with the content. */
  version: string;
  /** Null if there is nothing to send, such as a lab result without values. */
  content(): Content | Promise<Content | null>;
}

/**
 * Three tables share the shelf `prescriptions`, so there the open `type` tells which table a copy
 * belongs to.
 */
export const shelfOf = (table: CopiedTable): Shelf => (table === 'files' ? 'files' : 'prescriptions');

/** What asks for a copy again without its content. */
export const emptyContent = (table: CopiedTable): Content => ({
  open: { encrypted_data: null, ...(table !== 'files' && { type: types[table] }) },
  sealed: {},
});
/**
 * Sent with a copy and also when it is asked for again without content, so both name the same
 * type.
 */
const types = { medications_list: 'medication', analyses_list: 'analysis', texts: 'text' } as const;

/** Returns null for a row that is gone, or that isn't for the patient. */
export function readOriginal(here: DoctorData, table: CopiedTable, id: number): Original | null {
  return table === 'files' ? readFile(here, id) : readPrescription(here, table, id);
}

/**
 * A file whose source is missing here gets no copy, so a new entry starts the copying of such
 * files.
 */
const categoriesOfSources: Record<string, MobileDocumentCategory> = {
  scan: 'scans',
  upload: 'uploads',
  regibox: 'regiboxPdf',
  remarkable: 'remarkable',
};

function readFile({ db, doctor }: DoctorData, id: number): Original | null {
  const row = getFileData(db, id);
  const category = categoriesOfSources[row?.source ?? ''];
  if (!row?.patient_id || !row.uuid || !category) return null;
  const { patient_id: patientId, uuid: version } = row;
  // Comes before the check of `parent_id`, since such an xml row can be the twin of a printed
  // report and would be dropped there.
  if (row.source === 'regibox' && row.type === 'xml') {
    return {
      ...{ patientId, version, category: 'regiboxLabData' },
      async content() {
        const report = await storedLabReport(doctor, row);
        if (!report?.sections.length || !personOfReport(report)) return null;
        return {
          open: { file_extension: 'xml', has_lab_content: true },
          sealed: { encrypted_content: { text: JSON.stringify(report) } },
        };
      },
    };
  }
  // The twins of other documents hold what was derived from them.
  if (row.parent_id) return null;
  return {
    ...{ patientId, version, category },
    async content() {
      const path = await resolveStoredFile(doctor, row);
      if (!path || (row.source === 'regibox' && (await showsSeveralPersons({ db, doctor }, id)))) return null;
      return { open: { file_extension: extensionOf(row, path) }, sealed: { encrypted_data: { path } } };
    },
  };
}

/** A laboratory's file may hold several patients' values, and its printed pages then show them too. */
async function showsSeveralPersons({ db, doctor }: DoctorData, id: number): Promise<boolean> {
  if (db.value`SELECT 1 FROM files WHERE id = ${id} AND regibox_person = ${SEVERAL_PEOPLE}`) return true;
  const xmlId = db.value<number>`SELECT id FROM files WHERE parent_id = ${id} AND type = 'xml'`;
  const report = xmlId ? await storedLabReport(doctor, getFileData(db, xmlId)!) : null;
  // A report without a person counts as one of several people. Without a report the answer is
  // false, and the file is sent.
  return report !== null && !personOfReport(report);
}

/**
 * The path's ending wins over the stored type: `a.PDF` gives `pdf`. An ending with other
 * characters, as in `a.tar-gz`, gives null.
 */
function extensionOf({ type }: FileRow, path: string): string | null {
  const extension = (extname(path).slice(1) || type || '').toLowerCase();
  return /^[a-z0-9]{1,10}$/.test(extension) ? extension : null;
}

function readPrescription({ db }: DoctorData, table: CopiedTable, id: number): Original | null {
  if (table === 'texts') {
    const row = texts.get(db, id);
    const meta = readMeta(row?.meta);
    // A letter is for a colleague, and an attached text goes with its medicines.
    if (!row || row.is_letter || meta.attached_to_medication_id) return null;
    const { text, is_letter, is_analys } = row;
    return prescription(row, 'texts', 'texts', { meta, text, is_letter, is_analys });
  }
  // The list functions below take patients, not list ids, so the owner is looked up first and the
  // patient's lines are then filtered by list. A list without lines has no copy.
  const patientId = db.value<number>`SELECT patient_id FROM ${sql.named(table)} WHERE id = ${id}`;
  if (!patientId) return null;
  if (table === 'medications_list') {
    const lines = getMedicationsList(db, [patientId]).filter((line) => line.medication_list_id === id);
    const [first] = lines;
    if (!first) return null;
    // The attached text itself takes the place of its id, so an edit of that text changes this
    // version too. If the text is gone, `attached_text` is undefined and JSON leaves it out.
    const { attached_text_id: textId, ...meta } = readMeta(first.meta);
    const attached_text = typeof textId === 'number' ? texts.get(db, textId)?.text : undefined;
    const head = {
      ...{ id, patient_id: patientId, created_at: first.medication_created_at },
      incident_date: first.medication_incident_date,
      incident_number: first.medication_incident_number,
    };
    return prescription(head, 'medications_list', 'medications', {
      meta: { ...meta, attached_text },
      details: lines.map(({ extra_name, full_name, instructions }) => ({
        medication_name: extra_name ?? full_name,
        instructions,
      })),
    });
  }
  const lines = getAnalysesList(db, [patientId]).filter((line) => line.analyse_list_id === id);
  const [first] = lines;
  if (!first) return null;
  const head = {
    ...{ id, patient_id: patientId, created_at: first.analyse_created_at },
    incident_date: first.analyse_incident_date,
    incident_number: first.analyse_incident_number,
  };
  // Of the meta only `valid_until` is taken, so a change to its other fields leaves the version as
  // it was.
  return prescription(head, 'analyses_list', 'analyses', {
    meta: { valid_until: readMeta(first.analyse_list_meta).valid_until },
    details: lines.map(({ code_id, code, label }) => ({ cns_code_id: code_id, code, label })),
  });
}

interface Head {
  id: number;
  patient_id: number;
  created_at: string | null;
  incident_date: string | null;
  incident_number: string | null;
}

function prescription(
  { id, patient_id: patientId, created_at, incident_date, incident_number }: Head,
  table: keyof typeof types,
  category: MobileDocumentCategory,
  { meta, ...own }: { meta: object; [field: string]: unknown },
): Original {
  const type = types[table];
  // `meta` becomes a string within the JSON text, so whoever reads the copy has to parse twice.
  const head = { type, id, created_at, incident_date, incident_number, meta: JSON.stringify(meta) };
  // This text is both hashed and sent, so version and content belong together. The order of fields
  // and lines counts: reordering them gives unchanged rows a new version.
  const text = JSON.stringify({ ...head, ...own });
  return {
    ...{ patientId, category, version: sha256Hex(text) },
    content: () => ({ open: { type }, sealed: { encrypted_data: { text } } }),
  };
}
