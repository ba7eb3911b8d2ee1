import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { Call } from '../../core/operation.ts';
import { Refusal } from '../../core/refusal.ts';

/** What a tool knows of whoever calls it. */
export interface ToolContext {
  /** The executor's id. */
  executor: string;
  /** The model or the outside program, for the journal. */
  client: string;
  call: Call;
  /** The task that the runner works at. */
  run?: TaskRun;
  /** Called as soon as a task is claimed. Reading its document takes longer. */
  onClaimed?(): void;
}

export interface TaskRun {
  doctor: DoctorCode;
  uuid: string;
  runId: number;
}

/** What a model did wrong, or can't have, in a sentence for it. */
export class ToolError extends Error {}

export function toolError(sentence: string): never {
  throw new ToolError(sentence);
}

const sentences: Partial<Record<Refusal['code'], string>> = {
  server_unreachable: 'The practice server does not answer now. Try again later.',
  missing_user_password:
    'No password is remembered on this computer for this doctor: somebody must sign in to Vuzo and let it remember the password.',
  invalid_user_password: 'The password remembered on this computer is no longer valid for this doctor.',
  permission_denied: 'This is not allowed.',
  task_gone: 'This task does not exist any more.',
  task_moving: 'This task is on its way to another doctor. Try again in a moment.',
  task_not_claimable: 'Another program works on this task now: leave it.',
  patient_missing: 'This patient does not exist at this doctor.',
  pages_filed: 'Some of these pages are filed already, or do not exist.',
  scan_filed: 'This document is in a record already: its pages cannot be filed separately.',
  scan_unreadable: 'The pages of this document cannot be separated.',
  task_part_gone: 'This board, column, person or instruction does not exist.',
  too_large: 'This is too large.',
};

/** The sentence that tells a model of a failure. Only an unexpected one is logged, without its message. */
export function sentenceOf(error: unknown): string {
  if (error instanceof ToolError) return error.message;
  if (error instanceof Refusal) return sentences[error.code] ?? 'Vuzo refused this: it is not possible now.';
  console.error('[ai] a tool failed:', (error as Error).name);
  return 'Vuzo could not do it.';
}
