/*
 * Reads and replaces the dated index values of each nomenclature, and takes over newer ones from a
 * list on the file host. A doctor's own edit and the published list both end in the same write,
 * which checks the whole history, replaces it in one transaction and then announces the change.
 * Reading works out today's value from the dated ones, so a value dated ahead takes effect on its
 * day without another write.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { z } from 'zod';
import {
  type CnsIndex,
  type CnsIndexValue,
  cnsIndexOn,
  findInvalidIndexValue,
  type PublishedCnsIndex,
  remoteIndexUpdates,
} from '#shared/billing/codes/cns-indexes.ts';
import { localDay } from '#shared/dates.ts';
import { heldDoctors } from '../../core/data/installation.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { callService, isServiceSetUp, textOf } from '../../network/services.ts';

/** The value of each nomenclature's index, today's and the dated ones. */
export function getCnsIndexes(db: Database): CnsIndex[] {
  const dated = db.all<CnsIndexValue & { nomenclature: number }>`
    SELECT nomenclature, valid_from, cns_index FROM cns_index_history ORDER BY valid_from`;
  return db.all<CnsIndex>`SELECT * FROM cns_indexes ORDER BY id`.map((index) => {
    const history = dated
      .filter(({ nomenclature }) => nomenclature === index.nomenclature)
      .map(({ valid_from, cns_index }) => ({ valid_from, cns_index }));
    // Without dated values the row keeps its stored value and gets no history, which is why
    // setCnsIndex falls back to an empty list.
    return history.length
      ? { ...index, history, cns_index: cnsIndexOn(index.cns_index, history, localDay()) }
      : index;
  });
}

/** Replaces all dated values of a nomenclature; a bare value holds from today on. */
export function setCnsIndex(
  { db, doctor }: DoctorData,
  nomenclature: number,
  change: { history: readonly CnsIndexValue[] } | { value: string },
): void {
  db.transaction(() => {
    const index = getCnsIndexes(db).find((each) => each.nomenclature === nomenclature);
    if (!index) refuse('nomenclature_unknown', { nomenclature });
    const today = localDay();
    // A bare value replaces one already dated today and leaves the other days: 5,5000 and then
    // 5,6000 on the same day leave only 5,6000 for today.
    const history =
      'history' in change
        ? change.history
        : [
            ...(index.history ?? []).filter(({ valid_from }) => valid_from !== today),
            { valid_from: today, cns_index: change.value },
          ];
    const invalid = findInvalidIndexValue(history);
    // An empty history is refused too, since the DELETE below would leave the nomenclature without
    // dated values.
    if (invalid || !history.length) refuse('cns_index_invalid', { ...invalid });
    db.run`DELETE FROM cns_index_history WHERE nomenclature = ${nomenclature}`;
    for (const { valid_from, cns_index } of history) {
      db.run`
        INSERT INTO cns_index_history (nomenclature, valid_from, cns_index)
        VALUES (${nomenclature}, ${valid_from}, ${cns_index})`;
    }
    // The stored value follows the history; if all its dates lie ahead, the former value stays
    // current.
    db.run`
      UPDATE cns_indexes SET cns_index = ${cnsIndexOn(index.cns_index, history, today)}, changed_at = datetime('now')
      WHERE nomenclature = ${nomenclature}`;
  });
  // Comes after the transaction, so a refused change announces nothing.
  announce('codes', doctor);
}

export function startPublishedIndexes(): void {
  // With ref false, the 20-second timer doesn't keep the process running.
  void wait(20_000, undefined, { ref: false }).then(takeOverPublishedIndexes);
}

/** Applies newly published index values to every doctor here. A doctor's own later edits stay. */
export async function takeOverPublishedIndexes(): Promise<void> {
  if (!isServiceSetUp('fileHost')) return;
  let published: PublishedCnsIndex[];
  // A failed call, broken JSON or a wrong shape all end here, and every doctor keeps the present
  // values.
  try {
    const response = await callService('fileHost', { path: '/cnsIndexes.json', timeoutMs: 2000 });
    published = publishedIndexes.parse(JSON.parse(textOf(response)));
  } catch (error) {
    console.warn('[cns-indexes] the published list could not be read:', (error as Error).message);
    return;
  }
  for (const doctor of heldDoctors()) {
    // Caught for each doctor, so that one failure doesn't stop the others. Each nomenclature has
    // its own transaction, so those written before the failure stay.
    try {
      const db = databaseOf(doctor);
      for (const { nomenclature, history } of remoteIndexUpdates(getCnsIndexes(db), published)) {
        setCnsIndex({ db, doctor }, nomenclature, { history });
      }
    } catch (error) {
      console.warn(`[cns-indexes] doctor ${doctor} keeps his values:`, error);
    }
  }
}

/** Malformed entries are skipped. */
const publishedIndexes = z
  .array(
    z
      .object({
        nomenclature: z.number(),
        cnsIndex: z.string(),
        updatedAt: z.string(),
        history: z.array(z.object({ valid_from: z.string(), cns_index: z.string() })).optional(),
      })
      .nullable()
      .catch(null),
  )
  .transform((records) => records.filter((record) => record !== null));
