import { type RawText, shownIdentity, trustOfNumber } from '../../patients/card.ts';
import { birthDateFromMatricule, normalizeMatricule } from '../../patients/matricule.ts';
import { phoneKeysOf, stripLuxPhonePrefix } from '../../phones.ts';
import { toIsoBirthDate } from './dates.ts';
import { type MatchEvidence, normalizeEmail, splitContactList } from './emails.ts';
import { patientNameVariants } from './names.ts';

/** The fields of a stored card by which people are told apart. */
export interface PatientIdentity {
  id: number;
  matricule: string | number;
  no_matricule: number | null;
  birth_date: string | null | RawText;
  surname: string | null;
  maiden_name: string | null;
  name: string | null;
  phone: string | null;
  additional_phone: string | null;
  email: string | null;
}

export const phoneKey = (phone: string): string => stripLuxPhonePrefix(phone);

export const phoneKeysOfCard = ({ phone, additional_phone }: PatientIdentity): string[] =>
  phoneKeysOf(phone, additional_phone);

export const hasRealMatricule = (card: PatientIdentity): boolean =>
  trustOfNumber(card) > 0 && birthDateFromMatricule(card.matricule) !== null;

export const patientBirthDate = (card: PatientIdentity): string | null =>
  toIsoBirthDate(shownIdentity(card).birth_date) ?? birthDateFromMatricule(card.matricule);

const known = new WeakMap<PatientIdentity, string[][]>();

/** The ways in which a card's person may be named. They are asked for again and again. */
export function variantsOf(card: PatientIdentity): string[][] {
  const variants = known.get(card) ?? patientNameVariants(card);
  known.set(card, variants);
  return variants;
}

/** What is known of these patients, to tell whose an e-mail address is. */
export const evidenceOf = (cards: readonly PatientIdentity[]): MatchEvidence => ({
  names: cards.flatMap(variantsOf),
  birthDates: cards.flatMap((card) => patientBirthDate(card) ?? []),
});

/** The cards of a doctor by all that a person may share with them. */
export class PatientMatchIndex {
  readonly byId = new Map<number, PatientIdentity>();
  readonly #byName = new Map<string, PatientIdentity[]>();
  readonly #byPhone = new Map<string, PatientIdentity[]>();
  readonly #byEmail = new Map<string, PatientIdentity[]>();
  readonly #byMatricule = new Map<string, PatientIdentity[]>();
  readonly #byBirthDate = new Map<string, PatientIdentity[]>();

  constructor(cards: readonly PatientIdentity[]) {
    for (const card of cards) {
      this.byId.set(card.id, card);
      for (const key of new Set(variantsOf(card).map((tokens) => tokens.join(' '))))
        push(this.#byName, key, card);
      for (const key of phoneKeysOfCard(card)) push(this.#byPhone, key, card);
      for (const email of splitContactList(card.email)) push(this.#byEmail, normalizeEmail(email), card);
      if (hasRealMatricule(card)) push(this.#byMatricule, normalizeMatricule(card.matricule), card);
      push(this.#byBirthDate, patientBirthDate(card), card);
    }
  }

  named = (key: string) => this.#byName.get(key) ?? [];
  withPhone = (phone: string) => this.#byPhone.get(phoneKey(phone)) ?? [];
  withEmail = (email: string) => this.#byEmail.get(normalizeEmail(email) ?? '') ?? [];
  withMatricule = (matricule: string) => this.#byMatricule.get(matricule) ?? [];
  bornOn = (date: string) => this.#byBirthDate.get(date) ?? [];

  /** Who shares a telephone or an address with a card, itself included. A number of many people is a home's. */
  relativesOf(card: PatientIdentity): PatientIdentity[] {
    const sharers = [
      ...phoneKeysOfCard(card).map(this.withPhone),
      ...splitContactList(card.email).map(this.withEmail),
    ].filter((cards) => cards.length <= PHONE_GROUP_MAX);
    return [...new Set([card, ...sharers.flat()])];
  }
}

/** A telephone of more people isn't a family's. */
export const PHONE_GROUP_MAX = 8;

function push(map: Map<string, PatientIdentity[]>, key: string | null, card: PatientIdentity): void {
  if (!key) return;
  const cards = map.get(key);
  if (cards) cards.push(card);
  else map.set(key, [card]);
}
