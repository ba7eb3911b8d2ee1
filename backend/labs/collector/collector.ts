import { createReadStream } from 'node:fs';
import type { Transfer } from '#desktop/file-answer.ts';
import { DoctorCode } from '../../core/data/doctor-code.ts';
import { getIsClient, heldDoctors, knownDoctors, userDataFile } from '../../core/data/installation.ts';
import { announce } from '../../core/events.ts';
import type { StartContext } from '../../core/feature.ts';
import type { Operation } from '../../core/operation.ts';
import { askProcess } from '../../core/processes/process.ts';
import { type Problem, Rounds } from '../../core/processes/rounds.ts';
import { Refusal, refuse } from '../../core/refusal.ts';
import { inboxOperations } from '../inbox/inbox-operations.ts';
import type { BackEnd } from './collect.ts';
import type { collectorTasks } from './collector.child.ts';
import { moveRegiboxSettingsToThisComputer } from './older-settings.ts';
import { getRegiboxConfig, regiboxOnThisProfile } from './settings.ts';

/** A network folder can hang for ever, and only a process can be killed for that. */
const TIMEOUT_MS = 10 * 60_000;

let runCall: StartContext['runCall'] | undefined;

const rounds = new Rounds('regibox_client', runRound, () => announce('lab-collector', null));
export const getLastRound = () => rounds.last;
/** After a change of the settings. */
export const collectSoon = (): void => rounds.startSoon();
/** Starts a round in its own process, unless one is running or this computer doesn't collect. */
export const startRegiboxCollector = (): void => rounds.start();
export const doctorsOfThisComputer = (): DoctorCode[] => (getIsClient() ? knownDoctors() : heldDoctors());

export function openCollector(context: StartContext): void {
  runCall = context.runCall;
  rounds.open();
}

export function closeCollector(): void {
  runCall = undefined;
  rounds.close();
}

function runRound(signal: AbortSignal): Promise<Problem[]> | null {
  if (!regiboxOnThisProfile()) return null;
  const doctors = doctorsOfThisComputer();
  moveRegiboxSettingsToThisComputer(doctors);
  const config = getRegiboxConfig();
  if (!config.enabled) return null;
  const round = { config, doctors, workFolder: userDataFile('lab-collector'), session: rounds.session };
  return askProcess<typeof collectorTasks>('labs-collector', { timeoutMs: TIMEOUT_MS, signal }).collect(
    round,
    backEnd,
  );
}

const backEnd: BackEnd = {
  knownState: (doctor) =>
    runAsCollector(inboxOperations['get-regibox-known-names'], { receipts: '2' }, doctor),
  async deliver(doctor, fields, spoolPath) {
    const upload = createReadStream(spoolPath).on('error', () => {});
    await runAsCollector(inboxOperations['save-regibox-delivery'], fields, doctor, { upload }).finally(() =>
      upload.destroy(),
    );
  },
};

/** Runs a collector's request like a window's call: here, or on the doctor's practice server. */
export async function runAsCollector(
  operation: Operation,
  input: unknown,
  doctor: string,
  transfer?: Transfer,
): Promise<never> {
  const caller = { window: null, address: null, password: null, doctor: DoctorCode.from(doctor), transfer };
  try {
    return (await (runCall ?? refuse('cancelled'))(operation, input, caller)) as never;
  } catch (error) {
    if (error instanceof Refusal) throw error;
    console.error('[collector] a delivery was not saved:', error);
    // Any other code would end the round for this doctor.
    throw Object.assign(new Error('fault'), { code: 'fault' });
  }
}
