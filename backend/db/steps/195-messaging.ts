/*
 * Encrypts two stored chat tokens in place, skipping those unset or empty, then creates a table
 * that takes one letter for each key and colleague.
 */
import type { Step } from './makers.ts';

export const step: Step = (db, { secure }) => {
  for (const key of ['chat_anon_token', 'chat_session_token']) {
    const token = db.value<string | null>`SELECT value FROM settings WHERE key = ${key}`;
    if (token) db.run`UPDATE settings SET value = ${secure.encrypt(token)} WHERE key = ${key}`;
  }
  db.script(`
    CREATE TABLE messaging_letters (
      letter_key TEXT NOT NULL,
      colleague_id INTEGER NOT NULL,
      invite_code TEXT,
      sent_at TEXT NOT NULL,
      PRIMARY KEY (letter_key, colleague_id)
    );
  `);
};
