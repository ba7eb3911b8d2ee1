import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Desktop } from '#desktop/desktop.ts';
import { addDays, localDay } from '#shared/dates.ts';
import { HealthNetCns } from '#stand-ins/healthnet/cns.ts';
import { startSftp } from '#stand-ins/healthnet/sftp.ts';
import { compare, timed } from '../../tools/compare.ts';
import { fillPractice } from '../billing/testing.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import { setUserDataFolder } from '../core/data/installation.ts';
import { type Database, type DoctorData, sql } from '../core/database.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { removeDataFolder, testDatabase, testMigrationContext } from '../db/testing.ts';
import { queueFacOfMonth } from './exchange/billing-file.ts';
import { connect, loginOf } from './exchange/connect.ts';
import { saveHealthNetConnection } from './exchange/connection.ts';
import { runHealthNetExchange } from './exchange/run.ts';
import { findMemos } from './memos/find-memos.ts';

/** The list of 20,000 memos, and the exchange of a billing file of 500 memos and its reply, against the bare work. */
export async function bench() {
  const folder = mkdtempSync(join(tmpdir(), 'healthnet-bench-'));
  setUserDataFolder(folder);
  setDesktop({ secure: testMigrationContext.secure } as Desktop);
  try {
    return [await listing(practice(20_000)), await exchange(practice(500), join(folder, 'server'))];
  } finally {
    await removeDataFolder(folder);
  }
}

/** A dietitian with so many memos, each of another patient and for the CNS. */
function practice(memos: number): DoctorData {
  const db = fillPractice(testDatabase(), '39000012');
  const day = addDays(localDay(), -40);
  const numbers = sql`WITH numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${memos})`;
  db.run`UPDATE doctors SET specialty_v2_text = 'Diététique'`;
  db.run`${numbers} INSERT INTO patients (id, title, name, surname, matricule, address)
    SELECT 1000 + n, '', 'Jos', 'Thill', 1962110100000 + n, 'rue Haute' FROM numbers`;
  db.run`${numbers} INSERT INTO cns_memos (number, patient_id, mode, memo_date, titre, taux)
    SELECT n, 1000 + n, 'TP', ${day}, 'DIE202601010001', 88 FROM numbers`;
  db.run`INSERT INTO cns_memo_lines (memo_id, line_reference, line_date, code, lieu, brut, net, part)
    SELECT cns_memos.id, number || '-' || value, ${day}, 'ZD1' || value, '009', 50, 44, 6 FROM cns_memos, json_each('[1,2,3]')`;
  return { doctor: DoctorCode.from('39000012'), db };
}

function listing({ db }: DoctorData) {
  const bare = () => {
    const ids = db.all<{ id: number }>`SELECT * FROM cns_memos ORDER BY number DESC LIMIT 200`.map(
      ({ id }) => id,
    );
    db.all`SELECT * FROM cns_memo_lines WHERE memo_id IN ${sql.list(ids)}`;
    db.all`SELECT * FROM patients WHERE id IN (SELECT patient_id FROM cns_memos WHERE id IN ${sql.list(ids)})`;
  };
  const ours = () => findMemos(db, { segment: 'all', text: '', count: 200 });
  return compare(
    'healthnet-list-of-20000',
    () => timed(async () => void ours()),
    () => timed(async () => bare()),
    101,
  );
}

async function exchange(here: DoctorData, folder: string) {
  const { db } = here;
  const server = await startSftp({ folderOf: () => folder });
  saveHealthNetConnection(here, {
    ...{ server: server.address, username: 'die', password: 'secret', associationCode: '' },
  });
  db.run`UPDATE healthnet_connections SET trusted_key = ${server.key}`;

  // The files of one exchange, to be sent and fetched again and again.
  queueFacOfMonth(here);
  await runHealthNetExchange(here);
  const cns = new HealthNetCns(folder);
  const [replyName = ''] = cns.answerAll();
  const reply = readFileSync(join(folder, replyName));
  const facName = readdirSync(folder).find((name) => name !== replyName)!;
  const fac = readFileSync(join(folder, facName));

  const ours = async () => {
    reset(db, folder);
    queueFacOfMonth(here);
    const sending = await timed(() => runHealthNetExchange(here));
    writeFileSync(join(folder, replyName), reply);
    return sending + (await timed(() => runHealthNetExchange(here)));
  };
  const bare = async () => {
    reset(db, folder);
    const sending = await timed(async () => {
      const transport = await connect(loginOf(db)!);
      await transport.list();
      await transport.upload(facName, fac);
      transport.close();
    });
    writeFileSync(join(folder, replyName), reply);
    const fetching = await timed(async () => {
      const transport = await connect(loginOf(db)!);
      await transport.list();
      await transport.download(replyName);
      transport.close();
    });
    return sending + fetching;
  };
  const figure = await compare('healthnet-exchange-of-500', ours, bare, 15);
  if (db.value`SELECT count(*) FROM cns_memo_lines WHERE paid = 44` !== 0 && cns.problems.length)
    throw new Error(cns.problems.join());
  await server.close();
  return figure;
}

function reset(db: Database, folder: string): void {
  for (const name of readdirSync(folder)) rmSync(join(folder, name));
  db.script(`
    DELETE FROM cns_files; DELETE FROM cns_file_memos;
    UPDATE cns_memos SET file_id = NULL; UPDATE cns_memo_lines SET paid = NULL;
  `);
}
