import { type RawText, shownIdentity, trustOfNumber } from '#shared/patients/card.ts';
import { isCheckedRealMatricule, isPlaceholder, normalizeMatricule } from '#shared/patients/matricule.ts';
import { compareCards, type Person, personOf } from '#shared/patients/same-person.ts';
import { findKnownCard, keepAnswer, type PatientRow, readCard } from '../../patients/patients.ts';
import type { ExchangeTableSpec } from '../catalogue.ts';
import { contentHash } from '../content.ts';
import type { LocalRow } from '../identities.ts';
import type { ImportRun } from './import-run.ts';
import { isSameValue, type Values } from './local-rows.ts';

/** A card as somebody sees it who has to say whose it is. */
export interface ShownPerson {
  surname: string | null;
  maidenName: string | null;
  name: string | null;
  birthDate: string | null;
  matricule: string | null;
  address: string | null;
  phone: string | null;
}

export interface MergedPatient {
  rid: string;
  matricule: string | null;
  name: string;
  matchedBy: 'matricule' | 'person';
}

/** Somebody whose card and records stay out. */
export interface LeftPerson {
  rid: string;
  person: ShownPerson;
  /** "undecided": only somebody who knows the person can tell whether the card here is his. */
  because: 'undecided' | 'otherPerson' | 'removed' | 'matriculeConflict' | 'patientWithoutMatricule';
  /** The card that may be his. */
  card?: ShownPerson & { uuid: string; seen: string };
}

type Found = Omit<LocalRow, 'matchedBy'> & { matchedBy: LocalRow['matchedBy'] | MergedPatient['matchedBy'] };

/** Says whose card an incoming one is. Nothing is written on a guess. */
export class People {
  readonly merged: MergedPatient[] = [];
  readonly left = new Map<string, LeftPerson>();

  constructor(
    readonly run: ImportRun,
    readonly spec: ExchangeTableSpec,
  ) {}

  /** Returns the person's card here, null if he has none, or undefined if he stays out. */
  find(rid: string, uuid: string | undefined, values: Values): Found | null | undefined {
    const { db, rows } = this.run;
    const incoming = cardOf(values);
    const person = { ...personOf(incoming), uuid };
    const known = rows.find(this.spec, rid);
    const own = known && readCard(db, known.id);
    if (own?.deleted_at) return this.#leave(rid, incoming, 'removed');
    if (known && own && compareCards(personOf(own), person) !== 'different') return known;

    this.#takeAnswer(rid, person);
    const found = findKnownCard(db, person);
    if (found?.verdict === 'same') {
      const { id, updated_at: stamp, matricule } = found.card;
      const matchedBy = isSameValue(matricule, values.matricule) ? 'matricule' : 'person';
      this.merged.push({ rid, matricule: textOf(incoming.matricule), name: nameOf(incoming), matchedBy });
      return { id, stamp, matchedBy };
    }
    // Two cards of one identity were one person's, until one of them was given to somebody else.
    const doubtful = found?.card ?? own;
    const answer = doubtful && this.#answerAbout(rid, doubtful);
    if (known && answer === true) return known;
    if (known && answer === false) return this.#leave(rid, incoming, 'otherPerson');
    if (doubtful) return this.#leave(rid, incoming, 'undecided', doubtful);
    return this.#isRemoved(uuid, values) ? this.#leave(rid, incoming, 'removed') : null;
  }

  /** A number that is somebody else's here, or a worse one than the card's, doesn't replace it. */
  settleNumber(values: Values, id: number): Values {
    const card = readCard(this.run.db, id)!;
    const trust = trustOfNumber(cardOf(values));
    const isWorse = trust === 0 || trust < trustOfNumber(card);
    const isTaken = !isWorse && this.#holderOf(values.matricule, id);
    if (isTaken) this.run.warn('matriculeConflict', nameOf(cardOf(values)));
    if (!isWorse && !isTaken) return values;
    return { ...values, matricule: card.matricule, no_matricule: card.no_matricule };
  }

