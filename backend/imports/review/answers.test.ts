import { expect, test } from 'vitest';
import { testPractice } from '../../app/testing.ts';
import { Database, sql } from '../../core/database.ts';
import { DoctorCode } from '../../core/doctor-code.ts';
import { insertImportedPatient } from '../../patients/patients.ts';
import type { SourcePerson } from '../source.ts';
import { answerPerson } from './answers.ts';
import { readPersonPlans, startPlan, storePersonPlans } from './plan-store.ts';
import { wholeExport } from './request.ts';

test('a number that is typed for somebody counts at all doctors where he becomes a new patient', () => {
  const practice = testPractice();
  const number = '1985071412345';
  insertImportedPatient(practice.db, { surname: 'Ries', name: 'Pol', matricule: number });
  const db = new Database(':memory:');
  startPlan(db, wholeExport([], {}), []);
  const asNew = { surname: 'Faber', name: 'Léa', matricule: '1985071400000', noMatricule: true };
  const add = (doctor: DoctorCode, isOpen = false) =>
    storePersonPlans(db, doctor, [
      {
        person: { reference: '7', card: asNew } as SourcePerson,
        asNew,
        proposal: isOpen ? null : { kind: 'new', card: asNew },
        candidates: [],
        isRenumbered: false,
      },
    ]);
  add(DoctorCode.from('30000003'));
  add(DoctorCode.from('40000004'));
  add(DoctorCode.from('50000005'), true);
  // Here the number is Pol's.
  add(practice.doctor);
  const numbers = () =>
    readPersonPlans(db, sql`1`, 10).map(({ proposal, answer }) => {
      const decision = answer ?? proposal;
      return decision?.kind === 'new' ? decision.card.matricule : null;
    });

  answerPerson(db, 1, `number:${number}`);
  expect(numbers()).toEqual([number, number, null, asNew.matricule]);
  answerPerson(db, 3, 'new');
  expect(numbers()).toEqual([number, number, number, asNew.matricule]);
  expect(() => answerPerson(db, 4, `number:${number}`)).toThrow('patient_number_taken');
});
