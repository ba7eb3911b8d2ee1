/*
 * Turns the reason code of a failed activation into a translated sentence. The texts are built
 * once when the module loads, and translated only when the returned function is called.
 */
import { useTranslation } from 'react-i18next';
import { text } from '../data/text.ts';

/**
 * Serves both the code "rejected" and every reason that the map doesn't hold. It must be declared
 * before the map, which reads it while loading.
 */
const general = text(
  'doctorRegistrationForm.registrationError',
  'L’agenda en ligne n’a pas pu être activé. Réessayez, ou contactez l’éditeur.',
);

/** Why the online agenda refused to activate a doctor. */
const failures = new Map([
  [
    'invalid_id_or_code',
    text('doctorRegistrationForm.invalidIdOrCode', 'L’ID ou le code n’est pas juste. Vérifiez la saisie.'),
  ],
  [
    'too_many_attempts',
    text('doctorRegistrationForm.tooManyAttempts', 'Trop d’essais. Attendez un moment avant de recommencer.'),
  ],
  [
    'unavailable',
    text(
      'doctorRegistrationForm.serviceUnavailable',
      'L’agenda en ligne est indisponible pour le moment. Réessayez plus tard.',
    ),
  ],
  [
    'offline',
    text(
      'doctorRegistrationForm.offline',
      'L’agenda en ligne est injoignable. Vérifiez la connexion à Internet.',
    ),
  ],
  ['rejected', general],
]);

/** Returns a function that words the reason of a failed activation. */
export function useActivationFailure(): (reason: string | null) => string {
  // A null reason is looked up as an empty string, which is no key of the map, and so gets the
  // general text like an unknown code does.
  const { t } = useTranslation();
  return (reason) => {
    const { key, french } = failures.get(reason ?? '') ?? general;
    return t(key, french);
  };
}
