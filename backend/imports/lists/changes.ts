import { mergeEmailField, splitContactList } from '#shared/imports/doctena/emails.ts';
import type { FieldChange, ListPerson, ListRules } from '#shared/imports/lists/person.ts';
import { birthDateOfCard } from '#shared/imports/values.ts';
import { shownIdentity, trustOfNumber } from '#shared/patients/card.ts';
import { birthDateFromMatricule, normalizeMatricule } from '#shared/patients/matricule.ts';
import { stripLuxPhonePrefix } from '#shared/phones.ts';
import { cardOf, keysOf, type PatientCard, type PatientRow } from '../../patients/patients.ts';
import { newsAbout } from '../card-news.ts';
import { trustOfCard } from '../review/card-changes.ts';

/**
 * What a list changes on the card of a patient who is here already. An empty value never replaces anything. `isFree` says
 * whether nobody has a number yet.
 */
export function listChanges(
  stored: PatientRow,
  person: ListPerson,
  rules: ListRules,
  isFree: (matricule: string) => boolean,
): FieldChange[] {
  const known = cardOf(stored);
  const incoming = cardOfPerson(person);
  const { address, houseNumber } = incoming;
  if (rules.known === 'skip') return [];
  if (rules.known === 'emails' || rules.known === 'contacts' || rules.known === 'complete') {
    const email = mergeEmailField(known.email, person.emails, person.emailFixes);
    const emailChange = email === null ? [] : [{ field: 'email', from: known.email ?? '', to: email }];
    if (rules.known === 'emails') return emailChange;
    const keys = rules.known === 'complete' ? [...fillable, 'sex', 'title'] : fillable;
    // The number tells it, too.
    const birthDate = shownIdentity(stored).birth_date;
    const missing = Object.entries(incoming).filter(
      ([key]) => keys.includes(key) && !{ ...known, birthDate }[key as keyof PatientCard],
    );
    return [
      ...emailChange,
      ...changesTo(known, {
        phone: joinPhones(known.phone, person.phones, known.additionalPhone),
        ...Object.fromEntries(missing),
        ...(!known.address && { address, houseNumber }),
      }),
      ...(rules.known === 'complete' &&
      trustOfNumber(stored) === 0 &&
      trustOfCard({ matricule: person.matricule, birthDate: person.birthDate }) > 0 &&
      realNumberOf(person) &&
      isFree(person.matricule)
        ? [{ field: 'matricule', from: String(stored.matricule), to: realNumberOf(person)! }]
        : []),
    ];
  }
  const keys = keysOf(rules.known === 'replace' ? replaced : rules.groups);
  const chosen = Object.fromEntries(keys.map((key) => [key, incoming[key]]));
  return changesTo(known, chosen);
}

const cardFields = [
  'surname',
  'maidenName',
  'name',
  'title',
  'sex',
  'birthDate',
  'address',
  'houseNumber',
  'postalCode',
  'city',
  'country',
  'additionalPhone',
  'insurance',
] as const;
const replaced = ['names', 'address', 'phone', 'additionalPhone', 'email', 'insurance'] as const;
const fillable = ['birthDate', 'postalCode', 'city', 'country', 'insurance', 'additionalPhone'];

/** What the list says, without the number, which needs a look at who else has it. */
export const cardOfPerson = ({ phones, emails, ...person }: ListPerson): PatientCard => ({
  ...Object.fromEntries(cardFields.map((field) => [field, person[field]])),
  phone: phones.join(', '),
  email: emails.join(', '),
});

const changesTo = (known: PatientCard, wanted: PatientCard): FieldChange[] =>
  Object.entries(newsAbout(known, wanted)).map(([field, to]) => ({
    field,
    from: String(known[field as keyof PatientCard] ?? ''),
    to,
  }));

/** The stored numbers, and behind them those that are new. */
function joinPhones(
  stored: string | null | undefined,
  found: readonly string[],
  elsewhere: string | null | undefined,
): string {
  const entries = splitContactList(stored);
  const known = new Set([...entries, ...splitContactList(elsewhere)].map(stripLuxPhonePrefix));
  const added = found.filter((phone) => {
    const key = stripLuxPhonePrefix(phone);
    return key && !known.has(key) && known.add(key);
  });
  return added.length ? [...entries, ...added].join(', ') : (stored ?? '');
}

/**
 * Thirteen digits that begin with a birth date. Anything else is no number that a card can have, and a child's card doesn't
 * get that of his mother.
 */
export function realNumberOf({ matricule, birthDate }: ListPerson): string | null {
  const number = normalizeMatricule(matricule);
  const born = birthDateFromMatricule(number);
  return /^\d{13}$/.test(number) && born && birthDateOfCard(number, birthDate) === born ? number : null;
}
