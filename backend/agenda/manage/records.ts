/*
 * Reads untyped answers into the shared agenda types, with zod schemas that would rather lose one
 * field than the whole answer. Field readers that end in a catch are put together into record
 * schemas, and rowsOf turns a record schema into a list reader. The id has no fallback on purpose:
 * a bad one fails its record, so a record that is read outside rowsOf fails as a whole.
 */
import { z } from 'zod';
import {
  type AgendaPractice,
  type AvailableDoctorSpeciality,
  accessibilityKeys,
  catalogueName,
  type DoctorProfile,
  type IcsFeedState,
  type PracticeReason,
  type PracticeSpeciality,
} from '#shared/agenda/practice.ts';
import { decodeReasonName, type TranslatedText } from '#shared/agenda/reasons.ts';
import { languages } from '#shared/languages.ts';

/*
 * Readers of what the online agenda answers. A field that is missing or unreadable gets its empty value, and a row
 * without an id is dropped.
 */

const id = z.coerce.number().int().positive();
/**
 * The catch is needed beside nullable, which accepts null but not a missing key or a number.
 */
const line = z.string().nullable().catch(null);
const text = z.string().catch('');
const yes = z.boolean().catch(false);
const coordinate = z.number().nullable().catch(null);

/** A text by language, also where the service keeps it folded into one. */
export const translated = z
  .unknown()
  .optional()
  .transform((given): TranslatedText => {
    // Only a string is decoded. Anything else is taken to be keyed by language already.
    const texts = typeof given === 'string' ? decodeReasonName(given) : given;
    if (!texts || typeof texts !== 'object') return {};
    // Other keys and values that are no text are left out: { fallback: 'Contrôle', id: 7 } becomes
    // { fallback: 'Contrôle' }.
    const known = Object.entries(texts).filter(
      ([key, value]) => typeof value === 'string' && [...languages, 'fallback'].includes(key),
    );
    return Object.fromEntries(known);
  });

const name = z.unknown().optional().transform(catalogueName);

/**
 * Parses each row by itself, so that a bad one cannot fail the list. The ids 4, 'x' and '7' give
 * two rows, 4 and 7, in their order. An answer that is no array gives an empty list.
 */
export const rowsOf = <Row>(row: z.ZodType<Row>) =>
  z
    .array(z.unknown())
    .catch([])
    .transform((rows) =>
      rows.flatMap((each) => {
        const read = row.safeParse(each);
        return read.success ? [read.data] : [];
      }),
    );

const clock = { hour: z.int().min(0).max(23), minute: z.int().min(0).max(59) };
const slot = z.object({
  start_hour: clock.hour,
  start_minute: clock.minute,
  end_hour: clock.hour,
  end_minute: clock.minute,
});
/**
 * Has no fallback of its own: six days, or a single bad slot, fail the whole week. In a practice
 * record the week then becomes null, not a partly filled one.
 */
export const openingHours = z.array(z.array(slot).max(20)).length(7);

const practiceRecord = z.object({
  id,
  practiceName: text,
  phoneNumber: line,
  website: line,
  street: line,
  houseNumber: line,
  postalCode: line,
  city: line,
  country: line,
  addressDetails: translated,
  description: translated,
  latitude: coordinate,
  longitude: coordinate,
  accessibility: rowsOf(z.enum(accessibilityKeys)),
  workingHours: openingHours.nullable().catch(null),
});
/** A list of practices gives the name as `name`. */
export const practice = z.preprocess(
  (given: { name?: string } | null) => ({ practiceName: given?.name, ...given }),
  practiceRecord,
) as unknown as z.ZodType<AgendaPractice>;

export const practiceSpeciality: z.ZodType<PracticeSpeciality> = z.object({
  id,
  specialityId: id,
  doctorSpecialityId: id,
  name,
});
export const availableSpeciality: z.ZodType<AvailableDoctorSpeciality> = z.object({
  doctorSpecialityId: id,
  name,
});
/** The service's specialities or languages, with all that it says of them. */
export const catalogue = rowsOf(z.looseObject({ id }));
export const practicePerson = z.object({ id, fullName: text });

/**
 * Only a bad id fails a reason. An unreadable duration counts as 30 minutes, and patientType and
 * maxPatientsPerSlot pass through unchecked.
 */
export const reason: z.ZodType<PracticeReason> = z.object({
  id,
  reasonName: translated,
  durationMinutes: z.number().catch(30),
  color: line,
  isDefault: yes,
  isPrivate: yes,
  isAutoApprove: yes,
  cancellationHoursBefore: z.number().nullable().catch(null),
  descriptionMessage: translated,
  isAttachmentRequired: yes,
  attachmentRequirements: translated,
  patientType: z.unknown(),
  maxPatientsPerSlot: z.unknown(),
  persons: rowsOf(z.object({ personId: id })),
  specialities: rowsOf(z.object({ id })),
});

/**
 * A description that is no object gives four empty texts, so its parts can be read without a
 * check.
 */
export const doctorProfile: z.ZodType<DoctorProfile> = z.object({
  title: text,
  firstName: text,
  lastName: text,
  email: line,
  acceptsOnlyKnownPatients: yes,
  description: z
    .object({ Common: translated, Awards: translated, Education: translated, Affiliations: translated })
    .catch({ Common: {}, Awards: {}, Education: {}, Affiliations: {} }),
});
export const doctorSpecialities = rowsOf(z.looseObject({ specialityId: id, isPrimary: yes }));
export const doctorLanguages = rowsOf(z.looseObject({ languageId: id }));

export const icsFeed: z.ZodType<IcsFeedState> = z.object({ enabled: yes, url: line });
/**
 * The inner catch serves the field, the outer one an answer that is no object at all, such as
 * null.
 */
export const translations = z.object({ translations: translated.catch({}) }).catch({ translations: {} });
