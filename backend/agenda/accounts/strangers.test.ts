import { expect, test } from 'vitest';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { pairs } from '#shared/patients/same-person.fixture.ts';
import { testPractice } from '../../app/testing.ts';
import { addPatient, type PatientRow, readCard } from '../../patients/patients.ts';
import { areStrangers } from './strangers.ts';

test.each(pairs.filter(({ account }) => account))('$title: the card is $account', async (pair) => {
  const here = testPractice();
  const card = readCard(here.db, addPatient(here, { ...pair.card, address: '' } as object) as number)!;
  const numbered = [{ account: 501, holder: pair.given, card }];
  const strangers = await areStrangers(here, numbered, async () => new Map([[501, []]]));
  expect(strangers).toEqual([pair.account === 'stranger']);
});

test('a parent’s account may have the card of a child whom the app names otherwise, and no stranger’s', async () => {
  const { db, ...here } = testPractice();
  const [child, stranger] = ['Joseph', 'Luc'].map((name, index) => {
    const matricule = withCheckDigits(`201${index}0601123`);
    return readCard(db, addPatient({ db, ...here }, { surname: 'Thill', name, matricule }) as number)!;
  }) as [PatientRow, PatientRow];
  const holder = { surname: 'Thill', name: 'Anne', birthDate: '1985-07-14' };
  const member = { patientId: 502, relationshipType: 'child' as const };
  const jos = { ...member, lastName: 'Thill', firstName: 'Jos', birthDate: '2010-06-01' };
  const numbered = [child, stranger].map((card) => ({ account: 501, holder, card }));
  const readFamilies = async () => new Map([[501, [jos]]]);
  expect(await areStrangers({ db, ...here }, numbered, readFamilies)).toEqual([false, true]);
});
