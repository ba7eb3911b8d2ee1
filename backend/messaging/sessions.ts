import { z } from 'zod';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { defineSetting } from '../core/data/installation.ts';
import { seal, unseal } from '../core/data/sealed.ts';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';
import { sealedSetting } from '../db/sealed-setting.ts';
import { readSetting, writeSetting } from '../db/settings.ts';

/** What the messaging service knows its user by. The names are those that other programs of the practice read. */
export interface MessagingSettings {
  /** The user has registered, or signed out of a registered session: the anonymous one is no longer used by itself. */
  chat_not_anonim: boolean;
  chat_native_lang: string | null;
  chat_anon_token: string | null;
  chat_session_token: string | null;
}

const anonymous = sealedSetting('chat_anon_token');
const registered = sealedSetting('chat_session_token');
export const sessionKeys: readonly string[] = ['chat_anon_token', 'chat_session_token', 'chat_not_anonim'];

/** After a restore on another computer the tokens can't be read: the doctor signs in again. */
function readable(read: () => string | null): string | null {
  try {
    return read();
  } catch (error) {
    if (error instanceof Refusal) return null;
    throw error;
  }
}

export function readMessagingSettings(db: Database): MessagingSettings {
  const own = () =>
    db.value<string | null>`SELECT chat_token FROM doctors WHERE deleted_at IS NULL ORDER BY id DESC` ?? null;
  return {
    chat_not_anonim: readSetting(db, 'chat_not_anonim') === '1',
    chat_native_lang: readSetting(db, 'chat_native_lang') || null,
    chat_anon_token: readable(() => anonymous.read(db)) ?? own(),
    chat_session_token: readable(() => registered.read(db)),
  };
}

/** An anonymous session takes the place of a registered one. */
export function storeSession(db: Database, doctor: DoctorCode, token: string, isRegistered: boolean): void {
  db.transaction(() => {
    if (isRegistered) registered.write(db, doctor, token);
    else {
      anonymous.write(db, doctor, token);
      registered.write(db, doctor, null);
    }
    writeSetting(db, doctor, 'chat_not_anonim', isRegistered ? '1' : '0');
  });
}

export function endRegisteredSession(db: Database, doctor: DoctorCode): void {
  db.transaction(() => {
    registered.write(db, doctor, null);
    writeSetting(db, doctor, 'chat_not_anonim', '1');
  });
}

export const nativeLanguage = /^[a-z]{2,3}$/;

export const activeToken = (settings: MessagingSettings): string | null =>
  settings.chat_session_token ?? (settings.chat_not_anonim ? null : settings.chat_anon_token);

/** The session of somebody who hasn't set up a doctor yet lies with the installation. */
const [readStart, writeStart] = defineSetting(
  'startMessaging',
  z.object({
    token: z.string().nullable(),
    isRegistered: z.boolean(),
    language: z.string().nullable(),
    name: z.string(),
  }),
  { token: null, isRegistered: false, language: null, name: '' },
);

export const startSession = {
  read(): MessagingSettings & { name: string } {
    const { token: sealed, isRegistered, language, name } = readStart();
    const token = sealed && readable(() => unseal(sealed));
    return {
      chat_not_anonim: isRegistered,
      chat_native_lang: language,
      chat_anon_token: isRegistered ? null : token,
      chat_session_token: isRegistered ? token : null,
      name,
    };
  },
  introduce: (name: string, language: string) => writeStart({ ...readStart(), name, language }),
  store: (token: string | null, isRegistered: boolean) =>
    writeStart({ ...readStart(), token: token && seal(token), isRegistered }),
};
