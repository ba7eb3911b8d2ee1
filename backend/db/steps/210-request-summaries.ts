import { script } from './makers.ts';

/** The abnormal values of a request with several results were counted in one of them. They are read again. */
export const step = script(`
  UPDATE tasks SET lab_summary = NULL
    WHERE id IN (SELECT task_id FROM task_roots GROUP BY task_id HAVING count(*) > 1);
`);
