import { expect, test } from 'vitest';
import { type Ask, addDoctor, testPractice } from '../app/testing.ts';
import { Dice } from '../core/data/demo-practice.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { Refusal } from '../core/refusal.ts';
import { identityOf, patientIdsOf } from '../record/record.ts';
import { readCard, writeCard } from './cards/card.ts';
import { difficultPractice, type TestPerson } from './testing-people.ts';

type Card = ReturnType<typeof readCard>;

test('in a practice of twins, newborns and namesakes, nobody becomes somebody else and nobody loses his card', async () => {
  const doctors = [testPractice(), addDoctor(), addDoctor('30000003')];
  const dice = new Dice(7);
  /** Whose card it really is. */
  const owners = new Map<string, TestPerson>();
  const keyOf = (doctor: DoctorCode, patientId: number) => `${doctor} ${patientId}`;
  const served = new Set<string>();
  for (const here of doctors) here.db.script('PRAGMA synchronous = OFF');
  for (const { person, doctor: index, card } of difficultPractice()) {
    const { db, doctor } = doctors[index]!;
    const id = writeCard(db, null, card, { also: { updated_at: '2026-01-01 10:00:00' } });
    db.run`INSERT INTO texts (patient_id, text) VALUES (${id}, ${person.phone})`;
    owners.set(keyOf(doctor, id), person);
    served.add(`${doctor} ${person.phone}`);
  }
  const isOwn = (doctor: DoctorCode, patientId: number, person: TestPerson) =>
    owners.get(keyOf(doctor, patientId)) === person;

  /** Answers "is this the same person?" as somebody who knows both. */
  const answer = async (
    ask: Ask,
    own: { doctorCode: DoctorCode; patientId: number },
    other: typeof own,
    isChangeCopied = false,
  ) => {
    const isSame = isOwn(
      own.doctorCode,
      own.patientId,
      owners.get(keyOf(other.doctorCode, other.patientId))!,
    );
    await ask('answer-same-person', { patientId: own.patientId, other, isSame, isChangeCopied });
  };

  const bring = async (): Promise<void> => {
    const [from, here] = [dice.oneOf(doctors), dice.oneOf(doctors)];
    const [card, person] = cardAt(from);
    const other = { doctorCode: from.doctor, patientId: card.id };
    for (let attempt = 0; attempt < 4; attempt++) {
      try {
        const wanted = { fromDoctor: from.doctor, patientId: card.id };
        const { patientId } = await here.ask('bring-patient', wanted);
        const key = keyOf(here.doctor, patientId);
        if (!owners.has(key)) owners.set(key, person);
        expect([card, owners.get(key)]).toEqual([card, person]);
        return;
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        if (error.code !== 'same_person_unknown') return;
        await answer(here.ask, error.detail as unknown as typeof other, other);
      }
    }
  };

  const edit = async (): Promise<void> => {
    const here = dice.oneOf(doctors);
    const [card, person] = cardAt(here);
    const change = dice.oneOf([
      { city: dice.oneOf(['Wiltz', 'Esch', 'Diekirch']) },
      { surname: 'Hoffmann', maidenName: person.surname },
      { name: person.name },
      { matricule: person.matricule, noMatricule: false },
      { matricule: '', noMatricule: true, birthDate: person.birthDate },
    ]);
    const id = card.id;
    let saved = await here.ask('update-patient', { id, ...change });
    if ('warning' in saved) {
      if (!saved.holders.every((holder) => isOwn(holder.doctorCode!, holder.patientId, person))) return;
      saved = await here.ask('update-patient', { id, ...change, confirmSameNumberOwner: true });
    }
    if (!('matriculePropagationFailures' in saved)) return;
    for (const { code, doubtful } of saved.matriculePropagationFailures ?? []) {
      if (!doubtful) continue;
      const other = { doctorCode: code, patientId: doubtful.patientId };
      await answer(here.ask, { doctorCode: here.doctor, patientId: id }, other, true);
    }
  };

  /** Somebody of the practice is typed in again, at this doctor or another, as a patient or a relative. */
  const enter = async (): Promise<void> => {
    const here = dice.oneOf(doctors);
    const [, person] = cardAt(dice.oneOf(doctors));
    const { surname, name, phone, matricule, birthDate } = person;
    const number = dice.oneOf([{ matricule }, { birthDate, noMatricule: true }]);
    const answer = await here.ask('create-patient', { surname, name, phone, ...number });
    if (typeof answer === 'number') return void owners.set(keyOf(here.doctor, answer), person);
    for (const { doctorCode = here.doctor, patientId, isSame } of answer.conflicts)
      if (isSame) expect(owners.get(keyOf(doctorCode, patientId))).toEqual(person);
  };

  const merge = async (): Promise<void> => {
    const here = dice.oneOf(doctors);
    const [card, person] = cardAt(here);
    const twice = here.db
      .value<number>`SELECT id FROM patients WHERE phone = ${person.phone} AND id <> ${card.id}`;
    if (!twice) return;
    await here.ask('merge-patients', { id: card.id, otherId: twice }).catch((error) => {
      expect(error).toBeInstanceOf(Refusal);
    });
  };

  function cardAt({ db, doctor }: (typeof doctors)[0]): [NonNullable<Card>, TestPerson] {
    const ids = db.all<{ id: number }>`SELECT id FROM patients`;
    const { id } = dice.oneOf(ids);
    return [readCard(db, id)!, owners.get(keyOf(doctor, id))!];
  }

  for (let turn = 0; turn < 1200; turn++)
    await dice.weighted([
      [5, bring],
      [5, edit],
      [3, enter],
      [1, merge],
    ] as const)();

  const wrong: unknown[] = [];
  for (const { db, doctor } of doctors) {
    for (const { id, phone } of db.all<{ id: number; phone: string }>`SELECT id, phone FROM patients`) {
      const person = owners.get(keyOf(doctor, id))!;
      served.delete(`${doctor} ${person.phone}`);
      const notes = db.all<{ text: string }>`SELECT text FROM texts WHERE patient_id = ${id}`;
      if ([phone, ...notes.map(({ text }) => text)].some((text) => text !== person.phone))
        wrong.push([doctor, readCard(db, id), person]);
      const identity = identityOf(db, id);
      for (const colleague of identity ? doctors : []) {
        const [theirs] = colleague.doctor === doctor ? [] : patientIdsOf(colleague.db, identity!);
        if (theirs && !isOwn(colleague.doctor, theirs, person))
          wrong.push([doctor, readCard(db, id), theirs]);
      }
    }
  }
  expect(wrong).toEqual([]);
  expect([...served]).toEqual([]);
}, 300_000);
