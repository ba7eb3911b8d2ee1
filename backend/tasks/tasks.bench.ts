/*
 * Measures two costs of a large task list through `figure`. Two doctors get the same kind of
 * tasks, one 5,000 and the other 50, so that a single change with its listing can be compared
 * across sizes. The bulk operation is compared with plain UPDATE statements on the same rows. Both
 * figures use the larger database, and the installation is closed even if a measurement throws.
 */
import { addDoctor, openInstallation } from '../app/testing.ts';
import { figure } from '../app/testing-figures.ts';
import type { Database } from '../core/database.ts';

/**
 * The recursive query counts from 1 to `count`, which gives uuids `task-1` to `task-5000` for a
 * count of 5,000.
 */
function seedTasks(db: Database, count: number): void {
  db.run`INSERT INTO tasks (uuid, title, labels, created_at, change_no)
    WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${count})
    SELECT 'task-' || n, 'Rappeler ' || n, '["l_call"]', '2026-01-01T09:00:00.000Z', 1 FROM numbers`;
  // Brings the counter level with the number that the inserted rows carry.
  db.run`UPDATE tasks_state SET change_no = 1`;
}

/** One change among 5,000 open tasks up to the refreshed listing, and 5,000 tasks done at once. */
export async function bench() {
  const { close } = openInstallation();
  try {
    const [many, few] = [addDoctor('10000001'), addDoctor('10000002')];
    seedTasks(many.db, 5000);
    seedTasks(few.db, 50);
    const changeAndList =
      ({ ask }: typeof many) =>
      async () => {
        const { task } = await ask('update-task', {
          uuid: 'task-7',
          changes: [{ kind: 'due', dueAt: new Date().toISOString() }],
        });
        // Asks from one number before the change, so that the answer has to contain it.
        await ask('list-open-tasks', { since: task.changeNo - 1 });
      };
    // An unmeasured run on the large list first.
    await changeAndList(many)();

    const uuids = Array.from({ length: 5000 }, (_, index) => `task-${index + 1}`);
    const all = () => many.ask('change-tasks', { uuids, change: { kind: 'done' } });
    // The baseline: the same 5,000 rows, one statement each in one transaction, without going
    // through the operation.
    const bare = () =>
      many.db.transaction(() => {
        const now = new Date().toISOString();
        for (const uuid of uuids)
          many.db.run`UPDATE tasks SET done_at = ${now}, done_by_uuid = NULL, done_by_name = NULL,
            updated_at = ${now}, change_no = change_no + 1 WHERE uuid = ${uuid}`;
      });
    // Makes the tasks open again, since both `all` and `bare` leave them done.
    const reopen = () => many.db.run`UPDATE tasks SET done_at = NULL`;
    return [
      await figure('one change of 5,000 tasks, listed', changeAndList(many), changeAndList(few)),
      await figure('5,000 tasks done at once', all, bare, reopen),
    ];
  } finally {
    await close();
  }
}
