import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { DoctorCode } from '../core/data/doctor-code.ts';
import {
  getDbPath,
  getDoctorName,
  getIsClient,
  getIsMulti,
  getSingleDbPath,
  heldDoctors,
  isDoctorArchived,
  knownDoctors,
  setDoctorName,
  setIsDoctorArchived,
} from '../core/data/installation.ts';
import { onChange } from '../core/events.ts';
import { openToRead } from '../db/database-file.ts';
import { doctorDisplayName } from '../db/doctor-name.ts';
import { addressOfDoctor, doctorAt } from '../network/discovery.ts';

/** Keeps the installation's list of doctors in step with their records: current names and archived state. */
export function watchDoctorRecords(): void {
  if (getIsClient()) for (const doctor of knownDoctors()) void listServedDoctor(doctor);
  else listHeldDoctors();
  onChange(({ kind, doctor }) => {
    if (kind === 'doctors' && doctor && getIsClient()) void listServedDoctor(doctor);
  });
}

async function listServedDoctor(doctor: DoctorCode): Promise<void> {
  const served = await doctorAt(addressOfDoctor(doctor));
  // A server without the doctor's record reports the code as the name.
  const hasRecord = served?.codePrestataire === doctor && served.name !== doctor;
  if (hasRecord && knownDoctors().includes(doctor)) list(doctor, served);
}

/** Lists databases that an earlier version or a restored copy left here without a list entry. */
export function listHeldDoctors(): void {
  const places = getIsMulti()
    ? heldDoctors().map((doctor) => ({ doctor, folder: getDbPath(doctor) }))
    : [{ doctor: knownDoctors()[0], folder: getSingleDbPath() }];
  for (const { doctor, folder } of places) {
    try {
      const record = recordIn(join(folder, 'db.db'));
      const code = doctor ?? DoctorCode.parse(record?.code);
      if (record && code) list(code, record);
    } catch (error) {
      console.error(`[doctors] the data in ${folder} can't be read:`, (error as Error).message);
    }
  }
}

/** Reads without migrating: the database may predate the `archived` column. */
function recordIn(file: string) {
  if (!existsSync(file)) return null;
  const db = openToRead(file);
  try {
    const row = db.get<{ code_prestataire: string; archived?: number }>`
      SELECT * FROM doctors WHERE deleted_at IS NULL ORDER BY id DESC LIMIT 1`;
    const code = row?.code_prestataire;
    return row && { code, name: doctorDisplayName(db) ?? String(code), archived: row.archived === 1 };
  } finally {
    db.close();
  }
}

function list(doctor: DoctorCode, { name, archived }: { name: string; archived: boolean }): void {
  if (name !== getDoctorName(doctor)) setDoctorName(name, doctor);
  if (archived !== isDoctorArchived(doctor)) setIsDoctorArchived(archived, doctor);
}
