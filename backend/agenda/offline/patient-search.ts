import { agendaPatientName, type CalendarPatientCandidate } from '#shared/agenda/patients.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { fold } from '#shared/text.ts';
import { type Database, type Sql, sql } from '../../core/database.ts';
import type { TempPatient } from '../card-fields.ts';

/** Finds the agenda's patients by the words of their names, by phone number, matricule or e-mail address. */
export function searchTempPatients(db: Database, query: string, limit: number): CalendarPatientCandidate[] {
  if (query.length < 2) return [];
  // "becker r" finds every Becker, so those whose names begin that way must be among the first.
  const whole = sql`remove_diacritics(concat_ws(' ', surname, name)) LIKE ${`${escaped(fold(query))}%`} ESCAPE '\\'`;
  return listCandidates(db, matching(query), limit, /(^|\s)\S(\s|$)/.test(query) ? whole : undefined);
}

export const listPatientsWithAppointments = (db: Database): CalendarPatientCandidate[] =>
  listCandidates(
    db,
    sql`EXISTS (SELECT 1 FROM calendar_appointments WHERE patient_temp_id = patient.id)`,
    100,
  );

function matching(query: string): Sql {
  const digits = query.replace(/[\s\-+()./]/g, '');
  if (/^\d{3,}$/.test(digits)) {
    // A telephone shows the caller's number with the country code, which few stored numbers have.
    const national = digits.replace(/^(00)?352(?=\d{6})/, '');
    return sql`instr(${digitsOf('phone')}, ${national}) OR instr(${digitsOf('additional_phone')}, ${national})
      OR instr(matricule, ${digits})`;
  }
  const words = query.split(/\s+/).filter((word) => word.length >= 2);
  // Numbers come first: they rule out most rows at the least cost.
  const terms = (words.length ? words.slice(0, 10) : [query])
    .map(fold)
    .sort((one, other) => Number(hasDigit(other)) - Number(hasDigit(one)));
  return sql.join(terms.map(containing), ' AND ');
}

const hasDigit = (word: string) => /\d/.test(word);

const digitsOf = (column: string) =>
  [' ', '-', '.', '/'].reduce((text, mark) => sql`replace(${text}, ${mark}, '')`, sql.named(column));

const escaped = (text: string) => text.replace(/[\\%_]/g, '\\$&');

function containing(word: string): Sql {
  const pattern = `%${escaped(word)}%`;
  const like = (text: Sql) => sql`${text} LIKE ${pattern} ESCAPE '\\'`;
  const names = ['surname', 'name', 'maiden_name'].map(sql.named);
  // Calling into JavaScript for every row is slow, and only names with characters beyond ASCII need it.
  const others = hasDigit(word)
    ? [like(sql`phone`), like(sql`matricule`)]
    : names.map(
        (name) => sql`length(${name}) < octet_length(${name}) AND ${like(sql`remove_diacritics(${name})`)}`,
      );
  return sql`(${sql.join([...names.map(like), like(sql`email`), ...others], ' OR ')})`;
}

const listCandidates = (db: Database, condition: Sql, limit: number, first = sql`NULL`) =>
  db.all<TempPatient>`
    SELECT * FROM calendar_temp_patients AS patient WHERE ${condition}
    ORDER BY ${first} DESC, surname, name LIMIT ${limit}`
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
  birthDate: shownIdentity(patient).birth_date,
  phone: patient.phone,
  email: patient.email,
  hasPublicKey: false,
  externalPatientId: patient.external_patient_id,
});
