import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { installFeatures } from '../core/feature.ts';
import { features } from '../features.ts';
import { startTestServer } from '../server/testing.ts';
import { writeGecamedSample } from './sample/gecamed.ts';

test('another program uploads a database, which comes in like any other export', async () => {
  const practice = await startTestServer();
  onTestFinished(practice.stop);
  installFeatures(features);
  const [{ doctor, db, port, token }] = practice.doctors;
  db.run`INSERT INTO doctors (title, name, surname, health_id, code_prestataire)
    VALUES ('Dr', 'Anna', 'Weber', '', ${doctor})`;
  const folder = join(practice.folder, 'sample');
  writeGecamedSample(folder, 'dump', {
    doctors: [{ firstName: 'Anna', lastName: 'Weber', providerCode: doctor }],
    people: [{ card: { surname: 'Ries', name: 'Pol', birthDate: '1949-08-30' }, doctor: 0 }],
  });
  const send = (fields: Record<string, string>) => {
    const form = new FormData();
    form.set('file', new Blob([readFileSync(join(folder, 'gecamed.pgdump'))]), 'gecamed.pgdump');
    for (const [name, value] of Object.entries(fields)) form.set(name, value);
    const address = `http://127.0.0.1:${port}/api/files/gecamed/pgdump`;
    return fetch(address, { method: 'POST', body: form, headers: { authorization: token } });
  };
  // Nothing is deleted on the word of another program.
  expect((await send({ cleanupCategories: '["files"]' })).ok).toBe(false);
  const response = await send({});
  expect(await response.json()).toMatchObject({ run: { state: 'done' }, doctors: [{ people: { new: 1 } }] });
  expect(db.all`SELECT surname, name FROM patients`).toEqual([{ surname: 'Ries', name: 'Pol' }]);
});
