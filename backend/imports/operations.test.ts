/*
 * Runs whole imports against a test practice: each test writes a sample export into its folder,
 * then loads it and asks for what a window would ask. The order of requests matters, since a
 * review needs a loaded export and a run needs a review. The tests cover work that overlaps or is
 * stopped, the rights and filters for reading tables, and what each form of export offers.
 */
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testPractice } from '../app/testing.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { userDataFile } from '../core/data/installation.ts';
import { onChange } from '../core/events.ts';
import { cancelWork, type WorkState, workState } from '../core/processes/work.ts';
import { type ImportRequest, wholeExport } from './review/request.ts';
import { writeGecamedSample } from './sample/gecamed.ts';
import { writeMediproSample } from './sample/medipro.ts';
import { closeStagedExport, stagedExport } from './staging/staging.ts';

test('two windows don’t get in each other’s way, and a run that was stopped is continued before the next', async () => {
  const { doctor, db, ask, folder } = testPractice();
  const path = join(folder, 'export');
  // Surnames and birth years, 1910 to 1969, all differ, so that no two of the sixty can be taken
  // for the same person.
  const people = Array.from({ length: 60 }, (_, index) => ({
    card: { surname: `Nom${index}`, name: 'Anna', birthDate: `19${10 + index}-02-03` },
    doctor: 0,
  }));
  writeMediproSample(path, 'csv', {
    doctors: [{ firstName: 'Anna', lastName: 'Weber', providerCode: doctor }],
    people,
  });
  const busy = { code: 'import_running' };

  // Not awaited yet, so that the second request arrives while the first is still loading.
  const loading = ask('load-import', { path });
  await expect(ask('load-import', { path: folder })).rejects.toMatchObject(busy);
  await loading;
  // The listener has to be there before the review starts, or its running state could pass unseen.
  const isReviewing = reached('import-review', ({ state }) => state === 'running');
  const reviewing = ask('review-import', { request: requestFor(doctor) });
  await isReviewing;
  await expect(ask('discard-import')).rejects.toMatchObject(busy);
  await reviewing;

  // At once: the run could write everybody before anything awaited goes on.
  const count = () => db.value<number>`SELECT count(*) FROM patients`!;
  // Cancels within the change notice that first finds a patient written, so the run stops with
  // some people in the database but not all.
  const isCancelled = reached(
    'import-run',
    () => count() > 0,
    () => cancelWork('import-run', null),
  );
  await expect(ask('run-import')).rejects.toThrow();
  await isCancelled;
  expect(count()).toBeLessThan(people.length);
  // The stopped run still counts as running: a new one is refused until it has been continued.
  await expect(ask('run-import')).rejects.toMatchObject(busy);
  const [run] = await ask('list-import-runs');
  await ask('continue-import', { id: run!.id });
  // Exactly sixty shows that those written before the stop weren't added a second time.
  expect(count()).toBe(people.length);

  // Whoever checks the same export again learns that nothing new is in it.
  await ask('review-import', { request: requestFor(doctor) });
  const { id, survey } = (await ask('get-import'))!.review!;
  const { known } = survey;
  // More is known than the sixty people, since their records count too.
  expect(known).toBeGreaterThan(people.length);
  // Somebody who still sees an earlier review doesn't start this one.
  await expect(ask('run-import', { review: 'earlier' })).rejects.toMatchObject({
    code: 'import_not_reviewed',
  });
  // A finished import counts as one, though its answers can't be tidied up.
  mkdirSync(userDataFile('imports', 'answers.db'));
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // The inner request starts the run and gives its id, by which the report is then found.
  const { doctors } = await ask('get-import-report', { id: await ask('run-import', { review: id }) });
  expect(doctors).toMatchObject([{ known, people: { new: 0, added: 0 } }]);

  // After an update, the file of an earlier version may lack what a run reads.
  stagedExport().db.run`UPDATE staged_export SET format = NULL`;
  // Closing makes the next call open the export again and come upon the missing format.
  closeStagedExport();
  expect(stagedExport).toThrow('import_not_loaded');
});