  /** The number of a new card, or undefined if the person stays out. */
  numberForNew(rid: string, values: Values): Values | undefined {
    const matricule = textOf(values.matricule)?.trim() ?? '';
    if (!matricule) return this.#leave(rid, cardOf(values), 'patientWithoutMatricule');
    if (!this.#holderOf(matricule, 0)) return values;
    if (trustOfNumber(cardOf(values)) > 0) return this.#leave(rid, cardOf(values), 'matriculeConflict');
    // Other programs write the same zeros or nines for everybody whose number is missing.
    const day = isPlaceholder(matricule) ? textOf(values.birth_date) : matricule;
    const free = this.freePseudoMatricule(day ?? '');
    if (this.#holderOf(free, 0) || !free) return this.#leave(rid, cardOf(values), 'patientWithoutMatricule');
    return { ...values, matricule: Number(free), no_matricule: 1 };
  }

  /** The first free made-up number of the same birth date. */
  freePseudoMatricule(matricule: string): string {
    const day = matricule.replace(/\D/g, '').slice(0, 8);
    if (day.length < 8) return matricule;
    for (let counter = 0; counter < 100_000; counter++) {
      const free = `${day}${String(counter).padStart(5, '0')}`;
      if (!isCheckedRealMatricule(free) && !this.#holderOf(free, 0)) return free;
    }
    return matricule;
  }

  #holderOf(matricule: unknown, besides: number): boolean {
    const number = normalizeMatricule(matricule);
    return Boolean(
      number &&
        this.run.db.value`SELECT 1 FROM patients WHERE matricule = ${number} AND id <> ${besides}
          UNION ALL SELECT 1 FROM deleted_patients WHERE matricule = ${number} AND id <> ${besides}`,
    );
  }

  /** His card here was removed, with its record. It can be brought back. */
  #isRemoved(uuid: string | undefined, { matricule, no_matricule }: Values): boolean {
    const number = no_matricule === 1 ? '' : normalizeMatricule(matricule);
    return Boolean(
      this.run.db.value`SELECT 1 FROM deleted_patients
        WHERE (uuid = unhex(${uuid ?? null}) OR (${number} <> '' AND matricule = ${number}))
          AND id NOT IN (SELECT id FROM patients)`,
    );
  }

  /** What somebody said about a card counts as long as it is as he saw it. */
  #answerAbout(rid: string, card: PatientRow): boolean | undefined {
    const answer = this.run.options.people[rid];
    return answer?.seen === seenOf(card) ? answer.card === card.uuid : undefined;
  }

  #takeAnswer(rid: string, person: Person): void {
    const asked = this.run.options.people[rid] && findKnownCard(this.run.db, person)?.card;
    const isSame = asked && this.#answerAbout(rid, asked);
    if (isSame !== undefined) keepAnswer(this.run.db, person, { uuid: asked!.uuid }, isSame);
  }

  #leave(
    rid: string,
    card: ReturnType<typeof cardOf>,
    because: LeftPerson['because'],
    here?: PatientRow,
  ): undefined {
    this.left.set(rid, {
      rid,
      because,
      person: shown(card),
      ...(here?.uuid && { card: { ...shown(here), uuid: here.uuid, seen: seenOf(here) } }),
    });
  }
}

type CardValues = Pick<
  PatientRow,
  'name' | 'surname' | 'maiden_name' | 'no_matricule' | 'address' | 'phone'
> & { matricule: string | number | null; birth_date: string | null | RawText };

const textOf = (value: unknown): string | null => (value == null || value === '' ? null : String(value));

const cardOf = (values: Values): CardValues => ({
  name: textOf(values.name),
  surname: textOf(values.surname),
  maiden_name: textOf(values.maiden_name),
  birth_date: textOf(values.birth_date),
  matricule: textOf(values.matricule),
  no_matricule: values.no_matricule === 1 ? 1 : null,
  address: textOf(values.address),
  phone: textOf(values.phone),
});

const shown = (card: CardValues): ShownPerson => ({
  surname: card.surname,
  maidenName: card.maiden_name,
  name: card.name,
  birthDate: shownIdentity(card).birth_date,
  matricule: textOf(card.matricule),
  address: card.address,
  phone: card.phone,
});

const nameOf = ({ surname, name }: CardValues): string => [surname, name].filter(Boolean).join(' ');
const seenOf = (card: PatientRow): string => contentHash({ ...shown(card), uuid: card.uuid }).slice(0, 16);
