import { listCheckedCopies, makeCheckedCopy, removeCheckedCopy } from '../../backup/backup.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { runHooks } from '../../core/data/hooks.ts';
import { heldDoctors } from '../../core/data/installation.ts';
import type { Database } from '../../core/database.ts';
import { askProcess } from '../../core/processes/process.ts';
import { inPieces } from '../../core/processes/work.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { holdWrites } from '../../db/hold-writes.ts';
import { listRuns } from './books.ts';
import type { EmptyingOrder } from './empty-database.ts';
import type { tasks } from './emptying.child.ts';
import type { RunTools } from './run.ts';

/** Copies a doctor's database and empties it, while his calls that write wait. Cut off, it has changed nothing. */
export const replaceEverything = (
  doctor: DoctorCode,
  order: Omit<EmptyingOrder, 'file'>,
  { progress, signal }: Pick<RunTools, 'progress' | 'signal'>,
): Promise<void> =>
  holdWrites([doctor], () => {
    const db = databaseOf(doctor);
    return askProcess<typeof tasks>('imports-emptying', { signal }).emptyDatabase(
      { ...order, file: db.file },
      {
        async makeCopy() {
          await refuseBusyInvoices(db, signal);
          progress(null, 'copying');
          const { id } = await makeCheckedCopy(doctor, 'import');
          progress(null, 'emptying');
          return id;
        },
      },
    );
  });

const KEPT_MS = 30 * 24 * 3600_000;

/** At start: a copy that no run names any more, since it was brought back, goes after a month. */
export async function removeLeftCopies(now = Date.now()): Promise<void> {
  const oldest = `import-${new Date(now - KEPT_MS).toISOString()}`;
  for (const doctor of heldDoctors()) {
    try {
      const copies = (await listCheckedCopies(doctor, 'import')).filter(({ id }) => id < oldest);
      if (!copies.length) continue;
      const named = new Set(listRuns(databaseOf(doctor)).map(({ details }) => details.copy));
      for (const { id } of copies) if (!named.has(id)) removeCheckedCopy(doctor, id);
    } catch (error) {
      console.warn(`[imports] the copies of doctor ${doctor} stay for now:`, error);
    }
  }
}

/** Refuses what deleting a single invoice refuses, such as an open payment at the CNS. */
export const refuseBusyInvoices = (db: Database, signal: AbortSignal): Promise<void> =>
  inPieces(
    function* () {
      for (let last = 0; ; ) {
        const ids = db.all<{ id: number }>`SELECT id FROM invoices WHERE id > ${last} ORDER BY id LIMIT 1000`;
        if (!ids.length) return;
        last = ids.at(-1)!.id;
        runHooks('invoices-changing', db, { invoiceIds: ids.map(({ id }) => id) });
        yield;
      }
    },
    { signal },
  );
