/*
 * Checks the journal in a temporary folder: calling the journalled function only stores an entry,
 * and calling what it returns does the work and removes the file.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { setUserDataFolder } from './installation.ts';
import { journalled, replayJournal } from './journal.ts';

test('what was written down and not done is done at the next start, in order, until it succeeds', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-journal-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  setUserDataFolder(folder);
  const done: number[] = [];
  let works = false;
  const work = journalled('test', (step: number) => {
    if (step === 2 && !works) throw new Error('not yet');
    done.push(step);
  });

  // The journal folder doesn't exist yet, which counts as empty.
  await replayJournal();
  work(1)();
  work(2);
  work(3);
  expect(done).toEqual([1]);
  // Step 2 throws and keeps its file, but doesn't hold up step 3.
  await replayJournal();
  expect(done).toEqual([1, 3]);
  works = true;
  await replayJournal();
  expect(done).toEqual([1, 3, 2]);
  expect(readdirSync(join(folder, 'journal'))).toEqual([]);
});
