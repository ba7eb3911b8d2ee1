import { script } from './makers.ts';

/** What a model said and did in each run, in order. */
export const step = script(`
  CREATE TABLE task_ai_steps (
    id INTEGER PRIMARY KEY,
    run_id INTEGER NOT NULL,
    step TEXT NOT NULL
  );
  CREATE INDEX idx_task_ai_steps_run ON task_ai_steps (run_id);
`);
