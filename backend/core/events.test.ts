/*
 * Checks when changes reach a listener: after the outermost commit, once per distinct change, and
 * separately for each doctor. The tests collect what the listener receives and compare the whole
 * list, so order counts too.
 */
import { expect, onTestFinished, test } from 'vitest';
import { DoctorCode } from './data/doctor-code.ts';
import { Database } from './database.ts';
import { announce, type Change, onChange } from './events.ts';
import { work, workState } from './processes/work.ts';

function recordChanges(): Change[] {
  const changes: Change[] = [];
  // The listeners are shared by the whole module. Unsubscribing when the test ends keeps its list
  // from filling with the changes of later tests.
  onTestFinished(onChange((change) => changes.push(change)));
  return changes;
}

test('only committed changes are announced, and not before the outermost commit', () => {
  const changes = recordChanges();
  const db = new Database(':memory:');
  const write = (key: string) => db.transaction(() => announce('settings', null, { key }));
  const writeAndFail = (key: string) =>
    expect(() =>
      db.transaction(() => {
        write(key);
        throw new Error('no');
      }),
    ).toThrow('no');

  writeAndFail('rolled back');
  db.transaction(() => {
    write('committed');
    // The error is caught inside the outer transaction, which therefore goes on and commits. Only
    // the inner part and its announcement are dropped.
    writeAndFail('savepoint rolled back');
    expect(changes).toEqual([]);
  });
  expect(changes.map(({ scope }) => scope)).toEqual([{ key: 'committed' }]);
});

test('equal changes of one transaction are announced once, however many rows were written', () => {
  const changes = recordChanges();
  const db = new Database(':memory:');
  const [one, other] = ['1', '2'].map(DoctorCode.from) as [DoctorCode, DoctorCode];
  db.transaction(() => {
    // 20,000 inner transactions alternate between two keys, so they collapse into two changes,
    // listed in the order in which each first occurred.
    for (let visit = 0; visit < 20_000; visit++)
      db.transaction(() => announce('settings', one, { key: `patient-${visit % 2}` }));
    announce('settings', other, { key: 'patient-0' });
    announce('outbox', one);
  });
  expect(changes).toEqual([
    { kind: 'settings', doctor: one, scope: { key: 'patient-0' } },
    { kind: 'settings', doctor: one, scope: { key: 'patient-1' } },
    { kind: 'settings', doctor: other, scope: { key: 'patient-0' } },
    { kind: 'outbox', doctor: one, scope: undefined },
  ]);
});

test('two doctors run the same work separately, and each start is announced', async () => {
  const changes = recordChanges();
  const doctors = ['1', '2'].map(DoctorCode.from);
  const results = doctors.map((doctor) => work('export', doctor, async () => doctor));
  // Compared before the first await, so both starts must have been announced by the time the calls
  // to work have returned.
  expect(changes.map(({ doctor }) => doctor)).toEqual(doctors);
  expect(await Promise.all(results)).toEqual(doctors);
  expect(doctors.map((doctor) => workState('export', doctor)?.result)).toEqual(doctors);
});
