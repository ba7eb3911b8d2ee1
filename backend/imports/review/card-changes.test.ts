/*
 * Puts a patient into a test practice, attaches an incoming card to him under the policy "update"
 * or "complete", and looks at the changes that come out. Nothing is written back to the card, so
 * several incoming cards can be tried against the same stored state. The last test puts the same
 * numbers through the changes of a list as well.
 */
import { expect, test } from 'vitest';
import type { ListPerson } from '#shared/imports/lists/person.ts';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { testPractice } from '../../app/testing.ts';
import { insertImportedPatient, type PatientCard, readCard } from '../../patients/patients.ts';
import { listChanges } from '../lists/changes.ts';
import type { SourcePerson } from '../source.ts';
import { attachTo } from './plan-people.ts';

test('a whole import that updates cards takes only what is new, and guesses no country for them', () => {
  const { db } = testPractice();
  const known = {
    surname: 'Becker',
    name: 'René',
    address: 'rue Haute',
    houseNumber: '12',
    country: 'Belgique',
  };
  const id = insertImportedPatient(db, { ...known, postalCode: '6700', phone: '621111111, 26222222' })!;
  const changesBy = (card: PatientCard) =>
    attachTo(db, id, { card, guessed: ['country'] } as unknown as SourcePerson, 'update');
  // Capitals and missing accents make no news. The country differs from the stored one, but is
  // marked as guessed.
  const exported = { surname: 'BECKER', name: 'RENE', address: 'RUE HAUTE', country: 'Luxembourg' };
  expect(changesBy({ ...exported, postalCode: '6700', phone: '+352 621 111 111' })).toMatchObject({
    changes: {},
  });
  expect(changesBy({ ...exported, address: 'rue Basse', houseNumber: '3', phone: '' })).toMatchObject({
    changes: { address: 'rue Basse', houseNumber: '3' },
  });
});

test('a card that lacks only its street gets it, and keeps the number', () => {
  const { db } = testPractice();
  const id = insertImportedPatient(db, { surname: 'Becker', name: 'René', houseNumber: '12' })!;
  const card = { surname: 'Becker', name: 'René', address: 'rue Haute', houseNumber: '12' };
  const plan = attachTo(db, id, { card } as SourcePerson, 'complete');
  // A missing address pulls houseNumber into the compared fields, where 12 equals 12 and drops
  // out. objectContaining compares changes as a whole, so a houseNumber left in it would fail.
  expect(plan).toEqual(expect.objectContaining({ changes: { address: 'rue Haute' } }));
});

test('a made-up number gives way to a patient’s own, but not to that of his mother, by an export or a list', () => {
  const { db } = testPractice();
  const max = { surname: 'Klein', name: 'Max', birthDate: '2025-05-06' };
  const id = insertImportedPatient(db, { ...max, matricule: '2025050600000', noMatricule: true })!;
  const changesBy = (matricule: string) =>
    attachTo(db, id, { card: { ...max, matricule } } as SourcePerson, 'complete');
  // Both numbers are well formed. The mother's stands for 1990-03-07, which contradicts the birth
  // date 2025-05-06 and brings its trust down to 0; his own agrees with it.
  const [mothers, own] = [withCheckDigits('19900307123'), withCheckDigits('20250506123')];
  expect(changesBy(mothers)).toMatchObject({ changes: {} });
  expect(changesBy(own)).toMatchObject({ changes: { matricule: own, noMatricule: false } });

  const fromList = (matricule: string) =>
    listChanges(
      readCard(db, id)!,
      { ...max, matricule, phones: [], emails: [] } as unknown as ListPerson,
      { known: 'complete', groups: [], creates: true },
      () => true,
    );
  expect(fromList(mothers)).toEqual([]);
  expect(fromList(own)).toMatchObject([{ field: 'matricule', to: own }]);
});
