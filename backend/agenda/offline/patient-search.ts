import { agendaPatientName, type CalendarPatientCandidate } from '#shared/agenda/patients.ts';
import { removeDiacritics } from '#shared/text.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import type { TempPatient } from './temp-patients.ts';

/** Finds the agenda's patients by the words of their names, by phone number, matricule or e-mail address. */
export function searchTempPatients(db: Database, query: string, limit: number): CalendarPatientCandidate[] {
  if (query.length < 2) return [];
  return listCandidates(db, matching(query), limit);
}

export const listPatientsWithAppointments = (db: Database): CalendarPatientCandidate[] =>
  listCandidates(
    db,
    sql`EXISTS (SELECT 1 FROM calendar_appointments WHERE patient_temp_id = patient.id)`,
    100,
  );

function matching(query: string): Sql {
  const digits = query.replace(/[\s\-+()./]/g, '');
  if (/^\d{3,}$/.test(digits))
    return sql`instr(replace(replace(phone, ' ', ''), '-', ''), ${digits}) OR instr(matricule, ${digits})`;
  const words = query.split(/\s+/).filter((word) => word.length >= 2);
  const all = sql`concat_ws(' ', name, surname, maiden_name, phone, matricule, email)`;
  // Calling into JavaScript for every row is slow, and only texts with characters beyond ASCII need it.
  const plain = sql`iif(length(${all}) = octet_length(${all}), ${all}, remove_diacritics(${all}))`;
  const conditions = (words.length ? words.slice(0, 10) : [query]).map(
    (word) => sql`instr(lower(${plain}), ${removeDiacritics(word).toLowerCase()})`,
  );
  return sql.join(conditions, ' AND ');
}

const listCandidates = (db: Database, condition: Sql, limit: number) =>
  db.all<TempPatient>`
    SELECT * FROM calendar_temp_patients AS patient WHERE ${condition} ORDER BY surname, name LIMIT ${limit}`
    .map(candidateOf)
    .sort((one, other) => one.displayName.localeCompare(other.displayName, 'fr'));

export const candidateOf = (patient: TempPatient): CalendarPatientCandidate => ({
  source: 'patients_temp',
  id: patient.id,
  name: patient.name,
  surname: patient.surname,
  maidenName: patient.maiden_name,
  displayName: agendaPatientName(patient.surname, patient.name, patient.maiden_name) ?? 'Unknown',
  matricule: patient.matricule,
  birthDate: patient.birth_date,
  phone: patient.phone,
  email: patient.email,
  hasPublicKey: false,
  externalPatientId: patient.external_patient_id,
});
