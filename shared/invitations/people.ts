import { fullName } from '../documents/people.ts';
import { isEmail } from '../email.ts';
import { groupBy } from '../group-by.ts';
import { shownIdentity, trustOfNumber } from '../patients/card.ts';
import { foldName } from '../patients/names.ts';
import { areOnePerson } from '../patients/same-person.ts';
import { compareText } from '../text.ts';
import { type SmsNumber, toSmsNumber } from './phone-numbers.ts';

/** A patient's card, as `GET patients-for-invite` lists it. */
export interface InviteCard {
  id: number;
  surname: string | null;
  maiden_name: string | null;
  name: string | null;
  phone: string | null;
  email: string | null;
  /** The day of the last visit, perhaps with its time. */
  last_visit: string | null;
  matricule: string | number;
  no_matricule: number | null;
  birth_date: string | null;
  /** Only where somebody said whether another card is the same person's: by that card's uuid. */
  uuid?: string;
  answers?: Record<string, boolean>;
}

/** A card and the doctor who keeps it. */
export interface InviteCopy extends InviteCard {
  doctor: string;
}

/** Someone who may be invited, with what the lists and filters need. */
export interface InvitePatient {
  /** The code of a doctor and the number of his card, "90000001:17". */
  id: string;
  copies: readonly InviteCopy[];
  fullName: string;
  phone: string;
  email: string;
  lastVisit: string;
  /** The numbers of the phone field. One without an SMS form can't be invited. */
  numbers: readonly { digits: string; sms: string | null }[];
  phones: readonly string[];
  addresses: readonly string[];
  /** The country of the first SMS number; empty if unknown. */
  country: string;
  search: string;
}

export type ContactField = 'phone' | 'email';

export const copyId = ({ doctor, id }: { doctor: string; id: number }): string => `${doctor}:${id}`;

/** Turns one doctor's cards into patients. */
export const patientsOf = (doctor: string, cards: readonly InviteCard[]): InvitePatient[] =>
  inOrder(cards.map((card) => patientOf([{ ...card, doctor }])));

/**
 * Finds the persons behind the cards of several doctors. Whoever is only known to doctors without an online agenda
 * can't be invited: these are counted.
 */
export function mergeInvitePeople(
  copies: readonly InviteCopy[],
  withAccount: ReadonlySet<string>,
): { patients: InvitePatient[]; withoutAccount: number } {
  const persons = joinedByAnswers([...groupBy(copies, sharedKey).values()].flatMap(personsAmong));
  const reachable = persons.filter((cards) => cards.some(({ doctor }) => withAccount.has(doctor)));
  const patients = reachable.map(patientOf).filter(({ phone, email }) => phone || email);
  return { patients: inOrder(patients), withoutAccount: persons.length - reachable.length };
}

/** What the cards of one person have in common: the national number, or else the birth date. */
function sharedKey(card: InviteCopy): string {
  if (trustOfNumber(card) === 2) return `m${card.matricule}`;
  const born = shownIdentity(card).birth_date?.slice(0, 10);
  return born ? `b${born}|${foldName(card.name)}` : copyId(card);
}

/** A number can be on a stranger's card by mistake, and people are born on the same day. */
function personsAmong(cards: InviteCopy[]): InviteCopy[][] {
  if (cards.length === 1) return [cards];
  const persons: InviteCopy[][] = [];
  for (const card of cards) {
    const known = persons.find(([first]) => areOnePerson(first!, card));
    if (known) known.push(card);
    else persons.push([card]);
  }
  return persons;
}

/** Joins the cards that look like two persons', where somebody said that they are one's. */
function joinedByAnswers(persons: readonly InviteCopy[][]): InviteCopy[][] {
  const personOfCard = new Map(persons.flatMap((cards) => cards.map(({ uuid }) => [uuid, cards])));
  for (const { uuid, answers = {} } of persons.flat()) {
    for (const [otherUuid, isSame] of Object.entries(answers)) {
      const [cards, others] = [personOfCard.get(uuid), personOfCard.get(otherUuid)];
      if (!isSame || !cards || !others || cards === others) continue;
      for (const other of others.splice(0)) {
        cards.push(other);
        personOfCard.set(other.uuid, cards);
      }
    }
  }
  return persons.filter((cards) => cards.length > 0);
}

/** The doctor who saw the person last has the best names and contacts. */
function patientOf(cards: readonly InviteCopy[]): InvitePatient {
  const copies = cards.toSorted((one, other) => compareText(other.last_visit ?? '', one.last_visit ?? ''));
  const [latest] = copies as [InviteCopy];
  return withContacts({
    id: copyId(cards[0]!),
    copies,
    fullName: fullName(latest),
    lastVisit: latest.last_visit ?? '',
  });
}

/** The first contact that can be used, else the first that was entered. */
function contactOf(copies: readonly InviteCopy[], field: ContactField): string {
  const entered = copies.flatMap((copy) => copy[field]?.trim() || []);
  return entered.find((text) => holdsContact(field, text)) ?? entered[0] ?? '';
}

type Person = Pick<InvitePatient, 'id' | 'copies' | 'fullName' | 'lastVisit'>;

function withContacts({ id, copies, fullName, lastVisit }: Person): InvitePatient {
  const [phone, email] = [contactOf(copies, 'phone'), contactOf(copies, 'email')];
  const numbers = smsNumbersIn(phone);
  const usable = numbers.flatMap(({ sms }) => sms ?? []);
  return {
    id,
    copies,
    fullName,
    lastVisit,
    phone,
    email,
    numbers: numbers.map(({ digits, sms }) => ({ digits, sms: sms?.phone ?? null })),
    phones: usable.map((number) => number.phone),
    addresses: addressesIn(email),
    country: usable[0]?.country ?? '',
    search: foldName([fullName, email, phone, ...numbers.map(({ digits }) => digits)].join(' ')),
  };
}

/** The patient after a contact was corrected on these cards. */
export const withCorrection = (
  patient: InvitePatient,
  corrected: ReadonlyMap<string, Partial<Pick<InviteCopy, ContactField>>>,
): InvitePatient =>
  withContacts({
    ...patient,
    copies: patient.copies.map((copy) => ({ ...copy, ...corrected.get(copyId(copy)) })),
  });

function smsNumbersIn(field: string): { digits: string; sms: SmsNumber | null }[] {
  return field.split(/[,;/]/).flatMap((text) => {
    const digits = text.replace(/\D/g, '');
    return digits ? { digits, sms: toSmsNumber(text) } : [];
  });
}

/** The addresses of an e-mail field. A blank within an address leaves none, rather than somebody else's. */
export const addressesIn = (field: string): string[] =>
  field.split(/[,;]/).flatMap((part) => {
    const pieces = part.split(/\s+/).filter(Boolean);
    return pieces.every(isEmail) ? pieces : [];
  });

export const holdsContact = (field: ContactField, text: string): boolean =>
  field === 'email' ? addressesIn(text).length > 0 : smsNumbersIn(text).some(({ sms }) => sms);

/** Who came last is first; whoever never came is last. */
const inOrder = (patients: InvitePatient[]): InvitePatient[] =>
  patients.sort(
    (one, other) => compareText(other.lastVisit, one.lastVisit) || compareText(one.fullName, other.fullName),
  );
