import { randomUUID } from 'node:crypto';
import { utcMoment } from '#shared/dates.ts';
import { listOf, shortText } from '../../core/calls/fields.ts';
import { getIsServer, heldDoctors, setPractice } from '../../core/data/installation.ts';
import type { DoctorData } from '../../core/database.ts';
import { operation } from '../../core/operation.ts';
import { type Pieces, work } from '../../core/processes/work.ts';
import { databaseOf, otherDoctors } from '../../db/doctor-databases.ts';
import { doctorDisplayName } from '../../db/doctor-name.ts';
import { readSetting, storeSetting } from '../../db/settings.ts';
import {
  extractSecretPublicKeyFromSeed,
  hasDoctorSeed,
  onlineDoctorId,
  pendingAgendaActivations,
} from '../../online/online.ts';
import { replaceRemoteTempIds } from '../../patients/patients.ts';
import { doctorsInMode, listOfflineAgendaDoctors, setCalendarPracticeModeOnAllDbs } from '../mode.ts';
import { finishPendingMoves } from '../offline/move.ts';
import { scheduleCalendarCopyRefresh } from '../online/copy/refresh.ts';
import { transferDoctorAgenda } from './import.ts';
import { hasChangedPatients } from './items.ts';
import { getCalendarTransferStatus, setCalendarTransferStatus } from './progress.ts';

/** By which the service recognises what an interrupted run has sent already. All doctors share it. */
const IMPORT_ID = 'calendarTransferId';
/** The run that closed the offline agenda for writing. */
const RUN = 'calendarTransferRun';

/** What is left to do before a doctor's agenda can move: enter the id and the code, or sign. */
type TransferStep = 'id' | 'sign' | 'ready';

const listTransferDoctors = (here: DoctorData) =>
  listOfflineAgendaDoctors(here).map((each) => ({
    code: each.doctor,
    name: doctorDisplayName(each.db) ?? each.doctor,
    step: stepOf(each),
    appointmentCount: countAppointments(each),
    hasFutureAppointments: hasFutureAppointments(each),
  }));

function stepOf({ db, doctor }: DoctorData): TransferStep {
  if (onlineDoctorId(db) !== null && hasDoctorSeed(db)) return 'ready';
  return pendingAgendaActivations.has(doctor) ? 'sign' : 'id';
}

const countAppointments = ({ db }: DoctorData): number =>
  db.value<number>`SELECT count(*) FROM calendar_appointments`!;

const hasFutureAppointments = ({ db }: DoctorData): boolean =>
  db.get`SELECT 1 FROM calendar_appointments WHERE end_at > ${utcMoment()} AND appointment_type <> 'note'
    AND appointment_status NOT IN ('cancelled', 'rejected')` !== undefined;

type TransferStart =
  | { ok: true }
  | {
      ok: false;
      reason: 'not_server' | 'running' | 'not_offline' | 'empty' | 'future_appointments' | 'not_ready';
    };

/** Starts to move the practice's offline agenda online. The work goes on in the background. */
function startCalendarTransfer(here: DoctorData, excludedCodes: readonly string[]): TransferStart {
  const refused = (reason: (TransferStart & { ok: false })['reason']) => ({ ok: false, reason }) as const;
  if (!getIsServer()) return refused('not_server');
  if (getCalendarTransferStatus().state === 'running') return refused('running');
  endTransferring(here);
  const doctors = doctorsInMode(here, 'offline');
  if (!doctors.length) return refused('not_offline');
  const [excluded, included] = [true, false].map((isExcluded) =>
    doctors.filter(({ doctor }) => excludedCodes.includes(doctor) === isExcluded),
  ) as [DoctorData[], DoctorData[]];
  if (!included.length) return refused('empty');
  if (excluded.some(hasFutureAppointments)) return refused('future_appointments');
  if (included.some((each) => stepOf(each) !== 'ready')) return refused('not_ready');

  const total = included.map(countAppointments).reduce((sum, count) => sum + count, 0);
  setCalendarTransferStatus({ state: 'running', done: 0, total });
  // A shutdown lets the current request end, and puts the agenda back.
  void work('calendar-transfer', null, () => transfer(here, included, total)).catch((error) => {
    console.error('Calendar transfer interrupted:', error);
    const isOnline = endTransferring(here) === 'transferred';
    const { done } = getCalendarTransferStatus();
    setCalendarTransferStatus({ state: isOnline ? 'done' : 'interrupted', done, total });
  });
  return { ok: true };
}

