/*
 * Builds an index of the exported appointments in one pass, and answers from it whether a person
 * was seen and which birth dates were given for him. Booked names and birth dates come from rows
 * of any status, but only kept rows tell who was seen. The questions split names into tokens with
 * the same function as the index, and must go on doing so for the keys to meet.
 */
import { toIsoBirthDate } from './dates.ts';
import { type NameTokens, namesSimilar, personNameTokens } from './names.ts';

/** The columns of the appointment export that count. */
export const appointmentColumns = [
  'practicePatient',
  'status',
  'patientName',
  'patientFirstName',
  'patientLastName',
  'patientBirthday',
  'appointmentBirthday',
] as const;
export type DoctenaAppointment = Readonly<Record<(typeof appointmentColumns)[number], string>>;

/** For whom the accounts booked, and whom the practice has seen. */
export interface DoctenaAppointmentIndex {
  /** Accounts with a kept appointment that names nobody. */
  holders: Set<string>;
  /** The name keys of kept appointments. */
  seen: Set<string>;
  namesByAccount: Map<string, NameTokens[]>;
  /**
   * Empty tokens mean that the row named nobody.
   */
  birthDates: Map<string, { tokens: NameTokens; date: string }[]>;
  namesBookedByAccount: Map<string, NameTokens[]>;
}

const keptAppointmentStatuses = ['CONFIRMED', 'ARCHIVED'];

export function indexDoctenaAppointments(rows: readonly DoctenaAppointment[]): DoctenaAppointmentIndex {
  const index: DoctenaAppointmentIndex = {
    holders: new Set(),
    seen: new Set(),
    namesByAccount: new Map(),
    birthDates: new Map(),
    namesBookedByAccount: new Map(),
  };
  for (const row of rows) {
    const account = row.practicePatient.trim();
    const named = personNameTokens(row.patientFirstName, row.patientLastName);
    // The single name field counts only if first and last name give no tokens.
    const tokens = named.length ? named : personNameTokens(row.patientName);
    if (account && tokens.length) addName(index.namesBookedByAccount, account, tokens);
    if (account)
      for (const written of [row.appointmentBirthday, row.patientBirthday]) {
        const date = toIsoBirthDate(written);
        const known = index.birthDates.get(account) ?? [];
        // The name is part of the comparison: twins booked from one account keep an entry each,
        // though their date is the same.
        const isKnown = known.some(
          (each) => each.date === date && each.tokens.join(' ') === tokens.join(' '),
        );
        if (date && !isKnown) index.birthDates.set(account, [...known, { tokens, date }]);
      }
    // A row with another status adds nothing from here on, but what it added above stays.
    if (!keptAppointmentStatuses.includes(row.status.trim().toUpperCase())) continue;
    if (!tokens.length) {
      if (account) index.holders.add(account);
      continue;
    }
    // Not tied to an account, so a row without one counts too.
    index.seen.add(tokens.join(' '));
    if (account) addName(index.namesByAccount, account, tokens);
  }
  return index;
}

/**
 * Words in another order make a second entry.
 */
function addName(names: Map<string, NameTokens[]>, account: string, tokens: NameTokens): void {
  const known = names.get(account) ?? [];
  if (!known.some((each) => each.join(' ') === tokens.join(' '))) names.set(account, [...known, tokens]);
}

interface BookedBy {
  id: string;
  firstName: string;
  lastName: string;
}

/** Whether the practice has really seen the person of an export row. */
export function wasSeen(index: DoctenaAppointmentIndex, { id, firstName, lastName }: BookedBy): boolean {
  if (index.holders.has(id)) return true;
  const tokens = personNameTokens(firstName, lastName);
  if (!tokens.length) return false;
  const names = index.namesByAccount.get(id) ?? [];
  // The exact name counts from any account, a similar one only from his own.
  return index.seen.has(tokens.join(' ')) || names.some((each) => namesSimilar(each, tokens));
}

/** The birth dates that were given when somebody booked for this person. */
export function bookedBirthDatesOf(
  index: DoctenaAppointmentIndex,
  { id, firstName, lastName }: BookedBy,
): string[] {
  const name = personNameTokens(firstName, lastName);
  // A date without a name is accepted too. One date can come back twice, if it was booked under
  // two similar spellings.
  return (index.birthDates.get(id) ?? [])
    .filter(({ tokens }) => !tokens.length || namesSimilar(tokens, name))
    .map(({ date }) => date);
}
