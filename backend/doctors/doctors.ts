import { randomBytes } from 'node:crypto';
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { extensionPoint } from '#shared/extension-point.ts';
import { reportError } from '../core/calls/reports.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { runHooks } from '../core/data/hooks.ts';
import {
  getDbPath,
  markDoctorRemoved,
  setDoctorName,
  setIsDoctorArchived,
  userDataFile,
} from '../core/data/installation.ts';
import { type Database, type DoctorData, insert, sql } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { extensionsOf } from '../core/feature.ts';
import { writeFileAtomic } from '../core/files/files.ts';
import { version } from '../core/processes/version.ts';
import { type Pieces, work } from '../core/processes/work.ts';
import { askWorker } from '../core/processes/worker.ts';
import { refuse } from '../core/refusal.ts';
import { markAsActive } from '../db/data-folder.ts';
import { setUpDatabase } from '../db/doctor-databases.ts';
import { doctorDisplayName } from '../db/doctor-name.ts';
import { forgetMachineKeys, saveMachineKeys } from './keys.ts';
import type { tasks as databaseTasks } from './new-database.worker.ts';
import type { DoctorKeys } from './pkcs12.ts';
import type { pkcs12Tasks } from './pkcs12.worker.ts';

export { searchDoctorDirectory } from './directory.ts';
export { getDoctorKeysAndCert } from './keys.ts';
export type { DoctorKeys };

const pkcs12 = askWorker<typeof pkcs12Tasks>('doctors-pkcs12');
/** Opens a PKCS#12 file in a worker. Refuses an unusable one with the reason. */
export const openPkcs12 = (file: Uint8Array, password: string): Promise<DoctorKeys> =>
  pkcs12.extractP12KeyAndCert(file, password);

/** A doctor as screens and other features see him, without key, certificate and chat token. */
export interface DoctorRow {
  id: number;
  code_prestataire: string;
  title: string;
  name: string;
  surname: string;
  title_name_surname: string;
  /** The id on the eHealth platform; empty while unknown. */
  health_id: string;
  /** What the letters of invoice numbers are made from. */
  letters_key: string;
  /** The speciality's index in the list, and its printed name. */
  specialty_v2: number | null;
  specialty_v2_text: string | null;
  numeroRue: string | null;
  rue: string | null;
  codePays: string | null;
  codePostal: string | null;
  localite: string | null;
  telephone: string | null;
  fax: string | null;
  email: string | null;
  address: string | null;
  details: string | null;
  bank_details: string | null;
  bank_accounts: string | null;
  archived: number;
}

/** The editable fields of a doctor, with their columns. */
const columns = {
  title: 'title',
  name: 'name',
  surname: 'surname',
  healthId: 'health_id',
  specialty: 'specialty_v2',
  specialty_text: 'specialty_v2_text',
  details: 'details',
  address: 'address',
  numeroRue: 'numeroRue',
  rue: 'rue',
  codePays: 'codePays',
  codePostal: 'codePostal',
  localite: 'localite',
  telephone: 'telephone',
  fax: 'fax',
  email: 'email',
} as const;
export type DoctorCard = { [Field in keyof typeof columns]?: string | number | null };

/** The latest row is the current one; earlier rows are history. */
const current = sql`(SELECT max(id) FROM doctors WHERE deleted_at IS NULL)`;

export function getDoctorRow(db: Database): DoctorRow | null {
  const row = db.get<DoctorRow>`
    SELECT id, code_prestataire, title, name, surname, trim(title || ' ' || name || ' ' || surname) AS title_name_surname,
      health_id, coalesce(letters_key, health_id) AS letters_key, specialty_v2, specialty_v2_text, numeroRue, rue, codePays, codePostal, localite, telephone, fax, email,
      address, details, bank_details, bank_accounts, archived
    FROM doctors WHERE id = ${current}`;
  return row ?? null;
}

/**
 * The first account receives the CNS's payments; the next two are for direct payment, the others for classic
 * invoices.
 */
export const newBankAccounts = JSON.stringify(
  [1, 2, 3, 101, 102, 103, 104, 105].map((id) => (id === 1 ? { id, is_cns: 1 } : { id })),
);

/** What a doctor who was removed finds again, so that he bills as before. His keys are gone. */
const formerColumns = sql`health_id, letters_key, chat_token, bank_accounts, bank_details, details, address,
  numeroRue, rue, codePays, codePostal, localite, telephone, fax, email`;
/** A typed address replaces the former one as a whole. */
const noAddress = { numeroRue: null, rue: null, codePays: null, codePostal: null, localite: null };

