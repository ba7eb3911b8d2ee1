/*
 * Takes patient cards through deletion, restoring and discarding, and checks both the answers and
 * what can be read back afterwards. Each test sets up its own practice, writes its cards and then
 * builds on the state that its earlier steps left, so the statements can't be reordered. The later
 * tests add app accounts and relations, because a restore can be held up by an account that
 * another card has taken, and relations can end with an account.
 */
import { expect, test } from 'vitest';
import { type TestDoctor, testPractice } from '../../app/testing.ts';
import { addPatientRelation, getPatientRelations } from '../family/relations.ts';
import { searchPatientCards } from '../search/search.ts';
import { jean } from '../testing.ts';
import { dossierLinkFamilyRelations, releaseBackendPatientId, setPatientBackendId } from './app-account.ts';
import { readCard, writeCard } from './card.ts';
import {
  deletePatient,
  discardNewPatient,
  listDeletedPatients,
  restorePatientFromDeleted,
} from './removal.ts';

const anna = { ...jean, name: 'Anna', title: 'Madame', matricule: '1990010112345' };

/**
 * Leaves `fully_deleted_at` unset, since `countPatientInvoices` and `discardNewPatient` pass over
 * invoices that have it.
 */
const bill = (db: TestDoctor['db'], patient: number) =>
  db.run`INSERT INTO invoices (doctor_id, patient_id, created_at, data, patient_amount, cns_amount, total_amount)
    VALUES (1, ${patient}, datetime('now'), '{}', 100, 0, 100)`;

test('a removed card comes back as it was, with its relatives', () => {
  const here = testPractice();
  const [id, relative] = [writeCard(here.db, null, jean), writeCard(here.db, null, anna)];
  addPatientRelation(here, id, relative, 'spouse');
  const before = readCard(here.db, id);

  expect(deletePatient(here, id)).toEqual({ deleted: true, invoices: 0 });
  expect(searchPatientCards(here.db, 'jean')).toEqual([]);
  // The relation is only hidden while one of its cards is deleted: it shows again after the
  // restore, without being added a second time.
  expect(getPatientRelations(here.db, relative)).toEqual([]);
  expect(listDeletedPatients(here.db)).toMatchObject([{ id, surname: 'Müller' }]);
  expect(restorePatientFromDeleted(here, id)).toEqual({ success: true });
  // Compares the whole row, so a column lost on the way into `deleted_patients` or back fails
  // here.
  expect(readCard(here.db, id)).toEqual(before);
  expect(getPatientRelations(here.db, relative)).toMatchObject([{ name: 'Jean', relationType: 'spouse' }]);
  // The id is looked up among the present cards first. The deleted row is gone too, but that would
  // give `notFound`.
  expect(restorePatientFromDeleted(here, id)).toEqual({ error: 'idExists' });
});

test('a card with invoices goes only when the user insists, and stays out while its number is taken', () => {
  const here = testPractice();
  const id = writeCard(here.db, null, jean);
  bill(here.db, id);
  expect(deletePatient(here, id)).toEqual({ deleted: false, invoices: 1 });
  expect(discardNewPatient(here, id)).toBe(false);
  expect(deletePatient(here, id, true)).toEqual({ deleted: true, invoices: 1 });
  // The same data gives the same number and the same person, hence `sameId` in the refusal.
  const successor = writeCard(here.db, null, jean);
  expect(restorePatientFromDeleted(here, id)).toEqual({ error: 'matriculeExists', sameId: successor });
  // Discarding deletes the row without a copy in `deleted_patients`, which frees the number for
  // the restore.
  expect(discardNewPatient(here, successor)).toBe(true);
  expect(restorePatientFromDeleted(here, id)).toEqual({ success: true });
  expect(restorePatientFromDeleted(here, 999)).toEqual({ error: 'notFound' });
});

// The columns are the choice, then the account that the restored card and the other card end up
// with.
test.each([
  ['withAccount', 42, null],
  ['withoutAccount', null, 42],
] as const)('a restored card whose account moved on comes back %s', (choice, restored, other) => {
  const here = testPractice();
  const [id, holder] = [writeCard(here.db, null, jean), writeCard(here.db, null, anna)];
  setPatientBackendId(here, id, 42);
  deletePatient(here, id);
  // Only after the deletion, so that the deleted row still names account 42 while a present card
  // holds it.
  setPatientBackendId(here, holder, 42);
  expect(restorePatientFromDeleted(here, id)).toMatchObject({
    error: 'appAccountHeld',
    holder: { id: holder },
  });
  // 999 is not the holder, so the choice doesn't count and nothing is written.
  expect(restorePatientFromDeleted(here, id, choice, 999)).toMatchObject({ holderChanged: true });
  expect(readCard(here.db, id)).toBeUndefined();
  expect(restorePatientFromDeleted(here, id, choice, holder)).toEqual({ success: true });
  expect(readCard(here.db, id)?.backend_patient_id).toBe(restored);
  expect(readCard(here.db, holder)?.backend_patient_id).toBe(other);
});

test('a relation that came through an account ends when its card gives the account up', () => {
  const here = testPractice();
  const [id, relative] = [writeCard(here.db, null, jean), writeCard(here.db, null, anna)];
  setPatientBackendId(here, id, 42);
  addPatientRelation(here, id, relative, 'child', {
    patientBackendPatientId: 42,
    relatedBackendPatientId: 7,
  });
  releaseBackendPatientId(here, 42, id);
  expect(getPatientRelations(here.db, id)).toHaveLength(1);
  const link = { relatedPatientId: relative, relationType: 'child', name: 'Anna', relativeDeleted: true };
  // `getPatientRelations` would now leave the relation out, but the account's list keeps it and
  // marks the relative as deleted.
  deletePatient(here, relative);
  expect(dossierLinkFamilyRelations(here.db, id, 42)).toMatchObject([link]);
  expect(dossierLinkFamilyRelations(here.db, id, 57)).toEqual([]);
  // With the relative still deleted, the list below would be empty whatever the change of account
  // did.
  restorePatientFromDeleted(here, relative);
  setPatientBackendId(here, id, 57);
  expect(getPatientRelations(here.db, id)).toEqual([]);
});

test('the warning before a restore says whose invoices go through a relation that would end', () => {
  const here = testPractice();
  const [ward, guardian] = [writeCard(here.db, null, jean), writeCard(here.db, null, anna)];
  setPatientBackendId(here, ward, 42);
  setPatientBackendId(here, guardian, 7);
  addPatientRelation(here, ward, guardian, 'guardian', {
    patientBackendPatientId: 42,
    relatedBackendPatientId: 7,
  });
  // Asks anew at each call, from both ends of the one relation. A missing link would give
  // undefined, which doesn't pass for null.
  const via = () => [
    dossierLinkFamilyRelations(here.db, ward, 42)[0]?.invoicesAddressedVia,
    dossierLinkFamilyRelations(here.db, guardian, 7)[0]?.invoicesAddressedVia,
  ];
  expect(via()).toEqual(['dossier', 'relative']);
  const { id } = here.db.run`INSERT INTO payer_organizations (uuid, name) VALUES (make_uuid(), 'Foyer')`;
  here.db
    .run`INSERT INTO patient_payer_organizations (patient_id, organization_id, position) VALUES (${ward}, ${id}, 0)`;
  // Once the ward has a payer organization, the invoices no longer go through the guardian, as
  // seen from either card.
  expect(via()).toEqual([null, null]);
});
