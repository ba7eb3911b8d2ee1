/*
 * Reads the records behind an agenda's setup: persons, visit reasons, note types, working hours
 * and their exceptions. Each reader takes one record of an answer and gives null if a required
 * value is missing. Updates of persons and reasons start from what these readers return and send
 * most of it back to the service, so a default or a field added here can end up in a stored
 * record.
 */
import type { CalendarPerson, WorkingHours, WorkingHoursException } from '#shared/agenda/persons.ts';
import type { AppointmentReason, NoteType } from '#shared/agenda/reasons.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { Fields } from './fields.ts';

/** The Doctena key stays behind: a page only learns that there is one. */
export const personReader =
  (doctorCode: DoctorCode) =>
  (answer: unknown): CalendarPerson | null => {
    const from = new Fields(answer);
    const id = from.id('id');
    if (!id) return null;
    // Without a name, person 7 is shown as "#7". A role other than 2, or none, reads as 1.
    // updateOnlinePerson strips doctorCode, practiceName and hasDoctenaKey before it sends the
    // rest; a new field that the service shouldn't receive must be stripped there too.
    return {
      id,
      name: from.text('name', 'fullName') ?? `#${id}`,
      doctorCode,
      role: (from.number('role') ?? from.number('roleId')) === 2 ? 2 : 1,
      isSelectableAsParent: from.flag('isSelectableAsParent'),
      isSelectableAsChild: from.flag('isSelectableAsChild'),
      showSchoolHolidays: from.flag('showSchoolHolidays'),
      practiceId: from.id('practiceId') ?? 0,
      practiceName: from.text('practiceName'),
      isSearchable: from.flag('isSearchable'),
      searchReasonId: from.id('searchReasonId'),
      bookingAllowedUntilDate: from.day('bookingAllowedUntilDate'),
      message: from.translated('message', 'messageJson'),
      doctenaPracticeId: from.id('doctenaPracticeId'),
      doctenaCalendarId: from.id('doctenaCalendarId'),
      hasDoctenaKey: from.flag('hasDoctenaApiKey') || from.text('doctenaApiKey') !== null,
    };
  };

export function readReason(answer: unknown): AppointmentReason | null {
  const from = new Fields(answer);
  const id = from.id('id');
  if (!id) return null;
  const persons = from.list('persons').map((person) => new Fields(person).id('personId', 'id'));
  // A duration of 0 becomes 30 as well, because || is used and not ??. Persons without a usable id
  // are dropped. patientType and maxPatientsPerSlot are passed on unread, so an edit returns them
  // as they came.
  return {
    id,
    reasonName: from.translated('reasonName', 'name'),
    durationMinutes: from.number('durationMinutes') || 30,
    color: from.color('color'),
    isDefault: from.flag('isDefault'),
    persons: persons.flatMap((personId) => (personId ? { personId } : [])),
    isPrivate: from.flag('isPrivate'),
    isAutoApprove: from.flag('isAutoApprove'),
    cancellationHoursBefore: from.number('cancellationHoursBefore'),
    descriptionMessage: from.translated('descriptionMessage'),
    isAttachmentRequired: from.flag('isAttachmentRequired'),
    attachmentRequirements: from.translated('attachmentRequirements'),
    patientType: from.value('patientType'),
    maxPatientsPerSlot: from.value('maxPatientsPerSlot'),
  };
}

export function readNoteType(answer: unknown): NoteType | null {
  const from = new Fields(answer);
  const [id, name] = [from.id('id'), from.text('name')];
  if (!id || !name) return null;
  return {
    id,
    name,
    color: from.color('color'),
    sortOrder: from.number('sortOrder') ?? 0,
    usageCount: from.number('usageCount') ?? 0,
  };
}

export function readWorkingHours(answer: unknown): WorkingHours | null {
  const from = new Fields(answer);
  const [id, dayOfWeek] = [from.id('id'), from.id('dayOfWeek')];
  const [startTime, endTime] = [from.text('startTime'), from.text('endTime')];
  // A dayOfWeek of 0 counts as missing, and the row is dropped.
  if (!id || !dayOfWeek || !startTime || !endTime) return null;
  // Times get seconds if they have none: "08:30" has 5 characters and is filled up to 8 as
  // "08:30:00", while "08:30:00" stays as it is.
  return { id, dayOfWeek, startTime: startTime.padEnd(8, ':00'), endTime: endTime.padEnd(8, ':00') };
}

export function readException(answer: unknown): WorkingHoursException | null {
  const from = new Fields(answer);
  const [id, startAt, endAt] = [from.id('id'), from.instant('startAt'), from.instant('endAt')];
  if (!id || !startAt || !endAt) return null;
  // Only the exact word 'available' opens the hours; an unknown or missing status reads as
  // 'unavailable'.
  return { id, status: from.text('status') === 'available' ? 'available' : 'unavailable', startAt, endAt };
}