/** Adds a doctor with a new database, or with the one that remained from an earlier removal. */
export function createDoctor(
  doctor: DoctorCode,
  card: DoctorCard,
  { keys = null, archived = false }: { keys?: DoctorKeys | null; archived?: boolean } = {},
): void {
  const db = prepareDatabase(doctor);
  db.transaction(() => {
    if (getDoctorRow(db)) refuse('doctor_exists');
    const former = db.get<
      Record<string, string | null>
    >`SELECT ${formerColumns} FROM doctors ORDER BY id DESC`;
    insert(db, 'doctors', {
      ...{ title: '', name: '', surname: '', health_id: '', code_prestataire: doctor, archived },
      ...former,
      ...((card.rue || card.codePostal || card.localite) && noAddress),
      chat_token: former?.chat_token || randomBytes(32).toString('hex'),
      bank_accounts: former?.bank_accounts || newBankAccounts,
    });
    writeCard(db, Object.fromEntries(Object.entries(card).filter(([, value]) => value !== '')));
    if (keys) saveMachineKeys(db, keys);
    runHooks('doctor-created', db, { doctor });
  });
  if (archived) setIsDoctorArchived(true, doctor);
  updateListedName({ doctor, db });
}

const databases = askWorker<typeof databaseTasks>('doctors-new-database');

/** The same while others work: a worker fills the new database, which takes longer than a call should wait. */
export async function createDoctorMeanwhile(...given: Parameters<typeof createDoctor>): Promise<void> {
  const file = join(getDbPath(given[0]), 'db.db');
  const content = existsSync(file) ? null : await databases.newDatabase(version);
  if (content) writeFileAtomic(file, content);
  createDoctor(...given);
}

/** Updates only the given fields. Returns the number of changed rows. */
export function updateDoctorDetails({ doctor, db }: DoctorData, card: DoctorCard): number {
  if (!getDoctorRow(db)) refuse('doctor_not_found');
  const changes = writeCard(db, card);
  updateListedName({ doctor, db });
  return changes;
}

export function setDoctorArchived({ doctor, db }: DoctorData, archived: boolean): { archived: boolean } {
  const { changes } = db.run`UPDATE doctors SET archived = ${archived} WHERE id = ${current}`;
  if (!changes) refuse('doctor_not_found');
  setIsDoctorArchived(archived, doctor);
  announce('doctors', doctor);
  return { archived };
}

/** For what his colleagues still need of a doctor's data. If a step fails, he isn't removed. */
export const beforeDoctorRemoval = extensionPoint<(here: DoctorData) => Pieces>();

/** Removes the doctor once his colleagues have what they need of his data, while others work. */
export const removeDoctor = (here: DoctorData): Promise<void> =>
  work('remove-doctor', here.doctor, async function* () {
    for (const step of extensionsOf(beforeDoctorRemoval)) yield* step(here);
    deleteDoctor(here);
  });

/** Removes the doctor from this installation. The database stays on disk and is reused if he is added again. */
export function deleteDoctor({ doctor, db }: DoctorData): void {
  db.transaction(() => {
    forgetMachineKeys(db);
    db.run`UPDATE doctors SET deleted_at = datetime('now') WHERE deleted_at IS NULL`;
  });
  markDoctorRemoved(doctor, true);
  forgetConfiguredDoctor(doctor);
}

/** Removes a doctor from this installation's list. */
export function forgetConfiguredDoctor(doctor: DoctorCode): void {
  rmSync(userDataFile('doctors', doctor), { recursive: true, force: true });
  announce('doctors', doctor);
}

function prepareDatabase(doctor: DoctorCode): Database {
  try {
    const db = setUpDatabase(doctor);
    markAsActive(getDbPath(doctor));
    markDoctorRemoved(doctor, false);
    return db;
  } catch (error) {
    reportError(error, 'setup-multi-db', doctor);
    throw error;
  }
}

function writeCard(db: Database, card: DoctorCard): number {
  const changes = sql.set(
    Object.fromEntries(
      Object.entries(columns).map(([field, column]) => {
        const value = card[field as keyof DoctorCard];
        return [column, typeof value === 'string' ? value.trim() : value];
      }),
    ),
  );
  if (!changes.text) return 0;
  const healthId = card.healthId?.toString().trim();
  // Patients hold invoices whose numbers were made from the present ID.
  if (healthId !== undefined)
    db.run`
      UPDATE doctors SET letters_key = health_id
      WHERE id = ${current} AND letters_key IS NULL AND health_id <> ${healthId} AND ${hasNumbersInLetters}`;
  return db.run`UPDATE doctors SET ${changes} WHERE id = ${current}`.changes;
}

/** Old invoices don't say how they are numbered, and follow the setting. */
const hasNumbersInLetters = sql`EXISTS (
  SELECT 1 FROM invoices WHERE 'encrypted-number' = coalesce(nullif(invoice_number_format, ''),
    (SELECT value FROM settings WHERE key = 'settings/invoice-number-format')))`;

/** Updates the name in the installation's list of doctors. */
function updateListedName({ doctor, db }: DoctorData): void {
  setDoctorName(doctorDisplayName(db) ?? doctor, doctor);
  announce('doctors', doctor);
}
