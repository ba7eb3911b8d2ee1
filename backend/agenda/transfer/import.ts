import { z } from 'zod';
import type { OnlinePractice } from '#shared/agenda/status.ts';
import { utcMoment } from '#shared/dates.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { inPieces, type Pieces } from '../../core/processes/work.ts';
import { askWorker } from '../../core/processes/worker.ts';
import { sendBackendRequest } from '../../online/online.ts';
import {
  allKinds,
  listOfKind,
  ROWS_AT_A_TIME,
  readItems,
  setupKinds,
  type TransferItem,
  transferItemHash,
} from './items.ts';
import type { transferTasks } from './transfer.worker.ts';

const worker = askWorker<typeof transferTasks>('agenda-transfer');

const TRANSFER_BATCH_SIZE = 200;
const TRANSFER_REQUEST_TIMEOUT = 120_000;

const importAnswer = z.object({
  maps: z.record(z.string(), z.record(z.string(), z.number().nullable())).default({}),
  practiceId: z.number().int().positive().nullable().catch(null),
  practiceName: z.string().nullable().catch(null),
});

interface Options {
  /** By which the service recognises rows that it already has. */
  importId: string;
  /** The key of the doctor whose practice this one joins. */
  targetKey?: string;
  /** Gets the number of further appointments that are online. */
  onDone(appointments: number): void;
}

/**
 * Sends a doctor's agenda to the service: what is new or has changed since it was last sent. It returns the practice
 * that took it over, and can be cancelled between two requests.
 */
export async function* transferDoctorAgenda(
  here: DoctorData,
  options: Options,
): Pieces<OnlinePractice | null> {
  const { db } = here;
  const { importId, targetKey, onDone } = options;
  const { changed, deleted } = await worker.compare(db.file);
  const setup: TransferItem[] = [];
  for (const kind of setupKinds)
    await inSlices(changed[kind], (ids) => setup.push(...readItems(db, kind, ids)));
  const { appointment: appointments } = changed;
  onDone(db.value<number>`SELECT count(*) FROM calendar_appointments`! - appointments.length);

  let practice: OnlinePractice | null = null;
  for (let start = 0; start === 0 || start < appointments.length; start += TRANSFER_BATCH_SIZE) {
    yield;
    const ids = appointments.slice(start, start + TRANSFER_BATCH_SIZE);
    const isFirst = start === 0;
    const items = [...(isFirst ? setup : []), ...readItems(db, 'appointment', ids)];
    await inSlices(items, (slice) => markAsSent(db, slice));
    const answer = await sendBackendRequest(here, {
      path: '/calendar/import',
      json: { importId, ...(isFirst && { removeActivationDefaults: true, deleted }), ...listsOf(items) },
      headers: targetKey ? { 'X-Target-Doctor-Secret-PubKey': targetKey } : {},
      timeoutMs: TRANSFER_REQUEST_TIMEOUT,
      ifLost: 'repeat',
    });
    const { maps, practiceId, practiceName } = importAnswer.parse(answer ?? {});
    if (isFirst) forgetDeleted(db, deleted);
    await recordTransferMap(db, items, maps);
    if (practiceId) practice = { practiceId, practiceName };
    onDone(ids.length);
  }
  return practice;
}

/** A practice can have thousands of patients in its agenda. */
const inSlices = <Item>(items: readonly Item[], use: (slice: readonly Item[]) => unknown): Promise<void> =>
  inPieces(function* () {
    for (let start = 0; start < items.length; start += ROWS_AT_A_TIME) {
      use(items.slice(start, start + ROWS_AT_A_TIME));
      yield;
    }
  });

function listsOf(items: readonly TransferItem[]): Record<string, object[]> {
  const lists: Record<string, object[]> = Object.fromEntries(allKinds.map((kind) => [listOfKind(kind), []]));
  for (const { kind, localId, payload } of items) lists[listOfKind(kind)]!.push({ localId, ...payload });
  return lists;
}

/**
 * Notes what the service may know from now on, even if its answer gets lost: a row that is deleted before the next run
 * must then be deleted there too.
 */
function markAsSent(db: Database, items: readonly TransferItem[]): void {
  db.transaction(() => {
    for (const { kind, localId } of items)
      db.run`INSERT INTO calendar_transfer_map (kind, local_id, backend_id, hash, transferred_at)
        VALUES (${kind}, ${localId}, 0, '', ${utcMoment()}) ON CONFLICT DO UPDATE SET hash = ''`;
  });
}

/** Stores the ids that the service gave. It fails if a row got none, since that row would be lost. */
async function recordTransferMap(
  db: Database,
  items: readonly TransferItem[],
  maps: z.output<typeof importAnswer>['maps'],
): Promise<void> {
  const idOf = ({ kind, localId }: TransferItem) => maps[listOfKind(kind)]?.[localId] ?? 0;
  const record = (slice: readonly TransferItem[]) =>
    db.transaction(() => {
      for (const item of slice) {
        const { kind, localId } = item;
        if (idOf(item) > 0)
          db.run`UPDATE calendar_transfer_map
            SET backend_id = ${idOf(item)}, hash = ${transferItemHash(item)}, transferred_at = ${utcMoment()}
            WHERE kind = ${kind} AND local_id = ${localId}`;
        else db.run`DELETE FROM calendar_transfer_map WHERE kind = ${kind} AND local_id = ${localId}`;
      }
    });
  await inSlices(items, record);
  const refused = items.filter((item) => !(idOf(item) > 0));
  if (refused.length) {
    const [{ kind, localId }] = refused as [TransferItem];
    throw new Error(`the service left out ${refused.length} rows, such as ${kind} ${localId}`);
  }
}

function forgetDeleted(db: Database, deleted: Record<string, number[]>): void {
  db.transaction(() => {
    for (const kind of allKinds) {
      const ids = deleted[listOfKind(kind)];
      if (ids)
        db.run`DELETE FROM calendar_transfer_map WHERE kind = ${kind} AND local_id IN ${sql.list(ids)}`;
    }
  });
}
