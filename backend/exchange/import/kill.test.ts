import { once } from 'node:events';
import { cpSync, existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { exchangeCategories } from '#shared/exchange.ts';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { addDoctor, type TestDoctor, testPractice } from '../../app/testing.ts';
import { buildProcess, startBackEnd } from '../../app/testing-build.ts';
import { setIsClient, setUserDataFolder } from '../../core/data/installation.ts';
import { insert } from '../../core/database.ts';
import { setDesktop } from '../../core/processes/desktop.ts';
import { closeAllDatabases, databaseOf } from '../../db/doctor-databases.ts';
import { removeKilledUploads, storedFilePath } from '../../files/stored-bytes.ts';
import { removeUnpacked } from './import-sessions.ts';

const RUNS = Number(process.env.VUZO_KILL_RUNS ?? 5);
const PATIENTS = 200;
const password = 'un long mot de passe';
const options = { neverOverwrite: false };

function cardOf(number: number) {
  const day = `${1920 + (number % 100)}-${number < 100 ? '03' : '11'}-15`;
  const matricule = Number(withCheckDigits(`${day.replaceAll('-', '')}123`));
  return {
    ...{ title: '', name: 'Anna', surname: 'Weber', address: '' },
    ...{ birth_date: day, matricule },
  };
}

function fill({ db, doctor }: TestDoctor): void {
  for (let number = 0; number < PATIENTS; number++) {
    const patient_id = insert(db, 'patients', { uuid: Buffer.alloc(16, number + 1), ...cardOf(number) });
    for (const text of ['un', 'deux', 'trois']) insert(db, 'texts', { patient_id, text });
    insert(db, 'fixed_data', { patient_id, fixed_data_type_id: 3, text: `Allergie ${number}` });
    if (number % 10) continue;
    const uuid = Buffer.alloc(16, number + 1);
    insert(db, 'files', { uuid, type: 'pdf', patient_id });
    const path = storedFilePath(doctor, { uuid, type: 'pdf' })!;
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, `document ${number}`);
  }
}

test(
  `killed at any of ${RUNS} moments, an import has taken all or nothing, and is completed by the next one`,
  async () => {
    const program = await buildProcess();
    const home = testPractice('20000002');
    const path = join(home.folder, 'a.vnx');
    process.env.VUZO_CHOSEN_FILE = path;
    const dialogs = { save: async () => path, open: async () => [path] };
    setDesktop({ dialogs } as unknown as Desktop);
    setIsClient(false);
    fill(home);
    const content = {
      period: { mode: 'all' as const },
      categories: [...exchangeCategories],
      includeFiles: true,
    };
    await home.ask('export-package', { options: content, password });
    closeAllDatabases();

    const own = testPractice('10000001');
    const colleague = addDoctor('30000003');
    setIsClient(false);
    // The colleague keeps the allergies of the first ten.
    for (let number = 0; number < 10; number++) {
      const [, patient_id] = [own, colleague].map(({ db }) => insert(db, 'patients', cardOf(number)));
      insert(colleague.db, 'fixed_data', { patient_id, fixed_data_type_id: 4, text: 'Aucun' });
    }
    closeAllDatabases();
    const saved = join(home.folder, 'saved');
    cpSync(own.folder, saved, { recursive: true });

    const counts = () => {
      const db = databaseOf(own.doctor);
      const files = db.all<{ uuid: Buffer; type: string }>`SELECT uuid, type FROM files`;
      const isMissing = files.filter((file) => !existsSync(storedFilePath(own.doctor, file)!)).length;
      const folder = join(own.folder, 'files', own.doctor, 'documents');
      const stored = existsSync(folder)
        ? readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) => name.endsWith('.pdf'))
            .length
        : 0;
      return {
        texts: db.value<number>`SELECT count(*) FROM texts`,
        ...{ files: files.length, isMissing, stored },
        theirs: databaseOf(colleague.doctor)
          .value<number>`SELECT count(*) FROM fixed_data WHERE fixed_data_type_id = 3`,
      };
    };
    const seen: Record<string, number> = {};
    let duration = 0;
    for (let run = 0; run < RUNS; run++) {
      rmSync(own.folder, { recursive: true });
      cpSync(saved, own.folder, { recursive: true });
      const backEnd = await startBackEnd(program, own.folder);
      const answers = createInterface(backEnd.stdout);
      const [opened] = await Promise.all([
        once(answers, 'line'),
        backEnd.stdin.write(`${JSON.stringify([1, 'open-import', { password, options }])}\n`),
      ]);
      const { sessionId } = JSON.parse(opened[0])[1];
      const startedAt = performance.now();
      const done = once(answers, 'line').then(() => {
        duration = performance.now() - startedAt;
      });
      backEnd.stdin.write(`${JSON.stringify([2, 'apply-import', { sessionId, options }])}\n`);
      // The first run is left in peace, to know how long one takes.
      await (duration ? Promise.race([done, wait(Math.random() * duration * 1.1)]) : done);
      const exit = once(backEnd, 'exit');
      backEnd.kill('SIGKILL');
      await exit;
      // The import's own process notices at once.
      await wait(300);

      setUserDataFolder(own.folder);
      await removeUnpacked();
      await removeKilledUploads(own.doctor);
      const left = counts();
      const isDone = left.texts !== 0;
      const expected = isDone ? { texts: PATIENTS * 3, files: PATIENTS / 10 } : { texts: 0, files: 0 };
      expect(left).toMatchObject({ ...expected, isMissing: 0, stored: expected.files });
      expect([0, 10]).toContain(left.theirs);
      const logged = databaseOf(own.doctor).all`SELECT counts FROM exchange_log WHERE direction = 'import'`;
      expect(logged).toHaveLength(isDone ? 1 : 0);
      const state = `${isDone ? 'all' : 'nothing'}, colleague ${left.theirs}`;
      seen[state] = (seen[state] ?? 0) + 1;

      const again = await own.ask('open-import', { password, options });
      if ('cancelled' in again) throw new Error('cancelled');
      await own.ask('apply-import', { sessionId: again.sessionId, options });
      expect(counts()).toEqual({
        texts: PATIENTS * 3,
        files: PATIENTS / 10,
        isMissing: 0,
        stored: PATIENTS / 10,
        theirs: 10,
      });
      closeAllDatabases();
    }
    console.log('States left by the kills:', seen);
    expect(Object.keys(seen).length).toBeGreaterThan(0);
  },
  300_000 + RUNS * 60_000,
);
