/*
 * Gathers the agenda's operations into one table, from the tables of the subfolders and from those
 * defined here. A request reaches `run` with its parsed input and a call, which stands for one
 * doctor and his database. Where an answer concerns several doctors, `run` asks each through the
 * call and merges what comes back, and the operations here that do so carry `others: true`. The
 * mode of the doctors involved then decides whether the online or the offline agenda does the
 * work.
 */
import type { MoveResult } from '#shared/agenda/appointment.ts';
import { byName, type CalendarPerson } from '#shared/agenda/persons.ts';
import type { CalendarPracticeStatus, OnlinePractice } from '#shared/agenda/status.ts';
import { flag, listOf, oneOf, rowId, shortText } from '../core/calls/fields.ts';
import { getIsClient, getPractice, setPractice } from '../core/data/installation.ts';
import { type Call, operation } from '../core/operation.ts';
import { Refusal } from '../core/refusal.ts';
import { databaseOf, heldColleagues } from '../db/doctor-databases.ts';
import { readSetting, writeSetting } from '../db/settings.ts';
import { ONLINE_SECONDS } from '../online/online.ts';
import { accountOperations } from './accounts/operations.ts';
import { activationOperations } from './activation.ts';
import { agendaCalls } from './calls.ts';
import { doctenaOperations } from './doctena/operations.ts';
import { feedAddressOperations } from './ics/address.ts';
import { icsQueueOperation } from './ics/queue.ts';
import { move, type Parsed } from './inputs.ts';
import { mapOperations } from './manage/map.ts';
import { manageOperations } from './manage/operations.ts';
import { practice, rowsOf } from './manage/records.ts';
import {
  chooseOfflineAgenda,
  getCalendarPracticeStatus,
  getDoctorCalendarMode,
  getDoctorRegistrationStatus,
  isDoctorOnline,
} from './mode.ts';
import { offlineMoveAppointmentToPerson, refusedMove } from './offline/move.ts';
import { getCalendarConnection } from './online/copy/doctors.ts';
import { onlineMoveAppointmentToPerson } from './online/move.ts';
import { getPracticesByDoctorIds, listPublicPracticePersons } from './online/practices.ts';
import { transferOperations } from './transfer/transfer.ts';
import { viewStateOperations } from './view-state.ts';
import { waitingOperations } from './waiting/operations.ts';

/**
 * The key comes with the request and goes straight to the settings, so this list is what keeps
 * these operations from reading or writing other settings.
 */
const fastInvoiceKey = oneOf(
  'calendarPracticeQueueViewFastInvoiceType',
  'calendarDoctorQueueViewFastInvoiceType',
);
const PRACTICE_BUTTONS = 'calendarPracticeQueueViewPaymentButtonsType';
const buttonsType = oneOf('topCnsCodes', 'prefactures');

/**
 * Each person keeps his fields and gets some of them a second time under snake_case names. One
 * with `practiceId` 12 gets `offline_agenda` 0, one without a practice gets 1. The doctors who
 * couldn't be asked are dropped here.
 */
const practicePersonRows = async (call: Call) =>
  (await listPracticePersons(call)).persons.map((person) => ({
    ...person,
    full_name: person.name,
    doctor_code: person.doctorCode,
    offline_agenda: person.practiceId ? 0 : 1,
  }));

/**
 * It has a name of its own because it is also asked of other doctors: to find those who are
 * online, and by a move, to see whether the user has access to the target doctor.
 */
const getOnlineDoctorId = operation('GET calendar/settings/doctor-external-id', {
  needs: 'user',
  reads: 'agendaMode',
  run: (_, call) => ({ doctorExternalId: getDoctorRegistrationStatus(call, false).doctorExternalId }),
});

const listPracticesOfDoctors = operation('POST calendar/practices/by-doctors', {
  needs: 'user',
  seconds: ONLINE_SECONDS,
  input: { doctorIds: listOf(rowId, 1000) },
  // Without doctors the online agenda isn't asked at all. Its answer is parsed, so a row of
  // another shape fails here and not in the caller.
  run: async ({ doctorIds }) =>
    doctorIds.length ? rowsOf(practice).parse(await getPracticesByDoctorIds(doctorIds)) : [],
});

const practiceStatus = operation('GET calendar/practice-mode', {
  needs: 'token',
  reads: 'agendaMode',
  run: (_, call): CalendarPracticeStatus => ({
    ...getCalendarPracticeStatus(call),
    connection: getCalendarConnection(),
  }),
});

/** A workstation shows the practice that its server shows since the agenda moved online, until it has a choice of its own. */
async function practiceOfServer(call: Call): Promise<OnlinePractice | null> {
  // Null leaves the caller without a chosen practice, and it then shows the persons of all
  // practices.
  if (!getIsClient()) return null;
  const { answers } = await call.ofPractice(practiceStatus, {});
  // The first answer that names a practice wins. It is stored before the caller has checked that
  // one of the listed persons works there.
  const taken = answers.find(({ answer }) => answer.practice)?.answer.practice ?? null;
  if (taken) setPractice(taken);
  return taken;
}

