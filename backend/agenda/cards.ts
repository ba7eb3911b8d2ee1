/** What the doctors' patient cards add to an agenda's answers, whatever their source. */
import type { Appointment, FirstVisitMarks } from '#shared/agenda/appointment.ts';
import { agendaPatientName, type CalendarPatientCandidate } from '#shared/agenda/patients.ts';
import { localDay, parseMoment } from '#shared/dates.ts';
import { birthDateFromMatricule, isCheckedRealMatricule } from '#shared/patients/matricule.ts';
import { compareCards } from '#shared/patients/same-person.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { refuse } from '../core/refusal.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import {
  cardOf,
  cardOfMatricule,
  findFirstVisitDates,
  findMatriculeOwnerInOtherDbs,
  findPatientByName,
  findUniquePatientByMatricule,
  getPatientBackendPatientId,
  matchTempPatientsToPatients,
  prepareSearch,
  readCard,
  searchPatientCards,
  takeCard,
  type VisitorIdentity,
  visitorKeys,
} from '../patients/patients.ts';

/** Appends the cards that match the query, except those that the agenda's own hits stand for. */
export async function withLocalCards(
  db: Database,
  hits: CalendarPatientCandidate[],
  query: string,
  limit: number,
): Promise<CalendarPatientCandidate[]> {
  await prepareSearch(db);
  const usesApp = (card: number | null) => card !== null && getPatientBackendPatientId(db, card) !== null;
  const cards = searchPatientCards(db, query, limit).map((card) => ({
    source: 'patients_local' as const,
    id: card.id,
    name: card.name,
    surname: card.surname,
    maidenName: card.maiden_name,
    displayName: agendaPatientName(card.surname, card.name, card.maiden_name) ?? '',
    matricule: String(card.matricule),
    birthDate: card.birth_date,
    phone: card.phone,
    email: card.email,
    hasPublicKey: usesApp(card.id),
    externalPatientId: null,
  }));
  const isKnown = (person: (typeof cards)[number]) => {
    const { id, matricule } = person;
    const account = getPatientBackendPatientId(db, id);
    return hits.some(
      (hit) =>
        hit.externalPatientId === id ||
        (hit.source === 'patients' && hit.id === account) ||
        (matricule.length >= 8 && hit.matricule === matricule && compareCards(hit, person) === 'same'),
    );
  };
  const known = hits.map((hit) => ({
    ...hit,
    hasPublicKey: hit.hasPublicKey || usesApp(hit.externalPatientId),
  }));
  return [...known, ...cards.filter((card) => !isKnown(card))];
}

export const firstVisitMarks = (here: DoctorData, appointments: readonly Appointment[]): FirstVisitMarks[] =>
  visitMarks(
    here,
    appointments.map((appointment) => ({ ...appointment, visitor: visitorOf(appointment) })),
  );

interface Visit {
  id: number;
  startAt: string;
  visitor: VisitorIdentity;
}

/** A patient is new unless an invoice or a consultation of his dates from before the appointment's day. */
export function visitMarks(here: DoctorData, all: readonly Visit[]): FirstVisitMarks[] {
  const visits = all.filter(({ visitor }) => visitorKeys(visitor).length);
  if (!visits.length) return [];
  const first = findFirstVisitDates(
    here,
    visits.map(({ visitor }) => visitor),
  );
  return visits.map(({ id, startAt, visitor }) => {
    const day = localDay(new Date(startAt));
    const isNew = (dates: typeof first.doctor) =>
      !visitorKeys(visitor).some((key) => {
        const date = parseMoment(dates.get(key));
        return date && localDay(date) < day;
      });
    return { id, isNewPatient: isNew(first.practice), isNewToDoctor: isNew(first.doctor) };
  });
}

function visitorOf(appointment: Appointment) {
  const { patientSurname: surname, patientFirstName: name } = appointment;
  const matricule = appointment.patientMatricule?.replace(/\D/g, '') ?? '';
  return {
    matricule,
    backendPatientId: appointment.patientId,
    remoteTempId: appointment.patientTempId,
    localPatientId: appointment.externalPatientId,
    fullName: surname && name && `${surname} ${name}`,
    birthDate: appointment.patientBirthDate?.slice(0, 10) || birthDateFromMatricule(matricule),
  };
}

/** For each appointment without a card: the cards that may be its patient's, or else a colleague's card. */
export function cardMatches({ db, doctor }: DoctorData, appointments: readonly Appointment[]) {
  const unlinked = appointments.flatMap(
    ({ id, patientTempId, patientId, externalPatientId, patientPhone, patientMatricule, ...patient }) =>
      (patientTempId || patientId) && !externalPatientId
        ? {
            name: patient.patientFirstName,
            surname: patient.patientSurname,
            maidenName: patient.patientMaidenName,
            id,
            // An app account and a patient without the app may have the same number.
            tempPatientId: id,
            phone: patientPhone,
            matricule: patientMatricule?.replace(/\D/g, ''),
          }
        : [],
  );
  const candidates = matchTempPatientsToPatients(db, unlinked);
  return unlinked.flatMap(({ id, tempPatientId, matricule }) => {
    const tempPatientMatches = candidates.get(tempPatientId) ?? [];
    const otherDoctorMatch =
      matricule && !tempPatientMatches.length ? findMatriculeOwnerInOtherDbs(doctor, matricule) : null;
    return tempPatientMatches.length || otherDoctorMatch ? { id, tempPatientMatches, otherDoctorMatch } : [];
  });
}

/** Finds the card of an appointment's patient by his national number, or else by his names and birth date. */
export function findAppointmentPatientCard(db: Database, appointment: Appointment): number | null {
  const { matricule, fullName, birthDate, backendPatientId } = visitorOf(appointment);
  const given = appointment.patientBirthDate?.slice(0, 10);
  const byNumber = findUniquePatientByMatricule(db, matricule, { birthDate: given, fullName });
  if (byNumber || !fullName || !birthDate) return byNumber;
  const hasRealMatricule = isCheckedRealMatricule(matricule);
  return findPatientByName(db, { fullName, birthDate, backendPatientId, hasRealMatricule });
}

/**
 * Returns this doctor's card of a matricule. If he has none, a colleague's is copied, into the person's card here if there
 * is one without the number.
 */
export function takeOverCard(here: DoctorData, typed: string): { cardId: number; created: boolean } {
  const matricule = typed.replace(/\D/g, '') || refuse('invalid_input', { field: 'externalPatientId' });
  const own = cardOfMatricule(here.db, matricule);
  if (own) return { cardId: own.id, created: false };
  const owner =
    findMatriculeOwnerInOtherDbs(here.doctor, matricule) ?? refuse('agenda_card_not_at_colleagues');
  const card = readCard(databaseOf(owner.doctorCode!), owner.patientId)!;
  const { uuid, updated_at: updatedAt, edited_at: editedAt } = card;
  const { patientId, isNew } = takeCard(here, { ...cardOf(card), uuid, matricule, updatedAt, editedAt });
  return { cardId: patientId, created: isNew };
}