async function* transfer(here: DoctorData, included: DoctorData[], total: number): Pieces {
  const started = utcMoment();
  const run = randomUUID();
  // From now on the offline agenda refuses changes.
  setCalendarPracticeModeOnAllDbs(here, 'offline', 'transferring', ({ db }) => storeSetting(db, RUN, run));
  for (const each of doctorsInMode(here, 'transferring')) finishPendingMoves(each);

  const importId = importIdOf(here);
  const [first] = included as [DoctorData];
  const targetKey = extractSecretPublicKeyFromSeed(first.db) ?? undefined;
  const send = (each: DoctorData, onDone: (appointments: number) => void = () => {}) =>
    transferDoctorAgenda(each, {
      importId,
      targetKey: each === first ? undefined : targetKey,
      onDone,
    });
  const addToProgress = (appointments: number) => {
    const done = Math.min(getCalendarTransferStatus().done + appointments, total);
    setCalendarTransferStatus({ state: 'running', done, total });
  };
  const practice = yield* send(first, addToProgress);
  for (const each of included.slice(1)) yield* send(each, addToProgress);
  for (;;) {
    const changed = included.find(({ db }) => hasChangedPatients(db, started));
    if (!changed) break;
    yield* send(changed);
  }

  if (practice) setPractice(practice);
  goOnline(here);
  setCalendarTransferStatus({ state: 'done', done: total, total });
  scheduleCalendarCopyRefresh(0);
}

function importIdOf(here: DoctorData): string {
  const all = [here, ...otherDoctors(here.doctor)];
  const known = all.map(({ db }) => readSetting(db, IMPORT_ID)).find(Boolean) ?? randomUUID();
  for (const { db } of all) storeSetting(db, IMPORT_ID, known);
  return known;
}

/**
 * Each database changes to the online ids and to the new mode at once. The patients of a doctor who stayed behind aren't
 * online: there, their ids would be other people's.
 */
const goOnline = (here: DoctorData): void =>
  setCalendarPracticeModeOnAllDbs(here, 'transferring', 'transferred', ({ db }) => {
    const patients = db.all<{ id: number; online: number | null }>`
      SELECT id, nullif(backend_id, 0) AS online FROM calendar_temp_patients
      LEFT JOIN calendar_transfer_map ON kind = 'temp_patient' AND local_id = id`;
    replaceRemoteTempIds(db, new Map(patients.map(({ id, online }) => [id, online])));
  });

/**
 * Ends a run that was interrupted. The agenda goes back to the practice server, unless everything was online already
 * and the first databases had changed over: then the others follow. It returns the new mode if there was such a run.
 */
function endTransferring(here: DoctorData): 'offline' | 'transferred' | null {
  try {
    const [waiting] = doctorsInMode(here, 'transferring');
    if (!waiting) return null;
    const runOf = ({ db }: DoctorData) => readSetting(db, RUN);
    if (doctorsInMode(here, 'transferred').some((each) => runOf(each) === runOf(waiting))) {
      goOnline(here);
      return 'transferred';
    }
    setCalendarPracticeModeOnAllDbs(here, 'transferring', 'offline');
    return 'offline';
  } catch (error) {
    console.error('Calendar transfer: agenda not set back offline:', error);
    return null;
  }
}

/** Called at start: the last run of the application may have ended during a transfer. */
export function recoverInterruptedCalendarTransfer(): void {
  for (const doctor of heldDoctors()) {
    try {
      if (endTransferring({ doctor, db: databaseOf(doctor) }) === 'offline')
        setCalendarTransferStatus({ state: 'interrupted', done: 0, total: 0 });
    } catch {
      // His database can't be opened now. Starting a transfer sets the agenda back too.
    }
  }
}

export const transferOperations = {
  'list-transfer-doctors': operation('GET calendar/transfer/doctors', {
    needs: 'settings.access',
    others: true,
    reads: ['agendaMode', 'appointments', 'agreements', 'settings'],
    run: (_, call) => listTransferDoctors(call),
  }),
  'start-calendar-transfer': operation('POST calendar/transfer', {
    needs: 'settings.access',
    others: true,
    input: { excludedCodes: listOf(shortText, 1000).default([]) },
    run: ({ excludedCodes }, call) => startCalendarTransfer(call, excludedCodes),
  }),
};
