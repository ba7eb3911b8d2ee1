/*
 * Asks the companion about the Windows service and turns its answer into one state that a window
 * can show. The answer is first checked against a tolerant schema; then statusOf looks for a fault
 * in the registration, next for the reason of a stop, and last takes the state that Windows gives.
 * A status carries either a `state` or an `error`, never both. Nothing is kept between calls, but
 * the result depends on the clock.
 */
import { z } from 'zod';
import { askCompanion, HELPER_MISSING } from './companion.ts';

/** What this window's process is: the practice's server, or a client of the service that is. */
export type ServiceRole = 'server' | 'serviceClient';

export type ServiceState =
  | 'off'
  | 'unreadable'
  | 'ownerUnknown'
  | 'other'
  | 'incomplete'
  | 'starting'
  | 'updateInterrupted'
  | 'logonFailed'
  | 'startFailed'
  | 'stopped'
  | 'waitingForAutoStart'
  | 'stopping'
  | 'running';

export interface ServiceFailure {
  /** Windows' number of the error. */
  error: number;
  message: string;
  /**
   * 0 where the failure comes from the service's last exit, which carries no time.
   */
  at: number;
}

export interface ServiceStatus {
  available: true;
  role: ServiceRole;
  /** The account under which the service runs, or would run. */
  account?: string;
  /** Whether that account may log on as a service. */
  logonRight?: boolean | null;
  /** The application granted that right itself. */
  logonRightGrantedByZuv?: boolean;
  /** The group policy that would take the right away again, and the one that denies it. */
  gpoConflict?: string | null;
  gpoDenied?: string | null;
  gpoErrors?: string[];
  installMissing?: string;
  installError?: string;
  state?: ServiceState;
  /** The registration that isn't ours. */
  other?: { account: string; binaryPath: string };
  problems?: string[];
  failure?: ServiceFailure;
  /** By the clock of `performance.now()`. */
  autoStartDeadline?: number;
  /** Why no state could be read. */
  error?: string;
  errorCode?: 'helper_missing';
}

export async function readServiceStatus(role: ServiceRole): Promise<ServiceStatus> {
  const { answer, problem } = await askCompanion(['service-status'], 30_000);
  if (problem === HELPER_MISSING)
    return { available: true, role, error: problem, errorCode: 'helper_missing' };
  // `problem` is passed on but matters only if the answer doesn't fit the schema; a usable answer
  // wins over text on the error output.
  return statusOf(answer, role, problem);
}

/**
 * A missing or mistyped field falls back to a neutral value instead of spoiling the whole answer:
 * a state of "4" as text becomes 0, which runOf reads as stopped.
 */
const text = z.string().catch('');
const number = z.number().catch(0);
const flag = z.boolean().catch(false);

/** What the companion answers. See companion/README.md. */
const rawStatus = z.object({
  error: z.string().min(1).optional(),
  account: text,
  logonRight: z.boolean().nullable().catch(null),
  rightGrantedByZuv: flag,
  gpo: z
    .object({
      conflict: z.object({ name: z.string() }).nullish(),
      denied: z.object({ name: z.string() }).nullish(),
      errors: z.array(z.string()).default([]),
    })
    .nullish(),
  installMissing: z.string().optional(),
  installError: z.string().optional(),
  autoStartGraceMs: number,
  uptimeMs: z.number().nullish(),
  service: z
    .object({
      exists: z.boolean().nullish(),
      error: z.string().optional(),
      readable: z.boolean().default(true),
      ownProgram: flag,
      ownAccount: flag,
      accountUnknown: flag,
      account: text,
      binaryPath: text,
      problems: z.array(z.string()).default([]),
      state: number,
      lastCrash: z.object({ at: z.number(), restartAt: z.number().nullish() }).nullish(),
      lastExit: z.object({ serviceError: number, error: number, message: text }).nullish(),
      lastStartFailure: z.object({ logon: flag, error: number, message: text, at: number }).nullish(),
      untriedAutoStart: flag,
      registeredBeforeBoot: flag,
    })
    .nullish(),
});
type RawStatus = z.infer<typeof rawStatus>;
type RawService = NonNullable<RawStatus['service']>;

/** Windows' numbers for the states of a service. */
const windowsStates: Record<number, ServiceState> = {
  1: 'stopped',
  2: 'starting',
  3: 'stopping',
  4: 'running',
};

