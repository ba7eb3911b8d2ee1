import { particles } from '#shared/agenda/full-name.ts';
import { sexOfTitle, trustOfNumber } from '#shared/patients/card.ts';
import { additionalInsuranceLabel, storedAdditionalInsurance } from '#shared/patients/insurance.ts';
import { birthDateFromMatricule, isPlaceholder, normalizeMatricule } from '#shared/patients/matricule.ts';
import { searchedName } from '#shared/patients/names.ts';
import type { Patient } from '../current-patient.ts';

/** A card as its form has it: every text is there, an empty one included. */
export const emptyCard = {
  title: '',
  surname: '',
  maidenName: '',
  name: '',
  /** The national number's digits; a person without one has a birth date only. */
  matricule: '',
  /** Identifies a person without a matricule. Left empty, it is derived from the birth date. */
  uniqueNumber: '',
  birthDate: '',
  sex: '',
  phone: '',
  additionalPhone: '',
  email: '',
  postalCode: '',
  city: '',
  address: '',
  houseNumber: '',
  country: 'Luxembourg',
  insurance: 'CNS',
  additionalInsurance: '',
};
export type CardValues = typeof emptyCard;

const addressKeys = ['address', 'houseNumber', 'postalCode', 'city', 'country'] as const;
export type Address = Pick<CardValues, (typeof addressKeys)[number]>;

export const addressOf = ({ address, houseNumber, postalCode, city, country }: Address): Address => ({
  address,
  houseNumber,
  postalCode,
  city,
  country,
});

/** The address of a card from a list, as the form has it. */
export const addressOfCard = (
  card: Record<'address' | 'house_number' | 'postalCode' | 'city' | 'country', string | null>,
): Address => ({
  ...streetAndNumber(card.address ?? '', card.house_number ?? ''),
  postalCode: card.postalCode ?? '',
  city: card.city ?? '',
  country: card.country ?? '',
});

export const isSameAddress = (one: Address, other: Address): boolean =>
  addressKeys.every((key) => one[key].trim() === other[key].trim());

/** `other` is the translated word for an additional insurance without a name. */
export function valuesOf(card: Patient, other: string): CardValues {
  const hasNumber = trustOfNumber(card) > 0;
  return {
    title: card.title ?? '',
    surname: card.surname ?? '',
    maidenName: card.maiden_name ?? '',
    name: card.name ?? '',
    matricule: hasNumber ? normalizeMatricule(card.matricule) : '',
    uniqueNumber: hasNumber || isDerived(card) ? '' : normalizeMatricule(card.matricule),
    birthDate: hasNumber ? '' : (card.birth_date ?? ''),
    sex: card.sex || sexOfTitle(card.title),
    phone: card.phone ?? '',
    additionalPhone: card.additional_phone ?? '',
    email: card.email ?? '',
    postalCode: card.postal_code ?? '',
    city: card.city ?? '',
    ...streetAndNumber(card.address ?? '', card.house_number ?? ''),
    country: card.country ?? '',
    insurance: card.insurance ?? '',
    additionalInsurance: additionalInsuranceLabel(card.additional_insurance, other),
  };
}

/** A derived number follows the birth date, so the form doesn't hold it. */
const isDerived = ({ matricule, birth_date }: Patient): boolean =>
  isPlaceholder(matricule) || birthDateFromMatricule(matricule) === birth_date?.slice(0, 10);

/** Old cards have the house number behind the street: "rue de la Gare, 12b". */
function streetAndNumber(street: string, houseNumber: string): { address: string; houseNumber: string } {
  const found = houseNumber ? null : /^(.*),\s*(\d+\s*\p{L}?)\s*$/u.exec(street);
  return found
    ? { address: found[1]!.trim(), houseNumber: found[2]!.trim() }
    : { address: street, houseNumber };
}

/** Fields that only make sense from one person: they are sent together, and never merged. */
export const fieldsTogether = {
  number: ['matricule', 'uniqueNumber', 'birthDate'],
  title: ['title', 'sex'],
  address: addressKeys,
} as const satisfies Record<string, readonly (keyof CardValues)[]>;
type Groups = typeof fieldsTogether;

/** What two people can change differently: a field of its own, or a group. */
export type CardField = keyof Groups | Exclude<keyof CardValues, Groups[keyof Groups][number]>;

/**
 * Builds the request's card. For a stored card it holds only the changed fields, so that two people can edit it at
 * once.
 */
export function cardOfValues(values: CardValues, before: CardValues | null, other: string) {
  const { uniqueNumber, ...fields } = values;
  const card = {
    ...fields,
    matricule: values.matricule || uniqueNumber,
    noMatricule: values.matricule === '',
    // The birth date field is hidden once a matricule is typed.
    birthDate: values.matricule ? '' : values.birthDate,
    sex: values.sex === sexOfTitle(values.title) ? '' : values.sex,
    additionalInsurance: storedAdditionalInsurance(values.additionalInsurance, other),
  };
  if (!before) return card;
  const keys = Object.keys(emptyCard) as (keyof CardValues)[];
  const changed = keys.filter((key) => values[key].trim() !== before[key].trim());
  const groups: readonly (readonly string[])[] = Object.values(fieldsTogether);
  const sent = changed.flatMap((key) => groups.find((group) => group.includes(key)) ?? [key]);
  return Object.fromEntries(
    Object.entries(card).filter(([key]) => sent.includes(key === 'noMatricule' ? 'matricule' : key)),
  ) as Partial<typeof card>;
}

/** Prefills a new card from a search that found nobody: a matricule, a phone number, "weber jean" or "Weber, Jean". */
export function valuesFromSearch(typed: string): Partial<CardValues> {
  const text = searchedName(typed);
  const digits = text.replace(/[\s./+-]/g, '');
  if (/^[12]\d{10,12}$/.test(digits)) return { matricule: digits };
  if (/^\d+$/.test(digits)) return { phone: text };
  const words = text.split(/\s+/);
  const isParticle = (word = '') => particles.has(word.toLowerCase());
  const comma = typed.indexOf(',');
  let start = 1;
  if (comma > 0) start = searchedName(typed.slice(0, comma)).split(/\s+/).length;
  else if (words.some(isParticle)) {
    // "da costa vieira ana", "gomes maria de fatima"
    start = words.length - 1;
    while (isParticle(words[start - 1])) start--;
    if (start < words.length - 1) start--;
    // "da silva" has no first name.
    if (start <= 0) start = words.length;
  }
  const written = words.map((word, at) => (at > 0 && isParticle(word) ? word : withCapital(word)));
  return { surname: written.slice(0, start).join(' '), name: written.slice(start).join(' ') };
}

const withCapital = (word: string): string => word.charAt(0).toUpperCase() + word.slice(1);
