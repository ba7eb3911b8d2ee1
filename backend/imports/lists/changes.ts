import type { FieldChange, ListPerson, ListRules } from '#shared/imports/lists/person.ts';
import { normalizePhoneList, stripLuxPhonePrefix } from '#shared/phones.ts';
import { fold } from '#shared/text.ts';
import { cardOf, keysOf, type PatientCard, type PatientRow } from '../../patients/patients.ts';

/** What a list changes on the card of a patient who is here already. An empty value never replaces anything. */
export function listChanges(stored: PatientRow, person: ListPerson, rules: ListRules): FieldChange[] {
  const known = cardOf(stored);
  const incoming = cardOfPerson(person);
  const { phone, email, address, houseNumber, ...others } = incoming;
  if (rules.known === 'skip') return [];
  if (rules.known === 'complete') {
    const missing = Object.entries(others).filter(
      ([key]) => fillable.includes(key) && !known[key as keyof PatientCard],
    );
    return changesTo(known, {
      ...Object.fromEntries(missing),
      phone: joinNew(known.phone, person.phones, stripLuxPhonePrefix, known.additionalPhone),
      email: joinNew(known.email, person.emails, fold),
      ...(!known.address && { address, houseNumber }),
    });
  }
  const keys = keysOf(rules.known === 'replace' ? replaced : rules.groups);
  const chosen = Object.fromEntries(keys.map((key) => [key, incoming[key]]));
  const changes = changesTo(known, chosen);
  // The old house number doesn't belong to the new street.
  const isOtherStreet = changes.some(({ field }) => field === 'address');
  return isOtherStreet && known.houseNumber && !houseNumber
    ? [...changes, { field: 'houseNumber', from: known.houseNumber, to: '' }]
    : changes;
}

const replaced = ['names', 'address', 'phone', 'additionalPhone', 'email', 'insurance'] as const;
const fillable = ['birthDate', 'postalCode', 'city', 'country', 'insurance', 'additionalPhone'];

export const cardOfPerson = ({ phones, emails, matricule: _, ...person }: ListPerson): PatientCard => ({
  ...person,
  phone: phones.join(', '),
  email: emails.join(', '),
});

const changesTo = (known: PatientCard, wanted: PatientCard): FieldChange[] =>
  Object.entries(wanted).flatMap(([field, value]) => {
    const [from, to] = [String(known[field as keyof PatientCard] ?? ''), String(value ?? '').trim()];
    return to && comparable(field, from) !== comparable(field, to) ? [{ field, from, to }] : [];
  });

/** "LUXEMBOURG" and "621 12 34 56" say nothing new beside "Luxembourg" and "621123456". */
const comparable = (field: string, text: string): string => {
  if (/phone/i.test(field)) return normalizePhoneList(text) ?? '';
  return field === 'country' || field === 'email' ? fold(text.trim()) : text.trim();
};

const entriesOf = (text: string | null | undefined): string[] =>
  (text ?? '')
    .split(/[,;/]/)
    .map((entry) => entry.trim())
    .filter(Boolean);

/** The stored entries, and behind them those that are new. */
function joinNew(
  stored: string | null | undefined,
  found: readonly string[],
  keyOf: (entry: string) => string,
  elsewhere?: string | null,
): string {
  const known = new Set([...entriesOf(stored), ...entriesOf(elsewhere)].map(keyOf));
  const added = found.filter((entry) => keyOf(entry) && !known.has(keyOf(entry)) && known.add(keyOf(entry)));
  return added.length ? [...entriesOf(stored), ...added].join(', ') : (stored ?? '');
}
