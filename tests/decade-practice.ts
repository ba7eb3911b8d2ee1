/*
 * Builds a large practice once a month and gives each caller a copy of it. addDecade calls
 * makeDecade if this month's folder is missing, copies the databases, links the documents and
 * moves appointments in the copy only. makeDecade fills one database per doctor in a transaction,
 * and its steps build on each other: the history comes first, then names, visits and results for
 * the patients numbered from 1. Apart from the random UUIDs, values are computed from a running
 * index and today's date.
 */
import { randomBytes } from 'node:crypto';
import {
  constants,
  cpSync,
  existsSync,
  mkdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { seedLargeAgenda } from '#backend/agenda/testing-years.ts';
import { fillHistory } from '#backend/billing/history/testing-history.ts';
import type { Database } from '#backend/core/database.ts';
import { writeJson } from '#backend/core/files/files.ts';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { followUps } from '#backend/record/demo/visits.ts';
import { makeVerifier, newMethod } from '#backend/users/passwords.ts';
import { addDays, localDay } from '#shared/dates.ts';
import { demoPlaces } from '#shared/tasks/default-settings.ts';
import { inDatabase } from './agenda-practice.ts';
import { addDoctor } from './application.ts';

const doctors = [
  { code: '90000001', name: 'Anna', surname: 'Weber' },
  { code: '90000002', name: 'Paul', surname: 'Kremer' },
  { code: '90000003', name: 'Léa', surname: 'Hoffmann' },
];
/** Of each doctor. A result holds twenty values. */
const [PATIENTS, INVOICES, VISITS, RESULTS] = [20_000, 133_334, 300_000, 25_000];
/** All of them at the first doctor, whose board is walked. */
const TASKS = 5000;
const DAYS = 3650;

/** Opens each doctor's account. */
export const PASSWORD = 'cabinet';

/** Made anew each month, because the agenda is filled for the coming weeks. */
const kept = join(import.meta.dirname, '..', '.data', 'decade', localDay().slice(0, 7));

/**
 * Fills a data folder with ten years of three doctors: 60,000 patients, 400,000 invoices, 900,000 visits, 1.5 million
 * lab values and 5,000 open tasks. They are made once, which takes a minute, and copied from then on.
 */
export async function addDecade(data: string): Promise<void> {
  if (!existsSync(kept)) await makeDecade();
  const documents = join(kept, 'files');
  const mode = constants.COPYFILE_FICLONE;
  // The filter leaves out the documents folder, which is linked below. COPYFILE_FICLONE shares the
  // blocks where the file system can, and otherwise makes an ordinary copy.
  cpSync(kept, data, { recursive: true, mode, filter: (path) => path !== documents });
  // They are many, and stay as they are.
  symlinkSync(documents, join(data, 'files'), 'junction');
  // Done on the copy, because the kept folder serves a whole month and today changes. Only the
  // first doctor has been given an agenda.
  inDatabase(data, doctors[0]!.code, bringAppointmentsToToday);
}

async function makeDecade(): Promise<void> {
  const password = await makeVerifier(PASSWORD, newMethod());
  // Removes the whole decade folder: earlier months as well as what an interrupted run left.
  rmSync(join(kept, '..'), { recursive: true, force: true });
  // Everything is built under this name and renamed at the very end, so that a folder called kept
  // is always complete and existsSync is enough of a test.
  const unfinished = `${kept}-unfinished`;
  for (const [index, { code, name, surname }] of doctors.entries()) {
    const doctor = addDoctor(unfinished, code, `Dr ${name} ${surname}`);
    const db = openDoctorDatabase(code, join(unfinished, 'multi-corvan-tide', code));
    db.transaction(() => {
      fillHistory(db, INVOICES);
      db.run`UPDATE doctors SET name = ${name}, surname = ${surname}, code_prestataire = ${code}, numeroRue = '12',
        rue = 'rue de la Gare', codePostal = '1611', localite = 'Luxembourg'`;
      namePatients(db, index * PATIENTS);
      addVisits(db);
      addResults(db, join(unfinished, 'files', code, 'documents'));
      db.run`INSERT INTO users (password, is_admin, denied_permissions) VALUES (${password}, 1, '[]')`;
      // Tasks and agenda are for the first doctor alone. What every doctor needs, such as the
      // user's row, has to stand above this line.
      if (index) return;
      addTasks(db);
      seedLargeAgenda({ db, doctor });
      // Ties the agenda's people to real patients: the remainder plus one stays within 1 to
      // 20,000.
      db.run`UPDATE calendar_temp_patients SET external_patient_id = id % ${PATIENTS} + 1`;
    });
    closeAllDatabases();
  }
  writeJson(join(unfinished, 'isServer.json'), { isServer: true });
  renameSync(unfinished, kept);
}

const syllables = ['ma', 'ri', 'lü', 'ka', 'to', 'we', 'ber', 'schm', 'it', 'no', 'el', 'an'];
/**
 * Reads the seed as three digits in base 12, each shifted by seven more than the one before. Seed
 * 17 gives the digits 5, 8 and 2, hence "Weitlü". After 1,728 seeds the names repeat.
 */
function nameOf(seed: number): string {
  const parts = [0, 1, 2].map((place) => syllables[Math.floor(seed / 12 ** place + place * 7) % 12]);
  return parts.join('').replace(/^./, (first) => first.toUpperCase());
}

/**
 * Updates rows and inserts none, so the patients must exist already. before is 0, 20,000 or
 * 40,000, which gives each doctor other people under the same ids.
 */
function namePatients(db: Database, before: number): void {
  for (let id = 1; id <= PATIENTS; id++) {
    const number = before + id;
    // Since 7919 and 34,000 share no factor, birthdays scatter evenly from 1930 to the beginning
    // of 2023.
    const born = addDays('1930-01-01', (number * 7919) % 34_000);
    // The matricule is the birthday's eight digits and then five more, from 10,001 to 70,000. The
    // phone number of the first doctor's patient 1 is 621100001, which the benchmark types to find
    // a large record.
    db.run`UPDATE patients SET uuid = ${randomBytes(16)}, surname = ${nameOf(number * 17)}, name = ${nameOf(number * 31)},
        birth_date = ${born}, matricule = ${born.replaceAll('-', '') + (10_000 + number)}, phone = ${`621${100_000 + number}`},
        phone_clean = ${`621${100_000 + number}`}, postal_code = '1611', city = 'Luxembourg', country = 'LU'
      WHERE id = ${id}`;
  }
}

/** Some patients come every week, most of them rarely. */
const patientOf = (index: number) => Math.floor(((index * 7919) % PATIENTS) ** 1.5 / Math.sqrt(PATIENTS)) + 1;
/** Spreads this many moments over the years up to yesterday. */
const momentOf = (index: number, count: number) =>
  `${addDays(localDay(), Math.floor((index * DAYS) / count) - DAYS)} 09:30:00`;

function addVisits(db: Database): void {
  const texts = followUps.map(([reason, findings, diagnosis, treatment, icd10]) =>
    JSON.stringify({
      1: reason,
      2: findings,
      3: diagnosis,
      4: '{"sys":"128","dia":"80"}',
      5: treatment,
      11: icd10,
    }),
  );
  // Each 20,000 indexes in a row give patientOf every remainder once, and the power of 1.5 crowds
  // them onto low ids. Remainder 100 leads to patient 8. Remainders 0 to 27 all lead to patient 1,
  // who gets 28 × 15 = 420 visits.
  for (let index = 0; index < VISITS; index++)
    db.run`INSERT INTO consultation_data (patient_id, created_at, data)
      VALUES (${patientOf(index)}, ${momentOf(index, VISITS)}, ${texts[index % texts.length]})`;
}

function addResults(db: Database, folder: string): void {
  const names = ['Hémoglobine', 'Glycémie', 'Créatinine', 'LDL', 'HbA1c'];
  const values = Array.from(
    { length: 20 },
    (_, index) => `<Result><DescriptionInternal>${names[index] ?? `Analyse ${index}`}</DescriptionInternal>
      <ResultValue>12,5</ResultValue><Unit>mg/dL</Unit><ReferenceValue>10 - 20</ReferenceValue></Result>`,
  ).join('');
  // A document lies in a folder named after the first two hex digits of its UUID, so all 256 are
  // made beforehand.
  for (let first = 0; first < 256; first++)
    mkdirSync(join(folder, first.toString(16).padStart(2, '0')), { recursive: true });
  for (let index = 0; index < RESULTS; index++) {
    const uuid = randomBytes(16);
    const moment = momentOf(index, RESULTS);
    const [year, month, day] = moment.slice(0, 10).split('-').map(Number);
    const date = `<SpecimenDate><Date year="${year}" month="${month}" day="${day}"/></SpecimenDate>`;
    const name = uuid.toString('hex');
    writeFileSync(
      join(folder, name.slice(0, 2), `${name}.xml`),
      `<Record><Body>${date}${values}</Body></Record>`,
    );
    db.run`INSERT INTO files (uuid, name, type, source, title, patient_id, created_at, content_type, regibox_has_lab_data)
      VALUES (${uuid}, ${`resultat-${index}.xml`}, 'xml', 'regibox', 'Analyses', ${patientOf(index)}, ${moment}, 1, 1)`;
  }
}

export function addTasks(db: Database, patients = PATIENTS): void {
  const places = Object.values(demoPlaces);
  for (let index = 0; index < TASKS; index++) {
    // Goes round the demo boards' columns. Each third task is due, within the next 27 days; index
    // 33 is due in 3 days and was created 33 days ago.
    const { boardUuid, columnUuid } = places[index % places.length]!;
    db.run`INSERT INTO tasks (uuid, title, labels, patient_id, board_uuid, column_uuid, due_at, created_at, change_no)
      VALUES (${randomBytes(16).toString('hex')}, ${`Rappeler pour le résultat ${index}`}, '["l_call"]', ${(index % patients) + 1},
        ${boardUuid}, ${columnUuid}, ${index % 3 ? null : `${addDays(localDay(), index % 30)}T09:00:00.000Z`},
        ${`${addDays(localDay(), -index % 300)}T09:00:00.000Z`}, 1)`;
  }
  db.run`UPDATE tasks_state SET change_no = 1`;
}

/** On a weekend, Friday's patients come today. */
function bringAppointmentsToToday(db: Database): void {
  // Noon keeps the weekday that of the local date. On a Sunday late is 2, so Friday's appointments
  // move by two days; on a weekday nothing changes.
  const today = new Date(`${localDay()}T12:00:00`).getDay();
  const late = today === 6 ? 1 : today === 0 ? 2 : 0;
  const friday = addDays(localDay(), -late);
  if (late)
    db.run`UPDATE calendar_appointments SET start_at = datetime(start_at, ${`+${late} days`}),
        end_at = datetime(end_at, ${`+${late} days`})
      WHERE start_at >= ${friday} AND start_at < ${addDays(friday, 1)}`;
}
