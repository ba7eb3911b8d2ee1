import { setTimeout as wait } from 'node:timers/promises';
import { isHealthNetDoctor } from '#shared/healthnet/doctor.ts';
import { getIsClient, heldDoctors, isDoctorArchived } from '../../core/data/installation.ts';
import type { DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { SerialQueue } from '../../core/processes/queue.ts';
import { Refusal } from '../../core/refusal.ts';
import { refusalDuringCall } from '../../db/database-file.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { heldUntil, nextHold, noteWrite } from '../../db/hold-writes.ts';
import { getDoctorRow } from '../../doctors/doctors.ts';
import { connect, loginOf } from './connect.ts';
import { connectionRow, isAssociationShared } from './connection.ts';
import { type HealthNetTransport, TransportError } from './transport.ts';

export interface HealthNetExchangeResult {
  connected: boolean;
  /** How many files were sent, and how many replies applied, also if the run broke off. */
  sent: number;
  received: number;
  /** Why the run broke off, or what it left undone. */
  error: string | null;
}

const runs = new SerialQueue();

/**
 * Sends what waits and fetches the replies. It never throws. Runs of one doctor follow each other: a running one may be
 * past what was just queued.
 */
export const runHealthNetExchange = (here: DoctorData): Promise<HealthNetExchangeResult> =>
  runs.run(here.doctor, () => run(here));

/** How long the end of the program waits for a run, in milliseconds. The next run settles what it leaves open. */
const PATIENCE = 3000;

export const stopExchanges = (): Promise<void> =>
  Promise.race([runs.settled(), wait(PATIENCE, undefined, { ref: false })]);

/**
 * While it connects, which may take half a minute on a dead line, no import waits for a run by the clock: that one ends
 * if an import has begun or waits meanwhile, and the next one does its work.
 */
async function run(here: DoctorData, isByClock = false): Promise<HealthNetExchangeResult> {
  const { db, doctor } = here;
  const result: HealthNetExchangeResult = { connected: false, sent: 0, received: 0, error: null };
  const card = getDoctorRow(db);
  if (!card || !isHealthNetDoctor(card)) return result;
  const givesWay = () => isByClock && nextHold(doctor) !== undefined;
  let transport: HealthNetTransport | undefined;
  let endWrite: (() => void) | undefined;
  try {
    const login = loginOf(db);
    if (!login) return { ...result, error: 'notConfigured' };
    if (isAssociationShared(doctor, connectionRow(db)?.association_code ?? null)) {
      throw new TransportError('associationShared');
    }
    const { indexEarlierFiles } = await import('./earlier-files.ts');
    const { uploadQueuedDemauts, uploadQueuedFacs } = await import('./uploads.ts');
    const { downloadReplies } = await import('./downloads.ts');
    if (givesWay()) return result;
    indexEarlierFiles(db);
    transport = await connect(login);
    result.connected = true;
    if (givesWay()) return result;
    // From here on an import waits: what has left must be noted. A run by hand is a call, for which it waits anyway.
    if (isByClock) {
      endWrite = noteWrite({ name: 'healthnet-exchange', doctor });
      // An import may have come and gone meanwhile, and have brought files.
      indexEarlierFiles(db);
    }
    const onServer = await transport.list();
    // The replies first: one of them may make a file that waits superfluous.
    for await (const _ of downloadReplies(here, transport, onServer)) result.received++;
    const count = (hasArrived: boolean) => {
      if (hasArrived) result.sent++;
      else result.error = 'refused';
    };
    for await (const hasArrived of uploadQueuedDemauts(here, transport)) count(hasArrived);
    for await (const hasArrived of uploadQueuedFacs(here, transport, onServer)) count(hasArrived);
    record(here, result.error);
  } catch (error) {
    result.error = problemOf(error);
    console.error('[healthnet] exchange failed', result.error, error instanceof TransportError ? '' : error);
    record(here, result.error);
  } finally {
    transport?.close();
    endWrite?.();
  }
  return result;
}

/** The code of a failure that has one. */
export function problemOf(error: unknown): string {
  const refusal = error instanceof Refusal ? error : refusalDuringCall(error);
  if (refusal) return refusal.code.replace('healthnet:', '');
  return error instanceof TransportError ? error.problem : 'unreachable';
}

function record({ db, doctor }: DoctorData, error: string | null): void {
  // Only a run by the clock that hasn't connected meets an import. The next one tells it.
  if (heldUntil(doctor)) return;
  try {
    const before = connectionRow(db);
    if (error) db.run`UPDATE healthnet_connections SET last_error = ${error} WHERE id = 1`;
    else
      db.run`UPDATE healthnet_connections SET last_ok_at = datetime('now'), last_error = NULL WHERE id = 1`;
    if (before?.last_error !== error || !before?.last_ok_at) announce('healthnet', doctor);
  } catch (cause) {
    console.error('[healthnet] the outcome was not recorded:', cause);
  }
}

/** For the doctors whose databases are here. */
export async function runScheduledHealthNetExchange(): Promise<void> {
  if (getIsClient()) return;
  for (const doctor of heldDoctors()) {
    if (isDoctorArchived(doctor)) continue;
    try {
      await runs.run(doctor, () => run({ doctor, db: databaseOf(doctor) }, true));
    } catch (error) {
      console.error('[healthnet] scheduled exchange failed:', error);
    }
  }
}
