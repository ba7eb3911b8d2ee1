import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { Database } from '#backend/core/database.ts';
import { freePort } from '#backend/server/testing-ports.ts';
import { downloadedMegabytes, uploadMegabytes, uploadOnceServed } from './file-transfer.ts';
import { startServer } from './practice.ts';

const KILLS = Number(process.env.VUZO_KILLS ?? 3);

test('after kills during uploads, no row lacks its bytes, and no bytes their row', {
  timeout: KILLS * 100_000,
}, async () => {
  const port = await freePort();
  const server = await startServer(port);
  onTestFinished(server.stop);
  const confirmed: number[] = [];
  const uploadOne = async () => confirmed.push(await uploadMegabytes(port, 2));
  const untilServed = async () => confirmed.push(await uploadOnceServed(port, 2));
  const flood = async () => {
    for (;;) await uploadOne();
  };
  for (let kill = 0; kill < KILLS; kill++) {
    await untilServed();
    const floods = Promise.allSettled([flood(), flood(), flood()]);
    await wait(Math.random() * 200);
    await server.kill();
    await floods;
    await server.start();
  }
  await untilServed();

  const db = new Database(join(server.data, 'multi-corvan-tide', '90000001', 'db.db'));
  const ids = db.all<{ id: number }>`SELECT id FROM files`.map(({ id }) => id);
  db.close();
  expect(ids).toEqual(expect.arrayContaining(confirmed));
  for (const id of ids) expect(await downloadedMegabytes(port, id)).toBe(2);
  const stored = join(server.data, 'files', '90000001');
  const partial = join(stored, 'incoming');
  expect(existsSync(partial) && readdirSync(partial)).toEqual([]);
  expect(readdirSync(join(stored, 'documents'), { recursive: true }).join().match(/\.\w+/g)).toHaveLength(
    ids.length,
  );
});
