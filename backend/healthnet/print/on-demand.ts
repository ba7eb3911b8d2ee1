import type { Database } from '../../core/database.ts';
import type { MemoPaper } from './memo.ts';

// The pages need the HTML sanitiser, which is too large to load at start-up.

export const printedMemo = async (db: Database, id: number, paper: MemoPaper = 'memo') =>
  (await import('./memo.ts')).printedMemo(db, id, paper);
