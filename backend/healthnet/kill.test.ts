import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { buildProcess, startBackEnd } from '../app/testing-build.ts';
import { exchangePractice } from './testing-exchange.ts';

const RUNS = Number(process.env.VUZO_KILL_RUNS ?? 5);
/** A month has no more letters for its files. */
const RUNS_OF_PRACTICE = 25;

const batches = Array.from({ length: Math.ceil(RUNS / RUNS_OF_PRACTICE) }, (_, index) =>
  Math.min(RUNS_OF_PRACTICE, RUNS - index * RUNS_OF_PRACTICE),
);

test.each(batches)(
  'killed or cut off at any of %i moments, the exchange bills each session once and books what the CNS paid',
  async (runs) => {
    const seen: Record<string, number> = {};
    await killPractice(await buildProcess(), runs, seen);
    console.log('States left by the kills:', seen);
  },
  60_000 + RUNS_OF_PRACTICE * 20_000,
);

async function killPractice(program: string, runs: number, seen: Record<string, number>): Promise<void> {
  const pays = ({ reference, net }: { reference: string; net: number }) =>
    reference.endsWith('-2') ? Math.round(net / 3) : net;
  const practice = await exchangePractice({ pays, takesAway: true }, { facFilesPerMonth: 1000 });
  const { ask, db, cns, server, billed, folder } = practice;
  const facs = () =>
    db.all<{ id: number; name: string; state: string }>`
      SELECT id, name, state FROM cns_files WHERE kind = 'FAC' ORDER BY id`;

  for (let run = 1; run <= runs; run++) {
    const patientId = 100 + run;
    db.run`INSERT INTO patients (id, title, name, surname, matricule, address)
      VALUES (${patientId}, '', 'Jos', 'Thill', ${1962110750000 + run}, '')`;
    await billed(patientId, [20 - (run % 10), 5]);

    const backEnd = await startBackEnd(program, folder);
    const exit = once(backEnd, 'exit');
    if (run % 3 === 1) server.next({ kind: 'cut', afterBytes: Math.floor(Math.random() * 4000) });
    if (run % 3 === 2) server.next({ kind: 'cut' });
    backEnd.stdin.write(`${JSON.stringify([run, 'send-healthnet-billing', {}])}\n`);
    while (facs().length < run && backEnd.exitCode === null) await wait(1);
    await wait(Math.random() * 150);
    backEnd.kill('SIGKILL');
    await exit;
    const { upload } = (await ask('get-healthnet-file', { fileId: facs().at(-1)!.id })).file;
    seen[upload] = (seen[upload] ?? 0) + 1;

    // Sometimes the CNS has taken the file away before the next run looks for it.
    const replies = run % 2 ? cns.answerAll() : [];
    if (run % 4 === 1) for (const reply of replies) hide(cns.folder, reply);
    for (let turn = 0; facs().at(-1)!.state !== 'replied'; turn++) {
      expect(turn).toBeLessThan(10);
      await ask('run-healthnet-exchange');
      const { id, name } = facs().at(-1)!;
      const { file } = await ask('get-healthnet-file', { fileId: id });
      if (file.upload === 'unknown') {
        await ask('settle-healthnet-billing', { id, received: cns.hasRead(name) });
      }
      for (const reply of replies) unhide(cns.folder, reply);
      cns.answerAll();
    }
  }

  expect(cns.problems).toEqual([]);
  const booked = db.all<{ reference: string; paid: number }>`
    SELECT line_reference AS reference, paid FROM cns_memo_lines ORDER BY id`;
  expect(booked).toHaveLength(runs * 2);
  expect(booked.map(({ reference, paid }) => [reference, Math.round(paid * 100)])).toEqual([...cns.paid]);
}

/** The reply comes later. */
const held = new Map<string, string>();
function hide(folder: string, name: string): void {
  held.set(name, readFileSync(join(folder, name), 'utf8'));
  writeFileSync(join(folder, name), '');
}
function unhide(folder: string, name: string): void {
  const text = held.get(name);
  if (text) writeFileSync(join(folder, name), text);
  held.delete(name);
}
