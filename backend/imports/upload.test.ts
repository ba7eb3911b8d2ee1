/*
 * Sends an export over HTTP to a running test server, as another program would, and follows it
 * until the patient is in the doctor's database. Two attempts are refused first, and the last one
 * must get through on the same server, so a refusal may leave nothing behind that blocks it.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { zipSync } from 'fflate';
import { expect, onTestFinished, test } from 'vitest';
import { installFeatures } from '../core/feature.ts';
import { features } from '../features.ts';
import { startTestServer } from '../server/testing.ts';
import { wholeExport } from './review/request.ts';
import { reviewImport } from './review/review-import.ts';
import { uploadsFolder } from './run-operations.ts';
import { writeGecamedSample } from './sample/gecamed.ts';
import { discardStagedExport, stageExport } from './staging/staging.ts';

test.each([
  ['database', 'gecamed/pgdump', 'dump'],
  ['ZIP file', 'gecamed', 'xml'],
] as const)('another program uploads a %s, which comes in like any other export', async (_, route, form) => {
  const practice = await startTestServer();
  onTestFinished(practice.stop);
  installFeatures(features);
  const [{ doctor, db, port, token }] = practice.doctors;
  // The sample below gives its doctor the same name and provider code as this row.
  db.run`INSERT INTO doctors (title, name, surname, health_id, code_prestataire)
    VALUES ('Dr', 'Anna', 'Weber', '', ${doctor})`;
  const folder = join(practice.folder, 'sample');
  writeGecamedSample(folder, form, {
    doctors: [{ firstName: 'Anna', lastName: 'Weber', providerCode: doctor }],
    people: [{ card: { surname: 'Ries', name: 'Pol', birthDate: '1949-08-30' }, doctor: 0 }],
  });
  // A dump is sent as the one file it is; the XML form is a folder and has to be zipped first.
  const bytes = form === 'dump' ? readFileSync(join(folder, 'gecamed.pgdump')) : zipOf(folder);
  const send = (fields: Record<string, string>) => {
    const body = new FormData();
    body.set('file', new Blob([bytes]), 'export');
    for (const [name, value] of Object.entries(fields)) body.set(name, value);
    const address = `http://127.0.0.1:${port}/api/files/${route}`;
    return fetch(address, { method: 'POST', body, headers: { authorization: token } });
  };
  // Nothing is deleted on the word of another program.
  expect((await send({ cleanupCategories: '["files"]' })).ok).toBe(false);
  // Nor does it take the place of what somebody has reviewed here.
  await stageExport(folder);
  // The review stores the request that makes an upload refuse; an export that is merely staged
  // would not. Discarding it below clears the way.
  await reviewImport(wholeExport([{ doctor, ownerIds: [], isArchived: false }], {}, 'keep'));
  expect(await (await send({})).text()).toContain('import_running');
  discardStagedExport();
  const response = await send({});
  expect(await response.json()).toMatchObject({ run: { state: 'done' }, doctors: [{ people: { new: 1 } }] });
  expect(db.all`SELECT surname, name FROM patients`).toEqual([{ surname: 'Ries', name: 'Pol' }]);
  // Neither the refusals nor the finished run may leave the uploads folder on the disk.
  expect(existsSync(uploadsFolder())).toBe(false);
});

/**
 * Files go in under their bare names. The folder may hold no subfolder, on which readFileSync
 * would fail.
 */
const zipOf = (folder: string) =>
  zipSync(Object.fromEntries(readdirSync(folder).map((name) => [name, readFileSync(join(folder, name))])));
