/*
 * Finds out to which patients the images of a DBSWIN folder may belong. Images are grouped by
 * person, and each person gets either the one certain patient or a list of candidates for the
 * user. The user's own search gives candidates of the same form. Both ways prepare the search
 * before they look up names, and both put matches by birth date before matches by name.
 */
import { fullName } from '#shared/documents/people.ts';
import { importDay } from '#shared/imports/values.ts';
import { type RawText, shownIdentity } from '#shared/patients/card.ts';
import type { Database } from '../../core/database.ts';
import { inPieces } from '../../core/processes/work.ts';
import { type DbswinItem, matchImagePatient } from '../../imaging/imaging.ts';
import {
  findPatientsByBirthDate,
  type PatientRow,
  prepareSearch,
  searchPatientCards,
} from '../../patients/patients.ts';

/** A person whose images DBSWIN has. */
export interface ImageOwner {
  /**
   * Stands for the person in the user's decisions, so it has to come out the same in the scan and
   * in the import.
   */
  key: string;
  surname: string;
  name: string;
  birthDate: string | null;
  cardNumber: string;
  images: number;
  /** The one patient who certainly is that person. */
  patientId: number | null;
  /** Who else may be, for the user's choice. */
  candidates: ImageCandidate[];
}

export interface ImageCandidate {
  id: number;
  name: string;
  birthDate: string | null;
  matricule: string;
}

/**
 * Without an id from DBSWIN the three values make the key, as in "surname|name|1985-07-14". A
 * missing birth date leaves the last part empty.
 */
export const ownerKey = ({ patientGuid, surname, name, birthDate }: DbswinItem): string =>
  patientGuid || [surname, name, birthDate].join('|');

/** In the order in which their images come. Others get their turn between two persons. */
export async function findImageOwners(db: Database, items: readonly DbswinItem[]): Promise<ImageOwner[]> {
  await prepareSearch(db);
  return inPieces(function* () {
    const owners: ImageOwner[] = [];
    // Groups come in the order of their first image.
    for (const [key, images] of Map.groupBy(items, ownerKey)) {
      owners.push(ownerOf(db, key, images));
      yield;
    }
    return owners;
  });
}

function ownerOf(db: Database, key: string, images: readonly DbswinItem[]): ImageOwner {
  // A group has at least one image, and the first one speaks for all of them.
  const { surname, name, birthDate, cardNumber } = images[0]!;
  const { patientId } = matchImagePatient(db, { surname, name, birthDateIso: birthDate });
  // Candidates are looked up only if no patient is certain.
  const candidates =
    patientId === null
      ? candidatesOf([
          ...(birthDate ? findPatientsByBirthDate(db, birthDate) : []),
          ...searchPatientCards(db, `${surname} ${name}`.trim(), MOST_BY_NAME),
        ])
      : [];
  return { key, surname, name, birthDate, cardNumber, images: images.length, patientId, candidates };
}

/** Those born on a typed day come first. */
export async function searchImageOwner(db: Database, text: string): Promise<ImageCandidate[]> {
  const query = text.trim();
  // A single character would match too much to be of use.
  if (query.length < 2) return [];
  await prepareSearch(db);
  const day = importDay(query);
  // Cut after duplicates are gone, so the limit counts different patients.
  return candidatesOf([
    ...(day ? findPatientsByBirthDate(db, day) : []),
    ...searchPatientCards(db, query, MOST_BY_NAME),
  ]).slice(0, MOST_FOUND);
}

const MOST_BY_NAME = 15;
const MOST_FOUND = 20;

type Card = Pick<PatientRow, 'id' | 'surname' | 'name' | 'maiden_name' | 'matricule'> & {
  birth_date: string | null | RawText;
};

/**
 * A patient found both by birth date and by name appears once, at the earlier place: 7 and 9 by
 * date, then 9 and 4 by name, give 7, 9, 4.
 */
const candidatesOf = (cards: readonly Card[]): ImageCandidate[] =>
  [...new Map(cards.map((card) => [card.id, card])).values()].map((card) => ({
    id: card.id,
    name: fullName(card),
    birthDate: shownIdentity(card).birth_date,
    matricule: String(card.matricule),
  }));
