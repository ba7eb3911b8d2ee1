/*
 * Checks the order in which ordinary calls and imports reach a doctor's database while
 * `holdWrites` has it. Calls go through `runOperation`, and each pushes its name to `done` once it
 * has written, so the array shows who waited for whom. Promises started inside a held section are
 * awaited only after it: the hold is released when its callback ends, so awaiting them inside
 * would never finish.
 */
import { rmSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { runOperation } from '../app/dispatch.ts';
import { addDoctor, testPractice } from '../app/testing.ts';
import { getDbPath } from '../core/data/installation.ts';
import { Database } from '../core/database.ts';
import { operation } from '../core/operation.ts';
import { closeAllDatabases } from './doctor-databases.ts';
import { holdWrites } from './hold-writes.ts';

test('during an import the doctor’s own calls wait and succeed, a colleague’s go on, and reading too', async () => {
  const { doctor, db } = testPractice();
  const colleague = addDoctor();
  const done: string[] = [];
  const add = (name: string, pauseMs = 0) =>
    operation('POST types', {
      needs: 'user',
      async run(_, call) {
        // The pause comes before the inner call, so that this call arrives when the import is
        // already waiting. The inner one has no pause and therefore asks for nothing further.
        await wait(pauseMs);
        // An inner call of one for which the import waits.
        if (pauseMs) await call.ask(add(`${name} inside`), {});
        call.db.run`INSERT INTO fixed_data_types (name) VALUES (${name})`;
        done.push(name);
      },
    });
  const count = operation('GET types', {
    needs: 'user',
    run: (_, call) => call.db.value<number>`SELECT count(*) FROM fixed_data_types`,
  });
  const ask = <Answer>(asked: ReturnType<typeof operation<Answer>>, who = doctor) =>
    runOperation(asked, {}, { window: 'w', address: null, doctor: who, password: null });

  const first = ask(add('begun before', 50));
  // Gives the call time to count as running; otherwise the import could begin before it.
  await wait(1);
  let own: Promise<unknown> | undefined;
  await holdWrites([doctor], async () => {
    // The inner call got through although the import was already registered, because it shares
    // `first` with the call that the import waits for.
    expect(done).toEqual(['begun before inside', 'begun before']);
    const importer = new Database(db.file);
    importer.transaction(() => {
      own = ask(add('own'));
      importer.run`INSERT INTO fixed_data_types (name) VALUES ('imported')`;
      // What writes past the calls fails at once instead of stopping the back end.
      const startedAt = performance.now();
      // The importer's insert holds the write lock here, and `holdWrites` has set the busy timeout
      // of this connection to 0.
      expect(() => db.run`DELETE FROM fixed_data_types`).toThrow('locked');
      // With the usual timeout of 5000 ms, this synchronous statement would block the thread for
      // seconds.
      expect(performance.now() - startedAt).toBeLessThan(500);
    });
    importer.close();
    await ask(add('colleague’s'), colleague.doctor);
    expect(await ask(count)).toBeGreaterThan(0);
  });
  await Promise.all([first, own]);
  expect(done).toEqual(['begun before inside', 'begun before', 'colleague’s', 'own']);

  const slow = ask(add('slow', 300));
  await wait(1);
  // The limit of 50 ms runs out long before the 300 ms pause does. The refused import leaves the
  // call alone, which is awaited next so that it can't delay the following hold.
  await expect(holdWrites([doctor], async () => {}, 50)).rejects.toMatchObject({ code: 'writes_running' });
  await slow;

  let waiting: Promise<unknown> | undefined;
  await holdWrites([doctor], async () => {
    waiting = ask(add('after a drive was pulled')).catch(({ code }) => code);
    closeAllDatabases();
    rmSync(getDbPath(doctor), { recursive: true });
  });
  // The call waits out the hold first and meets the missing folder only afterwards.
  expect(await waiting).toBe('database_missing');
});

test('what reaches the held doctor only by asking him waits for his import there, and nowhere else', async () => {
  const { doctor } = testPractice();
  const { ask, db, doctor: colleague } = addDoctor();
  const patientId = db.run`INSERT INTO patients (title, name, surname, address, matricule)
    VALUES ('', 'Jos', 'Thill', '', 1962110754321)`.id;
  const done: string[] = [];
  const asking = operation('PUT asking', {
    ...{ needs: 'user', others: 'asked' },
    async run(_, call) {
      done.push('own');
      await call.ask(
        operation('PUT asked', { needs: 'user', run: () => void done.push('asked') }),
        {},
        doctor,
      );
    },
  });
  let waiting: Promise<unknown> | undefined;
  await holdWrites([doctor], async () => {
    // With "asked", the colleague's call isn't held itself, so it pushes "own" at once; only its
    // inner call for the held doctor waits.
    waiting = runOperation(asking, {}, { window: 'w', address: null, doctor: colleague, password: null });
    await ask('update-auto-saving', { patientId, consultation_data_type_id: 1, text: 'Toux' });
    await ask('save-fixed-data-by-patient-id', {
      patientId,
      data: [{ fixed_data_type_id: 3, text: 'Latex' }],
    });
    expect(db.value`SELECT text FROM fixed_data`).toBe('Latex');
    expect(done).toEqual(['own']);
  });
  await waiting;
  expect(done).toEqual(['own', 'asked']);
});

test('of two imports into one database, the second waits for the first, and another doctor’s goes on', async () => {
  const { doctor, db } = testPractice();
  const colleague = addDoctor();
  const done: string[] = [];
  const write = (who: typeof doctor, name: string, ms: number, longestWaitMs?: number) =>
    holdWrites(
      [who],
      async () => {
        await wait(ms);
        done.push(name);
      },
      longestWaitMs,
    );
  // Takes the hold before `write` returns, as nothing else runs, so the next one surely finds the
  // database taken.
  const first = write(doctor, 'first', 150);
  await expect(write(doctor, 'impatient', 0, 30)).rejects.toMatchObject({ code: 'database_busy' });
  // An import that gave up before it began must not restore the timeout while the first still
  // works.
  expect(db.value`PRAGMA busy_timeout`).toBe(0);
  await Promise.all([first, write(doctor, 'second', 0), write(colleague.doctor, 'colleague’s', 0)]);
  expect(done).toEqual(['colleague’s', 'first', 'second']);
  expect(db.value`PRAGMA busy_timeout`).toBeGreaterThan(0);
});
