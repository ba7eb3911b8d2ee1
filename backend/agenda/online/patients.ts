/** The patients of an online agenda: its temporary patients, and the accounts of the patient app. */
import {
  agendaPatientName,
  type CalendarPatientCandidate,
  type PatientHistory,
} from '#shared/agenda/patients.ts';
import { fold } from '#shared/text.ts';
import type { IfLost } from '../../core/calls/if-lost.ts';
import type { DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import {
  dossierLinkFamilyRelations,
  getPatientBackendPatientId,
  readCard,
  setPatientRemoteTempId,
} from '../../patients/patients.ts';
import { isLinkLeaving } from '../accounts/link-state.ts';
import {
  comparePatients,
  fieldsOfLink,
  fieldsOfRow,
  type PatientFields,
  type TempPatient,
} from '../card-fields.ts';
import { tempPatientColumns } from '../inputs.ts';
import { requireCard } from '../offline/temp-patients.ts';
import { listOnlinePatientAppointments } from './appointments.ts';
import { createWithoutKey } from './create-without-key.ts';
import { Fields, readList } from './fields.ts';
import { liveCardsOf } from './live-cards.ts';
import { askOnlineAgenda, hasStatus, unreadable } from './request.ts';

type Changes = Partial<Omit<TempPatient, 'id'>>;

/** For a booking. One of the two is set. */
export interface PatientOfCard {
  /** An account of the patient app. */
  patientId: number | null;
  tempPatientId: number | null;
}

export function readCandidate(answer: unknown): CalendarPatientCandidate | null {
  const from = new Fields(answer);
  const id = from.id('id');
  if (!id) return null;
  const [surname, name, maidenName] = [from.text('surname'), from.text('name'), from.text('maidenName')];
  return {
    source: from.text('source') === 'patients' ? 'patients' : 'patients_temp',
    id,
    name,
    surname,
    maidenName,
    displayName:
      (surname && name && agendaPatientName(surname, name, maidenName)) || (from.text('displayName') ?? ''),
    matricule: from.text('matricule'),
    birthDate: from.day('birthDate'),
    phone: from.text('phone'),
    email: from.text('email'),
    hasPublicKey: from.flag('hasPublicKey'),
    externalPatientId: from.id('externalPatientId'),
  };
}

/** Without a query, it lists the latest patients. */
export async function searchOnlinePatients(here: DoctorData, query: string, limit: number) {
  const answer = await askOnlineAgenda(here, 'GET search/patients', {
    query: { ...(query && { q: query }), limit: String(limit) },
  });
  return withLiveCards(here, readList(answer, readCandidate));
}

async function withLiveCards(here: DoctorData, found: readonly CalendarPatientCandidate[]) {
  const cards = await liveCardsOf(
    here,
    found.map((holder) => ({
      ...(holder.source === 'patients' ? { patientId: holder.id } : { patientTempId: holder.id }),
      externalPatientId: holder.externalPatientId,
      holder,
    })),
  );
  return found.map((each, index) => ({ ...each, externalPatientId: cards[index]! }));
}

/** `isForChange` reads him to change him. */
export async function getOnlineTempPatient(
  here: DoctorData,
  id: number,
  { isForChange }: { isForChange?: true } = {},
): Promise<TempPatient> {
  const from = new Fields(await askOnlineAgenda(here, `GET patients-temp/${id}`, { isForChange }));
  const fields = Object.keys(tempPatientColumns).map((column) => [column, from.text(column)]);
  const known = { patientTempId: id, externalPatientId: from.id('externalPatientId') };
  const birth_date = from.day('birth_date');
  return {
    ...Object.fromEntries(fields),
    birth_date,
    id,
    external_patient_id: (await liveCardsOf(here, [known]))[0]!,
  };
}

export async function getOnlinePatientHistory(
  here: DoctorData,
  { source, id }: { source: 'patients' | 'patients_temp'; id: number },
): Promise<PatientHistory> {
  const path = source === 'patients' ? `patients/${id}` : `patients-temp/${id}`;
  const answer = await askOnlineAgenda(here, `GET ${path}`).catch((error) => {
    if (hasStatus(error, 403, 404)) return null;
    throw error;
  });
  const patient = readCandidate(answer);
  return {
    patient: patient && (await withLiveCards(here, [{ ...patient, source }]))[0]!,
    appointments: await listOnlinePatientAppointments(here, source, id),
  };
}

const MOST_NAMESAKES = 50;

/** Adds a temporary patient. If the answer to an earlier attempt was lost, his card has one already, who is updated. */
export async function addOnlineTempPatient(
  here: DoctorData,
  fields: Changes,
  cardId: number | null,
  doctenaPatientId?: number | null,
): Promise<number> {
  const known = cardId && (await findTempPatientOfCard(here, cardId, fields));
  if (known) {
    await updateOnlineTempPatient(here, known.id, filled(fields));
    return known.id;
  }
  const ids = { external_patient_id: cardId, doctena_patient_id: doctenaPatientId };
  const json = filled({ ...fields, ...ids });
  const create = async (ifLost: IfLost) => {
    const from = new Fields(await askOnlineAgenda(here, 'POST patients-temp', { json, ifLost }));
    announce('agendaPatients', here.doctor);
    return { id: from.id('id') ?? from.of('patient').id('id') ?? unreadable() };
  };
  const listAlike = () => listNamesakes(here, fields);
  return (await (cardId ? create('tell') : createWithoutKey(here, json, { listAlike, create }))).id;
}

/**
 * The agenda's patients who may be the one that was sent: they have no card, and nothing about them differs. None if
 * there are too many to tell a new one.
 */
export async function listNamesakes(here: DoctorData, { surname, name, ...sent }: Changes) {
  const names = [surname, name].filter(Boolean).join(' ');
  const query = { q: names, limit: String(MOST_NAMESAKES) };
  const answer = await askOnlineAgenda(here, 'GET search/patients', { query, isForChange: true });
  const found = readList(answer, readCandidate);
  if (found.length >= MOST_NAMESAKES) return [];
  return found.filter(
    ({ source, externalPatientId, ...hit }) =>
      source === 'patients_temp' &&
      !externalPatientId &&
      fold([hit.surname, hit.name].filter(Boolean).join(' ')) === fold(names) &&
      [
        [hit.birthDate, sent.birth_date],
        [hit.phone, sent.phone],
        [hit.email, sent.email],
      ].every(([known, typed]) => !known || charactersOf(known) === charactersOf(typed)),
  );
}

const charactersOf = (text: string | null | undefined) => fold(text ?? '').replace(/[^a-z\d]/g, '');

/** Writes the fields that are given; null clears one. */
export async function updateOnlineTempPatient(here: DoctorData, id: number, changes: Changes): Promise<void> {
  if (!Object.keys(changes).length) return;
  await askOnlineAgenda(here, `PUT patients-temp/${id}`, { json: changes });
  announcePatient(here);
}

/** His names show in every appointment of his. */
function announcePatient({ doctor }: DoctorData): void {
  announce('agendaPatients', doctor);
  announce('appointments', doctor);
}

const filled = (fields: object) => Object.fromEntries(Object.entries(fields).filter(([, value]) => value));

/** Returns the card's temporary patient, after creating him or bringing him up to date. */
export async function createOnlineTempPatientFromLocal(here: DoctorData, cardId: number): Promise<number> {
  const fields = fieldsOfRow(requireCard(here.db, cardId));
  const known = await findTempPatientOfCard(here, cardId, fields);
  if (known) await updateOnlineTempPatient(here, known.id, fieldsOfLink(known, fields));
  const id = known?.id ?? (await addOnlineTempPatient(here, fields, cardId));
  setPatientRemoteTempId(here.db, cardId, id);
  return id;
}

/**
 * Returns who stands for a card in the agenda: its account in the patient app, or else a temporary patient, who is
 * created or brought up to date.
 */
export async function onlinePatientOfCard(here: DoctorData, cardId: number): Promise<PatientOfCard> {
  const account = requireCard(here.db, cardId).backend_patient_id;
  if (account && (await isInApp(here, account))) return { patientId: account, tempPatientId: null };
  return { patientId: null, tempPatientId: await createOnlineTempPatientFromLocal(here, cardId) };
}

/** He may have left the app since, which his card doesn't know. */
const isInApp = (here: DoctorData, account: number): Promise<boolean> =>
  askOnlineAgenda(here, `GET patients/${account}`).then(
    () => true,
    (error) => {
      if (hasStatus(error, 403, 404)) return false;
      throw error;
    },
  );

export async function inviteOnlineTempPatient(here: DoctorData, id: number, appointmentId: number) {
  const json = { appointmentId };
  const answer = new Fields(
    await askOnlineAgenda(here, `POST patients-temp/${id}/invite`, { json, ifLost: 'tell' }),
  );
  return { success: answer.flag('success'), errorMessage: answer.text('errorMessage') };
}

export const listOnlineLinks = async (here: DoctorData, cardId: number) =>
  readList(await askOnlineAgenda(here, `GET calendar/dossier-links/${cardId}`), (entry) => {
    const patient = readCandidate(entry);
    if (!patient || isLinkLeaving(here, patient, cardId)) return null;
    return { ...patient, blocked: new Fields(entry).flag('blocked') };
  });

/** The card's patients without the app, first the one whom the card names. */
export async function* tempPatientsOfCard(here: DoctorData, cardId: number): AsyncGenerator<TempPatient> {
  const named = readCard(here.db, cardId)?.remote_temp_id;
  const read = (id: number) => getOnlineTempPatient(here, id, { isForChange: true }).catch(nullIfMissing);
  const first = named && (await read(named));
  if (first) yield first;
  for (const { source, id } of await listOnlineLinks(here, cardId)) {
    const patient = source === 'patients_temp' && id !== named && (await read(id));
    // The service may mean the card of another place of the doctor.
    if (patient && patient.external_patient_id === cardId) yield patient;
  }
}

function nullIfMissing(error: unknown): null {
  if (hasStatus(error, 404)) return null;
  throw error;
}

/** A child who was linked to her mother's card by mistake isn't the mother. */
export async function findTempPatientOfCard(here: DoctorData, cardId: number, person: PatientFields) {
  for await (const patient of tempPatientsOfCard(here, cardId))
    if (comparePatients(patient, person) !== 'different') return patient;
  return null;
}

/** An account that only the card knows. The service may refuse to say whose it is. */
async function readAccount(here: DoctorData, id: number): Promise<CalendarPatientCandidate> {
  const { patient } = await getOnlinePatientHistory(here, { source: 'patients', id });
  return patient ?? readCandidate({ source: 'patients', id, displayName: `#${id}` })!;
}

/** Lists the agenda's patients who stand for a card, each with his appointments. */
export async function listOnlineCardLinks(here: DoctorData, cardId: number) {
  const links = await listOnlineLinks(here, cardId);
  const account = getPatientBackendPatientId(here.db, cardId);
  if (account && !links.some(({ source, id }) => source === 'patients' && id === account))
    links.push({ ...(await readAccount(here, account)), blocked: false });
  return Promise.all(
    links.map(async (link) => ({
      ...link,
      /** What the card has through the account, and would lose with it. */
      familyRelations: link.source === 'patients' ? dossierLinkFamilyRelations(here.db, cardId, link.id) : [],
      appointments: await listOnlinePatientAppointments(here, link.source, link.id),
    })),
  );
}
