/*
 * Stores hand-written plans in an in-memory database, answers or chooses people there, and reads
 * back each decision: the answer or, without one, the proposal. Since storePersonPlans gets the
 * rows as literals, no export is read or matched. Rows are addressed by the order in which they
 * were stored, and each expectation builds on the calls before it.
 */
import { expect, test } from 'vitest';
import { testPractice } from '../../app/testing.ts';
import { DoctorCode } from '../../core/data/doctor-code.ts';
import { Database, sql } from '../../core/database.ts';
import { insertImportedPatient } from '../../patients/patients.ts';
import type { SourcePerson } from '../source.ts';
import { answerPerson, choosePeople } from './answers.ts';
import { type PersonPlan, readPersonPlans, startPlan, storePersonPlans } from './plan-store.ts';
import { wholeExport } from './request.ts';

/** Of the person who was stored in that place. */
const idOf = (db: Database, place: number) => readPersonPlans(db, sql`1`, place).at(-1)!.id;

test('a number that is typed for somebody counts at all doctors where he becomes a new patient', () => {
  const practice = testPractice();
  const number = '1985071412345';
  insertImportedPatient(practice.db, { surname: 'Ries', name: 'Pol', matricule: number });
  const db = new Database(':memory:');
  startPlan(db, wholeExport([], {}), []);
  const asNew = { surname: 'Faber', name: 'Léa', matricule: '1985071400000', noMatricule: true };
  // The shared reference "7" makes these rows one person at several doctors; a null proposal
  // leaves the question open.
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

  // Row 2 is proposed as new and takes the number too. Row 3 is still open, so the search for kind
  // = 'new' passes it over, and row 4 keeps 1985071400000.
  answerPerson(db, idOf(db, 1), `number:${number}`);
  expect(numbers()).toEqual([number, number, null, asNew.matricule]);
  // A first "new" looks up what was typed for reference 7 elsewhere, so row 3 gets 1985071412345.
  answerPerson(db, idOf(db, 3), 'new');
  expect(numbers()).toEqual([number, number, number, asNew.matricule]);
  expect(() => answerPerson(db, idOf(db, 4), `number:${number}`)).toThrow('patient_number_taken');
});

test('choosing one card of a person takes all of them, and what was answered about her', () => {
  testPractice();
  const db = new Database(':memory:');
  startPlan(db, wholeExport([], {}), []);
  const add = (reference: string, surname: string, proposal: PersonPlan['proposal']) =>
    storePersonPlans(db, DoctorCode.from('30000003'), [
      {
        person: { reference, card: { surname, name: 'Léa' } } as SourcePerson,
        asNew: { surname, matricule: '1985071400000' },
        proposal,
        candidates: [],
        isRenumbered: false,
      },
    ]);
  add('1', 'Weber', { kind: 'new', card: {} });
  // Both cards now have "1" as their leading card, which is what binds them together.
  add('2', 'Thill', { kind: 'join', reference: '1' });
  add('3', 'Ries', null);
  answerPerson(db, idOf(db, 3), 'number:1985071412345');
  const decisions = () => readPersonPlans(db, sql`1`, 10).map(({ proposal, answer }) => answer ?? proposal);

  choosePeople(db, { q: '' }, false);
  expect(decisions()).toMatchObject(Array(3).fill({ kind: 'leave' }));
  // Only Thill matches the search; Weber comes along through leading card "1", while Ries stays
  // left out.
  choosePeople(db, { q: 'thill' }, true);
  expect(decisions()).toMatchObject([{ kind: 'new' }, { kind: 'join' }, { kind: 'leave' }]);
  choosePeople(db, { id: idOf(db, 1) }, false);
  // Leaving out sets is_skipped beside the answer, so the number typed at the start reappears.
  choosePeople(db, { id: idOf(db, 3) }, true);
  expect(decisions()).toMatchObject([
    { kind: 'leave' },
    { kind: 'leave' },
    { kind: 'new', card: { matricule: '1985071412345' } },
  ]);
});
