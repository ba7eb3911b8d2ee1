import { localMoment } from '#shared/dates.ts';
import {
  type Draft,
  normalizeConsultationData,
  parseConsultationData,
  prescriptionDraftTypes,
} from '#shared/records/consultations.ts';
import { isMeasuredAnew } from '#shared/records/measures.ts';
import { mergeDraft } from '#shared/records/merge-draft.ts';
import { afterCommit } from '../../core/data/after-commit.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { requirePatient } from '../patient-store.ts';
import { getBmiFormula } from '../settings.ts';
import { updateConsultationData } from './consultations.ts';
import { draftHistory } from './draft-history.ts';
import { draftMarks } from './draft-marks.ts';
import { filedLines, noteFiled } from './filed-drafts.ts';

/* Drafts are written while the user types, so they announce no change: no screen should refetch for them. */

export const draftKeys = ['consultation_data_type_id', 'prescription_type_id', 'fixed_data_type_id'] as const;
export type DraftKey = (typeof draftKeys)[number];

export const listDrafts = (db: Database, patientIds: readonly number[]): Draft[] =>
  db.all`SELECT * FROM auto_savings WHERE patient_id IN ${sql.list(patientIds)} ORDER BY id`;

/** What an emptied field or composer sends. */
const emptyDrafts = ['', '\n', '[]', '[{"line1":"","tmp":true,"medicationId":null}]'];

type Content = string | readonly unknown[] | null | undefined;

/** A list is stored as JSON. */
export const draftText = (content: Content): string =>
  Array.isArray(content) ? JSON.stringify(content) : String(content ?? '');

/**
 * Stores a draft, or deletes it if it is empty. What is written on keeps the time at which it was begun, except for the
 * measures: they count as taken when the weight was last changed.
 */
export function writeDraft(
  db: Database,
  patientId: number,
  key: DraftKey,
  typeId: number,
  content: Content,
): void {
  const column = sql.named(key);
  const text = draftText(content);
  const version = emptyDrafts.includes(text) ? '' : text;
  afterCommit(() => draftHistory(db, patientId, key, typeId).add(version));
  if (emptyDrafts.includes(text)) {
    db.run`DELETE FROM auto_savings WHERE patient_id = ${patientId} AND ${column} = ${typeId}`;
    return;
  }
  requirePatient(db, patientId);
  const before = db.value<string | null>`SELECT text FROM auto_savings
    WHERE patient_id = ${patientId} AND ${column} = ${typeId}`;
  db.run`INSERT INTO auto_savings (patient_id, ${column}, text, begun_at)
    VALUES (${patientId}, ${typeId}, ${text}, ${localMoment()})
    ON CONFLICT (patient_id, ${column}) DO UPDATE SET text = excluded.text,
      begun_at = iif(${isMeasuredAnew(before, text)}, excluded.begun_at, begun_at)`;
}

/**
 * Stores what was made of a draft since `base`, beside what others made of it. Returns the merged draft. An `attempt` is
 * merged once.
 */
export function mergeIntoDraft(
  { db, doctor }: DoctorData,
  patientId: number,
  key: DraftKey,
  typeId: number,
  { base, text, attempt }: { base: string; text: string; attempt?: string },
): string {
  return db.transaction(() => {
    const stored = db.value<string | null>`SELECT text FROM auto_savings
      WHERE patient_id = ${patientId} AND ${sql.named(key)} = ${typeId}`;
    // Where nobody else drafts, a field of fixed data still holds its text.
    const theirs = stored ?? (key === 'fixed_data_type_id' ? base : '');
    const marks = draftMarks(db, patientId, key, typeId);
    if (attempt && marks.has(attempt)) return theirs;
    const formula = getBmiFormula(db);
    const merged = draftHistory(db, patientId, key, typeId)
      .changesSince(base, theirs)
      .reduce((mine, { before, after }) => mergeDraft(before, after, mine, formula), text);
    writeDraft(db, patientId, key, typeId, merged);
    if (attempt) marks.add(attempt);
    // A prescription that was printed must leave the other windows' composers too.
    if (key === 'prescription_type_id' && stored && !merged) announce('record', doctor, { patientId });
    return merged;
  });
}

interface DraftBatch {
  consultationData?: Record<string, { text?: string | null; consultation_data_type_id?: number | null }>;
  medicationBlocks?: readonly unknown[];
  textLines?: readonly { line_text: string }[];
}

/** An empty list of medications or text lines leaves the stored draft as it is. */
export function writeDrafts(db: Database, patientId: number, batch: DraftBatch): void {
  const { consultationData = {}, medicationBlocks = [], textLines = [] } = batch;
  db.transaction(() => {
    for (const { consultation_data_type_id: typeId, text } of Object.values(consultationData)) {
      if (typeId) writeDraft(db, patientId, 'consultation_data_type_id', typeId, text);
    }
    if (medicationBlocks.length)
      writeDraft(db, patientId, 'prescription_type_id', prescriptionDraftTypes.medications, medicationBlocks);
    const text = textLines.map((line) => line.line_text).join('\n');
    if (textLines.length)
      writeDraft(db, patientId, 'prescription_type_id', prescriptionDraftTypes.text, text);
  });
}

