import { fullName } from '#shared/documents/people.ts';
import {
  birthDateFromMatricule,
  isCheckedRealMatricule,
  isPlaceholder,
  normalizeMatricule,
} from '#shared/patients/matricule.ts';
import { isSamePerson, nameKeys, type PersonName } from '#shared/patients/names.ts';
import { birthDateOf, personOf } from '#shared/patients/same-person.ts';
import type { Database } from '../../core/database.ts';
import { cardColumns, type PatientRow } from '../cards/card.ts';

interface IndexedCard extends PersonName {
  id: number;
  matricule: string;
  /** Removed: it may be meant, but nothing is filed to it without asking. */
  deleted: boolean;
  birthDate: string | null;
}

/** A doctor's cards as the documents of an import are matched to them: read once for thousands of documents. */
export interface PatientMatchIndex {
  byMatricule: Map<string, IndexedCard[]>;
  byBirthDate: Map<string, IndexedCard[]>;
  /** Only cards whose number is a placeholder. */
  noMatriculeByName: Map<string, IndexedCard[]>;
}

export function buildPatientMatchIndex(db: Database): PatientMatchIndex {
  const index: PatientMatchIndex = {
    byMatricule: new Map(),
    byBirthDate: new Map(),
    noMatriculeByName: new Map(),
  };
  for (const row of db.all<PatientRow>`SELECT ${cardColumns} FROM patients`) {
    const matricule = normalizeMatricule(row.matricule);
    const person = personOf(row);
    const birthDate = birthDateOf(person) ?? birthDateFromMatricule(matricule);
    const card = { ...person, id: row.id, matricule, deleted: row.deleted_at !== null, birthDate };
    add(index.byMatricule, matricule, card);
    if (birthDate) add(index.byBirthDate, birthDate, card);
    if (isPlaceholder(matricule)) for (const key of nameKeys(card)) add(index.noMatriculeByName, key, card);
  }
  return index;
}

export interface DocumentIdentity {
  matricule?: string | null;
  firstName?: string | null;
  lastName?: string | null;
  maidenName?: string | null;
  birthDate?: string | null;
  /** The numbers found in the document's file name. */
  documentMatricules?: readonly string[];
}

export type DocumentMatch =
  | { patientId: number; how: 'matricule in file name' | 'name + birth date' | 'name'; label: string }
  | { patientId: null; candidates: IndexedCard[] };

/**
 * Finds the card to which a document of an imported practice belongs. Without certainty the likely cards are
 * answered, for a person to choose; nothing at all when none is likely.
 */
export function matchDocumentPatient(
  index: PatientMatchIndex,
  document: DocumentIdentity,
): DocumentMatch | null {
  const matricule = normalizeMatricule(document.matricule);
  const hasNumber = isCheckedRealMatricule(matricule);
  const date = document.birthDate || birthDateFromMatricule(matricule);
  const person = { name: document.firstName, surname: document.lastName, maidenName: document.maidenName };
  const fitting = (cards: readonly IndexedCard[] = []) => cards.filter((card) => isSamePerson(card, person));

  const inFileName = [...new Set(document.documentMatricules)]
    .filter((number) => number !== matricule && isCheckedRealMatricule(number))
    .filter((number) => !date || birthDateFromMatricule(number) === date)
    .flatMap((number) => fitting(index.byMatricule.get(number)));
  const named = hasNumber ? null : onePerson(inFileName);
  if (named) return { patientId: named.id, how: 'matricule in file name', label: labelOf(named) };

  const bornThen = date ? fitting(index.byBirthDate.get(date)) : [];
  // A document that has a number belongs to a card with another one only if somebody says so.
  const born = onePerson(
    hasNumber ? bornThen.filter((card) => !isCheckedRealMatricule(card.matricule)) : bornThen,
  );
  if (born) return { patientId: born.id, how: 'name + birth date', label: labelOf(born) };

  const nameless =
    hasNumber || date ? [] : nameKeys(person).flatMap((key) => index.noMatriculeByName.get(key) ?? []);
  const unnumbered = [...new Set(nameless)];
  const [only] = unnumbered;
  if (only && unnumbered.length === 1 && !only.deleted) {
    return { patientId: only.id, how: 'name', label: labelOf(only) };
  }
  const ownNumber = hasNumber ? (index.byMatricule.get(matricule) ?? []) : [];
  const candidates = [...new Set([...ownNumber, ...inFileName, ...bornThen, ...unnumbered])];
  return candidates.length ? { patientId: null, candidates } : null;
}

/** The one live card among these: a removed one beside it is an earlier card of the same person. */
function onePerson(cards: readonly IndexedCard[]): IndexedCard | null {
  const [live, ...others] = new Set(cards.filter(({ deleted }) => !deleted));
  return live && !others.length ? live : null;
}

const labelOf = ({ surname, maidenName, name, matricule }: IndexedCard): string =>
  `${fullName({ surname, maidenName, name })} (${matricule})`;

function add(map: Map<string, IndexedCard[]>, key: string, card: IndexedCard): void {
  const cards = map.get(key);
  if (cards) cards.push(card);
  else map.set(key, [card]);
}