/** With what the service's host ends: when it was asked to, and when an update left no version that can start. */
const ASKED_TO_STOP = 0;
const UPDATE_INTERRUPTED = 77;

export function statusOf(answer: unknown, role: ServiceRole, problem = ''): ServiceStatus {
  const parsed = rawStatus.safeParse(answer);
  // A valid answer may carry its own error. Without a valid one, such as null after a crash, the
  // companion's error output explains it, or else the fixed text.
  const error = parsed.success ? parsed.data.error : problem || 'zuv-winhelper gave no status';
  if (!parsed.success || error) return { available: true, role, error };
  const raw = parsed.data;
  const status: ServiceStatus = {
    available: true,
    role,
    account: raw.account,
    logonRight: raw.logonRight,
    logonRightGrantedByZuv: raw.rightGrantedByZuv,
    gpoConflict: raw.gpo?.conflict?.name || null,
    gpoDenied: raw.gpo?.denied?.name || null,
    gpoErrors: raw.gpo?.errors ?? [],
    ...(raw.installMissing && { installMissing: raw.installMissing }),
    ...(raw.installError && { installError: raw.installError }),
  };
  const { service } = raw;
  if (!service) return { ...status, state: 'off' };
  if (service.exists === null) return { ...status, error: service.error || 'The service could not be read' };
  // The first finding that isn't null wins, so a foreign or incomplete registration is reported
  // even while the service runs.
  return { ...status, ...(registrationProblem(service) ?? stopOf(service, raw, status) ?? runOf(service)) };
}

type Outcome = Pick<ServiceStatus, 'state' | 'other' | 'problems' | 'failure' | 'autoStartDeadline'>;

/**
 * A number outside the table, such as the fallback 0, counts as stopped, and stopOf then looks for
 * a reason.
 */
const runOf = ({ state }: RawService): Outcome => ({ state: windowsStates[state] ?? 'stopped' });

/**
 * The order matters. An unreadable registration says nothing reliable about its owner, so it comes
 * first. An unknown account has to be named before the ownership check, which would report it as
 * 'other' when `ownAccount` is false.
 */
function registrationProblem(service: RawService): Outcome | null {
  const { account, binaryPath, problems } = service;
  if (!service.readable) return { state: 'unreadable' };
  if (service.ownProgram && service.accountUnknown)
    return { state: 'ownerUnknown', other: { account, binaryPath } };
  if (!service.ownProgram || !service.ownAccount) return { state: 'other', other: { account, binaryPath } };
  return problems.length ? { state: 'incomplete', problems } : null;
}

/** Why the service doesn't run. */
function stopOf(service: RawService, raw: RawStatus, status: ServiceStatus): Outcome | null {
  // Old crashes and failures say nothing about a service that runs, starts or is stopping.
  if (runOf(service).state !== 'stopped') return null;
  const { lastCrash, lastExit, lastStartFailure } = service;
  const now = Date.now();
  // Between a crash and its planned restart the service counts as starting. A crash dated after
  // now, as when the clock was set back, is ignored.
  if (lastCrash?.restartAt && lastCrash.at <= now && now < lastCrash.restartAt) return { state: 'starting' };
  if (lastExit?.serviceError === UPDATE_INTERRUPTED) return { state: 'updateInterrupted' };
  if (lastStartFailure) {
    const { logon, ...failure } = lastStartFailure;
    return { state: logon ? 'logonFailed' : 'startFailed', failure };
  }
  // Ends the search: a service that was asked to stop isn't reported as waiting for its automatic
  // start. A missing serviceError also reads as 0.
  if (lastExit?.serviceError === ASKED_TO_STOP) return { state: 'stopped' };
  if (lastExit) {
    const { error, message } = lastExit;
    return { state: 'startFailed', failure: { error, message, at: 0 } };
  }
  // A grace of 9000 with an uptime of 4000 leaves 5000 ms. An unknown uptime counts as infinite,
  // so no start is expected.
  const graceLeft = raw.autoStartGraceMs - (raw.uptimeMs ?? Number.POSITIVE_INFINITY);
  // A `logonRight` of null means unknown and doesn't rule the start out; only false does.
  const mayStart = status.role === 'serviceClient' && status.logonRight !== false;
  const isExpected = service.untriedAutoStart && service.registeredBeforeBoot && graceLeft > 0;
  return isExpected && mayStart && !status.gpoConflict && !status.gpoDenied
    ? { state: 'waitingForAutoStart', autoStartDeadline: performance.now() + graceLeft }
    : null;
}
