/*
 * Checks that loading a live server stages the same records as reading its pg_dump file. The dump
 * is read first and sets the expected content; the same database is then loaded through the
 * operation by a user with fewer rights, once in clear and once after the server has begun to
 * encrypt. Missing settings, a wrong password and a missing permission are tried along the way.
 */
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { serverCertificate } from '#stand-ins/cns/certificates.ts';
import { startPostgres } from '#stand-ins/postgres.ts';
import { testPractice } from '../../app/testing.ts';
import { userDataFile } from '../../core/data/installation.ts';
import { setDesktop } from '../../core/processes/desktop.ts';
import { testMigrationContext } from '../../db/testing.ts';
import { difficultPractice } from '../../patients/testing-people.ts';
import { indexDocuments } from '../documents.ts';
import type { Staged } from '../source.ts';
import { stagedExport } from '../staging/staging.ts';
import { everythingOf, readExport, stage } from '../testing.ts';
import { gecamed } from './source.ts';
import { fillGecamedDatabase } from './testing.ts';

test('a running database gives the same records as its dump, over an encrypted connection where there is one', async () => {
  const { ask, folder, userWithout } = testPractice();
  setDesktop({ secure: testMigrationContext.secure } as unknown as Desktop);
  const postgres = await startPostgres('très secret');
  onTestFinished(postgres.close);

  const sample = join(folder, 'sample');
  const people = difficultPractice({ cards: 60 }).map(({ card }) => ({ card, doctor: 0 }));
  await fillGecamedDatabase(postgres, sample, people);
  // The German date style would change how dates are sent if the reader didn't set its own. The
  // salary table is created after the grant, which covers existing tables only, so reader can't
  // read it.
  await postgres.query(`ALTER DATABASE geca SET datestyle = 'German';
    CREATE ROLE reader LOGIN PASSWORD 'très secret'; GRANT USAGE ON SCHEMA gecamed TO reader;
    GRANT SELECT ON ALL TABLES IN SCHEMA gecamed TO reader;
    CREATE TABLE gecamed.salary AS SELECT 1 AS amount`);
  // The dump gets a folder of its own, apart from the sample's documents.
  const dumped = join(folder, 'dumped');
  mkdirSync(dumped);
  await postgres.run('pg_dump', '-d', 'geca', '-f', join(folder, 'dumped', 'gecamed.sql'));

  const contentOf = (staged: Staged) => ({
    records: readExport(gecamed, staged, everythingOf(gecamed)),
    problems: gecamed.problems(staged),
  });
  const dump = await stage(gecamed, dumped);
  await indexDocuments(dump.db, sample);
  const expected = contentOf(dump);
  // Guards against two empty lists passing as equal later on.
  expect(expected.records.flatMap(({ records }) => records.map(({ kind }) => kind))).toEqual(
    expect.arrayContaining(['visit', 'lab-result', 'file']),
  );
  // The dump contains salary, which the layout doesn't know.
  expect(expected.problems).toMatchObject([{ kind: 'unknown-table', table: 'gecamed.salary' }]);

  const load = () => ask('load-gecamed-database');
  const { host, port, password } = postgres.server;
  const connect = (settings: object) =>
    ask('save-external-system', {
      name: 'gecamed',
      settings: { host, port: String(port), user: 'reader', password, ...settings },
    });
  // Nothing has been saved yet at this point.
  await expect(load()).rejects.toMatchObject({ code: 'sync_not_set_up' });
  await connect({ password: 'wrong' });
  await expect(load()).rejects.toMatchObject({
    code: 'sync_no_connection',
    detail: { reason: expect.stringContaining('authentication') },
  });
  await connect({});
  await load();
  // The settings stay as they are; only the server changes between the two loads.
  await postgres.encrypt(serverCertificate());
  await load();
  const staged = stagedExport();
  await indexDocuments(staged.db, sample);
  // Here salary is reported as unreadable while loading, so it is missing from the problems of
  // content.
  expect(contentOf(staged)).toEqual({ ...expected, problems: [] });
  expect(staged.problems).toMatchObject([{ kind: 'unreadable-file', table: 'gecamed.salary' }]);
  // Searches the raw bytes of the staged file for the password.
  expect(readFileSync(userDataFile('imports/staged.db')).includes(password)).toBe(false);

  const withoutPatients = await userWithout('patients.profile');
  await expect(withoutPatients('load-gecamed-database')).rejects.toMatchObject({ code: 'permission_denied' });
});
