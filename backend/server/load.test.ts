import { Agent, request } from 'node:http';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createUser } from '../users/users.ts';
import { startTestServer } from './testing.ts';

let practice: Awaited<ReturnType<typeof startTestServer>>;
beforeAll(async () => {
  practice = await startTestServer();
});
afterAll(() => practice.stop());

const WORKSTATIONS = 30;
const SECONDS = 2;

test('thirty workstations read and write at once: no error, and every write is there', async () => {
  const [here] = practice.doctors;
  const passwords = Array.from({ length: WORKSTATIONS }, (_, n) => `personne ${n}`);
  for (const password of passwords) await createUser(here, password);
  const end = performance.now() + SECONDS * 1000;

  const written = await Promise.all(
    passwords.map(async (password, station) => {
      const agent = new Agent({ keepAlive: true });
      const headers = {
        authorization: here.token,
        'x-user-password': password,
        'content-type': 'application/json',
      };
      const ask = (method: string, path: string, body?: object) =>
        new Promise<number>((answer, fail) => {
          const asked = request(
            { port: here.port, agent, method, path: `/api/${path}`, headers },
            async (response) => {
              const parts: Buffer[] = [];
              for await (const part of response) parts.push(part);
              const text = Buffer.concat(parts).toString();
              if (response.statusCode! < 300) answer(JSON.parse(text || 'null'));
              else fail(new Error(`${method} ${path}: ${response.statusCode} ${text}`));
            },
          );
          asked.on('error', fail).end(body && JSON.stringify(body));
        });
      let writes = 0;
      while (performance.now() < end) {
        const birthDate = `${1950 + station}-${String((writes % 12) + 1).padStart(2, '0')}-${(writes % 19) + 10}`;
        const card = { surname: `Poste ${station}`, name: `Patient ${writes}`, birthDate };
        const id = await ask('POST', 'patients', card);
        await ask('GET', `patients/search?q=Poste ${station}`.replaceAll(' ', '%20'));
        await ask('PUT', `patients/${id}`, { city: `Ville ${++writes}` });
        await ask('GET', `patients/${id}`);
      }
      agent.destroy();
      return writes;
    }),
  );
  const kept = here.db.all<{ count: number; cities: number }>`
    SELECT count(*) AS count, count(DISTINCT city) AS cities FROM patients GROUP BY surname`;
  expect(kept.map(({ count, cities }) => [count, cities]).sort()).toEqual(
    written.map((count) => [count, count]).sort(),
  );
});
