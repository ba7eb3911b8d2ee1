import type { DoctorCode } from '../core/data/doctor-code.ts';
import { getStoredUserPassword } from '../core/data/installation.ts';
import type { StartContext } from '../core/feature.ts';
import { type Call, type Caller, operation } from '../core/operation.ts';
import { sessionKeyOf, sessionOf } from '../sessions/sessions.ts';

let runCall: StartContext['runCall'] | undefined;

export function startExecutorCalls(context: StartContext): void {
  runCall = context.runCall;
}

/**
 * Runs some work as an AI executor. Its `call` reaches only what is open to executors: without a password where the
 * databases are, and with the remembered ones from a workstation.
 */
export function asExecutor<Result>(
  executor: string,
  doctor: DoctorCode | null,
  work: (call: Call) => Result | Promise<Result>,
  /** The same for a repetition, so that it creates nothing twice. */
  key?: string,
): Promise<Result> {
  if (!runCall) throw new Error('the executors have not started');
  const asked = operation('computer', { needs: 'delegated', executors: true, run: (_, call) => work(call) });
  // Only a practice server asks for the password, and only from a workstation.
  const password = doctor && getStoredUserPassword(doctor);
  const caller = { window: null, address: null, doctor, password, typed: null, executor, key };
  return runCall(asked, {}, caller) as Promise<Result>;
}

/** Runs some work with the rights of whoever is signed in at a window. */
export async function asWindow<Result>(
  window: string,
  doctor: DoctorCode,
  work: (call: Call) => Result | Promise<Result>,
): Promise<Result> {
  const { doctor: own, password: typed, account } = sessionOf(window);
  const session = sessionKeyOf(window);
  const caller = { window, address: null, doctor: own, password: typed, session, account };
  const run = <Answer>(as: Caller, work: (call: Call) => Answer | Promise<Answer>) =>
    runCall!(
      operation('desktop', { needs: 'delegated', run: (_, call) => work(call) }),
      {},
      as,
    ) as Promise<Answer>;
  const password = await run(caller, (call) => call.passwordAt(doctor));
  return run({ ...caller, doctor, password, typed }, work);
}
