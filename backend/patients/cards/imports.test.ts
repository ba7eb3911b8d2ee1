/*
 * Runs the import functions against a practice's database and reads the cards back, so that what
 * is stored is checked along with what is returned. Null means that the card wasn't taken, an
 * empty object that nothing was filled. Later calls in a test build on the cards that earlier ones
 * left.
 */
import { expect, test } from 'vitest';
import { testPractice } from '../../app/testing.ts';
import { jean } from '../testing.ts';
import { readCard, writeCard } from './card.ts';
import { fillMissingPatientFields, insertImportedPatient, syncPatientCard } from './imports.ts';

test('an imported card is tidied, and nobody gets a number that somebody has', () => {
  const { db } = testPractice();
  const id = insertImportedPatient(db, { ...jean, country: 'LUXEMBOURG' })!;
  expect(readCard(db, id)).toMatchObject({ country: 'Luxembourg', phone_clean: '352621123456,261234' });
  expect(insertImportedPatient(db, { ...jean, name: 'Luc', matricule: '1985 07 14 12345' })).toBeNull();
});

test('only empty fields are filled, and an address only where there is none', () => {
  const here = testPractice();
  const id = writeCard(here.db, null, { ...jean, address: '', houseNumber: '', phone: '' });
  const incoming = {
    ...jean,
    phone: '4711',
    address: 'rue Haute',
    email: 'a@example.lu',
    insurance: 'CMFEP',
  };
  // These are the former values: an empty phone is stored as null, and `phone_clean` changes along
  // with it.
  expect(fillMissingPatientFields(here.db, id, incoming)).toEqual({
    phone: null,
    phone_clean: null,
    email: null,
  });
  // The card still has its city, which counts as an address, so 'rue Haute' isn't taken.
  expect(readCard(here.db, id)).toMatchObject({ address: '', phone: '4711', insurance: 'CNS' });
  expect(fillMissingPatientFields(here.db, id, incoming)).toEqual({});
});

test('a colleague’s card is copied when it is newer, and never over a stranger', () => {
  const here = testPractice();
  const sync = (card: object, options = {}) => syncPatientCard(here, { ...jean, ...card }, options);
  const id = sync({})!.id;
  expect(sync({ city: 'Wiltz', updatedAt: '2020-01-01 10:00:00' })).toMatchObject({ id, city: 'Luxembourg' });
  // The stored version becomes the sender's, not the present moment, so both copies then compare
  // as equally old.
  expect(sync({ city: 'Wiltz', updatedAt: '2999-01-01T10:00:00Z' })).toMatchObject({
    id,
    city: 'Wiltz',
    updated_at: '2999-01-01 10:00:00',
  });
  expect(sync({}, { insertOnly: true })).toBeNull();
  expect(sync({ matricule: ' ' })).toBeNull();

  // Both names come under one number, so only the comparison of the persons keeps Rui from
  // overwriting Luc.
  const unnumbered = { matricule: '1985071400000', noMatricule: true };
  sync({ ...unnumbered, name: 'Luc' });
  expect(sync({ ...unnumbered, name: 'Rui' })).toBeNull();
});
