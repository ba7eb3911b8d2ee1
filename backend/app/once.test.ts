import { expect, test } from 'vitest';
import { z } from 'zod';
import { chooseOfflineAgenda } from '../agenda/mode.ts';
import { rowId } from '../core/calls/fields.ts';
import { sql } from '../core/database.ts';
import { operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { addPatient } from '../patients/patients.ts';
import { dispatch, runOperation } from './dispatch.ts';
import type { operations } from './operations.ts';
import { addDoctor, testPractice } from './testing.ts';

const addMemo = operation('POST memos-once', {
  needs: 'user',
  once: true,
  input: { patientId: rowId, text: z.string() },
  run: ({ patientId, text }, call) =>
    call.once(() => {
      const { id } = call.db.run`INSERT INTO patient_memos (patient_id, text, created_at, updated_at)
        VALUES (${patientId}, ${text}, '', '')`;
      return text ? { id } : refuse('invalid_input', { field: 'text' });
    }),
});

/** Runs the operations as one window, which sends a key. */
function practice() {
  const { doctor, db } = testPractice();
  const caller = { window: 'w', address: null, doctor, password: null };
  const count = (here = db) => here.value<number>`SELECT count(*) FROM patient_memos`;
  const add = (text: string, key?: string) =>
    runOperation(addMemo, { patientId: 1, text }, { ...caller, key });
  return { caller, db, count, add };
}

test('a repetition stores nothing, and gets the first answer', async () => {
  const { add, count, db } = practice();
  const first = await add('rappeler', 'a');
  expect(await add('rappeler', 'a')).toEqual(first);
  expect(count()).toBe(1);
  expect(await add('rappeler', 'b')).not.toEqual(first);
  await add('rappeler');
  await add('rappeler');
  expect(count()).toBe(4);

  db.run`UPDATE created_once SET created_at = datetime('now', '-1 year') WHERE request_key = 'a'`;
  await add('autre', 'c');
  expect(db.value`SELECT count(*) FROM created_once`).toBe(2);
});

test('another input under a stored key is refused with what was stored', async () => {
  const { add, count } = practice();
  const answer = await add('rappeler', 'a');
  await expect(add('rappeler demain', 'a')).rejects.toMatchObject({
    code: 'already_stored',
    detail: { answer },
  });
  expect(count()).toBe(1);
});

test('a refusal stores neither row nor key', async () => {
  const { add, count } = practice();
  await expect(add('', 'a')).rejects.toMatchObject({ code: 'invalid_input' });
  expect(count()).toBe(0);
  await add('rappeler', 'a');
  expect(count()).toBe(1);
});

test('a call that creates at several doctors does so once at each, under keys of their own', async () => {
  const { caller, count } = practice();
  const colleague = addDoctor();
  const everywhere = operation('POST memos-everywhere', {
    needs: 'user',
    async run(_, call) {
      await call.ask(addMemo, { patientId: 1, text: 'un' });
      await call.ask(addMemo, { patientId: 1, text: 'deux' });
      await call.ofPractice(addMemo, { patientId: 1, text: 'trois' });
    },
  });
  const request = { ...caller, key: 'a' };
  await runOperation(everywhere, {}, request);
  await runOperation(everywhere, {}, request);
  expect([count(), count(colleague.db)]).toEqual([3, 1]);
  await runOperation(everywhere, {}, caller);
  expect([count(), count(colleague.db)]).toEqual([6, 2]);
});

const inputs: Partial<Record<keyof typeof operations, object>> = {
  'insert-consultation-data': { patientId: 1, data: { 1: 'toux' } },
  'add-medications-list': { patientId: 1, medicationBlocks: [{ line1: 'Aspirine', line2: '1/j' }] },
  'add-text': { patientId: 1, text: 'repos' },
  'add-memo': { patientId: 1, text: 'rappeler' },
  'add-certificate-presence-by-patient-id': { patientId: 1 },
  'create-patient': { surname: 'Muller', name: 'Anne', birthDate: '1990-01-01' },
  'add-agenda-reason': { reasonName: { fr: 'Contrôle' }, durationMinutes: 20 },
  'add-temp-patient': { phone: '621123456', surname: 'Weber' },
  'add-invoice-preview': { patientId: 1, codesCNS: [], totalAmount: 4540 },
  'add-estimation': { patientId: 1, codesCNS: [{ code: 'DS1', price: 4540 }] },
  'create-payer': { short_name: 'Commune' },
  'add-payer-organization': { name: 'Commune de Mersch' },
  'add-payment-method': { label: 'Chèque' },
  'create-custom-invoice-recipient': { name: 'Clinique', address: 'Luxembourg' },
  'add-cns-codes': { code: 'R1', desc: 'Rapport', coefficient: '12' },
  'add-cns-codes-templates': { name: 'Bilan', codes: '[]' },
};

test.each(Object.entries(inputs))('%s stores nothing at a second click', async (name, input) => {
  const { caller, db } = practice();
  addPatient({ db, doctor: caller.doctor }, { surname: 'Schmit', name: 'Jean', matricule: '1985071412303' });
  chooseOfflineAgenda({ db, doctor: caller.doctor });
  const tables = db.all<{ name: string }>`SELECT name FROM sqlite_schema WHERE type = 'table'`;
  const rows = () =>
    tables.map(({ name }) => `${name} ${db.value`SELECT count(*) FROM ${sql.named(name)}`}`).join();
  const before = rows();
  const answer = await dispatch(name, input, { ...caller, key: 'a' });
  const stored = rows();
  expect(stored).not.toBe(before);
  expect(await dispatch(name, input, { ...caller, key: 'a' })).toEqual(answer);
  expect(rows()).toBe(stored);
});