/**
 * A later entry replaces an earlier one of the same name without an error, so a name must be
 * unique across all the tables spread here.
 */
export const agendaOperations = {
  ...agendaCalls,
  ...accountOperations,
  ...activationOperations,
  ...transferOperations,
  ...manageOperations,
  ...mapOperations,
  ...viewStateOperations,
  ...doctenaOperations,
  ...feedAddressOperations,
  ...waitingOperations,
  'ics-queue': icsQueueOperation,

  'agenda-practice-status': practiceStatus,
  'agenda-registration': operation('GET calendar/settings/doctor-registration', {
    needs: 'user',
    reads: ['agendaMode', 'settings', 'installation'],
    input: { openCalendar: flag.default(false) },
    run: ({ openCalendar }, call) => getDoctorRegistrationStatus(call, openCalendar),
  }),
  'choose-offline-agenda': operation('POST calendar/practice-mode/offline', {
    needs: 'settings.access',
    run: (_, call) => chooseOfflineAgenda(call),
  }),

  /** The practice at the online agenda that this computer shows. */
  'set-practice': operation('desktop', {
    needs: 'settings.access',
    input: { practiceId: rowId, practiceName: shortText.nullable() },
    run: (practice) => setPractice(practice),
  }),

  /**
   * The persons of every doctor to whom the user has access, on whichever server. If they work in several practices of
   * the online agenda, only those of the chosen one.
   */
  'agenda-practice-persons': operation('desktop', {
    needs: 'delegated',
    others: true,
    reads: ['agendaSetup', 'agendaMode', 'installation', 'session'],
    async run(_, call) {
      const { persons, failed } = await listPracticePersons(call);
      // `?? []` leaves out persons without a practice, so offline agendas don't count as one to
      // choose. If there are only such persons, the server isn't asked for its practice either.
      const practiceIds = new Set(persons.flatMap(({ practiceId }) => practiceId ?? []));
      const chosen = getPractice() ?? (practiceIds.size ? await practiceOfServer(call) : null);
      // A choice in which none of the listed persons works counts as none. With persons in
      // practices 4 and 9 and one offline, choosing 4 shows those of 4 and the offline one, while
      // a stored 7 gives `practice` null and shows everybody.
      const practice = chosen && practiceIds.has(chosen.practiceId) ? chosen : null;
      const isShown = ({ practiceId }: CalendarPerson) => !practiceId || practiceId === practice?.practiceId;
      return {
        persons: practice ? persons.filter(isShown) : persons,
        failed,
        practice,
        canChoosePractice: practiceIds.size > 1,
      };
    },
  }),
  /** The practices of the online agenda in which the doctors work. */
  'agenda-own-practices': operation('desktop', {
    needs: 'delegated',
    others: true,
    reads: 'agendaMode',
    async run(_, call) {
      // Two rounds: every doctor is first asked for his id at the online agenda, and those without
      // one drop out. A single request for all the remaining ids then goes to the first of these
      // doctors. If none is left, the list is empty.
      const { answers } = await call.ofPractice(getOnlineDoctorId, {});
      const online = answers.filter(({ answer }) => answer.doctorExternalId);
      const doctorIds = online.map(({ answer }) => Number(answer.doctorExternalId));
      // Only the practice server is sure to reach the online agenda.
      return online[0] ? call.ask(listPracticesOfDoctors, { doctorIds }, online[0].doctor) : [];
    },
  }),
  'agenda-offline-practice-persons': operation('GET calendar/offline-practice-persons', {
    needs: 'user',
    others: true,
    run: (_, call) => practicePersonRows(call),
  }),
  /** An offline agenda is a single practice, whatever id is asked for. */
  'agenda-persons-of-practice': operation('GET calendar/practices/:practiceId/persons', {
    needs: 'user',
    seconds: ONLINE_SECONDS,
    others: true,
    input: { practiceId: rowId },
    // The mode of the caller's own doctor decides, whatever that of his colleagues. The rows of
    // the two branches needn't have the same fields, hence the loose type.
    run: ({ practiceId }, call): Promise<object[]> =>
      isDoctorOnline(call) ? listPublicPracticePersons(practiceId) : practicePersonRows(call),
  }),
  'agenda-public-practice-persons': operation('GET calendar/public-practice-persons/:practiceId', {
    needs: 'user',
    seconds: ONLINE_SECONDS,
    input: { practiceId: rowId },
    run: ({ practiceId }) => listPublicPracticePersons(practiceId),
  }),
  'agenda-practices-of-doctors': listPracticesOfDoctors,
  'agenda-doctor-id': getOnlineDoctorId,
  'move-appointment': operation('PUT calendar/appointments/:id/person', {
    needs: 'user',
    seconds: ONLINE_SECONDS,
    others: true,
    input: move,
    run: moveAppointmentToPerson,
  }),

  'get-queue-fast-invoice-type': operation('GET calendar/settings/fast-invoice-type', {
    needs: 'user',
    reads: 'settings',
    input: { key: fastInvoiceKey },
    run: ({ key }, { db }) => ({ key, value: readSetting(db, key) }),
  }),
  'save-queue-fast-invoice-type': operation('PUT calendar/settings/fast-invoice-type', {
    needs: 'settings.access',
    input: { key: fastInvoiceKey, value: shortText.nullable() },
    run: ({ key, value }, { db, doctor }) => writeSetting(db, doctor, key, value),
  }),
  'get-queue-payment-buttons': operation('GET calendar/settings/payment-buttons', {
    needs: 'user',
    reads: 'settings',
    input: { key: oneOf(PRACTICE_BUTTONS, 'calendarDoctorQueueViewPaymentButtonsType') },
    // Only the practice's key is looked up. A missing or unknown value there becomes 'prefactures'
    // through `catch`, while the doctor's key gets 'topCnsCodes' without a look at the settings.
    run: ({ key }, { db }) => ({
      key,
      value: buttonsType
        .catch('prefactures')
        .parse(key === PRACTICE_BUTTONS ? readSetting(db, key) : 'topCnsCodes'),
    }),
  }),
  'save-queue-payment-buttons': operation('PUT calendar/settings/payment-buttons', {
    needs: 'settings.access',
    input: { value: buttonsType },
    // The input has no key, since the practice's setting is the only one that the reading
    // operation looks up.
    run: ({ value }, { db, doctor }) => writeSetting(db, doctor, PRACTICE_BUTTONS, value),
  }),
};

