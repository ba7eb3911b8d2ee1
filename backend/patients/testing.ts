import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { DoctorData } from '../core/database.ts';
import { DoctorCode } from '../core/doctor-code.ts';
import { getDbPath, setIsMulti, setUserDataFolder } from '../core/installation.ts';
import { ensureDoctorDatabase } from '../db/doctor-databases.ts';
import { migrationContextOf } from '../db/migration-context.ts';
import { removeDataFolder } from '../db/testing.ts';
import type { PatientCard } from './cards/card.ts';

/** For a test: a practice of two doctors with empty databases, gone when the test is over. */
export function testPractice(): { here: DoctorData; colleague: DoctorData } {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-patients-'));
  setUserDataFolder(folder);
  setIsMulti(true);
  const [here, colleague] = ['10000001', '20000002'].map((code) => {
    const doctor = DoctorCode.from(code);
    const db = ensureDoctorDatabase(doctor, getDbPath(doctor), migrationContextOf(doctor));
    db.run`INSERT INTO doctors (title, name, surname, health_id, code_prestataire)
      VALUES ('Dr', 'Médecin', ${code}, '', ${code})`;
    return { doctor, db };
  }) as [DoctorData, DoctorData];
  onTestFinished(() => removeDataFolder(folder));
  return { here, colleague };
}

export const jean: PatientCard = {
  title: 'Monsieur',
  surname: 'Müller',
  name: 'Jean',
  matricule: '1985071412345',
  phone: '+352 621 123 456 / 26 12 34',
  address: 'rue de la Gare',
  houseNumber: '12',
  postalCode: '1234',
  city: 'Luxembourg',
  country: 'Luxembourg',
  insurance: 'CNS',
};
