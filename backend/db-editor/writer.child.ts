import { insert } from '../core/database.ts';
import { serveProcess } from '../core/processes/process.ts';
import { refuse } from '../core/refusal.ts';
import { openDatabaseFile } from '../db/database-file.ts';

export interface TypedText {
  text: string;
  /** It may hold several statements. */
  isScript: boolean;
  userId: number | null;
}

interface Callbacks {
  /** Before each statement. `count` includes it. */
  onStatement(count: number): void;
  /** From here on, the text can't be stopped. */
  beforeCommit(): void;
}

/** Runs in a process of its own, which can be ended: a typed text may take for ever. */
export const writerTasks = serveProcess({
  /** Runs all statements or none, and logs them in the same transaction. Returns the number of changed rows. */
  async write(file: string, { text, isScript, userId }: TypedText, callbacks: Callbacks): Promise<number> {
    const db = openDatabaseFile(file);
    const total = () => db.value<number>`SELECT total_changes()`!;
    try {
      if (db.readOnly) throw db.readOnly;
      db.script('BEGIN IMMEDIATE');
      const before = total();
      let totalStatements = 0;
      for (const statement of db.connection.typed(text)) {
        if (totalStatements && !isScript) refuse('sql_several_statements');
        callbacks.onStatement(++totalStatements);
        statement.run();
      }
      const totalChanges = total() - before;
      insert(db, 'db_editor_logs', {
        table_name: isScript ? '_bulk_sql' : '_raw_sql',
        operation: 'EXECUTE',
        new_data: isScript ? JSON.stringify({ totalStatements, success: true, totalChanges }) : text,
        user_id: userId,
      });
      await callbacks.beforeCommit();
      db.script('COMMIT');
      return totalChanges;
    } finally {
      // Without the commit, this rolls everything back.
      db.close();
    }
  },
});
