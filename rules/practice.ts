/*
 * Decides whether a doctor's specialty or place of practice satisfies the keys a rule names, and
 * turns those keys into French words for messages. The row tests read one field of the rule
 * context and ignore the act, then hand the keys to the two matching functions, which widen them
 * through the group table and the hospital list. The label functions are a separate path and have
 * no effect on matching. Nothing here keeps state, but the tables share their key spellings, so a
 * renamed key has to change in each table that holds it.
 */
import type { Act, RuleContext } from './types.ts';

/** The doctor's specialty and the place of practice, as keys that the rules compare and words that messages show. */

/** A rule for one of these specialties also admits its members. */
export const SPECIALTY_GROUPS: Record<string, string[]> = {
  chirurgie: [
    'chirurgie',
    'orthopedie',
    'chirurgie-plastique',
    'chirurgie-thoracique',
    'chirurgie-vasculaire',
    'chirurgie-cardiaque',
    'neurochirurgie',
    'chirurgie-gastro',
    'chirurgie-maxillo-faciale',
    'chirurgie-pediatrique',
  ],
  radiologie: ['radiologie'],
  cardiologie: ['cardiologie', 'angiologie'],
};

/** Places that count wherever a rule asks for a hospital. */
export const HOSPITAL_ESTABLISHMENTS = [
  'hopital',
  'incci',
  'chnp',
  'service-national-neurochir',
  'service-national-chirurgie-infantile',
  'service-national-pediatrie-specialisee',
  'service-national-urgence-pediatrique',
  'service-national-soins-intensifs-pediatriques',
  'service-national-neonatologie-intensive',
  'service-national-rehab-physique',
  'service-national-rehab-postonco',
  'service-geriatrie-aigue',
  'service-rehab-geriatrique',
  'service-reeducation-fonctionnelle',
  'service-psychiatrie',
  'service-soins-palliatifs',
  'centre-national-rehab-fonct',
  'centre-jour-geriatrie-aigue',
  'centre-jour-psy-infantile',
  'centre-jour-psy-juvenile',
  'hopital-jour-psy-regional',
  'hopital-jour-chnp',
  'etablissement-radiotherapie',
];

/**
 * The widening runs one way: the key chirurgie admits orthopedie, but the key orthopedie does not
 * admit chirurgie. In the same way cardiologie admits angiologie and not the reverse.
 */
export function specialtyMatches(keys: readonly string[], specialty: string | null | undefined): boolean {
  // An unknown specialty matches no key. A caller that negates the result must therefore test for
  // a known specialty first, as specialtyOtherThan does.
  if (!specialty) return false;
  // The direct comparison serves the keys that have no group, for which the lookup gives undefined
  // and the optional call counts as no match.
  return keys.some((key) => key === specialty || SPECIALTY_GROUPS[key]?.includes(specialty));
}

/**
 * Only the key hopital is widened. A rule that names service-psychiatrie is not met by hopital,
 * while a rule that names hopital is met by service-psychiatrie.
 */
export function establishmentMatches(
  keys: readonly string[],
  establishment: string | null | undefined,
): boolean {
  if (!establishment) return false;
  // Extra-hospitalier and maison-medicale-pediatrique have labels but are not in the hospital
  // list, so they match only when a rule names them directly.
  return (
    keys.includes(establishment) ||
    (keys.includes('hopital') && HOSPITAL_ESTABLISHMENTS.includes(establishment))
  );
}

// Tests for rows whose condition is the doctor's specialty or the place; only their rows look at either.

export const specialtyUnknown = (_: Act, { specialty }: RuleContext) => !specialty;
/**
 * Holds only for a known specialty outside the keys. Without the Boolean check a missing specialty
 * would count as a different one, and the same row would also pass specialtyUnknown.
 */
export const specialtyOtherThan =
  (...keys: string[]) =>
  (_: Act, { specialty }: RuleContext) =>
    Boolean(specialty) && !specialtyMatches(keys, specialty);
/**
 * Complements placeOtherThan: at most one of the two holds for a given context, so a rule can word
 * a missing place differently from a wrong one.
 */
export const placeUnknown = (_: Act, { establishment }: RuleContext) => !establishment;
/**
 * Takes the hospital widening into account: with the key hopital, the place incci is not another
 * place, but extra-hospitalier is.
 */
export const placeOtherThan =
  (...keys: string[]) =>
  (_: Act, { establishment }: RuleContext) =>
    Boolean(establishment) && !establishmentMatches(keys, establishment);

/**
 * A key without a label is shown as it stands, so a missing entry gives a raw key in the message
 * and not an error.
 */
export function specialtyLabel(key: string | null | undefined): string {
  return SPECIALTY_LABELS[key ?? ''] ?? key ?? '';
}

/**
 * Falls back in the same order as specialtyLabel: the label, then the key itself, then empty text
 * when there is no key.
 */
