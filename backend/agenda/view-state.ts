import { z } from 'zod';
import { oneOf } from '../core/calls/fields.ts';
import { operation } from '../core/operation.ts';
import { readJsonSetting, readSetting, storeSetting, writeSetting } from '../db/settings.ts';

const KEY = 'calendar-state';
const MODE_KEY = 'calendar-ics-lite-and-full';
const viewState = z.object({ view: oneOf('day', 'week', 'month'), date: z.iso.datetime({ offset: true }) });

/** Where the agenda page was left. Whoever turns its pages saves it, and the other windows don't follow. */
export const viewStateOperations = {
  'get-calendar-state': operation('GET settings/calendar-state', {
    needs: 'user',
    run: (_, { db }) => viewState.nullable().catch(null).parse(readJsonSetting(db, KEY)),
  }),
  'save-calendar-state': operation('PUT settings/calendar-state', {
    needs: 'user',
    input: { value: viewState },
    run: ({ value }, { db }) => storeSetting(db, KEY, JSON.stringify(value)),
  }),
  /** Anybody may switch between the feed and the own agenda. Whether the doctor keeps both is a setting. */
  'save-agenda-queue-mode': operation('PUT calendar/settings/queue-mode', {
    needs: 'user',
    input: { value: oneOf('lite', 'full') },
    run({ value }, { db, doctor }) {
      if (readSetting(db, MODE_KEY)) writeSetting(db, doctor, MODE_KEY, value);
    },
  }),
};
