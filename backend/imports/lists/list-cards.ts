/*
 * Reads a doctor's cards once and arranges them for finding persons: by id, by identity and by
 * telephone. Active cards stand in all three, deleted ones only in the identity index, so that a
 * list can recognise somebody who was removed. The cards are a snapshot, and later changes in the
 * database do not show in it.
 */
import type { ListedCard } from '#shared/imports/lists/person.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { shownMatricule } from '#shared/patients/matricule.ts';
import { type Person, personOf } from '#shared/patients/same-person.ts';
import { phoneKeysOf } from '#shared/phones.ts';
import type { Database } from '../../core/database.ts';
import {
  listActivePatientIdentities,
  listDeletedPatients,
  listMergedCards,
  type PatientRow,
} from '../../patients/patients.ts';
import { CardIndex, removedCard } from '../review/card-index.ts';

/** A doctor's cards, to find the persons of a list among them. */
export interface ListCards {
  byId: ReadonlyMap<number, PatientRow>;
  index: CardIndex<IndexedCard>;
  byPhone: ReadonlyMap<string, readonly IndexedCard[]>;
}
export type IndexedCard = Person & { id: number; isRemoved: boolean };

export function readListCards(db: Database): ListCards {
  const rows = listActivePatientIdentities(db);
  const index: ListCards['index'] = new CardIndex();
  const byPhone = new Map<string, IndexedCard[]>();
  for (const row of rows) {
    const card = { ...personOf(row), id: row.id, isRemoved: false };
    index.add(card);
    // One card can stand under several telephones, and one telephone can lead to several cards, as
    // in a family.
    for (const phone of phoneKeysOf(row.phone, row.additional_phone)) {
      const known = byPhone.get(phone);
      if (known) known.push(card);
      else byPhone.set(phone, [card]);
    }
  }
  const merged = listMergedCards(db);
  // Merged cards are passed along because a person who stood on one is to be found as the patient
  // who has the record now.
  for (const row of listDeletedPatients(db)) index.add({ ...personOf(row), ...removedCard(row.id, merged) });
  return { byId: new Map(rows.map((row) => [row.id, row])), index, byPhone };
}

/**
 * Parts that are empty leave no gap: surname Weber, maiden name Ries and name Anna give "Weber
 * (Ries) Anna", and without a maiden name "Weber Anna".
 */
export const shownCard = (row: PatientRow): ListedCard => ({
  id: row.id,
  name: [row.surname, row.maiden_name && `(${row.maiden_name})`, row.name].filter(Boolean).join(' '),
  matricule: shownMatricule(row.matricule),
  birthDate: shownIdentity(row).birth_date,
  address: [row.house_number, row.address, row.postal_code, row.city].filter(Boolean).join(' '),
  phone: row.phone ?? '',
  email: row.email ?? '',
});