/**
 * `failed` names the doctors who couldn't be asked. One who has no agenda isn't among them. The online agenda may list a
 * person for several doctors of a practice. He is then the first one's, who is the caller's own doctor.
 */
async function listPracticePersons(call: Call) {
  const { answers, failed } = await call.ofPractice(agendaCalls['agenda-persons'], {});
  // A map keeps the last value set for a key, so the list is reversed to let the first doctor win.
  // If the caller's doctor and a colleague both list person 5, the colleague's entry is set first
  // and then overwritten. The sort by name makes up for the reversed order.
  const persons = answers.flatMap(({ answer }) => answer).reverse();
  return {
    persons: [...new Map(persons.map((person) => [person.id, person])).values()].sort(byName),
    failed: failed.filter(({ code }) => code !== 'agenda_not_set_up'),
  };
}

/** A move to another doctor needs the user's access to both, and both databases on this computer. */
async function moveAppointmentToPerson(input: Parsed<typeof move>, call: Call): Promise<MoveResult> {
  // One test for three ids: with 12, 0 and 4 the smallest is 0, and the move is refused.
  if (Math.min(input.id, input.fromPersonId, input.toPersonId) <= 0) return refusedMove('person_required');
  // `||` and not `??`, so that a blank code also means a move within the caller's own agenda.
  const code = input.targetDoctorCode?.trim() || call.doctor;
  // The code from the request is only compared. What goes on to `databaseOf` is a code from this
  // list, so a doctor who isn't held here never gets that far.
  const doctor = [call.doctor, ...heldColleagues(call.doctor)].find((each) => each === code);
  if (!doctor) return refusedMove('target_doctor_not_on_server');
  try {
    // Any call that needs a user of that doctor, and no answer of the online agenda.
    if (doctor !== call.doctor) await call.ask(getOnlineDoctorId, {}, doctor);
  } catch (error) {
    // A refusal by the other doctor becomes an ordinary answer of the move. Errors of other kinds
    // and refusals whose code starts with `database_` are thrown on, or they would be reported as
    // missing access.
    if (!(error instanceof Refusal) || error.code.startsWith('database_')) throw error;
    return refusedMove('target_doctor_unauthorized');
  }
  // It has the two fields of a call that the mode functions need, so that they can be run on both
  // sides alike.
  const target = { doctor, db: databaseOf(doctor) };
  const modes = [call, target].map(getDoctorCalendarMode);
  // This comes before the choice of a path, so a transfer on either side stops the move whatever
  // the mode of the other.
  if (modes.includes('transferring')) return refusedMove('calendar_transferring');
  const online = [call, target].map(isDoctorOnline);
  // Both online or both offline can be moved. One online and one offline is refused on the next
  // line, so what remains has no online side, and the last check lets only two 'offline' modes
  // through.
  if (online.every(Boolean)) return onlineMoveAppointmentToPerson(call, target, input);
  if (online.some(Boolean)) return refusedMove('target_doctor_not_on_server');
  if (modes.some((mode) => mode !== 'offline')) return refusedMove('not_found');
  return offlineMoveAppointmentToPerson(call, target, input);
}
