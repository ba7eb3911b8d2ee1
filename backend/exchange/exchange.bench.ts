import { execFileSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Desktop } from '#desktop/desktop.ts';
import { exchangeCategories, type PeriodMode } from '#shared/exchange.ts';
import { timed } from '../../tools/compare.ts';
import { addDoctor, openInstallation, type TestDoctor } from '../app/testing.ts';
import { insert, sql } from '../core/database.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { storedFilePath } from '../files/files.ts';
import { declaredTables } from './catalogue.ts';
import { applyImport, type OpenedPackage, openPackage } from './import/import-package.ts';

const MEGABYTES = 5000;
const DOCUMENTS = 5000;
const PATIENTS = 20_000;
const VISITS = 300_000;
const LISTS = 60_000;
const password = 'un long mot de passe';

/**
 * Exports a large practice, compared with compressing and encrypting the same bytes, and takes it in elsewhere, compared
 * with writing the same rows.
 */
export async function bench() {
  const { folder, close } = openInstallation();
  const path = join(folder, 'practice.vnx');
  setDesktop({ dialogs: { save: async () => path } } as unknown as Desktop);
  const data = addDoctor();
  const exported = (mode: PeriodMode) =>
    data.ask('export-package', {
      options: { period: { mode }, categories: [...exchangeCategories], includeFiles: true },
      password,
    });
  try {
    fill(data);
    const { time, grown, slow } = await watched(data, () => timed(() => exported('all')));
    const { size } = statSync(path);
    const opened = join(folder, 'opened');
    const colleague = addDoctor('30000003');
    let contents: OpenedPackage | undefined;
    const opening = await timed(async () => {
      const order = { path, password, folder: opened, file: colleague.db.file };
      contents = await openPackage(order, { progress: () => {} });
    });
    const bare = await timed(async () => {
      const pipe = `find . -type f -exec cat {} + | nice gzip -6 | nice openssl enc -aes-256-ctr -K ${'0'.repeat(64)} -iv ${'0'.repeat(32)}`;
      execFileSync('bash', ['-c', `${pipe} -out ../bare`], { cwd: opened });
    });
    const inserting = await insertBare(data, addDoctor('40000004'));
    const applying = await timed(() => apply(colleague, opened, contents!));
    return [
      { name: 'exchange, export', value: time, unit: 'ms', against: bare, ratio: time / bare },
      { name: 'exchange, size of the package', value: size / 1e6, unit: 'MB' },
      { name: 'exchange, growth of the back end', value: grown, unit: 'MB' },
      { name: 'exchange, 95th percentile of a write meanwhile', value: slow, unit: 'ms' },
      {
        name: 'exchange, export of nothing new',
        value: await timed(() => exported('sinceLastExport')),
        unit: 'ms',
      },
      { name: 'exchange, opening the package', value: opening, unit: 'ms' },
      {
        ...{ name: 'exchange, applying it', value: applying, unit: 'ms' },
        ...{ against: inserting, ratio: applying / inserting },
      },
    ];
  } finally {
    await close();
  }
}

const apply = ({ doctor, db }: TestDoctor, folder: string, contents: OpenedPackage) =>
  applyImport(
    {
      ...{ ...contents, doctor, folder, file: db.file, declared: declaredTables(), colleagues: [] },
      options: { neverOverwrite: false, fixedDataChoices: {}, people: {} },
      ...{ fileName: '', userId: null },
    },
    { progress: () => {}, beforeCommit: () => ({}) },
  );

/** How long it takes to write the same rows without asking what they are. */
function insertBare(from: TestDoctor, to: TestDoctor): Promise<number> {
  const tables = ['patients', 'consultation_data', 'medications_list', 'medication_details', 'files'];
  const rows = tables.map(
    (table) => [table, from.db.all<Record<string, string>>`SELECT * FROM ${sql.named(table)}`] as const,
  );
  return timed(async () =>
    to.db.transaction(() => {
      for (const [table, each] of rows) for (const row of each) insert(to.db, table, row);
    }),
  );
}

/** 500,000 rows of a practice, and its documents. */
function fill({ doctor, db }: TestDoctor): void {
  const numbers = (count: number) =>
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${count})`;
  const text = 'Patient vu pour douleurs lombaires depuis trois jours, sans irradiation. ';
  db.script(`
    BEGIN;
    ${numbers(PATIENTS)} INSERT INTO patients (id, uuid, matricule, title, name, surname, address)
      SELECT i, randomblob(16),
        1930010100000 + i % 90 * 1000000000 + i / 90 % 12 * 10000000 + i / 1080 % 28 * 100000,
        'Mme', 'Anna ' || i, 'Weber ' || i, i || ', rue du Fort' FROM n;
    ${numbers(VISITS)} INSERT INTO consultation_data (patient_id, data, created_at)
      SELECT 1 + i % ${PATIENTS}, json_object('1', '${text}' || i, '2', '${text}' || random()),
        datetime('2026-01-01', '-' || i || ' minutes') FROM n;
    ${numbers(LISTS)} INSERT INTO medications_list (patient_id, created_at, meta)
      SELECT 1 + i % ${PATIENTS}, '2026-01-01 10:00:00', '{}' FROM n;
    INSERT INTO medication_instructions_text (id, instructions) VALUES (1, '1-0-1');
    ${numbers(1000)} INSERT INTO medications (id, esante_id) SELECT i, i FROM n;
    ${numbers(1000)} INSERT INTO medication_instructions (id, medication_id, instruction_text_id) SELECT i, i, 1 FROM n;
    ${numbers(2 * LISTS)} INSERT INTO medication_details (medication_list_id, medication_instruction_id)
      SELECT 1 + i % ${LISTS}, 1 + i % 1000 FROM n;
    ${numbers(DOCUMENTS)} INSERT INTO files (uuid, type, patient_id, created_at)
      SELECT randomblob(16), 'pdf', 1 + i % ${PATIENTS}, '2026-01-01 10:00:00' FROM n;
    COMMIT;`);
  const bytes = randomBytes((MEGABYTES * 1e6) / DOCUMENTS);
  for (const { uuid } of db.all<{ uuid: Buffer }>`SELECT uuid FROM files`) {
    const path = storedFilePath(doctor, { uuid, type: 'pdf' })!;
    mkdirSync(dirname(path), { recursive: true });
    uuid.copy(bytes);
    writeFileSync(path, bytes);
  }
}

/** By how much this process grows meanwhile, and how long a user's own write takes. */
async function watched({ ask }: TestDoctor, run: () => Promise<number>) {
  const megabytes = () => Number(/VmRSS:\s*(\d+)/.exec(readFileSync('/proc/self/status', 'utf8'))![1]) / 1024;
  const before = megabytes();
  const times: number[] = [];
  let [peak, isDone] = [before, false];
  const running = run().finally(() => (isDone = true));
  while (!isDone) {
    times.push(await timed(() => ask('update-file', { fileId: 1, title: String(times.length) })));
    peak = Math.max(peak, megabytes());
    await wait(20);
  }
  const slow = times.sort((a, b) => a - b)[Math.floor(times.length * 0.95)]!;
  return { time: await running, grown: peak - before, slow };
}
