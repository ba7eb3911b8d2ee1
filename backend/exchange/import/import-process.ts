import { decidePermission } from '#shared/permissions.ts';
import { getDoctorName, getIsClient, heldDoctors, userDataFile } from '../../core/data/installation.ts';
import type { Call } from '../../core/operation.ts';
import { askProcess } from '../../core/processes/process.ts';
import { refuse } from '../../core/refusal.ts';
import { heldColleagues } from '../../db/doctor-databases.ts';
import { whoAmI } from '../../sessions/operations.ts';
import { declaredTables } from '../catalogue.ts';
import type { Colleague } from './colleague-fixed-data.ts';
import type { importTasks } from './import.child.ts';
import type { ImportOrder } from './import-package.ts';
import type { ImportOptions } from './import-run.ts';
import type { OpenedSession } from './import-sessions.ts';

const SILENCE_MS = 10 * 60_000;

/** A process of its own: it takes memory for large packages, and can be ended. */
export const importProcess = (signal?: AbortSignal) =>
  askProcess<typeof importTasks>('exchange-import', {
    silenceMs: SILENCE_MS,
    signal,
    // Each row leaves garbage behind, which is cheaper to clear in large pieces.
    env: { VUZO_DATA_FOLDER: userDataFile(), NODE_OPTIONS: '--max-semi-space-size=64' },
  });

/** Packages are taken in where the databases are, for the person at that computer. */
export function requireOwnDatabase({ doctorIfAny }: Call): void {
  if (getIsClient()) refuse('clientMode');
  if (!doctorIfAny || !heldDoctors().includes(doctorIfAny)) refuse('no_doctor');
}

/** What the process needs to know. At colleagues, only those who may write there write. */
export async function orderOf(
  { doctor, folder, fileName, opened }: OpenedSession,
  options: ImportOptions,
  call: Call,
): Promise<ImportOrder> {
  const colleagues = await Promise.all(
    heldColleagues(doctor).map(
      async (colleague): Promise<Colleague> => ({
        doctor: colleague,
        name: getDoctorName(colleague),
        isWritable: await call.ask(whoAmI, {}, colleague).then(
          (user) => decidePermission('patients.profile', user),
          () => false,
        ),
      }),
    ),
  );
  return {
    ...{ ...opened, doctor, folder, options, colleagues, file: call.db.file, declared: declaredTables() },
    ...{ fileName, userId: call.user?.userId ?? null },
  };
}
