import { z } from 'zod';
import type { Database } from '../core/database.ts';
import { desktop } from '../core/desktop.ts';
import type { DoctorCode } from '../core/doctor-code.ts';
import { flag, text } from '../core/fields.ts';
import { operation } from '../core/operation.ts';
import { readJsonSetting, writeSetting } from '../db/settings.ts';

const KEY = 'esante-auth-state';
const state = z.object({
  /** The program signs in to eSanté by itself, for its own services and on the portal's pages. */
  auto: z.boolean(),
  autoPortal: z.boolean(),
  username: z.string(),
  /** Sealed by the system's secure storage. */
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

/** With the password in clear, for the back end that signs in. */
export function getEsanteAuthState(db: Database): EsanteAuthState {
  const kept = stored(db);
  return { ...kept, password: kept.password && desktop().secure.decrypt(kept.password) };
}

/** An empty password keeps the one that is there. */
export function saveEsanteAuthState(db: Database, doctor: DoctorCode, given: EsanteAuthState): void {
  const password = given.password ? desktop().secure.encrypt(given.password) : stored(db).password;
  writeSetting(db, doctor, KEY, JSON.stringify({ ...given, password }));
}

export const esanteSignInOperations = {
  'get-esante-auth-state': operation(`GET settings/${KEY}`, {
    needs: 'settings.access',
    reads: 'settings',
    run: (_, { db }) => {
      const { password, ...shown } = stored(db);
      return { ...shown, hasPassword: password !== '' };
    },
  }),
  'save-esante-auth-state': operation(`PUT settings/${KEY}`, {
    needs: 'settings.access',
    input: { auto: flag, autoPortal: flag, username: text(), password: text('') },
    run: (given, { db, doctor }) => saveEsanteAuthState(db, doctor, given),
  }),
};