export function establishmentLabel(key: string | null | undefined): string {
  return ESTABLISHMENT_LABELS[key ?? ''] ?? key ?? '';
}

/**
 * The label of chirurgie names general surgery alone, although as a rule key it admits its whole
 * group. The type accepts any string as a key, so the compiler does not notice a missing or
 * misspelt entry.
 */
const SPECIALTY_LABELS: Record<string, string> = {
  generaliste: 'médecine générale',
  dentiste: 'médecine dentaire',
  'medecine-interne': 'médecine interne',
  oncologie: 'oncologie',
  hematologie: 'hématologie',
  cardiologie: 'cardiologie',
  angiologie: 'angiologie',
  pneumologie: 'pneumologie',
  'gastro-entero': 'gastro-entérologie',
  nephrologie: 'néphrologie',
  endocrinologie: 'endocrinologie',
  rhumatologie: 'rhumatologie',
  dermatologie: 'dermatologie',
  neurologie: 'neurologie',
  neuropsychiatrie: 'neuropsychiatrie',
  psychiatrie: 'psychiatrie',
  'psychiatrie-infantile': 'psychiatrie infantile',
  pediatrie: 'pédiatrie',
  geriatrie: 'gériatrie',
  'gyneco-obstet': 'gynécologie-obstétrique',
  urologie: 'urologie',
  orl: 'oto-rhino-laryngologie',
  ophtalmo: 'ophtalmologie',
  stomatologie: 'stomatologie',
  chirurgie: 'chirurgie générale',
  orthopedie: 'chirurgie orthopédique',
  'chirurgie-plastique': 'chirurgie plastique',
  'chirurgie-thoracique': 'chirurgie thoracique',
  'chirurgie-vasculaire': 'chirurgie vasculaire',
  'chirurgie-cardiaque': 'chirurgie cardiaque',
  neurochirurgie: 'neurochirurgie',
  'chirurgie-gastro': 'chirurgie gastro-entérologique',
  'chirurgie-maxillo-faciale': 'chirurgie maxillo-faciale',
  'chirurgie-pediatrique': 'chirurgie pédiatrique',
  'anesthesie-rea': 'anesthésie-réanimation',
  'medecine-physique': 'médecine physique et réadaptation',
  radiologie: 'radiologie',
  radiotherapie: 'radiothérapie',
  'medecine-nucleaire': 'médecine nucléaire',
  'reeducation-fonct': 'rééducation et réadaptation fonctionnelles',
  'maladies-contagieuses': 'maladies contagieuses',
  immunologie: 'immunologie',
  allergologie: 'allergologie',
  'medecine-genetique': 'médecine génétique',
};

/**
 * The first three places lie outside HOSPITAL_ESTABLISHMENTS; the others are its members. A new
 * hospital place needs an entry in both tables, since a label alone does not make it count as a
 * hospital.
 */
export const ESTABLISHMENT_LABELS: Record<string, string> = {
  'extra-hospitalier': 'milieu extra-hospitalier',
  'maison-medicale-pediatrique': 'Maison Médicale Pédiatrique',
  'service-national-medecine-environnement': "service national de médecine de l'environnement",
  hopital: 'hôpital',
  incci: 'INCCI',
  chnp: 'Centre Hospitalier Neuro-Psychiatrique',
  'service-national-neurochir': 'service national de neurochirurgie',
  'service-national-chirurgie-infantile': 'service national de chirurgie infantile',
  'service-national-pediatrie-specialisee': 'service national de pédiatrie spécialisée',
  'service-national-urgence-pediatrique': "service national d'urgence pédiatrique",
  'service-national-soins-intensifs-pediatriques': 'service national de soins intensifs pédiatriques',
  'service-national-neonatologie-intensive': 'service national de néonatologie intensive',
  'service-national-rehab-physique': 'service national de réhabilitation physique',
  'service-national-rehab-postonco': 'service national de réhabilitation post-oncologique',
  'service-geriatrie-aigue': 'service de gériatrie aiguë',
  'service-rehab-geriatrique': 'service de rééducation gériatrique',
  'service-reeducation-fonctionnelle': 'service de rééducation fonctionnelle',
  'service-psychiatrie': 'service de psychiatrie',
  'service-soins-palliatifs': 'service de soins palliatifs',
  'centre-national-rehab-fonct': 'centre national de rééducation fonctionnelle et de réadaptation',
  'centre-jour-geriatrie-aigue': 'centre de jour de gériatrie aiguë',
  'centre-jour-psy-infantile': 'centre de jour de psychiatrie infantile',
  'centre-jour-psy-juvenile': 'centre de jour de psychiatrie juvénile',
  'hopital-jour-psy-regional': "hôpital de jour d'un service régional de psychiatrie",
  'hopital-jour-chnp': 'hôpital de jour du Centre Hospitalier Neuro-Psychiatrique',
  'etablissement-radiotherapie': 'établissement hospitalier spécialisé de radiothérapie',
};
