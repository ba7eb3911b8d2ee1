/*
 * Drives whole rounds of the collector over files on disk and checks which notifications and
 * problems come out, then tests the takeover of older settings and the reading of the task list.
 * `collecting` sets up a practice with a lab's folder and wraps `runCall` in a spy, so a test can
 * tell whether a round asked the back end for anything. A test delivers files, awaits `round` and
 * compares the names.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { labProgram } from '#stand-ins/lab-program.ts';
import { runCall } from '../../app/dispatch.ts';
import { addDoctor, testPractice } from '../../app/testing.ts';
import { setIsClient } from '../../core/data/installation.ts';
import { writeJson } from '../../core/files/files.ts';
import { writeSetting } from '../../db/settings.ts';
import { closeCollector, getLastRound, openCollector, startRegiboxCollector } from './collector.ts';
import { isProgramRunningInSession } from './launch.ts';
import { moveRegiboxSettingsToThisComputer } from './older-settings.ts';
import { getRegiboxConfig, setRegiboxConfig } from './settings.ts';

const result = (reference: string) => ({ matricule: '1985031512345', reference });

function collecting() {
  const practice = testPractice();
  const main = join(practice.folder, 'regibox');
  const calls = vi.fn(runCall);
  openCollector({ runCall: calls });
  onTestFinished(closeCollector);
  setRegiboxConfig({ enabled: true, path: main });
  return {
    ...practice,
    main,
    calls,
    lab: labProgram(join(main, 'Dr Weber 100000-01', 'Labo')),
    names: async () => (await practice.ask('get-notifications', {})).map((notice) => notice.file_name).sort(),
    async round() {
      // The start doesn't wait for the round. Its end shows as another object in `getLastRound`,
      // so the earlier one must be kept before starting; comparing by identity also works when two
      // rounds report equal problems.
      const before = getLastRound();
      startRegiboxCollector();
      await vi.waitUntil(() => getLastRound() !== before, { timeout: 60_000 });
      return getLastRound()!.problems;
    },
  };
}

test('collects a file only once it is whole, and asks nothing while nothing is new', async () => {
  const { lab, main, round, names, calls, db } = collecting();
  const colleague = addDoctor();
  lab.deliver('whole', { ...result('1'), status: 'Partiel' });
  // Both calls return a function that completes the delivery later. Until then a round must leave
  // these files alone.
  const finish = lab.deliverHalf('half', result('2'));
  const rename = lab.deliverByRename('renamed', result('3'));
  labProgram(join(main, '20000002')).deliver('colleague', result('4'));
  labProgram(join(main, '910000001')).deliver('stranger', result('5'));
  expect(await round()).toEqual([]);
  expect(await names()).toEqual(['whole.pdf']);
  expect(await colleague.ask('get-notifications', {})).toMatchObject([{ file_name: 'colleague.pdf' }]);

  finish();
  rename();
  // The final version has the very size of the partial one.
  lab.deliver('whole', result('1'));
  await round();
  expect(await names()).toEqual(['half.pdf', 'renamed.pdf', 'whole.pdf']);
  // Three names with a PDF and an XML each make 6. A `whole` still marked as partial would give
  // fewer.
  expect(db.value`SELECT count(*) FROM files WHERE regibox_examination_status = 'Complet'`).toBe(6);

  calls.mockClear();
  await round();
  expect(calls).not.toHaveBeenCalled();

  // After a start on a restored database, what it lacks is collected again.
  db.run`DELETE FROM files WHERE name LIKE 'half.%'`;
  openCollector({ runCall: calls });
  await round();
  // Only `half` was deleted, so three names show that it came back and that the others were not
  // doubled.
  expect(await names()).toHaveLength(3);

  // A name is used again: the next patient's PDF must not join the XML that still lies there.
  calls.mockClear();
  lab.deliver('whole', { matricule: '1962110754321' }, ['pdf']);
  await round();
  expect(calls).not.toHaveBeenCalled();
});

test('a sheet that concerns two patients is collected for the second one after a new start too', async () => {
  const { main, round, names, calls } = collecting();
  const inbox = join(main, '100000-01');
  mkdirSync(inbox, { recursive: true });
  // Only the name, the patient's number with its check digits, tells the sheets apart; their
  // contents are identical.
  const sheets = ['19850315123', '19621107543'].map((digits) => `${withCheckDigits(digits)}.txt`);
  for (const [index, sheet] of sheets.entries()) {
    writeFileSync(join(inbox, sheet), 'Grippe A : négatif');
    // Opening again before each sheet makes the second one meet a collector that has just started.
    // The count must go 1, then 2, although the same bytes were collected before.
    openCollector({ runCall: calls });
    await round();
    expect(await names()).toHaveLength(index + 1);
  }
});

test('tells what it could not collect, and tries again', async () => {
  const { lab, round, names, folder, doctor } = collecting();
  const gone = join(folder, 'gone');
  setRegiboxConfig({ rows: [{ doctor, type: 'lab', path: gone, startFrom: null, active: true }] });
  lab.deliver('a', result('1'));
  // The store can't make its folder.
  writeFileSync(join(folder, 'files'), '');
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  // The missing further folder reports its own code. The failed save arrives as `fault`, the code
  // that `runAsCollector` gives to errors other than a `Refusal`.
  expect(await round()).toMatchObject([{ path: gone, code: 'ENOENT' }, { code: 'fault' }]);
  logged.mockRestore();
  rmSync(join(folder, 'files'));

  // The store works again, so only the settings hold the file back: first the exclusion, then,
  // with the exclusion lifted, a start day far after the file's arrival.
  for (const closed of [{ excluded: [doctor] }, { excluded: [], startFrom: '2999-01-01' }]) {
    setRegiboxConfig(closed);
    await round();
    expect(await names()).toEqual([]);
  }
  setRegiboxConfig({ startFrom: '2020-01-01' });
  // Nothing was delivered anew: the file whose save failed in the first round is picked up now.
  await round();
  expect(await names()).toEqual(['a.pdf']);
});

test('takes over the folders of earlier versions, once', () => {
  const { db, doctor, folder } = testPractice();
  const colleague = addDoctor();
  db.run`INSERT INTO regibox (type, path, is_active, start_from) VALUES ('img', 'X', 1, '2024-05-06')`;
  writeSetting(db, doctor, 'isRegiboxEnabled', '0');
  // The doctor is passed twice, and his row must still appear once.
  moveRegiboxSettingsToThisComputer([doctor, doctor]);
  // From here on the older settings are read from the client's JSON file instead of the database.
  setIsClient(true);
  writeJson(join(folder, 'doctors', colleague.doctor, 'regiboxClient.json'), { directories: { lab: ['Y'] } });
  moveRegiboxSettingsToThisComputer([colleague.doctor]);
  expect(getRegiboxConfig()).toMatchObject({
    enabled: true,
    excluded: [doctor],
    rows: [
      { doctor, type: 'img', path: 'X', startFrom: '2024-05-06', active: true },
      { doctor: colleague.doctor, type: 'lab', path: 'Y', startFrom: null, active: true },
    ],
  });
});

test('the delivery program in another user’s session does not count as running', () => {
  const tasks = '"node.exe","10","Console","1","9 K"\r\n"REGIBOX.exe","20","RDP","2","9 K"\r\n';
  // Process 10 is in session 1 and the program in session 2, so it doesn't count. Process 20
  // shares the program's session. Process 99 is not in the list, so its session is unknown and a
  // copy in any session counts. The names differ in case, which must not matter.
  expect([10, 20, 99].map((ownId) => isProgramRunningInSession(tasks, 'Regibox.exe', ownId))).toEqual([
    false,
    true,
    true,
  ]);
});
