/*
 * Stores and reads prescriptions of medicines: a head row in medications_list, its lines in
 * medication_details and, if wanted, a free text that is a row of its own. Heads and texts go
 * through their stores, lines through replaceLines. List and text point to each other in their
 * meta, so insert, update and delete each treat both within one transaction. The operations at the
 * end check the input and hand it to these functions.
 */
import { z } from 'zod';
import {
  groupMedications,
  type MedicationGroup,
  type MedicationsListRow,
  namedBlocks,
  readMeta,
} from '#shared/prescriptions/prescription.ts';
import type { MedicationBlock } from '#shared/records/chronic-lists.ts';
import * as field from '../core/calls/fields.ts';
import { type Database, type DoctorData, sql } from '../core/database.ts';
import { operation } from '../core/operation.ts';
import {
  byMatricule,
  byPatient,
  ensureMedicationInstruction,
  medicationBlock,
  medicationColumns,
  medicationJoins,
  patientIdsOf,
} from '../record/record.ts';
import { type LineTable, replaceLines } from './lines.ts';
import { draftsInput, type HeadBody, headInput, issue, notUploaded, prescriptionStore } from './store.ts';
import { getTexts, insertText, texts } from './texts.ts';

const lists = prescriptionStore('medications_list');
/**
 * replaceLines inserts one item after another and getMedicationsList sorts by line.id, so the
 * order of the blocks is the order shown.
 */
const details: LineTable = {
  table: 'medication_details',
  parentColumn: 'medication_list_id',
  itemColumn: 'medication_instruction_id',
};

/** A `MedicationLine` but for its parent's id, from a table called `line`. */
export const lineColumns = sql`line.id AS medication_details_id, ${medicationColumns}, medication.extra_id,
  extra.name AS extra_name, pair.num, pack.package, pack.price, pack.coverage`;

export const pairIdsOf = (here: DoctorData, blocks: readonly MedicationBlock[]) =>
  namedBlocks(blocks).map((block) => ensureMedicationInstruction(here, block));

/** The newest prescription first, its lines in the order of entry. */
export const getMedicationsList = (db: Database, patientIds: readonly number[]): MedicationsListRow[] =>
  db.all`SELECT ${lineColumns}, medication_list_id, list.patient_id, list.created_at AS medication_created_at,
      incident_number AS medication_incident_number, incident_date AS medication_incident_date, list.meta,
      list.uploaded_at, list.backend_prescription_id
    FROM medications_list AS list JOIN medication_details AS line ON medication_list_id = list.id ${medicationJoins}
    WHERE list.patient_id IN ${sql.list(patientIds)} AND list.deleted_at IS NULL ORDER BY list.id DESC, line.id`;

/** One prescription, with its attached text, as the record shows it. */
function getMedicationGroup(db: Database, id: number): MedicationGroup | undefined {
  const list = lists.get(db, id);
  if (!list) return undefined;
  const patientIds = [list.patient_id];
  // The query works by patient, so the list is read first for its patient, and the rows of other
  // prescriptions are dropped here. A list without lines gives no rows, because the lines are
  // joined.
  const rows = getMedicationsList(db, patientIds).filter((row) => row.medication_list_id === id);
  return groupMedications(rows, getTexts(db, patientIds))[0];
}

interface ListBody extends HeadBody {
  medicationBlocks: readonly MedicationBlock[];
  /** An update without it keeps the attached text. */
  attached_text?: string | null;
  /** The other program had no date for it. */
  isDateUnknown?: boolean;
}

/**
 * Leaves the parent's id open, for the store to supply when it writes the head. An update deletes
 * the former lines and inserts them anew, even unchanged ones, so a line's id may differ after an
 * edit.
 */
const linesOf =
  (here: DoctorData, { medicationBlocks }: ListBody) =>
  (id: number) =>
    replaceLines(here.db, details, id, pairIdsOf(here, medicationBlocks));

/** Returns the new prescription's id. */
export const insertMedicationsList = (here: DoctorData, patientId: number, body: ListBody): number =>
  here.db.transaction(() => {
    // The text is written first but must name its list, so it takes the id that the list is about
    // to get. This holds only if nothing else adds a list in between, hence the shared
    // transaction.
    const attached_text_id = attachText(here, patientId, lists.nextId(here.db), body);
    // False becomes undefined here, so the flag is only ever passed as true.
    return lists.insert(here, patientId, body, {
      meta: { attached_text_id, date_unknown: body.isDateUnknown || undefined },
      writeLines: linesOf(here, body),
    });
  });

function replaceMedicationsList(here: DoctorData, id: number, body: ListBody): void {
  here.db.transaction(() => {
    const list = lists.get(here.db, id);
    // Gets a value only if a new text is added. A text that is edited in place keeps its id, so
    // the link to it stays right.
    let attached_text_id: number | undefined;
    // Undefined leaves the text alone, whereas null and an empty string count as an edit: they are
    // passed on to an existing text, and add none where there is none.
    if (list && body.attached_text !== undefined) {
      const text = attachedTextOf(here.db, id);
      if (text) texts.update(here, text.id, body, { columns: { text: body.attached_text } });
      else attached_text_id = attachText(here, list.patient_id, id, body);
    }
    lists.update(here, id, body, { meta: { attached_text_id }, writeLines: linesOf(here, body) });
  });
}

