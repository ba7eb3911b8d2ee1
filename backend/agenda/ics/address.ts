import { z } from 'zod';
import type { Database } from '../../core/database.ts';
import { operation } from '../../core/operation.ts';
import { sealedSetting } from '../../db/sealed-setting.ts';

const address = sealedSetting('calendar-ics-url');

/** Whoever has a feed's address can read the agenda, so it is stored encrypted and shown only in the settings. */
export const feedAddressOperations = {
  'get-calendar-ics-url': operation('GET settings/calendar-ics-url', {
    needs: 'settings.access',
    reads: 'settings',
    run: (_, { db }) => address.read(db) ?? '',
  }),
  'save-calendar-ics-url': operation('PUT settings/calendar-ics-url', {
    needs: 'settings.access',
    input: { value: z.union([z.literal(''), z.url({ protocol: /^(https|webcal)$/ })]) },
    run: ({ value }, { db, doctor }) => address.write(db, doctor, value),
  }),
};

export const hasFeed = (db: Database): boolean => address.state(db) !== 'unset';

export const readFeedAddress = address.read;
