import type { AiDictationState } from '#shared/ai/dictation.ts';
import { type AiProvider, aiProviders } from '#shared/ai/providers.ts';
import { keyHint, serviceKeyPattern } from '../ai/ai.ts';
import { filled } from '../core/calls/fields.ts';
import { isKeyringSilent } from '../core/data/sealed.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { refuse } from '../core/refusal.ts';
import { sealedSetting } from '../db/sealed-setting.ts';

export type KeyOwner = 'speech' | AiProvider;

const owners: readonly KeyOwner[] = ['speech', ...aiProviders];

export const serviceKey = filled.regex(serviceKeyPattern);

const settingOf = (owner: KeyOwner) => sealedSetting(`aiDictationKey-${owner}`);

/** The doctor's key for a service. Refuses if he has none that can be read on this computer. */
export function keyFor(db: Database, owner: KeyOwner): string {
  return readKey(db, owner) ?? refuse('ai_no_key', { provider: owner });
}

/** A key that must be entered again, as after a restore on another computer, counts as missing. */
export const readKey = (db: Database, owner: KeyOwner): string | null =>
  settingOf(owner).state(db) === 'sealed_elsewhere' ? null : settingOf(owner).read(db);

export const storeKey = ({ db, doctor }: DoctorData, owner: KeyOwner, key: string): void =>
  settingOf(owner).write(db, doctor, key);

/** The stored keys, each by its first and last characters. */
export function keyHints(db: Database): AiDictationState['keys'] {
  return Object.fromEntries(
    owners.flatMap((owner) => {
      try {
        const key = readKey(db, owner);
        return key ? [[owner, keyHint(key)]] : [];
      } catch (error) {
        if (isKeyringSilent(error)) return [[owner, '…']];
        throw error;
      }
    }),
  );
}
