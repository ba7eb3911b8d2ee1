import { expect, test } from 'vitest';
import { testPractice } from '../../app/testing.ts';
import { jean } from '../testing.ts';
import { readCard, writeCard } from './card.ts';
import {
  fillMissingPatientFields,
  insertPatientIfMissing,
  syncPatientCard,
  upsertPatientByMatricule,
} from './imports.ts';

test('a person whom an import writes twice keeps one card, his records and what each time brought', () => {
  const here = testPractice();
  const first = { ...jean, country: 'LUXEMBOURG', email: 'jean@example.lu', phone: '' };
  const id = upsertPatientByMatricule(here.db, first)!;
  here.db.run`INSERT INTO texts (patient_id, text) VALUES (${id}, 'Paracétamol')`;
  const again = { ...jean, matricule: '1985 07 14 12345', email: '', city: 'Wiltz' };
  expect(upsertPatientByMatricule(here.db, again, { keepStoredWhenEmpty: true })).toBe(id);
  expect(insertPatientIfMissing(here.db, { ...jean, city: 'Esch' })).toBe(id);
  expect(readCard(here.db, id)).toMatchObject({
    email: 'jean@example.lu',
    city: 'Wiltz',
    country: 'Luxembourg',
    phone_clean: '352621123456,261234',
  });
  expect(here.db.value`SELECT patient_id FROM texts`).toBe(id);
  for (const write of [upsertPatientByMatricule, insertPatientIfMissing])
    expect(write(here.db, { ...jean, name: 'Luc' })).toBeNull();
  upsertPatientByMatricule(here.db, { ...jean, phone: '', email: '' });
  expect(readCard(here.db, id)).toMatchObject({ email: null, phone: null, phone_clean: null });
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
  expect(fillMissingPatientFields(here.db, id, incoming)).toEqual({
    phone: null,
    phone_clean: null,
    email: null,
  });
  expect(readCard(here.db, id)).toMatchObject({ address: '', phone: '4711', insurance: 'CNS' });
  expect(fillMissingPatientFields(here.db, id, incoming)).toEqual({});
});

test('a colleague’s card is copied when it is newer, and never over a stranger', () => {
  const here = testPractice();
  const sync = (card: object, options = {}) => syncPatientCard(here, { ...jean, ...card }, options);
  const id = sync({})!.id;
  expect(sync({ city: 'Wiltz', updatedAt: '2020-01-01 10:00:00' })).toMatchObject({ id, city: 'Luxembourg' });
  expect(sync({ city: 'Wiltz', updatedAt: '2999-01-01T10:00:00Z' })).toMatchObject({
    id,
    city: 'Wiltz',
    updated_at: '2999-01-01 10:00:00',
  });
  expect(sync({}, { insertOnly: true })).toBeNull();
  expect(sync({ matricule: ' ' })).toBeNull();

  const unnumbered = { matricule: '1985071400000', noMatricule: true };
  sync({ ...unnumbered, name: 'Luc' });
  expect(sync({ ...unnumbered, name: 'Rui' })).toBeNull();
});
