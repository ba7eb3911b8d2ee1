import { z } from 'zod';
import type { Database } from '../../core/database.ts';
import { desktop } from '../../core/desktop.ts';
import { operation } from '../../core/operation.ts';
import { readSetting, writeSetting } from '../../db/settings.ts';

const KEY = 'calendar-ics-url';

/** Whoever has a feed's address can read the agenda, so it is stored encrypted and shown only in the settings. */
export const feedAddressOperations = {
  'get-calendar-ics-url': operation('GET settings/calendar-ics-url', {
    needs: 'settings.access',
    reads: 'settings',
    run: (_, { db }) => readFeedAddress(db) ?? '',
  }),
  'save-calendar-ics-url': operation('PUT settings/calendar-ics-url', {
    needs: 'settings.access',
    input: { value: z.union([z.literal(''), z.url({ protocol: /^(https|webcal)$/ })]) },
    run: ({ value }, { db, doctor }) =>
      writeSetting(db, doctor, KEY, value && desktop().secure.encrypt(value)),
  }),
};

export const hasFeed = (db: Database): boolean => Boolean(readSetting(db, KEY));

/** Returns null without a feed, and for a database restored from another computer, whose key this one lacks. */
export function readFeedAddress(db: Database): string | null {
  const sealed = readSetting(db, KEY);
  try {
    return sealed ? desktop().secure.decrypt(sealed) : null;
  } catch {
    return null;
  }
}
