/*
 * Imports 2000 made-up people with 60 records each for one doctor, reads back what this left in
 * five tables, and inserts the same rows into a second doctor's database with bare statements.
 * Results are the import's seconds with their ratio to the bare inserts, and the longest pause of
 * the event loop meanwhile. The import has to come first, as its rows are what the comparison
 * inserts.
 */
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { addDoctor, openInstallation } from '../../app/testing.ts';
import { Dice } from '../../core/data/demo-practice.ts';
import { type Database, sql } from '../../core/database.ts';
import type { ImportRecord } from '../source.ts';
import { runImport } from './run.ts';
import { planOf, stagedIn, type TestPerson, testTools } from './testing.ts';

const PEOPLE = 2000;
const RECORDS = 60;
/**
 * The order counts: a patient's rows are inserted table by table, so a row comes after the one it
 * refers to.
 */
const contentTables = ['patients', 'consultation_data', 'texts', 'medications_list', 'medication_details'];

/** Times a run, against the same rows without journal, hooks and checks, and how long other calls have to wait meanwhile. */
export async function bench() {
  const { folder, close } = openInstallation();
  try {
    const [importer, plain] = [addDoctor('10000001'), addDoctor('20000002')];
    const plan = planOf(importer.doctor, testPeople(), { staged: stagedIn(folder) });
    const pauses = watchPauses();
    const value = await timed(() => runImport(plan, testTools()));
    const longest = pauses.stop();
    const rows = rowsByPatient(importer.db);
    const { connection } = plain.db;
    // Prepared before the clock starts, once for each distinct text, so that only the inserts and
    // their transactions are timed.
    const statements = new Map(
      [...new Set(rows.flat().map(({ insert }) => insert))].map((text) => [text, connection.prepare(text)]),
    );
    const against = await timed(() => {
      for (const ofPatient of rows)
        plain.db.transaction(() => {
          for (const { insert, values } of ofPatient) statements.get(insert)!.run(...values);
        });
    });
    return [
      { name: 'import-run', value, unit: 's', against, ratio: value / against },
      { name: 'import-longest-pause', value: longest, unit: 'ms' },
    ];
  } finally {
    await close();
  }
}

function testPeople(): TestPerson[] {
  const dice = new Dice(1);
  return Array.from({ length: PEOPLE }, (_, index) => {
    // Index 75 gives 19550415, then 075 before the check digits. Days lie between 10 and 19 and
    // months between 1 and 9, so the dates exist. People 1000 apart share the three digits, but
    // not the year.
    const day = `19${String(40 + (index % 60))}0${(index % 9) + 1}1${index % 10}`;
    const matricule = withCheckDigits(`${day}${String(index % 1000).padStart(3, '0')}`);
    return {
      reference: String(index),
      card: { matricule, surname: `Nom ${index}`, name: 'Anna', city: 'Wiltz', phone: `621${index}` },
      records: Array.from({ length: RECORDS }, (_, record) =>
        recordAt(dice, `${index} ${record}`, record % 3),
      ),
    };
  });
}

/**
 * Kinds go round from 0 to 2, so a person gets 20 visits, 20 texts and 20 medicines.
 */
function recordAt(dice: Dice, reference: string, kind: number): ImportRecord {
  const at = `20${dice.between(10, 24)}-03-12 10:20:00`;
  const text = `Toux et fièvre depuis ${dice.between(2, 9)} jours, sans dyspnée (${reference})`;
  if (kind === 0) return { kind: 'visit', reference, at, texts: [{ type: 'reason', text }] };
  if (kind === 1) return { kind: 'text', reference, at, text };
  const name = `Médicament ${dice.between(1, 300)}`;
  return {
    kind: 'medicines',
    reference,
    at,
    lines: [{ name, instructions: '3 x 1', quantity: 1, cnsId: null }],
  };
}

interface PlainRow {
  insert: string;
  values: (string | number | null)[];
}

/** What the run has written, as bare statements by patient. */
function rowsByPatient(db: Database): PlainRow[][] {
  const byPatient = new Map<number, PlainRow[]>();
  for (const table of contentTables) {
    // How a row leads to its patient, for the two tables without a patient_id; undefined for the
    // others.
    const patient = {
      patients: sql`id`,
      medication_details: sql`(SELECT patient_id FROM medications_list WHERE id = medication_list_id)`,
    }[table];
    for (const { ofPatient, ...row } of db.all<
      Record<string, string | number | null> & { ofPatient: number }
    >`
      SELECT *, ${patient ?? sql`patient_id`} AS ofPatient FROM ${sql.named(table)}`) {
      const columns = Object.keys(row);
      // Ids are copied too, so references between the rows still hold in the other database.
      const insert = `INSERT INTO ${table} (${columns.map((each) => `"${each}"`).join()}) VALUES (${columns.map(() => '?').join()})`;
      byPatient.set(ofPatient, [
        ...(byPatient.get(ofPatient) ?? []),
        { insert, values: Object.values(row) as PlainRow['values'] },
      ]);
    }
  }
  return [...byPatient.values()];
}

function watchPauses() {
  let last = performance.now();
  let longest = 0;
  const timer = setInterval(() => {
    const now = performance.now();
    // The timer asks for 1 ms, so ticks 15 ms apart mean a pause of 14.
    longest = Math.max(longest, now - last - 1);
    last = now;
  }, 1);
  return {
    stop() {
      clearInterval(timer);
      return longest;
    },
  };
}

async function timed(run: () => unknown): Promise<number> {
  const start = performance.now();
  await run();
  return (performance.now() - start) / 1000;
}
