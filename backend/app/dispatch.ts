import type { Readable } from 'node:stream';
import type { z } from 'zod';
import { flushActivityLog } from '../core/calls/activity-log.ts';
import { withUpload } from '../core/calls/bytes.ts';
import { FailedRequest, reportError } from '../core/calls/reports.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { getIsClient, getLang, getStoredUserPassword } from '../core/data/installation.ts';
import type { Database } from '../core/database.ts';
import { firstUnavailableDisk } from '../core/files/available-disks.ts';
import {
  type Call,
  type Caller,
  isAtServer,
  isLocal,
  type Operation,
  type Operations,
  type RequestUser,
} from '../core/operation.ts';
import { refusalOfDesktop } from '../core/processes/desktop.ts';
import { isService, isServiceClient } from '../core/processes/service-mode.ts';
import { asColleaguesRefusal, Refusal, type RefusalCode, refuse } from '../core/refusal.ts';
import { createOnce, createOutsideOnce, keyOfNestedCall } from '../db/create-once.ts';
import { refusalDuringCall } from '../db/database-file.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { runWrite } from '../db/hold-writes.ts';
import { askPracticeServer } from '../network/client.ts';
import { authorise } from './authorise.ts';
import { checkInputSize } from './input-size.ts';
import { hasAccountAt } from './known-accounts.ts';
import { ofPractice } from './of-practice.ts';
import { operations, routeInService } from './operations.ts';

const byName: Operations = operations;

/** Runs a window's call by name, and reports unexpected errors. */
export async function dispatch(name: string, input: unknown, caller: Caller): Promise<unknown> {
  const operation = Object.hasOwn(byName, name) ? byName[name] : undefined;
  if (!operation) refuse('unknown_operation', { name });
  return runCall(operation, input, caller).catch((error) => {
    if (!(error instanceof Refusal)) console.error(`[call] ${name} failed:`, error);
    reportFailure(error, name, operation, caller.doctor);
    throw error;
  });
}

/** The refusals that mean a workstation's request has failed. The others are answers to what the user did. */
const requestFailures: RefusalCode[] = [
  'server_unreachable',
  'invalid_token',
  'permission_denied',
  'too_many_attempts',
];

function reportFailure(error: Error, name: string, { route }: Operation, doctor: DoctorCode | null): void {
  const isRequest = !isLocal(route) && getIsClient();
  const errorCode = error instanceof Refusal ? error.code : undefined;
  if (errorCode && !(isRequest && requestFailures.includes(errorCode))) return;
  if (!isRequest) reportError(error, name, doctor);
  else
    reportError(
      new FailedRequest(error.message, { errorCode: errorCode ?? 'fault', url: route }),
      'client',
      doctor,
    );
}

/** Runs a call locally, or forwards it to the practice server. */
export async function runCall(operation: Operation, input: unknown, caller: Caller): Promise<unknown> {
  if (!isLocal(operation.route) && getIsClient())
    return askPracticeServer(operation, declaredInput(operation, input), caller);
  const route = isServiceClient() && routeInService(operation);
  if (route) return askPracticeServer({ ...operation, route }, declaredInput(operation, input), caller);
  return runOperation(operation, input, caller);
}

/** Checks the caller's right and the input, then runs the operation. */
export async function runOperation<Answer>(
  operation: Operation<z.ZodRawShape, Answer>,
  input: unknown,
  caller: Caller,
): Promise<Answer> {
  try {
    const user = await authorise(
      operation,
      caller,
      (doctor, password) =>
        runCall(
          operations['get-signed-in-user'],
          {},
          { ...caller, doctor, password, key: undefined, transfer: undefined },
        ) as Promise<RequestUser | null>,
    );
    const parsed = readInput(operation, input);
    const unreachable = isService() && (await firstUnavailableDisk(parsed, operation.paths ?? []));
    if (unreachable) refuse('disk_unreachable', { path: unreachable });
    const run = async () =>
      withUpload(operation.upload, caller.transfer, (upload) =>
        operation.run(parsed, callOf(caller, { operation, input, user, upload })),
      );
    const { route: name, others } = operation;
    const isWrite = !isLocal(name) && !name.startsWith('GET ');
    const answer = await (isWrite ? runWrite({ name, others, doctor: caller.doctor }, run) : run());
    // An action that was acknowledged must be in the log, even if the process is killed now.
    await flushActivityLog();
    return answer;
  } catch (error) {
    const refusal = refusalDuringCall(error) ?? refusalOfDesktop(error);
    if (refusal?.code === 'database_damaged') {
      console.error(`[call] ${operation.route} met a damaged database:`, error);
      reportError(error, 'database-damaged', caller.doctor);
    }
    throw refusal ?? error;
  }
}

