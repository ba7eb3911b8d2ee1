import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { addDoctor, type TestDoctor, testPractice } from '../../app/testing.ts';
import { buildProcess, startBackEnd } from '../../app/testing-build.ts';
import type { DoctorData } from '../../core/database.ts';
import { retryOutbox } from '../../db/outbox.ts';
import { pdfFromTextPages, storeDocument, storedFilePath } from '../../files/files.ts';

const RUNS = Number(process.env.VUZO_MOVES ?? 6);

test('killed at any moment, a move leaves its task at one doctor, and a split files each page once', {
  timeout: 60_000 + RUNS * 10_000,
}, async () => {
  const here = testPractice();
  const there = addDoctor();
  const program = await buildProcess();
  const bytes = await pdfFromTextPages([['un'], ['deux'], ['trois']]);
  const seen: Record<string, number> = {};
  /** How long a move and a split take on this computer, in milliseconds. The first of each isn't killed. */
  const duration: { move?: number; split?: number } = {};

  for (let run = 1; run <= RUNS + 2; run++) {
    const parts = [{ name: `courrier-${run}.pdf`, bytes }] as const;
    const fileId = await storeDocument(here, { source: 'scan', parts });
    const { uuid } = (await here.ask('create-task', { source: 'scan', fileId, title: `Courrier ${run}` }))
      .task;
    await here.ask('comment-task', { uuid, text: 'À voir' });
    const backEnd = await startBackEnd(program, here.folder);
    const exit = once(backEnd, 'exit');
    const isSplit = run % 2 === 0;
    const input = { uuid, toDoctor: there.doctor, ...(isSplit && { pages: [2] }) };
    const kind = isSplit ? 'split' : 'move';
    const start = performance.now();
    backEnd.stdin.write(`${JSON.stringify([run, isSplit ? 'split-scan' : 'move-task', input])}\n`);
    if (duration[kind]) await wait(Math.random() * 1.2 * duration[kind]);
    else await once(backEnd.stdout, 'data');
    duration[kind] ??= performance.now() - start;
    backEnd.kill('SIGKILL');
    await exit;
    for (const doctor of [there, here]) retryOutbox({ doctor: doctor.doctor, db: doctor.db });

    const outcome = isSplit ? pagesOf(here, there, uuid) : placeOf(here, there, uuid);
    seen[outcome] = (seen[outcome] ?? 0) + 1;
    // Whoever tries again gets the same task, and no second one.
    if (isSplit) await here.ask('split-scan', { uuid, pages: [2], toDoctor: there.doctor });
    else await here.ask('move-task', { uuid, toDoctor: there.doctor });
    expect(isSplit ? pagesOf(here, there, uuid) : placeOf(here, there, uuid)).toBe(
      isSplit ? 'split' : 'there',
    );
  }
  console.log('States left by the kills:', seen);
});

/** At which doctor the task is, with its comment and its document. */
function placeOf(here: TestDoctor, there: TestDoctor, uuid: string): string {
  const places = [here, there].filter(({ db }) => db.value`SELECT 1 FROM tasks WHERE uuid = ${uuid}`);
  expect(places).toHaveLength(1);
  const [place] = places;
  expectWhole(place!, uuid);
  expect(place!.db.value`SELECT comments_count FROM tasks WHERE uuid = ${uuid}`).toBe(1);
  return place === here ? 'here' : 'there';
}

/** Whether the page was filed: at both doctors, or at neither. */
function pagesOf(here: TestDoctor, there: TestDoctor, uuid: string): string {
  expectWhole(here, uuid);
  const added = there.db.all<{ uuid: string }>`SELECT uuid FROM tasks WHERE linked_from_uuid = ${uuid}`;
  const filed = here.db.value<string | null>`SELECT scan_filed_pages FROM tasks WHERE uuid = ${uuid}`;
  expect(added).toHaveLength(filed ? 1 : 0);
  for (const task of added) expectWhole(there, task.uuid);
  return added.length ? 'split' : 'whole';
}

function expectWhole({ db, doctor }: DoctorData, uuid: string): void {
  const file = db.get<{ uuid: Buffer; type: string }>`SELECT files.uuid, type FROM files
    JOIN tasks ON file_id = files.id WHERE tasks.uuid = ${uuid}`;
  expect(existsSync(storedFilePath(doctor, file!)!)).toBe(true);
}
