import { normalizeDspId } from '#shared/esante/dsp-id.ts';
import { filled, shortText } from '../core/calls/fields.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { type Call, operation } from '../core/operation.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { sessionKeyOf, sessionOf } from '../sessions/sessions.ts';
import { readAuthor } from './author.ts';
import { type Access, forgetDspSession } from './platform/kept-session.ts';

/** What one person typed in a window for one doctor. It is only in memory, and no page gets it back. */
interface Secrets {
  doctor: DoctorCode;
  /** Changes with the person (`sessionKeyOf`). */
  person: string | undefined;
  pin: string | null;
  /** By the patient's DSP id. */
  presencePasswords: Map<string, string>;
}
const secrets = new Map<string, Secrets>();

function secretsOf({ window, doctor }: Call): Secrets {
  const kept = secrets.get(window ?? '');
  const person = sessionKeyOf(window ?? '');
  if (kept?.doctor === doctor && kept.person === person) return kept;
  const fresh: Secrets = { doctor, person, pin: null, presencePasswords: new Map() };
  // A call over HTTP brings its own PIN, and leaves nothing behind.
  if (window) secrets.set(window, fresh);
  return fresh;
}

export function forgetSecretsOfWindow(window: string): void {
  const kept = secrets.get(window);
  secrets.delete(window);
  if (kept) forgetDspSession(kept.doctor);
}

/** Somebody who opens another account must not sign with the former doctor's card. */
export function forgetLeftSecrets(): void {
  for (const [window, { doctor, person }] of secrets)
    if (sessionOf(window).doctor !== doctor || sessionKeyOf(window) !== person) forgetSecretsOfWindow(window);
}

const needs = 'patients.profile';

export const pinOperations = {
  /** For the next use of the doctor's card in this window. */
  'enter-esante-pin': operation('desktop', {
    needs,
    input: { pin: filled },
    run({ pin }, call) {
      secretsOf(call).pin = pin;
    },
  }),
  /** The password by which a patient who is present opens his record. An empty one is forgotten. */
  'enter-presence-password': operation('desktop', {
    needs,
    input: { dspId: filled, password: shortText },
    run({ dspId, password }, call) {
      const { presencePasswords } = secretsOf(call);
      if (password.trim()) presencePasswords.set(normalizeDspId(dspId), password.trim());
      else presencePasswords.delete(normalizeDspId(dspId));
    },
  }),
};

/** A patient's password is for his visit: nobody opens his record with it later. */
export const forgetPresencePasswords = (call: Call): void => secretsOf(call).presencePasswords.clear();

export const presencePasswordOf = (call: Call, dspId: string): string | undefined =>
  secretsOf(call).presencePasswords.get(normalizeDspId(dspId));

/** Questions that the user answers before the same request goes on. */
const questions = new Set<string>(['esante_card_unknown', 'esante_patient_unsure']);

/**
 * Runs what needs the doctor's card, with the PIN that was typed in this window. Any failure forgets it, so that no PIN
 * is ever tried twice by itself.
 */
export async function withCard<Answer>(
  call: Call,
  run: (access: Access) => Promise<Answer>,
  given?: string,
): Promise<Answer> {
  const kept = secretsOf(call);
  const author = await readAuthor(call);
  const pin = given?.trim() || kept.pin || refuse('esante_pin_needed');
  try {
    return await run({ doctor: call.doctor, author, pin });
  } catch (error) {
    const code = error instanceof Refusal ? error.code : '';
    if (!questions.has(code)) kept.pin = null;
    // The platform may accept its kept assertions no longer.
    if (code === 'esante_failed') forgetDspSession(call.doctor);
    throw error;
  }
}