export function readInput(operation: Operation, input: unknown): z.output<typeof operation.input> {
  if (!operation.largeInput) {
    // The record that an edit started from may be as large as the edit itself.
    const { base, ...given } = Object(input);
    checkInputSize(given);
    checkInputSize({ base });
  }
  const read = operation.input.safeParse(input ?? {});
  if (read.success) return read.data;
  const { path, message } = read.error.issues[0]!;
  return refuse('invalid_input', { field: path.join('.'), message });
}

interface Running {
  operation: Operation;
  /** As it was sent: it must be the same for each attempt, and defaults or parsed dates may not be. */
  input: unknown;
  user: RequestUser | null;
  upload: Readable | undefined;
}

function callOf(caller: Caller, { operation: running, input: sent, user, upload }: Running): Call {
  const doctor = () => caller.doctor ?? refuse('no_doctor');
  const passwordAt = (asked: DoctorCode) => findPasswordAt(asked, caller);
  const askIn =
    (session: string | undefined): Call['ask'] =>
    async (operation, input, named, given, transfer) => {
      // What concerns the whole computer needs none.
      const asked = named ?? (operation.route === 'computer' ? caller.doctor : doctor());
      const ofCaller = asked ? () => passwordAt(asked) : () => caller.password;
      const password = given === undefined ? await ofCaller() : given;
      if (asked && asked !== caller.doctor) await caller.others?.authorise(asked, password);
      const key =
        asked && caller.key && operation.once && keyOfNestedCall(caller.key, operation.route, asked, input);
      const typed = given === undefined ? typedBy(caller) : given;
      const as = { ...caller, doctor: asked, password, typed, session, key: key || undefined, transfer };
      return runCall(operation, input, as).catch((error) => {
        const isColleagues = caller.doctor && asked && asked !== caller.doctor && given === undefined;
        throw isColleagues ? asColleaguesRefusal(error, asked) : error;
      }) as Promise<never>;
    };
  // A password that the operation names may be a guess, so it doesn't share the sign-in's exemption from pauses.
  const ask: Call['ask'] = (operation, input, asked, password, transfer) =>
    askIn(password === undefined ? caller.session : undefined)(operation, input, asked, password, transfer);
  const creatingRequest = () => {
    if (!running.once) throw new Error('The operation does not declare `once`.');
    return { key: caller.key, operation: running.route, input: declaredInput(running, sent) };
  };
  return {
    get doctor(): DoctorCode {
      return doctor();
    },
    get db(): Database {
      return databaseOf(doctor());
    },
    get upload(): Readable {
      if (!running.upload) throw new Error('The operation declares no upload.');
      if (!upload) refuse('invalid_input', { field: 'upload', message: 'A file is required' });
      return upload;
    },
    doctorIfAny: caller.doctor,
    user,
    executor: caller.executor ?? null,
    window: caller.window,
    address: caller.address,
    isAtServer: isAtServer(caller),
    language: getLang() ?? 'fr',
    signal: caller.signal ?? new AbortController().signal,
    passwordAt,
    once: (write) => createOnce(databaseOf(doctor()), creatingRequest(), write),
    onceOutside: (create) => createOutsideOnce(databaseOf(doctor()), creatingRequest(), create),
    ask,
    ofPractice: ofPractice(caller, { ask: askIn(caller.session), passwordAt }),
  };
}

/**
 * Returns the password with which the caller acts at a doctor. It is the person's own wherever he has an account: one
 * that is remembered there may be an administrator's.
 */
export async function findPasswordAt(asked: DoctorCode, caller: Caller): Promise<string | null> {
  if (asked === caller.doctor) return caller.password;
  const typed = typedBy(caller);
  // Passwords remembered on this computer are for its own users, not for other workstations.
  const remembered = caller.others ? caller.others.passwordAt(asked) : getStoredUserPassword(asked);
  if (!typed || !remembered || typed === remembered) return typed ?? remembered;
  const as = {
    ...caller,
    doctor: asked,
    password: typed,
    key: undefined,
    transfer: undefined,
    executor: undefined,
  };
  const hasAccount = await hasAccountAt(asked, typed, async () => {
    const answer = await runCall(operations['validate-user-password'], {}, as);
    return (answer as { success: boolean }).success;
    // Nobody gets another person's rights because his own couldn't be checked.
  }).catch(() => true);
  return hasAccount ? typed : remembered;
}

const typedBy = ({ typed, password }: Caller): string | null => (typed === undefined ? password : typed);

/** The fields that the operation declares, as they were given. The server parses them: a transform must run once. */
function declaredInput({ input: { shape } }: Operation, input: unknown): object {
  return Object.fromEntries(Object.entries(input ?? {}).filter(([field]) => Object.hasOwn(shape, field)));
}
