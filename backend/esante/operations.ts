import { z } from 'zod';
import { flag, text } from '../core/calls/fields.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { hasSecret, seal, unseal } from '../core/data/sealed.ts';
import type { Database } from '../core/database.ts';
import { operation } from '../core/operation.ts';
import { readJsonSetting, writeSetting } from '../db/settings.ts';

const KEY = 'esante-auth-state';
const state = z.object({
  /** Whether the application signs in to eSanté automatically, for its own calls and on the portal's pages. */
  auto: z.boolean(),
  autoPortal: z.boolean(),
  username: z.string(),
  /** Sealed. */
  password: z.string(),
});
export type EsanteAuthState = z.output<typeof state>;

const stored = (db: Database): EsanteAuthState =>
  state.safeParse(readJsonSetting(db, KEY)).data ?? {
    auto: true,
    autoPortal: true,
    username: '',
    password: '',
  };

/** Returns the settings with the decrypted password. For the back end only. */
export function getEsanteAuthState(db: Database): EsanteAuthState {
  const settings = stored(db);
  return { ...settings, password: settings.password && unseal(settings.password) };
}

/** An empty password leaves the stored one unchanged. */
export function saveEsanteAuthState(db: Database, doctor: DoctorCode, given: EsanteAuthState): void {
  const password = given.password ? seal(given.password) : stored(db).password;
  writeSetting(db, doctor, KEY, JSON.stringify({ ...given, password }));
}

export const esanteSignInOperations = {
  'get-esante-auth-state': operation(`GET settings/${KEY}`, {
    needs: 'settings.access',
    reads: 'settings',
    run: (_, { db }) => {
      const { password, ...shown } = stored(db);
      return { ...shown, hasPassword: hasSecret(password) };
    },
  }),
  'save-esante-auth-state': operation(`PUT settings/${KEY}`, {
    needs: 'settings.access',
    input: { auto: flag, autoPortal: flag, username: text(), password: text('') },
    run: (given, { db, doctor }) => saveEsanteAuthState(db, doctor, given),
  }),
};