function attachText(here: DoctorData, patientId: number, listId: number, body: ListBody): number | undefined {
  const {
    attached_text: text,
    created_at,
    valid_until,
    incident_date,
    incident_number,
    isImport,
    batchId,
  } = body;
  // A text of nothing but spaces or line breaks creates no row. Any other is passed on untrimmed.
  if (!text?.trim()) return undefined;
  // The text gets the same dates, incident and batch as its list, but not the medicines.
  const head = { created_at, valid_until, incident_date, incident_number, isImport, batchId };
  return insertText(here, patientId, { ...head, text }, { attached_to_medication_id: listId });
}

function attachedTextOf(db: Database, listId: number) {
  // A list that is missing, or whose meta holds no numeric link, counts as having no text.
  const { attached_text_id: textId } = readMeta(lists.get(db, listId)?.meta);
  return typeof textId === 'number' ? texts.get(db, textId) : undefined;
}

/** The attached text goes too, or it would come back as a prescription of its own. */
const deleteMedicationsList = (here: DoctorData, id: number) =>
  here.db.transaction(() => {
    // The link is in the list's meta, so the text is looked up before the list is removed.
    const text = attachedTextOf(here.db, id);
    if (text) texts.remove(here, text.id);
    return lists.remove(here, id);
  });

/** The pinned instructions, else those prescribed most often; among equals, the latest. */
function suggestMedicationInstruction(db: Database, id: number) {
  const pin = db.value<string | null>`SELECT default_instructions FROM medications WHERE id = ${id}`;
  // An empty string is a valid pin and suggests nothing on purpose. Null, which clearing leaves
  // behind, goes on to the usual instructions.
  if (typeof pin === 'string') return { instructions: pin, pinned: true };
  // Counts lines per instruction text in prescriptions that aren't deleted. A text on three lines
  // beats one on two; if both have two, the one with the highest line id wins.
  const usual = db.value<string>`SELECT instructions FROM medication_instructions AS pair
    JOIN medication_instructions_text AS instruction ON instruction.id = instruction_text_id
    JOIN medication_details AS line ON medication_instruction_id = pair.id
    JOIN medications_list AS list ON list.id = medication_list_id
    WHERE medication_id = ${id} AND list.deleted_at IS NULL
    GROUP BY instruction.id ORDER BY count(*) DESC, max(line.id) DESC LIMIT 1`;
  return { instructions: usual ?? '', pinned: false };
}

/**
 * A null text clears the pin. Success is false if no medicine has this id.
 */
const setMedicationDefaultInstruction = (db: Database, id: number, text: string | null) => ({
  success: db.run`UPDATE medications SET default_instructions = ${text} WHERE id = ${id}`.changes > 0,
});

const needs = 'patients.profile';
const byId = { id: field.rowId };
/**
 * The text may be absent or null, and both must get through as sent, since replaceMedicationsList
 * treats them differently.
 */
const body = {
  ...headInput,
  medicationBlocks: z.array(medicationBlock),
  attached_text: z.string().nullish(),
};

export const medicationOperations = {
  'get-medications-list-by-patient-id': operation('GET medications-list/patient/:patientId', {
    needs,
    reads: 'record',
    input: byPatient,
    run: ({ patientId }, { db }) => getMedicationsList(db, [patientId]),
  }),
  'get-medications-list-by-matricule': operation('GET medications-list/by-matricule/:matricule', {
    needs,
    reads: 'record',
    input: byMatricule,
    run: (identity, { db }) => getMedicationsList(db, patientIdsOf(db, identity)),
  }),
  'get-medications-list-next-id': operation('GET medications-list/next-id', {
    needs,
    reads: 'record',
    run: (_, { db }) => lists.nextId(db),
  }),
  'add-medications-list': operation('POST medications-list/patient/:patientId', {
    needs,
    once: true,
    status: 201,
    input: { ...byPatient, ...draftsInput, ...body },
    run: (input, call) => issue(call, input, () => insertMedicationsList(call, input.patientId, input)),
  }),
  'update-medications-list': operation('PUT medications-list/:id', {
    needs,
    input: { ...byId, ...body },
    stored: ({ id }, { db }) => getMedicationGroup(db, id),
    run({ id, ...list }, call) {
      replaceMedicationsList(call, id, list);
      return notUploaded;
    },
  }),
  'delete-medications-list': operation('DELETE medications-list/:id', {
    needs,
    input: byId,
    run: ({ id }, call) => deleteMedicationsList(call, id),
  }),
  'get-suggested-instruction': operation('GET medications-list/suggested-instruction/:id', {
    needs,
    input: byId,
    run: ({ id }, { db }) => suggestMedicationInstruction(db, id),
  }),
  // Older workstations still ask for it.
  'get-popular-instruction': operation('GET medications-list/popular-instruction/:id', {
    needs,
    input: { id: z.unknown() },
    // The id is never looked at, which is why the input accepts any value for it.
    run: () => '',
  }),
  'set-default-instruction': operation('PUT medications-list/default-instruction/:id', {
    needs,
    input: { ...byId, instructions: field.text('') },
    run: ({ id, instructions }, { db }) => setMedicationDefaultInstruction(db, id, instructions),
  }),
  'clear-default-instruction': operation('DELETE medications-list/default-instruction/:id', {
    needs,
    input: byId,
    run: ({ id }, { db }) => setMedicationDefaultInstruction(db, id, null),
  }),
};
