/*
 * Offers single calls to the booking platform as operations, each with its route, the right it
 * needs and the shape of its input. Control goes from the checked and converted input through
 * `online`, which refuses with 'agenda_not_set_up' unless the doctor's agenda is online, and then
 * to one function of doctena.ts. These handlers keep no state and open no outbox entry themselves.
 * Whoever needs the agenda and the platform changed together goes through mirror.ts instead.
 */
import { z } from 'zod';
import { rowId, shortText } from '../../core/calls/fields.ts';
import type { Call } from '../../core/operation.ts';
import { operation } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { ONLINE_SECONDS } from '../../online/online.ts';
import { instant, newTempPatient } from '../inputs.ts';
import { isDoctorOnline } from '../mode.ts';
import { dbToIso } from '../offline/rows.ts';
import {
  createDoctenaAppointment,
  createDoctenaPatient,
  createDoctenaStub,
  listDoctenaCalendars,
  listDoctenaPractices,
  listDoctenaVisitReasons,
  syncDoctenaPerson,
  updateDoctenaAppointment,
} from './doctena.ts';

/** Runs a call that only an online agenda can answer. */
const online =
  <Input, Answer>(run: (input: Input, call: Call) => Promise<Answer>) =>
  (input: Input, call: Call): Promise<Answer> =>
    isDoctorOnline(call) ? run(input, call) : refuse('agenda_not_set_up');

/**
 * The value must first pass as an instant; only then does `dbToIso` convert it. Where a field
 * below is `time.nullish()`, null or a left-out value skips the conversion, so an update can leave
 * its times open.
 */
const time = instant.transform(dbToIso);
/**
 * Trimming comes after the checks of `shortText`. If nothing is left of the key, the operations
 * for practices and calendars answer with an empty list and send no request.
 */
const apiKey = shortText.transform((typed) => typed.trim());
/**
 * Shared by the real appointment and the stub, so a change here alters both operations. The person
 * and both times are required. The status may be left out but not be null, while the patient
 * fields and the visit reason allow both.
 */
const booking = {
  personId: rowId,
  patientTempId: rowId.nullish(),
  patientId: rowId.nullish(),
  patientName: shortText.nullish(),
  startDatetime: time,
  endDatetime: time,
  visitReasonId: rowId.nullish(),
  status: shortText.optional(),
};

/** Single steps at the outside booking platform. `book-appointment` and `update-appointment` take them by themselves. */
export const doctenaOperations = {
  'doctena-visit-reasons': operation('GET doctena/visit-reasons', {
    needs: 'user',
    seconds: ONLINE_SECONDS,
    input: { practiceId: rowId, calendarId: rowId },
    run: online((place, call) => listDoctenaVisitReasons(call, place)),
  }),
  'create-doctena-patient': operation('POST calendar/create-doctena-patient', {
    once: true,
    needs: 'user',
    seconds: ONLINE_SECONDS,
    input: {
      personId: rowId,
      patient: z.object({ ...newTempPatient, lastName: shortText.nullish() }),
    },
    run: online((input, call) => call.onceOutside(() => createDoctenaPatient(call, input))),
  }),
  'create-doctena-appointment': operation('POST calendar/create-doctena-appointment', {
    needs: 'user',
    seconds: ONLINE_SECONDS,
    input: booking,
    run: online((input, call) => createDoctenaAppointment(call, input)),
  }),
  'create-doctena-stub-appointment': operation('POST calendar/create-doctena-stub-appointment', {
    needs: 'user',
    seconds: ONLINE_SECONDS,
    input: booking,
    run: online(async (input, call) => {
      // The visit reason is taken out of a copy of the answer, so callers of this operation don't
      // receive it; all other fields pass through unchanged.
      const { doctenaVisitReasonId: _, ...booked } = await createDoctenaStub(call, input);
      return booked;
    }),
  }),
  'update-doctena-appointment': operation('PATCH calendar/update-doctena-appointment', {
    needs: 'user',
    seconds: ONLINE_SECONDS,
    input: {
      personId: rowId,
      doctenaAppointmentId: rowId,
      startDatetime: time.nullish(),
      endDatetime: time.nullish(),
      status: shortText.nullish(),
      doctenaPracticeId: rowId.nullish(),
      doctenaCalendarId: rowId.nullish(),
    },
    run: online((change, call) => updateDoctenaAppointment(call, change)),
  }),
  'sync-doctena-person': operation('POST calendar/doctena/sync/:personId', {
    needs: 'user',
    seconds: ONLINE_SECONDS,
    input: { personId: rowId },
    run: online(({ personId }, call) => syncDoctenaPerson(call, personId)),
  }),
  'doctena-practices': operation('GET calendar/doctena/practices', {
    needs: 'settings.access',
    seconds: ONLINE_SECONDS,
    input: { apiKey },
    run: online(async ({ apiKey }, call) => (apiKey ? listDoctenaPractices(call, apiKey) : [])),
  }),
  'doctena-calendars': operation('GET calendar/doctena/calendars', {
    needs: 'settings.access',
    seconds: ONLINE_SECONDS,
    input: { practiceId: rowId, apiKey },
    run: online(async ({ practiceId, apiKey }, call) =>
      apiKey ? listDoctenaCalendars(call, apiKey, practiceId) : [],
    ),
  }),
};
