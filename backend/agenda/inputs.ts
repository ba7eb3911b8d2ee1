import { z } from 'zod';
import { appointmentStatuses } from '#shared/agenda/appointment.ts';
import { reasonDisplayText } from '#shared/agenda/reasons.ts';
import { isDay, utcMoment } from '#shared/dates.ts';
import { languages } from '#shared/languages.ts';
import { day, flag, listOf, oneOf, rowId, shortText, whole } from '../core/calls/fields.ts';

/** What a data function gets for an operation's input fields. */
export type Parsed<Shape extends z.ZodRawShape> = z.output<z.ZodObject<Shape>>;

/** An ISO 8601 date and time with its time zone, converted to the databases' UTC format. */
export const instant = z.iso
  .datetime({ offset: true })
  .refine((typed) => typed >= '1900' && typed < '9000')
  .transform((typed) => utcMoment(new Date(typed)));

/** A text that stays as it is when absent, and is cleared by null or blanks. */
const clearable = (schema: z.ZodString) =>
  schema
    .transform((typed) => typed.trim() || null)
    .nullable()
    .optional();
const line = clearable(shortText);
const note = clearable(z.string().max(20_000));
const name = z.string().trim().min(1).max(200);
/** Only hexadecimal colours and plain names: the value ends up in styles and printed pages. */
export const color = clearable(z.string().regex(/^(#[\da-f]{3,8}|[a-z]{0,20})$/i));
const status = oneOf(...appointmentStatuses);

const typedText = z.string().max(20_000);
/** A text by language. */
export const translatedText = z
  .object({ fr: typedText, de: typedText, en: typedText, lb: typedText, fallback: z.enum(languages) })
  .partial();

/** The same as an edit sends it: null for what was removed. */
export const editedText = z.object({
  fr: typedText.nullish(),
  de: typedText.nullish(),
  en: typedText.nullish(),
  lb: typedText.nullish(),
  fallback: z.enum(languages).nullish(),
});

export const range = { person: rowId, from: instant, to: instant };

export const personChanges = {
  name: name.optional(),
  role: z.literal([1, 2]).optional(),
  isSelectableAsParent: flag.optional(),
  isSelectableAsChild: flag.optional(),
  showSchoolHolidays: flag.optional(),
  // The online agenda's fields, which an offline one ignores.
  practiceId: rowId.optional(),
  isSearchable: flag.optional(),
  searchReasonId: rowId.nullish(),
  bookingAllowedUntilDate: day.nullish(),
  message: translatedText.optional(),
};
export const newPerson = { ...personChanges, name };

const time = z
  .string()
  .trim()
  .regex(/^(([01]\d|2[0-3]):[0-5]\d(:[0-5]\d)?|24:00(:00)?)$/)
  .transform((typed) => typed.padEnd(8, ':00'));
export const hours = { dayOfWeek: z.int().min(1).max(7), startTime: time, endTime: time };
export const exception = { status: oneOf('available', 'unavailable'), startAt: instant, endAt: instant };

const typedName = z.string().trim().max(200);
const reasonName = z
  .union([
    name,
    z
      .object({ fr: typedName, de: typedName, en: typedName, lb: typedName, fallback: z.enum(languages) })
      .partial(),
  ])
  .refine((texts) => reasonDisplayText(texts, 'fr') !== '');
/** What the online agenda adds to a reason. */
export const bookingRules = {
  isPrivate: flag,
  isAutoApprove: flag,
  cancellationHoursBefore: z.int().min(0).max(10_000).nullable(),
  descriptionMessage: translatedText,
  isAttachmentRequired: flag,
  attachmentRequirements: translatedText,
  patientType: z.unknown(),
  maxPatientsPerSlot: z.unknown(),
};
export const reasonChanges = {
  ...z.object(bookingRules).partial().shape,
  reasonName: reasonName.optional(),
  durationMinutes: z.int().min(1).max(1440).optional(),
  color,
  isDefault: flag.optional(),
  personIds: listOf(rowId, 1000).optional(),
};
export const newReason = { ...reasonChanges, reasonName };

export const noteTypeChanges = { name: name.optional(), color, sortOrder: whole.optional() };
export const newNoteType = { ...noteTypeChanges, name };

const entry = {
  personId: rowId.optional(),
  /** For an entry that several persons share. */
  personIds: listOf(rowId, 100).optional(),
  startDatetime: instant,
  /** By default, the start plus the reason's duration. */
  endDatetime: instant.nullish(),
  appointmentType: oneOf('Arvelo', 'doctena', 'note').optional(),
  appointmentStatus: status.optional(),
  reasonId: rowId.nullish(),
  patientId: rowId.nullish(),
  patientIds: listOf(whole, 100).optional(),
  patientTempId: rowId.nullish(),
  doctorNote: note,
  noteText: note,
  noteTypeId: rowId.nullish(),
  /** For the online agenda, as the next five. */
  patientSource: oneOf('patients', 'patients_temp').nullish(),
  patientFullName: shortText.nullish(),
  doctenaPracticeId: rowId.nullish(),
  doctenaCalendarId: rowId.nullish(),
  doctenaAppointmentId: rowId.nullish(),
  doctenaVisitReasonId: rowId.nullish(),
};
export type NewEntry = Parsed<typeof entry>;

export const booking = {
  ...entry,
  status: status.optional(),
  /** Invites a patient who doesn't use the patient app yet. Online only. */
  sendInvite: flag.optional(),
  /** An existing appointment to link this one to. */
  parentId: rowId.nullish(),
  parentAppointmentId: rowId.nullish(),
  /** A new appointment to link this one to. */
  parent: z.object(entry).nullish(),
  /** The idempotency key: a retry with the same key books nothing more. */
  requestKey: z.string().min(1).max(100).nullish(),
};

/** A reference that stays as it is when absent, and is cleared by null or an empty text. */
const reference = z.union([z.literal('').transform(() => null), rowId]).nullish();

export const appointmentChanges = {
  start_at: instant.optional(),
  end_at: instant.optional(),
  appointment_status: status.optional(),
  appointment_reason_id: rowId.nullish(),
  patient_id: reference,
  patient_temp_id: reference,
  doctor_note: note,
  patient_note: note,
  doctena_patient_note: note,
  note_text: note,
  note_type_id: rowId.nullish(),
  /** Online only. */
  doctena_visit_reason_id: rowId.nullish(),
  parent_id: reference,
};

/** The times are checked by the move itself, which answers its refusals as a result. */
export const move = {
  id: whole,
  fromPersonId: whole.default(0),
  toPersonId: whole.default(0),
  startAt: shortText.nullish(),
  endAt: shortText.nullish(),
  /** Absent keeps the reason; null clears it. */
  appointmentReasonId: rowId.nullish(),
  /** Whether the online agenda tells the patient. */
  notifyPatient: flag.default(true),
  targetDoctorCode: shortText.nullish(),
};

const birthDate = line.refine((typed) => !typed || isDay(typed.slice(0, 10)), 'Not a date');
const contact = { title: line, surname: line, name: line, matricule: line, sex: line, language: line };
const reach = { phone: line, email: line, city: line, country: line, insurance: line };

/** A new patient, with the field names of a card. */
export const newTempPatient = {
  ...contact,
  ...reach,
  maidenName: line,
  birthDate,
  address: line,
  houseNumber: line,
  postalCode: line,
  additionalPhone: line,
  additionalInsurance: line,
};

/** The same fields by their column names. */
export const tempPatientColumns = {
  ...contact,
  ...reach,
  maiden_name: line,
  birth_date: birthDate,
  street: line,
  house_number: line,
  postal_code: line,
  additional_phone: line,
  additional_insurance: line,
};

export const link = {
  id: rowId,
  externalPatientId: rowId.nullish(),
  /** `copyFromMatricule` takes the card over from a colleague first. */
  options: z
    .object({
      copyFromMatricule: shortText.nullish(),
      verified: flag.optional(),
      /** The card's other account in the patient app, which the user agreed to replace. */
      replacedBackendPatientId: rowId.nullish(),
    })
    .optional(),
};
