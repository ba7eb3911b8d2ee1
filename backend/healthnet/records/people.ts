import type { HealthNetPatient } from '#shared/healthnet/records.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { type Database, sql } from '../../core/database.ts';
import { getDoctorRow } from '../../doctors/doctors.ts';
import { refuseHealthNet } from '../healthnet-operation.ts';

/** The patients by their ids, deleted ones too: what they had is still billed. Anything but a row's id is left out. */
export function loadPatientsById(db: Database, ids: readonly unknown[]): Record<number, HealthNetPatient> {
  const wanted = [...new Set(ids)].filter((id): id is number => Number.isInteger(id) && (id as number) > 0);
  if (!wanted.length) return {};
  const columns = sql`id, surname, coalesce(maiden_name, '') AS maidenName, name, CAST(matricule AS TEXT) AS matricule,
    birth_date AS birthDate, address, coalesce(house_number, '') AS houseNumber,
    coalesce(postal_code, '') AS postalCode, coalesce(city, '') AS city, coalesce(country, '') AS country,
    coalesce(email, '') AS email, coalesce(phone, '') AS phone, coalesce(insurance, '') AS insurance,
    coalesce(additional_insurance, '') AS additionalInsurance`;
  const patients = db.all<HealthNetPatient>`
    SELECT ${columns} FROM deleted_patients WHERE id IN ${sql.list(wanted)}
    UNION ALL SELECT ${columns} FROM patients WHERE id IN ${sql.list(wanted)}`;
  return Object.fromEntries(
    patients.map(({ birthDate: birth_date, ...patient }) => {
      const { matricule } = patient;
      return [patient.id, { ...patient, birthDate: shownIdentity({ matricule, birth_date }).birth_date }];
    }),
  );
}

/** The doctor's own code at the CNS. Files are sent under it, or under the association's. */
export const providerCode = (db: Database): string =>
  getDoctorRow(db)?.code_prestataire.replace(/\D/g, '') ?? refuseHealthNet('doctor');