export function resetDrafts(db: Database, patientId: number, key: DraftKey): void {
  db.run`DELETE FROM auto_savings WHERE patient_id = ${patientId} AND ${sql.named(key)} IS NOT NULL`;
}

/** Before two cards are merged: what is being written on both stands in the surviving one's drafts. */
export function joinDrafts(db: Database, survivorId: number, goneId: number): void {
  const kept = listDrafts(db, [survivorId]);
  const hasText = kept.some(
    ({ prescription_type_id: type, text }) => type === prescriptionDraftTypes.text && text,
  );
  for (const draft of listDrafts(db, [goneId])) {
    const key = draftKeys.find((each) => draft[each] !== null)!;
    const typeId = draft[key]!;
    const own = kept.find((each) => each[key] === typeId);
    // One word tells the kind of a text. Two can't be joined, and a plain prescription, which has none, stays one.
    const isKind = key === 'prescription_type_id' && typeId === prescriptionDraftTypes.textKind;
    if (isKind && hasText) writeDraft(db, goneId, key, typeId, '');
    // Without one of its own, the surviving card takes the draft over with the rest of the record.
    if (!own?.text) continue;
    if (!isKind)
      writeDraft(db, survivorId, key, typeId, mergeDraft('', own.text, draft.text ?? '', getBmiFormula(db)));
    // Null if either time is unknown: min() of a null is one.
    db.run`UPDATE auto_savings SET begun_at = min(begun_at, ${draft.begun_at}) WHERE id = ${own.id}`;
    writeDraft(db, goneId, key, typeId, '');
  }
}

/**
 * Deletes the drafts that went into a new visit. `known` holds them as its author saw them: what somebody else has typed
 * since stays.
 */
export function takeVisitDrafts(
  db: Database,
  patientId: number,
  data: unknown,
  known: Readonly<Record<string, string>>,
): void {
  const texts = normalizeConsultationData(data);
  for (const { id, consultation_data_type_id: typeId, text } of listDrafts(db, [patientId])) {
    if (!typeId) continue;
    const rest = mergeDraft(known[typeId] ?? '', text ?? '', '');
    const saved = linesIn(texts[typeId] ?? '');
    const isSaved = linesIn(rest).every((line) => saved.includes(line));
    writeDraft(db, patientId, 'consultation_data_type_id', typeId, isSaved ? '' : rest);
    // What was typed on since belongs to the next visit.
    if (rest !== text) db.run`UPDATE auto_savings SET begun_at = ${localMoment()} WHERE id = ${id}`;
  }
  for (const [typeId, text] of Object.entries(known))
    noteFiled(db, patientId, 'consultation_data_type_id', Number(typeId), text);
}

const linesIn = (text: string): string[] => text.split('\n').flatMap((line) => line.trim() || []);

/** Drafts that another window has saved as a visit of their own meanwhile stay there. */
export function addDraftsToVisit(
  here: DoctorData,
  id: number,
  drafts: Readonly<Record<string, string>>,
): { changes: number } {
  const { db } = here;
  return db.transaction(() => {
    const visit = db.get<{ patientId: number; data: string }>`SELECT patient_id AS patientId, data
      FROM consultation_data WHERE id = ${id} AND deleted_at IS NULL`;
    if (!visit) return { changes: 0 };
    const stored = parseConsultationData(visit.data);
    const added = withoutSavedTexts(db, visit.patientId, drafts, drafts);
    const texts = Object.entries(added).map(([typeId, text]) => [
      typeId,
      mergeDraft('', stored[Number(typeId)] ?? '', String(text), getBmiFormula(db)),
    ]);
    const data = Object.fromEntries(texts);
    const result = updateConsultationData(here, id, { data, base: { data: stored } });
    takeVisitDrafts(db, visit.patientId, data, drafts);
    return result;
  });
}

/** Leaves out what another window has saved from the same drafts since. */
export function withoutSavedTexts(
  db: Database,
  patientId: number,
  data: Readonly<Record<string, unknown>> = {},
  drafts: Readonly<Record<string, string>> = {},
): Record<string, unknown> {
  const texts = Object.entries(data).map(([typeId, text]) => {
    if (typeof text !== 'string' || !(typeId in drafts)) return [typeId, text];
    const saved = filedLines(db, patientId, 'consultation_data_type_id', Number(typeId), text);
    const rest = text.split('\n').filter((line) => !saved.includes(line));
    return [typeId, saved.length ? rest.join('\n') : text];
  });
  return Object.fromEntries(texts);
}
