/*
 * Imports the same people in a child process again and again, kills it at a random moment, and
 * checks what is left. Odd runs continue the interrupted import and compare the result with that
 * of the first, unkilled run. Then the import is undone, and the database and the PDFs must be
 * what they were before, which is also where the next round starts.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { testPractice } from '../../app/testing.ts';
import { buildProcess } from '../../app/testing-build.ts';
import type { Database } from '../../core/database.ts';
import { filesRootOfDoctor } from '../../files/files.ts';
import { removeKilledUploads } from '../../files/stored-bytes.ts';
import { insertImportedPatient } from '../../patients/patients.ts';
import { listImportRuns } from './report.ts';
import { continueImport } from './run.ts';
import { contentOf, planOf, testTools } from './testing.ts';
import { practiceToKill } from './testing-kill.ts';
import { undoImport } from './undo.ts';

const RUNS = Number(process.env.VUZO_KILL_RUNS ?? 6);

test('killed at any moment, an import goes on as if nothing had happened, or leaves nothing', {
  timeout: 60_000 + RUNS * 20_000,
}, async () => {
  const { doctor, db, folder } = testPractice();
  const people = practiceToKill();
  // One of the people is a patient already, so the undo also has to leave somebody in place.
  insertImportedPatient(db, people[2]!.card);
  const program = await buildProcess(join(import.meta.dirname, 'testing-process.ts'));
  const [content, documents] = [contentOf(db), documentsOf()];
  let whole: unknown;
  let duration = 0;
  const seen: Record<string, number> = {};

  // Run 0 comes on top: 6 kills make 7 imports.
  for (let run = 0; run <= RUNS; run++) {
    const importer = spawn(process.execPath, [program, folder, doctor], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    // Listened for before the first wait: an exit during that wait would otherwise be missed, and
    // the test would hang.
    const exit = once(importer, 'exit');
    await once(importer.stdout, 'data');
    const start = performance.now();
    // The first one isn't killed: it says how long an import takes, and what it leaves.
    if (run) {
      // If a whole import takes 800 ms, the kill comes up to 800 ms after the child's first
      // output.
      await wait(Math.random() * duration);
      importer.kill('SIGKILL');
    }
    await exit;
    // Only the first run sets it: afterwards it is above zero.
    duration ||= performance.now() - start;
    await removeKilledUploads(doctor);
    const [interrupted] = listImportRuns().filter(({ state }) => state !== 'undone');
    // A kill before the run was opened leaves nothing to continue or undo, and only the comparison
    // with the start remains.
    const state = interrupted ? `${interrupted.state} ${run % 2 ? 'continued' : 'undone'}` : 'not begun';
    seen[state] = (seen[state] ?? 0) + 1;
    if (interrupted && run % 2) await continueImport(interrupted.id, planOf(doctor, people), testTools());
    // Taken in run 0, before anything has been killed or continued.
    whole ??= substanceOf(db);
    if (interrupted && run % 2) expect(substanceOf(db)).toEqual(whole);
    if (interrupted) await undoImport(interrupted.id, testTools());
    expect(contentOf(db)).toEqual(content);
    // Asked repeatedly, as files may go a little later than the rows.
    await expect.poll(documentsOf).toEqual(documents);
  }
  console.log('States left by the kills:', seen);

  function documentsOf(): string[] {
    try {
      return readdirSync(filesRootOfDoctor(doctor), { recursive: true })
        .map(String)
        .filter((name) => name.endsWith('.pdf'));
    } catch {
      // A folder that can't be read counts as one without documents.
      return [];
    }
  }
});

/** What a practice sees of its patients. Ids differ after a kill. */
const substanceOf = (db: Database) =>
  db.all`SELECT surname,
    (SELECT group_concat(data ORDER BY data) FROM consultation_data WHERE patient_id = patients.id) AS visits,
    (SELECT group_concat(text ORDER BY text) FROM texts WHERE patient_id = patients.id) AS texts,
    (SELECT group_concat(text ORDER BY text) FROM patient_memos WHERE patient_id = patients.id) AS memos,
    (SELECT group_concat(text ORDER BY text) FROM fixed_data WHERE patient_id = patients.id) AS fixed,
    (SELECT group_concat(title ORDER BY title) FROM files WHERE patient_id = patients.id) AS files,
    (SELECT group_concat(custom_invoice_number || bank_account_id) FROM invoices WHERE patient_id = patients.id) AS invoices,
    (SELECT count(*) FROM medications_list AS list JOIN medication_details ON medication_list_id = list.id
      WHERE patient_id = patients.id) AS medicines
    FROM patients ORDER BY surname`;