test('an export’s tables are read with a filter for each column, and nothing without the right to see patients', async () => {
  const { doctor, ask, folder, userWithout } = testPractice();
  writeMediproSample(folder, 'csv', {
    doctors: [{ firstName: 'Anna', lastName: 'Weber', providerCode: '10000001' }],
    people: ['Pol', 'Anna', 'Paula'].map((name) => ({
      card: { surname: name === 'Paula' ? 'Weber' : 'Ries', name, birthDate: '1949-08-30' },
      doctor: 0,
    })),
  });
  await ask('load-import', { path: folder });
  // Only the documents folder is wrong; the error has to name it, so that the user sees which path
  // to correct.
  const mistyped = { ...requestFor(doctor), documentsFolder: `${folder}/nowhere` };
  await expect(ask('review-import', { request: mistyped })).rejects.toMatchObject({
    code: 'import_unreadable',
    detail: { file: mistyped.documentsFolder },
  });
  await ask('review-import', { request: requestFor(doctor) });
  // Each filter alone would let two of the three through: Ries fits Pol and Anna, P fits Pol and
  // Paula. Together they leave Pol, and "ries" finds "Ries" whatever the case.
  const page = { table: 'patient', offset: 0, count: 10, filters: { Nom: 'ries', Prenom: 'P' } };
  const withoutPatients = await userWithout('patients.profile');
  const denied = { code: 'permission_denied' };
  await expect(withoutPatients('read-import-table', page)).rejects.toMatchObject(denied);
  await expect(withoutPatients('scan-gecamed-collisions', { folder })).rejects.toMatchObject(denied);
  // The review names what stays behind, with its patient.
  expect(await withoutPatients('get-import')).toMatchObject({ source: 'medipro', review: null });
  expect(await ask('get-import')).toMatchObject({ review: { people: { all: 3 } } });
  // Only some of them come.
  await ask('choose-import-people', { q: '', isTaken: false });
  // Everybody is deselected first, then the matches are taken. All three were born in 1949, so a
  // single new person shows that both words have to fit.
  await ask('choose-import-people', { q: 'weber 1949', isTaken: true });
  expect(await ask('get-import')).toMatchObject({ review: { people: { new: 1, leave: 2 } } });
  // Pol was just left out of the import, yet the table still shows him: the choice of people
  // doesn't narrow what is read.
  expect(await ask('read-import-table', page)).toMatchObject({
    rows: [expect.arrayContaining(['Pol'])],
    total: 1,
  });
  // A column name that the table doesn't have is refused, even with an empty filter.
  await expect(ask('read-import-table', { ...page, filters: { 'x"': '' } })).rejects.toMatchObject({
    code: 'invalid_input',
  });
});

// The same practice is written in three forms, so that differences in the offer come from the form
// and not from the data.
test('only what an export has is offered: the XML form of one program lacks invoices, and that of another has them', async () => {
  const { doctor, ask, folder } = testPractice();
  const practice = {
    doctors: [{ firstName: 'Anna', lastName: 'Weber', providerCode: doctor }],
    people: [{ card: { surname: 'Ries', name: 'Pol', birthDate: '1949-08-30' }, doctor: 0 }],
  };
  const offeredBy = async (name: string) => {
    await ask('load-import', { path: join(folder, name) });
    const { hasInvoices, ownChoices } = (await ask('get-import'))!;
    // Without invoices the first entry is false rather than missing, which is why the names are
    // turned into strings before they are compared below.
    return [hasInvoices && 'invoices', ...Object.keys(ownChoices)];
  };
  writeGecamedSample(join(folder, 'dump'), 'dump', practice);
  writeGecamedSample(join(folder, 'xml'), 'xml', practice);
  writeMediproSample(join(folder, 'medipro'), 'xml', practice);
  const lacking = ['invoices', 'labResults', 'toothNumbers', 'templates'];
  expect(await offeredBy('dump')).toEqual(expect.arrayContaining([...lacking, 'visits']));
  const ofXml = await offeredBy('xml');
  // Without this, an empty offer would pass the next check as well.
  expect(ofXml).toContain('visits');
  expect(ofXml.filter((name) => lacking.includes(String(name)))).toEqual([]);
  expect(await offeredBy('medipro')).toContain('invoices');
});

/** Resolves at the very moment when a work has got so far: it may be over soon after. */
const reached = (key: string, isThere: (work: WorkState) => boolean, act = () => {}) =>
  new Promise<void>((resolve) => {
    // Unsubscribes before acting, because cancelling can itself bring a change and would call this
    // listener again.
    const stop = onChange(() => {
      const work = workState(key, null);
      if (!work || !isThere(work)) return;
      stop();
      act();
      resolve();
    });
  });

/**
 * One doctor and no further choices; a test that needs another setting spreads it over this
 * request.
 */
const requestFor = (doctor: DoctorCode): ImportRequest =>
  wholeExport([{ doctor, ownerIds: [], isArchived: false }], {});
