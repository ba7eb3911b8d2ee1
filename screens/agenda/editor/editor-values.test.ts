/*
 * Pins down the rules by which the editor's values change: which end follows a new reason or
 * start, what an edit sends, whom the patient search offers, and how a colleague's change is
 * merged in. The functions are called directly on plain objects, without rendering an editor. Many
 * of these objects are cast from a few fields, so a function that starts to read another field
 * finds undefined there.
 */
import { expect, test } from 'vitest';
import type { Appointment } from '#shared/agenda/appointment.ts';
import { instantAt } from '#shared/agenda/grid/wall-clock.ts';
import type { CalendarPatientCandidate } from '#shared/agenda/patients.ts';
import type { AppointmentReason } from '#shared/agenda/reasons.ts';
import {
  bookablePatients,
  changesOf,
  newValues,
  shownPatient,
  valuesOf,
  withDefaultReason,
  withLatest,
  withReason,
  withStart,
} from './editor-values.ts';

/**
 * Minutes count from midnight: 540 is 09:00 and 570 is 09:30.
 */
const at = (minute: number, day = '2027-01-04') => instantAt(day, minute);
const slot = { startAt: at(540), endAt: at(570) };
const long = { id: 1, durationMinutes: 45 } as AppointmentReason;
const usual = { id: 2, durationMinutes: 15, isDefault: true } as AppointmentReason;

// The steps build on each other. With "reason", 45 minutes from 540 end at 585, and a start at 550
// moves that to 595. With "length", the 30 minutes stay and 570 becomes 580. With "hand", 570
// stays and only the date follows.
test.each([
  ['reason', at(585), at(595), at(595, '2027-01-11')],
  ['length', at(570), at(580), at(580, '2027-01-11')],
  ['hand', at(570), at(570), at(570, '2027-01-11')],
] as const)('an end by %s, after a new reason, start and day', (endBy, ...ends) => {
  const reasoned = withReason({ ...newValues(slot), endBy }, long);
  const delayed = withStart(reasoned, at(550));
  const postponed = withStart(delayed, at(550, '2027-01-11'));
  expect([reasoned.endAt, delayed.endAt, postponed.endAt]).toEqual(ends);
});

// `usual` wins although `long` is listed first. Its 15 minutes turn the end from 570 into 555,
// while the stored appointment gets the reason but keeps 570.
test('the default reason sets the length of a new appointment only', () => {
  const applied = (isStored: boolean) => withDefaultReason(newValues(slot), [long, usual], isStored);
  expect(applied(false)).toMatchObject({ appointmentReasonId: 2, endAt: at(555) });
  expect(applied(true)).toMatchObject({ appointmentReasonId: 2, endAt: at(570) });
});

test('an edit sends an emptied note and a new patient, and nothing that is unchanged', () => {
  const stored = {
    ...slot,
    appointmentType: 'Arvelo',
    appointmentStatus: 'waiting',
    appointmentReasonId: 2,
    patientId: null,
    patientTempId: 7,
    doctenaVisitReasonId: null,
    doctorNote: 'À jeun',
  } as Appointment;
  expect(changesOf(stored, valuesOf(stored), { patientId: null, patientTempId: 7 })).toEqual({});
  const appUser = { patientId: 8, patientTempId: null };
  // A note of blanks is trimmed to nothing and sent as null, which clears the field.
  expect(changesOf(stored, { ...valuesOf(stored), doctorNote: ' ' }, appUser)).toEqual({
    doctorNote: null,
    ...appUser,
  });
});

test('an appointment that another patient gets shows nothing of the former one', () => {
  const stored = {
    ...{ patientId: 8, patientTempId: null, patientSource: 'patients', externalPatientId: 3 },
    ...{ patientFullName: 'Muster Anna', patientPhone: '621 000 111', patientNote: 'Sonner deux fois' },
  } as Appointment;
  expect(shownPatient(stored, valuesOf(stored).patient)).toEqual({});
  // Both patients have the id 8, so only the source shows that this is another one.
  const other = shownPatient(stored, { source: 'patients_local', id: 8, displayName: 'Thill Paul' });
  expect({ ...stored, ...other }).toMatchObject({
    ...{ patientSource: 'patients_temp', externalPatientId: null },
    ...{ patientFullName: 'Thill Paul', patientPhone: null, patientNote: 'Sonner deux fois' },
  });
});

test('a patient who got the app after his first visits is listed once, and booked with the app', () => {
  // The names are left undefined and so all count as equal, which leaves the card number to decide
  // who is listed twice.
  const found = (...hits: [source: string, id: number, card: number | null, hasPublicKey?: boolean][]) =>
    bookablePatients(
      hits.map(([source, id, externalPatientId, hasPublicKey = true]) => {
        return { source, id, externalPatientId, hasPublicKey } as CalendarPatientCandidate;
      }),
    ).map(({ source, id }) => `${source} ${id}`);
  expect(found(['patients_temp', 7, 3], ['patients_temp', 8, 3])).toEqual(['patients_local 3']);
  // The first hit turns into card 3, which is dropped because the account 501 already stands for
  // that card.
  expect(found(['patients_temp', 7, 3], ['patients', 501, 3])).toEqual(['patients 501']);
  // Without a key and without a double there is no reason to go by the card, so both hits stay as
  // they are.
  expect(found(['patients_temp', 7, 3, false], ['patients_temp', 8, null])).toEqual([
    'patients_temp 7',
    'patients_temp 8',
  ]);
  expect(found(['patients_temp', 7, 3, false], ['patients_temp', 8, 3, false])).toEqual(['patients_local 3']);
});

test('an open editor takes over what a colleague has changed, and keeps what was typed here', () => {
  const before = {
    ...slot,
    ...{ appointmentType: 'Arvelo', appointmentStatus: 'approved', doctorNote: null, patientTempId: 7 },
  } as Appointment;
  const typed = { ...valuesOf(before), doctorNote: 'À jeun', appointmentReasonId: 2 };
  const latest = { ...before, startAt: at(600), endAt: at(630), appointmentStatus: 'rejected' } as const;
  // The times and the status were untouched here and follow the colleague, while the reason and
  // the note were typed and stay.
  expect(withLatest(typed, before, latest)).toEqual({
    ...typed,
    ...{ startAt: at(600), endAt: at(630), appointmentStatus: 'rejected' },
  });
  const noted = { ...before, doctorNote: 'Avec sa fille' };
  expect(withLatest(typed, before, noted).doctorNote).toBe('Avec sa fille\nÀ jeun');
  const urgent = { ...before, doctorNote: 'urgent' };
  const calm = { ...typed, doctorNote: 'Pas urgent' };
  // The colleague's "urgent" also occurs within "Pas urgent", but it says something else and must
  // keep its own line.
  expect(withLatest(calm, before, urgent).doctorNote).toBe('urgent\nPas urgent');
  // Its own save, whose answer was lost, while the user typed on.
  expect(withLatest(calm, before, urgent, { ...typed, doctorNote: 'urgent' }).doctorNote).toBe('Pas urgent');
});
