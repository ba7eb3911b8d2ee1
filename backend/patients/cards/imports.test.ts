import { expect, test } from 'vitest';
import { testPractice } from '../../app/testing.ts';
import { jean } from '../testing.ts';
import { readCard, writeCard } from './card.ts';
import {
  fillMissingPatientFields,
  insertPatientIfMissing,
  mergeImportedPatient,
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

test.each([
  ['skip', [], { city: 'Luxembourg', phone: jean.phone, surname: 'Müller' }],
  ['skip', ['phone'], { city: 'Luxembourg', phone: '4711', surname: 'Müller' }],
  ['update-only', ['address'], { city: 'Wiltz', phone: jean.phone, surname: 'Müller' }],
  ['replace', [], { city: 'Luxembourg', phone: jean.phone, surname: 'Weber' }],
] as const)('a list merged with "%s" and the groups %j', (policy, groups, expected) => {
  const here = testPractice();
  const numbered = { ...jean, matricule: '1893120105732' };
  const id = writeCard(here.db, null, numbered);
  const row = { ...numbered, surname: 'Weber', city: 'Wiltz', phone: '4711' };
  expect(mergeImportedPatient(here.db, row, groups, policy)).toBe(id);
  expect(readCard(here.db, id)).toMatchObject(expected);
  const unknown = mergeImportedPatient(here.db, { ...row, matricule: '1990010112345' }, groups, policy);
  expect(unknown).toBe(policy === 'update-only' ? null : id + 1);
  // His son, who was entered under his number.
  expect(mergeImportedPatient(here.db, { ...row, name: 'Luc' }, ['phone'], policy)).toBeNull();
  expect(readCard(here.db, id)).toMatchObject({ ...expected, name: 'Jean' });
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
