/*
 * Keeps free texts as rows of `texts` and offers them as operations. `getTexts` gives the stored
 * string out as trimmed lines, while `insertText` and the update operation take it as one string
 * and share `columnsOf`. The row's `meta` holds a letter's recipients and its delivery. The
 * delivery's key stands for one wording of the letter: `deliveryAfter` decides at an update
 * whether the receipts survive, and `noteReceipt` adds one only while the key still matches.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { readMeta, type TextEntry } from '#shared/prescriptions/prescription.ts';
import { type LetterReceipt, parseLetterDelivery } from '#shared/records/letter-recipients.ts';
import { logActivity } from '../core/calls/activity-log.ts';
import * as field from '../core/calls/fields.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { operation } from '../core/operation.ts';
import { byMatricule, byPatient, NOW, patientIdsOf } from '../record/record.ts';
import { draftsInput, headInput, issue, notUploaded, type Origin, prescriptionStore } from './store.ts';

/* Free texts: prescriptions, lab requests written as text, letters, and the text attached to medicines. */

export const texts = prescriptionStore<Pick<TextEntry, 'is_letter' | 'is_analys'> & { text: string | null }>(
  'texts',
);

const body = {
  ...headInput,
  text: z.string(),
  is_letter: field.flag.nullish(),
  is_analys: field.flag.nullish(),
  /** Stored as given; its readers normalise it. */
  letter_recipients: z.custom<object>((value) => typeof value === 'object').nullish(),
  letter_delivery: z.object({ key: z.uuid(), colleagues: z.array(field.rowId).max(100) }).optional(),
};
type TextBody = z.output<z.ZodObject<typeof body>> & Origin;

/**
 * Keyed by the text's id. The string "a\n b " becomes the list "a", "b"; a blank line in between
 * stays as an empty item, and a null or empty text gives an empty list.
 */
export const getTexts = (db: Database, patientIds: readonly number[]): Record<string, TextEntry> =>
  Object.fromEntries(
    texts
      .list(db, patientIds)
      .map(({ text, ...row }) => [
        row.id,
        { ...row, list: text ? text.split('\n').map((line) => line.trim()) : [] },
      ]),
  );

/** Returns the new text's id. */
export const insertText = (here: DoctorData, patientId: number, text: TextBody, meta: object = {}): number =>
  texts.insert(here, patientId, text, {
    columns: { ...columnsOf(text), inserted_at: NOW, batch_id: text.batchId ?? null },
    meta: {
      ...meta,
      letter_recipients: text.letter_recipients ?? undefined,
      letter_delivery: text.letter_delivery ?? undefined,
    },
  });

/**
 * A flag that is false or left out becomes null, so an update must send both flags again to keep
 * them.
 */
const columnsOf = ({ text, is_letter, is_analys }: TextBody) => ({
  text,
  is_letter: is_letter ? 1 : null,
  is_analys: is_analys ? 1 : null,
});

/** A letter that says something else is another one, which nobody has yet. */
function deliveryAfter(
  before: ReturnType<typeof texts.get>,
  { text, created_at, letter_delivery }: TextBody,
) {
  // The receipts have to come from the stored row, because the input carries only the key and the
  // colleagues.
  const stored = parseLetterDelivery(readMeta(before?.meta).letter_delivery);
  // The same key keeps its receipts, even if the list of colleagues differs. Another key starts
  // with none.
  if (letter_delivery)
    return { ...letter_delivery, sent: letter_delivery.key === stored?.key ? stored.sent : [] };
  // Without a `created_at` in the input only the wording counts, so leaving the date out is no
  // change.
  const isChanged = before?.text !== text || (created_at && created_at !== before?.created_at);
  // The colleagues stay, but the fresh key makes `noteReceipt` ignore a receipt that is still
  // under way for the former wording.
  return stored && isChanged ? { ...stored, key: randomUUID(), sent: [] } : undefined;
}

/** Notes on a letter that a colleague has it. One that was changed meanwhile is another letter, which he doesn't have. */
export function noteReceipt(
  { db, doctor }: DoctorData,
  id: number,
  key: string,
  receipt: LetterReceipt,
): void {
  const letter = texts.get(db, id);
  if (!letter) return;
  const meta = readMeta(letter.meta);
  // A letter without a stored delivery adopts the given key, so the comparison below passes and
  // the receipt starts its delivery.
  const delivery = parseLetterDelivery(meta.letter_delivery) ?? { key, colleagues: [], sent: [] };
  if (delivery.key !== key) return;
  // A second receipt from the same colleague replaces his first. With colleagues 3 and 5 and a new
  // receipt from 5, the colleagues stay 3 and 5, and `sent` ends with the new receipt of 5.
  const letter_delivery = {
    key,
    colleagues: [...new Set([...delivery.colleagues, receipt.id])],
    sent: [...delivery.sent.filter((other) => other.id !== receipt.id), receipt],
  };
  // The column is written whole, so the other entries of `meta`, such as the recipients, are
  // spread in first.
  db.run`UPDATE texts SET meta = ${JSON.stringify({ ...meta, letter_delivery })} WHERE id = ${id}`;
  announce('record', doctor, { patientId: letter.patient_id });
}

const needs = 'patients.profile';

export const textOperations = {
  'get-texts-by-patient-id': operation('GET texts/patient/:patientId', {
    needs,
    reads: 'record',
    input: byPatient,
    run: ({ patientId }, { db }) => getTexts(db, [patientId]),
  }),
  'get-texts-by-matricule': operation('GET texts/by-matricule/:matricule', {
    needs,
    reads: 'record',
    input: byMatricule,
    run: (identity, { db }) => getTexts(db, patientIdsOf(db, identity)),
  }),
  'get-texts-next-id': operation('GET texts/next-id', {
    needs,
    reads: 'record',
    run: (_, { db }) => texts.nextId(db),
  }),
  'add-text': operation('POST texts/patient/:patientId', {
    needs,
    once: true,
    status: 201,
    input: { ...byPatient, ...draftsInput, ...body },
    // The insert is handed over as a callback, so the row is written only when `issue` calls it.
    run: (input, call) => issue(call, input, () => insertText(call, input.patientId, input)),
  }),
  'update-text': operation('PUT texts/:id', {
    needs,
    input: { id: field.rowId, ...body },
    // Looks up the patient first, then picks the entry out of `getTexts`, so that it has the same
    // shape as in the lists.
    stored({ id }, { db }) {
      const text = texts.get(db, id);
      return text && getTexts(db, [text.patient_id])[id];
    },
    run({ id, ...text }, call) {
      // Has to be worked out before the update below, which overwrites the wording and the key it
      // compares with.
      const meta = {
        letter_recipients: text.letter_recipients,
        letter_delivery: deliveryAfter(texts.get(call.db, id), text),
      };
      const before = texts.update(call, id, text, { columns: columnsOf(text), meta });
      // `before` is the row as it was. A change to the flags, the date or the recipients alone
      // isn't logged.
      if (before.text !== text.text) {
        const details = {
          textId: id,
          patientId: before.patient_id,
          oldText: before.text,
          newText: text.text,
        };
        logActivity(call, 'prescriptions', 'prescription_text_updated', details);
      }
      return notUploaded;
    },
  }),
  'delete-text': operation('DELETE texts/:id', {
    needs,
    input: { id: field.rowId },
    run: ({ id }, call) => texts.remove(call, id),
  }),
};
