import type { z } from 'zod';
import type { DoctorData } from '../database.ts';
import type { RefusalCode } from '../refusal.ts';

/** Work that must follow a commit, in another database or at an outside service. A manifest lists it in `outbox`. */
export interface OutboxTask<Entry = unknown, Result = unknown> {
  /** Stored with each entry, so it never changes. */
  kind: string;
  /** Reads stored entries, also those that earlier versions left behind: a new field is optional or has a default. */
  entry: z.ZodType<Entry>;
  /** Throws to be retried. It must be idempotent: a crash can repeat a run that succeeded. */
  run(entry: Entry, owner: DoctorData): Result;
  /**
   * With this refusal, no further attempt will help. It tells the user what to do by hand, who can then put the entry
   * aside.
   */
  finalRefusal?: RefusalCode;
  /**
   * Returns the key under which an entry waits on alone after a few failures, so that the others of its key go on. Null
   * if the failure concerns them too.
   */
  ownKey?(entry: Entry, error: unknown): string | null;
}
