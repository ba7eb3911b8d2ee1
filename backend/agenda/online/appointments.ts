import { setTimeout as wait } from 'node:timers/promises';
import type { Appointment } from '#shared/agenda/appointment.ts';
import { cardFieldsOfPatient } from '#shared/agenda/patients.ts';
import { asObject } from '#shared/json.ts';
import type { DoctorData } from '../../core/database.ts';
import { onChange } from '../../core/events.ts';
import type * as inputs from '../inputs.ts';
import type { Parsed } from '../inputs.ts';
import { dbToIso } from '../offline/rows.ts';
import { readList } from './fields.ts';
import { liveCardsOf } from './live-cards.ts';
import { readAppointment } from './read-appointment.ts';
import { askOnlineAgenda, hasStatus, unreadable } from './request.ts';

/** The lists that were just read. A page asks for the marks of new patients right after the days themselves. */
const recent = new Map<string, { at: number; list: Promise<Appointment[]> }>();
const RECENT_MS = 2_000;
// The service may have answered before the change.
onChange(({ kind }) => {
  if (['appointments', 'agendaPatients', 'agendaSetup'].includes(kind)) recent.clear();
});

/** Lists a person's appointments and notes that overlap the range, in every status, ordered by start. */
export function listOnlineAppointments(
  here: DoctorData,
  range: Parsed<typeof inputs.range>,
): Promise<Appointment[]> {
  for (const [key, { at }] of recent) if (Date.now() - at > RECENT_MS) recent.delete(key);
  const key = [here.db.file, range.person, range.from, range.to].join();
  const known = recent.get(key);
  if (known) return known.list;
  const list = readTwiceIfEmptied(key, () => readRange(here, range));
  recent.set(key, { at: Date.now(), list });
  list.catch(() => recent.delete(key));
  return list;
}

/** The lists whose last answer wasn't empty. */
const filled = new Set<string>();

/** An empty answer that would wipe a filled list is asked for once more. `key` names the list. */
export async function readTwiceIfEmptied<Item>(key: string, read: () => Promise<Item[]>): Promise<Item[]> {
  let found = await read();
  if (!found.length && filled.delete(key)) {
    await wait(300);
    found = await read();
  }
  if (found.length) filled.add(key);
  return found;
}

async function readRange(
  here: DoctorData,
  { person, from, to }: Parsed<typeof inputs.range>,
): Promise<Appointment[]> {
  const query = { from: dbToIso(from), to: dbToIso(to) };
  const found = readList(
    await askOnlineAgenda(here, `GET appointments/person/${person}`, { query }),
    readAppointment,
  );
  // An appointment that several persons share may name another of them.
  return (await withLiveCards(here, found)).map((each) => ({ ...each, personId: person })).sort(byStart);
}

/** The service isn't told of a deleted card, which has its appointments back once it is restored. */
async function withLiveCards(here: DoctorData, found: readonly Appointment[]): Promise<Appointment[]> {
  const patients = found.map((each) =>
    each.patientId ? { ...each, holder: cardFieldsOfPatient(each) } : each,
  );
  const cards = await liveCardsOf(here, patients);
  return found.map((each, index) => ({ ...each, externalPatientId: cards[index]! }));
}

export async function readOnlineAppointment(here: DoctorData, id: number): Promise<Appointment> {
  return readAppointment(await askOnlineAgenda(here, `GET appointments/${id}`)) ?? unreadable();
}

/** Null if the appointment is gone. `person` and `practice` are for other programs. */
export async function getOnlineAppointmentDetails(here: DoctorData, id: number) {
  const answer = await askOnlineAgenda(here, `GET appointments/${id}`).catch((error) => {
    if (hasStatus(error, 404)) return null;
    throw error;
  });
  const found = readAppointment(answer);
  if (!found) return null;
  const [appointment] = (await withLiveCards(here, [found])) as [Appointment];
  const { name = null, phone = null } = asObject(asObject(answer).practice) as Record<string, string | null>;
  return {
    ...appointment,
    patientLanguage: appointment.patientLanguage || 'fr',
    person: { id: appointment.personId, full_name: appointment.personFullName },
    practice: { name, phone },
  };
}

const byStart = (one: Appointment, other: Appointment) =>
  Date.parse(one.startAt) - Date.parse(other.startAt) || one.id - other.id;

/** Empty where the practice may not see the patient's appointments. */
export async function listOnlinePatientAppointments(
  here: DoctorData,
  source: string,
  id: number,
): Promise<Appointment[]> {
  const answer = await askOnlineAgenda(here, `GET appointments/patient/${source}/${id}`).catch((error) => {
    if (hasStatus(error, 403)) return [];
    throw error;
  });
  return readList(answer, readAppointment).sort(byStart);
}
