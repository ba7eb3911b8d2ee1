import type { DoctorCode } from '../core/data/doctor-code.ts';
import { type WorkState, work, workState } from '../core/processes/work.ts';
import { refuse } from '../core/refusal.ts';

/** The work whose progress the page shows. */
const KEY = 'data-exchange';

/** Runs an export or a step of an import, of which a doctor has one at a time. */
export function runExchange<Result>(
  doctor: DoctorCode,
  run: (tools: {
    progress(part: number | null, step?: string): void;
    signal: AbortSignal;
  }) => Promise<Result>,
): Promise<Result> {
  // Otherwise the second one would get the first one's answer.
  if (isRunning(workState(KEY, doctor))) refuse('exchange_running');
  return work(KEY, doctor, run);
}

const isRunning = (state: WorkState | null) => state?.state === 'running';
