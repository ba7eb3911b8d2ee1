import { randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import type { Transfer } from '#desktop/file-answer.ts';
import { DoctorCode } from '../../core/doctor-code.ts';
import { announce } from '../../core/events.ts';
import type { StartContext } from '../../core/feature.ts';
import { getIsClient, heldDoctors, knownDoctors, userDataFile } from '../../core/installation.ts';
import type { Operation } from '../../core/operation.ts';
import { askProcess } from '../../core/process.ts';
import { Refusal, refuse } from '../../core/refusal.ts';
import { inboxOperations } from '../inbox/inbox-operations.ts';
import type { BackEnd, Problem, Round } from './collect.ts';
import type { collectorTasks } from './collector.child.ts';
import { moveRegiboxSettingsToThisComputer } from './older-settings.ts';
import { getRegiboxConfig, regiboxOnThisProfile } from './settings.ts';

/** A network folder can hang for ever, and only a process can be killed for that. */
const TIMEOUT_MS = 10 * 60_000;
const MOST_PROBLEMS = 20;

let runCall: StartContext['runCall'] | undefined;
let session = '';
let closed = new AbortController();
let isRunning = false;
let isDueAgain = false;
let lastRound: { at: string; problems: Problem[] } | null = null;

export const getLastRound = () => lastRound;
export const doctorsOfThisComputer = (): DoctorCode[] => (getIsClient() ? knownDoctors() : heldDoctors());

export function openCollector(context: StartContext): void {
  runCall = context.runCall;
  session = randomUUID();
  closed = new AbortController();
}

export function closeCollector(): void {
  runCall = undefined;
  closed.abort();
}

/** After a change of the settings: starts a round now, or as soon as the running one has ended. */
export function collectSoon(): void {
  if (isRunning) isDueAgain = true;
  else startRegiboxCollector();
}

/** Starts a round in its own process, unless one is running or this computer doesn't collect. */
export function startRegiboxCollector(): void {
  if (!runCall || !regiboxOnThisProfile()) return;
  if (isRunning) {
    console.log('Skipping regibox_client: previous instance still running');
    return;
  }
  const doctors = doctorsOfThisComputer();
  moveRegiboxSettingsToThisComputer(doctors);
  const config = getRegiboxConfig();
  if (config.enabled) void runRound({ config, doctors, workFolder: userDataFile('lab-collector'), session });
}

async function runRound(round: Round): Promise<void> {
  isRunning = true;
  const options = { timeoutMs: TIMEOUT_MS, signal: closed.signal };
  const problems = await askProcess<typeof collectorTasks>('labs-collector', options)
    .collect(round, backEnd)
    .catch((error): Problem[] => {
      console.error('[regibox] the collector failed:', error);
      return [{ path: round.config.path, code: 'interrupted' }];
    });
  isRunning = false;
  lastRound = { at: new Date().toISOString(), problems: problems.slice(0, MOST_PROBLEMS) };
  announce('lab-collector', null);
  if (!isDueAgain) return;
  isDueAgain = false;
  startRegiboxCollector();
}

const backEnd: BackEnd = {
  knownState: (doctor) => run(inboxOperations['get-regibox-known-names'], { receipts: '2' }, doctor),
  async deliver(doctor, fields, spoolPath) {
    const upload = createReadStream(spoolPath).on('error', () => {});
    await run(inboxOperations['save-regibox-delivery'], fields, doctor, { upload }).finally(() =>
      upload.destroy(),
    );
  },
};

/** Runs a request of the collector like a window's call: here, or on the doctor's practice server. */
async function run(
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
    console.error('[regibox] a delivery was not saved:', error);
    // Any other code would end the round for this doctor.
    throw Object.assign(new Error('fault'), { code: 'fault' });
  }
}
