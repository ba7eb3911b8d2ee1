import type { Database } from '../../core/database.ts';
import { taskTime } from './change-tasks.ts';

const KEPT_DAYS = 90;

/** Forgets removals that every window has heard of. One that asks from before them gets the whole list. */
export function pruneTombstones(db: Database): void {
  const before = taskTime(new Date(Date.now() - KEPT_DAYS * 86_400_000));
  db.transaction(() => {
    const last = db.value<
      number | null
    >`SELECT max(change_no) FROM task_tombstones WHERE created_at < ${before}`;
    if (!last) return;
    db.run`DELETE FROM task_tombstones WHERE change_no <= ${last}`;
    db.run`UPDATE tasks_state SET tombstones_from = max(tombstones_from, ${last + 1})`;
  });
}
