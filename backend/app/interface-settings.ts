import { z } from 'zod';
import { oneOf } from '../core/fields.ts';
import { operation } from '../core/operation.ts';
import { readJsonSetting, writeSetting } from '../db/settings.ts';

const color = z
  .string()
  .regex(/^(#[\da-f]{6})?$/i)
  .default('');

/** How a doctor's rail looks; empty texts leave it to the theme. */
const navbarPersonalization = z.object({
  navbarBg: color,
  navbarIconColor: color,
  navbarActiveBg: color,
  avatarPosition: oneOf('top', 'bottom').default('bottom'),
  avatarPhoto: z
    .string()
    .max(100_000)
    .regex(/^(data:image\/jpeg;base64,[\w+/=]+)?$/)
    .default(''),
  displayName: z.string().trim().max(60).default(''),
});

const KEY = 'navbar-personalization';

export const interfaceSettingsOperations = {
  'get-navbar-personalization': operation(`GET settings/${KEY}`, {
    reads: 'settings',
    run: (_, { db }) => {
      const stored = navbarPersonalization.safeParse(readJsonSetting(db, KEY));
      return stored.data ?? navbarPersonalization.parse({});
    },
  }),
  'save-navbar-personalization': operation(`PUT settings/${KEY}`, {
    needs: 'settings.access',
    input: navbarPersonalization.shape,
    run: (look, { db, doctor }) => writeSetting(db, doctor, KEY, JSON.stringify(look)),
  }),
};
