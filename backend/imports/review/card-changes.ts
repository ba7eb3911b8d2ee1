import { trustOfNumber } from '#shared/patients/card.ts';
import { birthDateFromMatricule, normalizeMatricule } from '#shared/patients/matricule.ts';
import {
  cardOf,
  diffMissingPatientFields,
  keysOf,
  type PatientCard,
  type PatientRow,
} from '../../patients/patients.ts';
import { newsAbout } from '../card-news.ts';
import type { ImportRequest } from './request.ts';

/** What an import changes in the card of a patient who is here already. An empty value never replaces anything. */
export function cardChanges(
  stored: PatientRow,
  incoming: PatientCard,
  { policy, isNumberFree }: { policy: ImportRequest['cards']; isNumberFree: boolean },
): Partial<PatientCard> {
  if (policy === 'keep') return {};
  const known = cardOf(stored);
  const missing = diffMissingPatientFields(stored, incoming);
  // A street comes with its number.
  const completed = missing.includes('address') ? [...missing, 'houseNumber' as const] : missing;
  const keys = policy === 'complete' ? completed : updatable;
  const changes = newsAbout(known, Object.fromEntries(keys.map((key) => [key, incoming[key]])));
  // His real number takes the place of one that was made up here.
  const isBetter = trustOfNumber(stored) < 2 && trustOfCard(incoming) === 2;
  return isBetter && isNumberFree
    ? { ...changes, matricule: normalizeMatricule(incoming.matricule), noMatricule: false }
    : changes;
}

/** How far a card's number can be trusted. A newborn under a parent's number has none of his own. */
export const trustOfCard = ({ matricule, noMatricule, birthDate }: PatientCard): number => {
  const ofNumber = birthDateFromMatricule(matricule);
  if (birthDate && ofNumber && birthDate !== ofNumber) return 0;
  return trustOfNumber({ matricule, no_matricule: noMatricule ? 1 : 0 });
};

const updatable = keysOf([
  'names',
  'address',
  'phone',
  'additionalPhone',
  'email',
  'insurance',
  'additionalInsurance',
]);
