/*
 * Checks a doctor's id and activation code, stores his two public keys on his entry in the backend
 * and opens his agenda if he has none. The checks run from the number of attempts through the code
 * and the keys to the agreements, and no key is stored until all have passed.
 */
import { json } from '../harness.ts';
import { openAgenda } from './agenda-setup.ts';
import type { Backend } from './backend.ts';
import { bodyOf, type Routes, refusal } from './routes.ts';

/**
 * The fifth wrong code still gets 401. From then on the id gets 429, even with the right code,
 * because the count is read first.
 */
const MOST_FAILURES = 5;

/** Registers doctors' keys: by the code that the maker gave them, once they have signed the agreements. */
export function activationRoutes(backend: Backend): Routes {
  const failures = new Map<number, number>();

  return {
    'POST /doctors/:id/key'(request) {
      const { code, public_key, secret_public_key } = bodyOf(request);
      const id = Number(request.params.id);
      const failed = failures.get(id) ?? 0;
      if (failed >= MOST_FAILURES) return refusal(429, 'Too many attempts');
      const doctor = backend.doctors.find((each) => each.id === id && each.activationCode === code);
      if (!doctor) {
        failures.set(id, failed + 1);
        return refusal(401, 'Unknown id or code');
      }
      // Both keys are 32 bytes long, one in base64 and the other as 64 lower-case hexadecimal
      // digits.
      const isKey = Buffer.from(String(public_key), 'base64').length === 32;
      if (!isKey || !/^[\da-f]{64}$/.test(secret_public_key)) return refusal(422, 'Invalid keys');
      // This comes after the code was accepted, so a doctor who still has to sign doesn't use up
      // an attempt. Without any `signed` list he counts as not having signed.
      if (!['agenda', 'agenda-dpa'].every((type) => doctor.signed?.includes(type)))
        return refusal(428, 'Agreements required', 'agreements_required');
      Object.assign(doctor, { secretPublicKey: secret_public_key, publicKey: public_key });
      // Registering again replaces the keys but keeps the agenda, since a person of this doctor
      // exists by then.
      if (!backend.agenda.persons.some(({ doctorId }) => doctorId === id)) openAgenda(backend, doctor);
      return json({ success: true });
    },
  };
}
