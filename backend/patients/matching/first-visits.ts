import { isCheckedRealMatricule, normalizeMatricule } from '#shared/patients/matricule.ts';
import { foldName } from '#shared/patients/names.ts';
import { birthDateOf, personOf } from '#shared/patients/same-person.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { otherDoctors } from '../../db/doctor-databases.ts';
import type { PatientRow } from '../cards/card.ts';

/** What an appointment knows of its patient; any of it may be missing. */
export interface VisitorIdentity {
  matricule?: string | null;
  backendPatientId?: number | null;
  remoteTempId?: number | null;
  localPatientId?: number | null;
  /** Surname, a blank and first name. */
  fullName?: string | null;
  birthDate?: string | null;
}

/** The first visit by identity key, as stored. Null for somebody who has a card but never came. */
export type FirstVisits = Map<string, string | null>;

/** The keys under which an identity's first visit is answered. */
export function visitorKeys(visitor: VisitorIdentity): string[] {
  const matricule = normalizeMatricule(visitor.matricule);
  return [
    matricule && `m:${matricule}`,
    visitor.backendPatientId && `b:${visitor.backendPatientId}`,
    visitor.remoteTempId && `t:${visitor.remoteTempId}`,
    visitor.localPatientId && `l:${visitor.localPatientId}`,
    nameKey(visitor),
  ].filter((key) => typeof key === 'string' && key !== '') as string[];
}

const nameKey = ({ fullName, birthDate }: VisitorIdentity): string =>
  fullName && birthDate ? `n:${foldName(fullName)} ${birthDate}` : '';

/** When these people first came: to anybody of the practice, and to this doctor. */
export function findFirstVisitDates(
  here: DoctorData,
  visitors: readonly VisitorIdentity[],
): { practice: FirstVisits; doctor: FirstVisits } {
  const practice: FirstVisits = new Map();
  const doctor: FirstVisits = new Map();
  const asked = new Map(visitors.flatMap((visitor) => visitorKeys(visitor).map((key) => [key, visitor])));
  for (const { db } of [here, ...otherDoctors(here.doctor)]) {
    const isOwn = db === here.db;
    for (const card of visitedCards(db, visitors, isOwn)) {
      const keys = visitorKeys({
        matricule: String(card.matricule),
        backendPatientId: card.backend_patient_id,
        remoteTempId: card.remote_temp_id,
        localPatientId: isOwn ? card.id : null,
        fullName: card.deleted_at ? null : `${card.surname} ${card.name}`,
        birthDate: birthDateOf(personOf(card)),
      });
      for (const key of keys) {
        const visitor = asked.get(key);
        if (!visitor || (key.startsWith('n:') && isSomebodyElse(visitor, card))) continue;
        note(practice, key, card.firstVisit);
        if (isOwn) note(doctor, key, card.firstVisit);
      }
    }
  }
  return { practice, doctor };
}

function note(visits: FirstVisits, key: string, date: string | null): void {
  const known = visits.get(key);
  if (known === undefined || (date !== null && (known === null || date < known))) visits.set(key, date);
}

/** Of the same name and birth date, and yet with another account or another national number. */
function isSomebodyElse(visitor: VisitorIdentity, card: PatientRow): boolean {
  const { backendPatientId: account } = visitor;
  if (account && card.backend_patient_id && account !== card.backend_patient_id) return true;
  const [asked, own] = [normalizeMatricule(visitor.matricule), normalizeMatricule(card.matricule)];
  const isNumbered = card.no_matricule !== 1 && isCheckedRealMatricule(own);
  return isNumbered && isCheckedRealMatricule(asked) && asked !== own;
}

/** Whoever of a database may be one of the visitors, with the day of the first invoice or consultation. */
function visitedCards(db: Database, visitors: readonly VisitorIdentity[], isOwn: boolean) {
  const list = <Value extends string | number>(
    read: (visitor: VisitorIdentity) => Value | false | null | undefined,
  ) => sql.list([...new Set(visitors.flatMap((visitor) => read(visitor) || []))]);
  const days = list(({ birthDate }) => birthDate);
  const firstDays = list(({ birthDate }) => birthDate?.replaceAll('-', ''));
  return db.all<PatientRow & { firstVisit: string | null }>`
    SELECT id, matricule, no_matricule, backend_patient_id, remote_temp_id, surname, name, birth_date, deleted_at,
      (SELECT min(day) FROM (
        SELECT min(created_at) AS day FROM invoices
          WHERE patient_id = patients.id AND fully_deleted_at IS NULL AND created_at <> ''
        UNION ALL SELECT min(created_at) FROM consultation_data
          WHERE patient_id = patients.id AND deleted_at IS NULL AND created_at <> '')) AS firstVisit
    FROM patients
    WHERE matricule IN ${list(({ matricule }) => normalizeMatricule(matricule))}
      OR backend_patient_id IN ${list(({ backendPatientId }) => backendPatientId)}
      OR remote_temp_id IN ${list(({ remoteTempId }) => remoteTempId)}
      OR id IN ${list(({ localPatientId }) => isOwn && localPatientId)}
      OR substr(birth_date, 1, 10) IN ${days} OR substr(matricule, 1, 8) IN ${firstDays}`;
}
