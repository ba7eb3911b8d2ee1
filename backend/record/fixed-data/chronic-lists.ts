import { type Fields, isSame, type MergeField, mergeLists } from '#shared/changes.ts';
import { asArray } from '#shared/json.ts';
import { blockOf } from '#shared/prescriptions/prescription.ts';
import type {
  ChronicListState,
  ChronicTreatmentLine,
  ChronicTreatmentList,
  ChronicTreatmentListVersion,
  MedicationBlock,
} from '#shared/records/chronic-lists.ts';
import { mergeEdit } from '../../core/calls/edit.ts';
import { type Database, type DoctorData, insert, type Sql, sql } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { ensureMedicationInstruction, medicationColumns, medicationJoins } from '../medications.ts';
import { NOW, patientStore } from '../patient-store.ts';

const lists = patientStore<Omit<ChronicTreatmentList, 'lines'>>('chronic_treatment_lists', {
  omit: ['deleted_at'],
  order: sql`position, id`,
  change: 'fixedData',
});

/** An update keeps the name if it has none, and the lines if it has neither `blocks` nor `texts`. */
export interface ChronicListBody {
  name?: string | null;
  blocks?: readonly MedicationBlock[];
  texts?: readonly string[];
  /** What the changed fields of an update started from. */
  base?: Fields | null;
}

export const listChronicTreatmentLists = (
  db: Database,
  patientIds: readonly number[],
): ChronicTreatmentList[] =>
  lists.list(db, patientIds).map((list) => ({ ...list, lines: linesOfList(db, list.id) }));

/** Returns the new list's id. */
export function createChronicTreatmentList(
  here: DoctorData,
  patientId: number,
  body: ChronicListBody,
): number {
  return here.db.transaction(() => {
    const id = lists.insert(here, patientId, {
      name: body.name?.trim() || null,
      position: sql`(SELECT coalesce(max(position), 0) + 1 FROM chronic_treatment_lists
        WHERE patient_id = ${patientId})`,
    });
    writeLines(here, id, body);
    return id;
  });
}

/** A former state of a list. Without a name, it had the present one. */
export interface DatedLines extends Pick<ChronicListBody, 'name' | 'blocks' | 'texts'> {
  /** Since when the list reads so: a day as YYYY-MM-DD, or a moment in UTC. */
  date: string;
}

/** Writes a list from earlier with its former states. A state that repeats the one before adds nothing. */
export function importChronicTreatmentList(
  here: DoctorData,
  patientId: number,
  { name, versions }: { name: string | null; versions: readonly [DatedLines, ...DatedLines[]] },
): { listId: number; historyCount: number } {
  const [first, ...later] = versions.toSorted((one, other) => one.date.localeCompare(other.date));
  return here.db.transaction(() => {
    const listId = createChronicTreatmentList(here, patientId, { name, ...first });
    const recorded = later.filter(
      ({ date, ...lines }) =>
        saveChronicTreatmentList(
          here,
          listId,
          { blocks: [], ...lines },
          undefined,
          date.length > 10 ? date : `${date} 00:00:00`,
        ).historyRecorded,
    );
    return { listId, historyCount: recorded.length };
  });
}

/**
 * Records the former state as a version if anything changed, now or `at` a moment from earlier. With `ofPatient`, the
 * list must be that card's.
 */
export function saveChronicTreatmentList(
  here: DoctorData,
  id: number,
  given: ChronicListBody,
  ofPatient?: number,
  at?: string,
) {
  const { db } = here;
  return db.transaction(() => {
    const before = requireList(db, id, ofPatient);
    const body = given.base ? mergedBody(before, given, ofPatient !== undefined) : given;
    const name = body.name === undefined ? before.name : body.name?.trim() || null;
    lists.update(here, id, { name, updated_at: at ?? NOW });
    if (body.blocks || body.texts) writeLines(here, id, body);
    const historyRecorded = contentOf(before) !== contentOf({ name, lines: linesOfList(db, id) });
    if (historyRecorded) recordVersion(db, id, before, at);
    return { success: true, historyRecorded };
  });
}

/** A medicine that somebody else added or changed meanwhile stays. */
function mergedBody(
  before: ChronicListState,
  given: ChronicListBody,
  isColleagues: boolean,
): ChronicListBody {
  const stored = bodyOf(before, isColleagues);
  return { ...stored, ...mergeEdit(stored, given, mergeMedicines) };
}

/**
 * A medicine that was typed gets its id when it is stored, and loses the mark of the line that is being typed. Sent again
 * after a lost answer, it is the same one.
 */
