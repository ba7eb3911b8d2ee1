/*
 * Encrypts the stored calendar address in place; an unset or empty one stays as it is.
 */
import type { Step } from './makers.ts';

export const step: Step = (db, { secure }) => {
  const address = db.value<string | null>`SELECT value FROM settings WHERE key = 'calendar-ics-url'`;
  if (address) db.run`UPDATE settings SET value = ${secure.encrypt(address)} WHERE key = 'calendar-ics-url'`;
};
