/*
 * Registers a doctor's public keys at the online agenda with the id and code that he was given.
 * Starting an activation sends them at once. If the service wants signatures first, the id and
 * code wait in memory until the completing call sends them again. The state operation joins that
 * memory with the database, so that a page can show what is pending, what is signed and what
 * failed last.
 */
import { isAgendaOffline } from '#shared/agenda/status.ts';
import { agendaAgreementTypes } from '#shared/agreements/agreements.ts';
import { isAgreementAccepted, resendAgendaAgreementCopies } from '../agreements/agreements.ts';
import { flag, shortText, whole } from '../core/calls/fields.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import type { DoctorData } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { operation } from '../core/operation.ts';
import { Refusal } from '../core/refusal.ts';
import {
  getDoctorSeed,
  hasDoctorSeed,
  keyPairOf,
  onlineDoctorId,
  pendingAgendaActivations,
  replaceDoctorSeed,
  saveOnlineDoctor,
  secretPublicKeyOf,
  sendBackendRequest,
} from '../online/online.ts';
import { getDoctorCalendarMode } from './mode.ts';

type FailureReason = 'invalid_id_or_code' | 'too_many_attempts' | 'unavailable' | 'offline' | 'rejected';

/**
 * Only a `FailureReason` is remembered as the last failure. Missing agreements and a missing
 * pending activation are just answered.
 */
export type ActivationAnswer =
  | { success: true; doctorId: number; data: unknown }
  | { success: false; reason: FailureReason; error: string }
  | { success: false; reason: 'agreements_required'; doctorId: number }
  | { success: false; reason: 'no_pending_activation' };

/** Memory only, like the pending activations: after a restart the id and the code are entered again. */
const lastFailures = new Map<DoctorCode, FailureReason>();

/** The service asks for signed agreements with this status. */
const AGREEMENTS_REQUIRED = 428;

/** The doctor's keys derive from this seed, which is stored before the service learns of them. */
async function ensureDoctorSeed(here: DoctorData): Promise<string> {
  // Loaded on the first activation, so that a start of the program doesn't have to load the word
  // list.
  const [{ generateMnemonic }, { wordlist }] = await Promise.all([
    import('@scure/bip39'),
    import('@scure/bip39/wordlists/english.js'),
  ]);
  // An existing seed stays, so that a repeated attempt sends the same keys as the one before.
  if (!hasDoctorSeed(here.db)) replaceDoctorSeed(here, generateMnemonic(wordlist));
  return getDoctorSeed(here.db)!;
}

/** Registers the doctor's keys at the online agenda. Repeating it is safe, whatever became of the first attempt. */
async function registerAgendaActivation(
  here: DoctorData,
  activation: { doctorId: number; code: string },
): Promise<ActivationAnswer> {
  const { doctor } = here;
  const { doctorId, code } = activation;
  const seed = await ensureDoctorSeed(here);
  try {
    // A lost answer may be repeated because the same seed gives the same keys.
    const data = await sendBackendRequest(null, {
      path: `/doctors/${doctorId}/key`,
      json: { code, public_key: keyPairOf(seed).publicKey, secret_public_key: secretPublicKeyOf(seed) },
      ifLost: 'repeat',
    });
    // Saved only once the service has accepted the keys. A failed attempt leaves the activation
    // pending, so it can be completed later.
    saveOnlineDoctor(here, doctorId);
    pendingAgendaActivations.delete(doctor);
    lastFailures.delete(doctor);
    // Not awaited: the activation has succeeded, whatever becomes of the copies.
    void resendAgendaAgreementCopies(here);
    return { success: true, doctorId, data };
  } catch (error) {
    // Only a refusal becomes an answer. Other errors, and a service that isn't set up, go on to
    // the caller.
    if (!(error instanceof Refusal) || error.code === 'service_not_set_up') throw error;
    const { status } = error.detail as { status?: number };
    console.warn('Failed to setup doctor Arvelo:', error.code, status);
    // This isn't counted as a failure: the id and code are kept for `complete-agenda-activation`,
    // and an earlier failure reason stays as it was.
    if (status === AGREEMENTS_REQUIRED) {
      pendingAgendaActivations.set(doctor, activation);
      return { success: false, reason: 'agreements_required', doctorId };
    }
    const reason = reasonOf(status);
    lastFailures.set(doctor, reason);
    return { success: false, reason, error: error.code };
  } finally {
    // Runs after success, failure and a thrown error alike, so that whatever reads these kinds is
    // told in each case.
    for (const kind of ['agreements', 'agendaMode'] as const) announce(kind, doctor);
  }
}

/**
 * Sorts the refusals by their HTTP status: 404 is a wrong id or code, 503 is unavailable, and 409
 * falls through to rejected.
 */
function reasonOf(status: number | undefined): FailureReason {
  // Without a status there was no answer from the service at all.
  if (status === undefined) return 'offline';
  if (status === 429) return 'too_many_attempts';
  if (status >= 500) return 'unavailable';
  return [400, 401, 403, 404].includes(status) ? 'invalid_id_or_code' : 'rejected';
}

/**
 * For refusals made here before any request. They are neither remembered as the last failure nor
 * announced.
 */
const rejected = (error: string): ActivationAnswer => ({ success: false, reason: 'rejected', error });

export const activationOperations = {
  /** A doctor of the offline agenda can only do this to `goOnline`: his appointments then follow. */
  'start-agenda-activation': operation('POST agenda-activation/setup', {
    needs: 'settings.access',
    seconds: 120,
    input: { doctorId: whole.catch(0), code: shortText.trim(), goOnline: flag.default(false) },
    run({ doctorId, code, goOnline }, call) {
      // An id that can't be read as a whole number has become 0 by now, so this catches it too.
      if (doctorId <= 0) return rejected('Invalid doctor id');
      if (!goOnline && isAgendaOffline(getDoctorCalendarMode(call)))
        return rejected('The practice agenda is offline');
      return registerAgendaActivation(call, { doctorId, code });
    },
  }),
  /** Called once nothing is left to sign. */
  'complete-agenda-activation': operation('POST agenda-activation/complete', {
    needs: 'settings.access',
    seconds: 120,
    run(_, call): ActivationAnswer | Promise<ActivationAnswer> {
      // The entry isn't removed here but only after success, so a completion that fails can be
      // tried again.
      const pending = pendingAgendaActivations.get(call.doctor);
      return pending
        ? registerAgendaActivation(call, pending)
        : { success: false, reason: 'no_pending_activation' };
    },
  }),
  'agenda-activation-state': operation('GET agenda-activation/state', {
    needs: 'user',
    reads: ['agreements', 'agendaMode'],
    run(_, { db, doctor }) {
      // After a restart nothing is pending, even if the service still waits for signatures.
      const pending = pendingAgendaActivations.get(doctor);
      return {
        pending: pending !== undefined,
        doctorId: pending?.doctorId ?? null,
        /** The doctor has signed, but the service doesn't know his keys yet. */
        documentsSigned:
          onlineDoctorId(db) === null && agendaAgreementTypes.every((type) => isAgreementAccepted(db, type)),
        lastFailureReason: lastFailures.get(doctor) ?? null,
        /** Who gives out ids and codes. */
        supportEmail: process.env.VUZO_SUPPORT_EMAIL ?? null,
      };
    },
  }),
};