const mergeMedicines: MergeField = (field, versions) => {
  if (field !== 'blocks') return mergeLists(field, versions);
  const blocksOf = (version: unknown) => asArray(version) as MedicationBlock[];
  const withoutId = ({ medicationId: _, tmp: __, ...block }: MedicationBlock & { tmp?: boolean }) => block;
  const [start, theirs, mine] = [versions.start, versions.theirs, versions.mine].map((version) =>
    blocksOf(version).map(withoutId),
  );
  const merged = mergeLists(field, { start, theirs, mine }) as MedicationBlock[] | undefined;
  const known = [...blocksOf(versions.mine), ...blocksOf(versions.theirs)].filter(
    ({ medicationId }) => medicationId,
  );
  return merged?.map((block) => known.find((each) => isSame(withoutId(each), block)) ?? block);
};

/** What writes a list as it stands, here or in another database. */
export const bodyOf = ({ name, lines }: ChronicListState, isElsewhere: boolean) => ({
  name,
  blocks: lines.filter(({ kind }) => kind === 'med').map((line) => blockOf(line, isElsewhere)),
  texts: lines.flatMap(({ text }) => text ?? []),
});

/** The last state becomes a version, so that the history shows what was deleted. */
export function deleteChronicTreatmentList(here: DoctorData, id: number, ofPatient?: number, at?: string) {
  return here.db.transaction(() => {
    recordVersion(here.db, id, requireList(here.db, id, ofPatient), at);
    lists.remove(here, id);
    return { success: true };
  });
}

/** The versions of all the patient's lists, deleted ones included, newest first. */
export function listChronicTreatmentListHistory(
  db: Database,
  patientId: number,
): ChronicTreatmentListVersion[] {
  const versions = db.all<{ id: number; list_id: number; name: string | null; changed_at: string }>`
    SELECT version.* ${versionsOf(patientId)} ORDER BY changed_at DESC, version.id DESC`;
  // Going back in time, each version's `after` is the state that was met last.
  const later = new Map<number, ChronicListState>(
    listChronicTreatmentLists(db, [patientId]).map(({ id, name, lines }) => [id, { name, lines }]),
  );
  return versions.map(({ id, list_id, name, changed_at }) => {
    const lines = readLines(db, 'chronic_treatment_list_history_lines', sql`history_id = ${id}`);
    const [before, after] = [{ name, lines }, later.get(list_id) ?? null];
    later.set(list_id, before);
    return { id, list_id, changed_at, before, after };
  });
}

export const hasChronicListVersions = (db: Database, patientId: number): boolean =>
  db.value`SELECT 1 ${versionsOf(patientId)}` === 1;

const versionsOf = (patientId: number) => sql`FROM chronic_treatment_list_history AS version
  JOIN chronic_treatment_lists AS list ON list.id = list_id WHERE patient_id = ${patientId}`;

function requireList(db: Database, id: number, ofPatient: number | undefined): ChronicListState {
  const list = db.get<{ name: string | null }>`SELECT name FROM chronic_treatment_lists
    WHERE id = ${id} AND deleted_at IS NULL AND patient_id = coalesce(${ofPatient}, patient_id)`;
  return list ? { name: list.name, lines: linesOfList(db, id) } : refuse('chronic_list_missing');
}

const linesOfList = (db: Database, id: number) =>
  readLines(db, 'chronic_treatment_lines', sql`list_id = ${id}`);

const readLines = (db: Database, table: string, which: Sql): ChronicTreatmentLine[] =>
  db.all`SELECT line.id AS line_id, line.position, iif(medication_instruction_id IS NULL, 'text', 'med') AS kind,
      ${medicationColumns}, line.text
    FROM ${sql.named(table)} AS line ${medicationJoins} WHERE ${which} ORDER BY line.position, line.id`;

/** Replaces the lines: first the medications, then the texts. Blank ones are skipped. */
function writeLines(here: DoctorData, listId: number, { blocks = [], texts = [] }: ChronicListBody): void {
  const { db } = here;
  const lines: { pairId?: number | null; text?: string }[] = [
    ...blocks
      .filter(({ line1 }) => line1?.trim())
      .map((block) => ({ pairId: ensureMedicationInstruction(here, block) })),
    ...texts.filter((text) => text.trim()).map((text) => ({ text: text.trim() })),
  ];
  db.run`DELETE FROM chronic_treatment_lines WHERE list_id = ${listId}`;
  for (const [index, { pairId, text }] of lines.entries()) {
    db.run`INSERT INTO chronic_treatment_lines (list_id, position, medication_instruction_id, text)
      VALUES (${listId}, ${index + 1}, ${pairId}, ${text})`;
  }
}

const contentOf = ({ name, lines }: ChronicListState): string =>
  JSON.stringify([name, lines.map((line) => [line.medication_instruction_id, line.text])]);

function recordVersion(db: Database, listId: number, { name, lines }: ChronicListState, at?: string): void {
  const id = insert(db, 'chronic_treatment_list_history', { list_id: listId, name, changed_at: at });
  for (const line of lines) {
    db.run`INSERT INTO chronic_treatment_list_history_lines (history_id, position, medication_instruction_id, text)
      VALUES (${id}, ${line.position}, ${line.medication_instruction_id}, ${line.text})`;
  }
}
