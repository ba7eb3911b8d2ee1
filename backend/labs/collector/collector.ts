import { type ChildProcess, fork } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { DoctorCode } from '../../core/doctor-code.ts';
import { announce } from '../../core/events.ts';
import type { StartContext } from '../../core/feature.ts';
import { getIsClient, heldDoctors, knownDoctors, userDataFile } from '../../core/installation.ts';
import { Refusal, refuse } from '../../core/refusal.ts';
import { programFile } from '../../core/worker.ts';
import { inboxOperations } from '../inbox/inbox-operations.ts';
import type { Problem, Round } from './collect.ts';
import type { FromCollector } from './collector.child.ts';
import { moveRegiboxSettingsToThisComputer } from './older-settings.ts';
import { getRegiboxConfig, regiboxOnThisProfile } from './settings.ts';

const TIMEOUT_MS = 10 * 60_000;
const MOST_PROBLEMS = 20;

let runCall: StartContext['runCall'] | undefined;
let session = '';
let child: ChildProcess | undefined;
let isDueAgain = false;
let lastRound: { at: string; problems: Problem[] } | null = null;

export const getLastRound = () => lastRound;
export const doctorsOfThisComputer = (): DoctorCode[] => (getIsClient() ? knownDoctors() : heldDoctors());

export function openCollector(context: StartContext): void {
  runCall = context.runCall;
  session = randomUUID();
}

export function closeCollector(): void {
  runCall = undefined;
  child?.kill('SIGKILL');
}

/** After a change of the settings: starts a round now, or as soon as the running one has ended. */
export function collectSoon(): void {
  if (child) isDueAgain = true;
  else startRegiboxCollector();
}

/** Starts a round in its own process, unless one is running or this computer doesn't collect. */
export function startRegiboxCollector(): void {
  if (!runCall || !regiboxOnThisProfile()) return;
  if (child) {
    console.log('Skipping regibox_client: previous instance still running');
    return;
  }
  const doctors = doctorsOfThisComputer();
  moveRegiboxSettingsToThisComputer(doctors);
  const config = getRegiboxConfig();
  if (!config.enabled) return;

  const started = fork(programFile('labs-collector.child.mjs'), {
    execArgv: [],
    timeout: TIMEOUT_MS,
    killSignal: 'SIGKILL',
  });
  child = started;
  let problems: Problem[] = [{ path: config.path, code: 'interrupted' }];
  // Sending fails only when the process has ended, which `close` reports.
  const send = (message: object) => started.send(message, () => {});
  started.on('message', async (message: FromCollector) => {
    if (message.ask === 'finish') problems = message.problems;
    send(await answer(message).then((answer) => ({ answer }), failureOf));
  });
  started.on('error', (error) => console.error('[regibox] the collector failed:', error));
  started.on('close', (exitCode, signal) => {
    if (exitCode !== 0) console.error('regibox_client exit code:', exitCode ?? signal);
    child = undefined;
    lastRound = { at: new Date().toISOString(), problems: problems.slice(0, MOST_PROBLEMS) };
    announce('lab-collector', null);
    if (!isDueAgain) return;
    isDueAgain = false;
    startRegiboxCollector();
  });
  send({ config, doctors, workFolder: userDataFile('lab-collector'), session } satisfies Round);
}

/** Runs the collector's request like a window's call: here, or on the doctor's practice server. */
async function answer(message: FromCollector): Promise<unknown> {
  if (!runCall) refuse('cancelled');
  if (message.ask === 'finish') return null;
  const caller = { window: null, address: null, password: null, doctor: DoctorCode.from(message.input[0]) };
  if (message.ask === 'knownState')
    return runCall(inboxOperations['get-regibox-known-names'], { receipts: '2' }, caller);
  const [, fields, spoolPath] = message.input;
  const upload = createReadStream(spoolPath).on('error', () => {});
  try {
    return await runCall(inboxOperations['save-regibox-delivery'], fields, {
      ...caller,
      transfer: { upload },
    });
  } finally {
    upload.destroy();
  }
}

function failureOf(error: unknown): { code: string } {
  if (error instanceof Refusal) return { code: error.code };
  console.error('[regibox] a delivery was not saved:', error);
  return { code: 'fault' };
}
