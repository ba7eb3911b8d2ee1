/*
 * Declares the operations with which a doctor manages practices, reasons, specialities, languages
 * and profile in the online agenda. `manageCall` turns a route and a few options into an operation
 * that forwards the call to the same path of the service and parses the answer. Edits first read
 * the stored record, merge the changes into it and send the result; creations are guarded against
 * doubling. The input fields, the body builders and the refusals above the tables serve those
 * declarations, and the doctor's own reasons reuse the operations of `agendaCalls` under other
 * routes.
 */
import { z } from 'zod';
import { accessibilityKeys, type DescriptionPart, descriptionParts } from '#shared/agenda/practice.ts';
import { encodeReasonName, type TranslatedText } from '#shared/agenda/reasons.ts';
import { hasText } from '#shared/agenda/translated-text.ts';
import type { Fields } from '#shared/changes.ts';
import { asArray, asObject } from '#shared/json.ts';
import { languages } from '#shared/languages.ts';
import { editInput, mergeEdit } from '../../core/calls/edit.ts';
import { filled, flag, listOf, oneOf, rowId, shortText } from '../../core/calls/fields.ts';
import type { IfLost } from '../../core/calls/if-lost.ts';
import { announce } from '../../core/events.ts';
import { type Call, type HttpRoute, type Operation, operation, withStored } from '../../core/operation.ts';
import { type Refusal, refuse } from '../../core/refusal.ts';
import { agendaCalls } from '../calls.ts';
import { bookingRules, color, editedText, type Parsed, translatedText } from '../inputs.ts';
import { isDoctorOnline } from '../mode.ts';
import { createWithoutKey } from '../online/create-without-key.ts';
import { askOnlineAgenda } from '../online/request.ts';
import { isNamedAlike, wholeEdits } from '../online/setup.ts';
import { editOf, mergeChoices, mergeSpecialities } from './edits.ts';
import * as records from './records.ts';

/**
 * A POST may not be repeated blindly. `manageCall` excludes these routes from its plain form, so
 * declaring one without `creates` or `ifLost` doesn't type-check.
 */
type Creating = `POST ${string}`;

interface ManageCall<Shape extends z.ZodRawShape, Answer> {
  input?: Shape;
  /** Reads what the service answers. */
  answer: z.ZodType<Answer>;
  /** The body, if it isn't the input without the ids of the path. */
  body?(input: Parsed<Shape>): object;
  /** For an edit: returns the fields to send, from what the same path answers now. */
  edit?(stored: unknown, input: Fields & z.input<z.ZodObject<typeof editInput>>): Fields;
  /** Where the service expects the whole record: the fields that go back with an edit, as they came. */
  whole?: object;
  status?: 201 | 204;
  /**
   * How long the service may take, 30 seconds unless declared. The operation itself gets five
   * more, so that the request times out first and its failure can still be answered.
   */
  seconds?: number;
  /**
   * The call creates a row of the list that the same path answers, which a repetition after a lost answer must not double.
   * It says whether a row of the list may be what was sent.
   */
  creates?(row: NoInfer<Answer>, sent: object): boolean;
  /** For any other POST. */
  ifLost?: IfLost;
}

/** Declares a call that the online agenda answers itself, at the same route. */
function manageCall<Answer, Shape extends z.ZodRawShape = Record<never, never>>(
  ...[route, declared]:
    | [Exclude<HttpRoute, Creating>, ManageCall<Shape, Answer>]
    | [HttpRoute, ManageCall<Shape, Answer> & ({ creates: unknown } | { ifLost: IfLost })]
): Operation<Shape, Answer> {
  const { answer, body, edit, whole = {}, creates, ifLost = 'tell', seconds = 30, ...declaration } = declared;
  const [method, path] = route.split(' ') as ['GET' | 'POST' | 'PUT' | 'DELETE', string];
  // A POST that changes nothing, such as a translation, declares `ifLost: 'read'`. It is then
  // treated like a GET and announces no change.
  const isRead = method === 'GET' || ifLost === 'read';
  return operation<Answer, Shape>(route, {
    ...declaration,
    ...(creates && { once: true }),
    needs: 'settings.access',
    ...(method === 'GET' && { reads: ['agendaSetup', 'agendaMode'] }),
    refusals: refusalsOf(path),
    seconds: seconds + 5,
    run(input, call) {
      const run = () => send(input, call);
      if (creates) return call.onceOutside(run);
      // Reading, merging and sending form one run under this key. Edits of a practice share the
      // practice's id, and edits of the profile, which have no practice, use the doctor's.
      const { practiceId = call.doctor } = input as { practiceId?: number };
      return edit ? wholeEdits.run(practiceId, run) : run();
    },
  });

  // Fills the path, works out the body and asks the service. An edit reads the record before it
  // writes, and a creation goes through `createWithoutKey`; any other call is a single request.
  async function send(input: Parsed<Shape>, call: Call): Promise<Answer> {
    if (!isDoctorOnline(call)) refuse('agenda_not_set_up');
    // A copy, because filling the path takes the ids out of it: with practice 4 and reason 7 the
    // path ends in `practices/4/reasons/7`, and neither id remains for the body. This has to come
    // before `edit`, which would otherwise take the ids for changed fields. `body` gets the
    // untouched input, ids included.
    const rest: Record<string, unknown> = { ...input };
    const place = path.replace(/:(\w+)/g, (_, name: string) => {
      const value = String(rest[name]);
      delete rest[name];
      return encodeURIComponent(value);
    });
    const stored = edit && (await askOnlineAgenda(call, `GET ${place}`, { isForChange: true }));
    const changes = edit?.(stored, rest);
    // If the merge leaves nothing to change, the stored record is the answer: nothing is written
    // or announced.
    if (changes && !Object.keys(changes).length) return answer.parse(stored);
    // The changes come last so that they win over the stored values. The spread is shallow: a
    // changed `description` replaces the stored one entirely, so `edit` must return it complete.
    const edited = changes && { ...fieldsOf(stored, whole), ...changes };
    // A merged edit goes before a declared `body`, and the input without its path ids is the
    // fallback. GET and DELETE send no body.
    const json = method === 'GET' || method === 'DELETE' ? undefined : (edited ?? body?.(input) ?? rest);
    const ask = async (ifLost: IfLost) => {
      const request = { json, timeoutMs: seconds * 1000, ifLost };
      const answered = await askOnlineAgenda(call, `${method} ${place}`, request);
      // Announced before the answer is parsed: the service has accepted the change by then, even
      // if its answer turns out to be unreadable.
      if (!isRead) announce('agendaSetup', call.doctor);
      return answer.parse(answered) as Answer & { id: number };
    };
    if (!creates) return ask(isRead ? 'read' : ifLost);
    return createWithoutKey(
      call,
      { place, json },
      {
        // Looks for rows that may be the one sent, in the list at the same path. Rows are parsed
        // first, so `creates` compares the readable form of a row with the body as it was sent,
        // for a reason with its texts already folded.
        async listAlike() {
          const rows = asArray(await askOnlineAgenda(call, `GET ${place}`, { isForChange: true }));
          return rows
            .map((row) => answer.parse(row) as Answer & { id: number })
            .filter((row) => creates(row, json!));
        },
        create: ask,
      },
    );
  }
}

/**
 * Picks from the stored record the fields that an edit has to send back. Only the keys of `fields`
 * matter here. A field the record lacks is left out, while a stored null is kept and goes back as
 * null.
 */
function fieldsOf(stored: unknown, fields: object): Fields {
  const record = asObject(stored);
  // A practice is answered with its name as `name`.
  const known: Fields = { practiceName: record.name, ...record };
  // For example, a record with the name `Cabinet`, a null website and no city gives `practiceName`
  // and `website`, but no `city`.
  return Object.fromEntries(
    Object.keys(fields).flatMap((field) => (known[field] === undefined ? [] : [[field, known[field]]])),
  );
}

/** Other programs expect these words for an id that can't be one. */
function refusalsOf(path: string) {
  // The order matters: a path with `/reasons/:id` also contains `/:id` and would get the wrong
  // words if that were asked first.
  const ids = path.includes('/reasons/:id')
    ? 'reason'
    : path.includes('/:id')
      ? 'practice or speciality'
      : 'practice';
  // Rewords only invalid input in an id of the path or in `doctorSpecialityId`; undefined leaves
  // any other refusal as it is. The word depends on the path, not on the field, so a wrong
  // `practiceId` in a reason's path is also called a reason identifier.
  return ({ code, detail: { field } }: Refusal) => {
    if (code !== 'invalid_input') return undefined;
    const wrong = field === 'doctorSpecialityId' ? 'doctor speciality' : path.includes(`:${field}`) && ids;
    return wrong ? ([400, { error: `Invalid ${wrong} identifier` }] as const) : undefined;
  };
}

const ids = listOf(rowId, 1000);
/** An empty text is sent as null. */
const line = shortText.transform((typed) => typed.trim() || null).nullable();
const web = line
  .transform((typed) => (typed && !/^[a-z]+:/i.test(typed) ? `https://${typed}` : typed))
  .refine((typed) => !typed || /^https?:\/\/\S+$/i.test(typed), 'Not a web address');
/**
 * For calls whose answer carries nothing of use: whatever the service returns, the caller gets
 * null.
 */
const nothing = z.unknown().transform(() => null);

/**
 * Used twice: as the input of an edit, where each field may be missing, and as the list of fields
 * that go back with it. A field added here is therefore both accepted and returned to the service.
 */
const practiceFields = {
  practiceName: filled,
  phoneNumber: line,
  website: web,
  street: line,
  houseNumber: line,
  postalCode: line,
  city: line,
  country: line,
  addressDetails: editedText,
  description: editedText,
  latitude: z.number().min(-90).max(90).nullable(),
  longitude: z.number().min(-180).max(180).nullable(),
  accessibility: listOf(z.enum(accessibilityKeys), accessibilityKeys.length),
  workingHours: records.openingHours,
};

/**
 * Unlike those of a practice, these fields aren't made optional for an update, so a reason is sent
 * whole each time. Its name needs a text in at least one language.
 */
const reasonFields = {
  reasonName: translatedText.refine((name) => hasText(name)),
  durationMinutes: z.int().min(5).max(1440),
  color,
  isDefault: flag,
  ...bookingRules,
};

/** A practice's reason keeps its name and its requirements each folded into one text. */
function foldReason({ practiceId: _, id: __, ...reason }: Record<string, unknown>) {
  // The ids are taken out above because `body` receives the whole input. Requirements without any
  // text go out as null rather than as a folded empty text.
  const requirements = reason.attachmentRequirements as TranslatedText;
  return {
    ...reason,
    reasonName: encodeReasonName(reason.reasonName as TranslatedText),
    attachmentRequirements: hasText(requirements) ? encodeReasonName(requirements) : null,
  };
}

const practiceId = rowId;
const id = rowId;

/**
 * Declared apart from the table because the update of a reason also runs it, to find the stored
 * reason among the rows of the practice.
 */
const practiceReasons = manageCall('GET calendar/manage/practices/:practiceId/reasons', {
  input: { practiceId },
  answer: records.rowsOf(records.reason),
});

const practiceCalls = {
  'agenda-practices': manageCall('GET calendar/practices', { answer: records.rowsOf(records.practice) }),
  'agenda-practice': manageCall('GET calendar/manage/practices/:practiceId', {
    input: { practiceId },
    answer: records.practice,
  }),
  'update-agenda-practice': manageCall('PUT calendar/manage/practices/:practiceId', {
    input: { practiceId, ...z.object(practiceFields).partial().shape, ...editInput },
    // Parsing gives the record as our pages know it. `editOf` compares that with the raw record,
    // which is how a word such as `lift` survives an edit of the accessibility list.
    edit: (stored, changes) => editOf(stored, records.practice.parse(stored), changes),
    whole: practiceFields,
    answer: records.practice,
  }),
  'agenda-practice-staff': manageCall('GET calendar/manage/practices/:practiceId/persons', {
    input: { practiceId },
    answer: records.rowsOf(records.practicePerson),
  }),

  'practice-reasons': practiceReasons,
  'add-practice-reason': manageCall('POST calendar/manage/practices/:practiceId/reasons', {
    creates: isNamedAlike,
    status: 201,
    input: { practiceId, ...reasonFields },
    body: foldReason,
    answer: records.reason,
  }),
  'update-practice-reason': withStored(
    manageCall('PUT calendar/manage/practices/:practiceId/reasons/:id', {
      input: { practiceId, id, ...reasonFields },
      body: foldReason,
      answer: records.reason,
    }),
    async ({ practiceId, id }, call) =>
      (await practiceReasons.run({ practiceId }, call)).find((reason) => reason.id === id),
  ),
  'delete-practice-reason': manageCall('DELETE calendar/manage/practices/:practiceId/reasons/:id', {
    status: 204,
    input: { practiceId, id },
    answer: nothing,
  }),
  'update-practice-reason-persons': manageCall(
    'PUT calendar/manage/practices/:practiceId/reasons/:id/persons',
    { input: { practiceId, id, personIds: ids }, answer: nothing },
  ),
  'update-practice-reason-specialities': manageCall(
    'PUT calendar/manage/practices/:practiceId/reasons/:id/specialities',
    { input: { practiceId, id, practiceSpecialityIds: ids }, answer: nothing },
  ),

  'practice-specialities': manageCall('GET calendar/manage/practices/:practiceId/specialities', {
    input: { practiceId },
    answer: records.rowsOf(records.practiceSpeciality),
  }),
  'available-practice-specialities': manageCall(
    'GET calendar/manage/practices/:practiceId/available-doctor-specialities',
    { input: { practiceId }, answer: records.rowsOf(records.availableSpeciality) },
  ),
  'add-practice-speciality': manageCall('POST calendar/manage/practices/:practiceId/specialities', {
    ifLost: 'tell',
    status: 201,
    input: { practiceId, doctorSpecialityId: id },
    answer: z.unknown(),
  }),
  'delete-practice-speciality': manageCall('DELETE calendar/manage/practices/:practiceId/specialities/:id', {
    status: 204,
    input: { practiceId, id },
    answer: nothing,
  }),
  'update-practice-specialities': manageCall('PUT calendar/manage/practices/:practiceId/specialities', {
    input: { practiceId, doctorSpecialityIds: ids.optional(), specialityIds: ids.optional() },
    // Callers may use either name, and `doctorSpecialityIds` wins if both are given. With neither,
    // an empty list is sent.
    body: ({ doctorSpecialityIds, specialityIds }) => ({
      doctorSpecialityIds: doctorSpecialityIds ?? specialityIds ?? [],
    }),
    answer: z.unknown(),
  }),
};

const profileFields = {
  title: filled,
  firstName: shortText,
  lastName: shortText,
  email: line.refine((typed) => !typed || /^\S+@\S+\.\S+$/.test(typed), 'Not an e-mail address'),
  acceptsOnlyKnownPatients: flag,
  description: z.partialRecord(z.enum(descriptionParts), editedText),
};

const speciality = z.object({ specialityId: rowId, isPrimary: flag });

const doctorCalls = {
  'agenda-doctor': manageCall('GET calendar/manage/doctor', { answer: records.doctorProfile }),
  'update-agenda-doctor': manageCall('PUT calendar/manage/doctor', {
    input: { ...z.object(profileFields).partial().shape, ...editInput },
    // Merges like a practice's edit and then removes the parts of the description that have lost
    // their last text. Without a changed description there is nothing to tidy, and the stored one
    // goes back through `whole`.
    edit(stored, changes) {
      const { description, ...profile } = editOf(stored, records.doctorProfile.parse(stored), changes);
      if (!description) return profile;
      // `Awards` with its only text set to null comes out of the merge as an empty object and is
      // dropped here. Parts that our pages don't know are kept even if they look empty.
      const isCleared = (part: string) =>
        descriptionParts.includes(part as DescriptionPart) && !hasText(description[part as DescriptionPart]);
      const kept = Object.entries(description).filter(([part]) => !isCleared(part));
      return { ...profile, description: Object.fromEntries(kept) };
    },
    whole: profileFields,
    answer: nothing,
  }),
  'agenda-doctor-specialities': manageCall('GET calendar/manage/doctor/specialities', {
    answer: records.doctorSpecialities,
  }),
  'update-agenda-doctor-specialities': manageCall('PUT calendar/manage/doctor/specialities', {
    input: {
      specialities: listOf(speciality, 200).optional(),
      specialityIds: listOf(speciality, 200).optional(),
      ...editInput,
    },
    edit(stored, { specialities, specialityIds, base }) {
      // Reduced to the two fields that the input has, so that other details of a stored row don't
      // count as a difference in the merge.
      const read = records.doctorSpecialities
        .parse(stored)
        .map(({ specialityId, isPrimary }) => ({ specialityId, isPrimary }));
      // Both names hold the same kind of list. If neither is given, a base means that this field
      // wasn't edited, and undefined leaves it alone; without a base, the missing list means an
      // empty choice.
      const wanted = specialities ?? specialityIds ?? (base ? undefined : []);
      return mergeEdit({ specialities: read }, { specialities: wanted, base }, mergeSpecialities);
    },
    answer: z.unknown(),
  }),
  'agenda-doctor-languages': manageCall('GET calendar/manage/doctor/languages', {
    answer: records.doctorLanguages,
  }),
  'update-agenda-doctor-languages': manageCall('PUT calendar/manage/doctor/languages', {
    input: { languageIds: ids.optional(), ...editInput },
    // Follows the same rule for a missing list as the specialities. Merging by id keeps what
    // another person added meanwhile: [1, 2, 3] stored and [2] wanted from [1, 2] gives [2, 3].
    edit(stored, { languageIds, base }) {
      const read = records.doctorLanguages.parse(stored).map(({ languageId }) => languageId);
      const wanted = languageIds ?? (base ? undefined : []);
      return mergeEdit({ languageIds: read }, { languageIds: wanted, base }, mergeChoices);
    },
    answer: z.unknown(),
  }),
  'agenda-doctor-persons': manageCall('GET calendar/manage/doctor/persons', {
    answer: records.rowsOf(records.practicePerson),
  }),
  'agenda-specialities': manageCall('GET calendar/manage/specialities', { answer: records.catalogue }),
  'agenda-languages': manageCall('GET calendar/manage/languages', { answer: records.catalogue }),

  /** Anybody who knows the feed's address reads the agenda, so it is shown only with this right. */
  'ics-sharing': manageCall('GET calendar/manage/ics-feed', { answer: records.icsFeed }),
  'regenerate-ics-sharing': manageCall('POST calendar/manage/ics-feed/regenerate', {
    ifLost: 'repeat',
    answer: records.icsFeed,
  }),
  'revoke-ics-sharing': manageCall('DELETE calendar/manage/ics-feed', { answer: records.icsFeed }),

  'translate-agenda-text': manageCall('POST calendar/translate', {
    ifLost: 'read',
    seconds: 120,
    input: {
      text: filled,
      sourceLanguage: oneOf(...languages),
      // Other programs send languages of their own, and blank ones.
      targetLanguages: listOf(shortText, 100)
        .optional()
        .transform((given) => {
          // [`de`, blank] becomes [`de`]. If no name is left, the result is undefined and not an
          // empty list, so the field disappears from the JSON body as if it hadn't been given.
          const named = given?.map((each) => each.trim()).filter(Boolean);
          return named?.length ? named : undefined;
        }),
    },
    answer: records.translations,
  }),
};

/**
 * These operations are spread into the routes below, so input and behaviour stay those of the
 * originals, and a change there applies here too. Only the route, the status and the wording for a
 * wrong id differ.
 */
const {
  'agenda-reasons': list,
  'add-agenda-reason': add,
  'update-agenda-reason': update,
  'delete-agenda-reason': remove,
} = agendaCalls;

/** The doctor's reasons at the addresses where other programs expect them. */
const reasonRoutes = {
  'manage-doctor-reasons': { ...list, route: 'GET calendar/manage/doctor/reasons' as const },
  'add-doctor-reason': {
    ...add,
    route: 'POST calendar/manage/doctor/reasons' as const,
    status: 201 as const,
  },
  'update-doctor-reason': {
    ...update,
    refusals: refusalsOf('/reasons/:id'),
    route: 'PUT calendar/manage/doctor/reasons/:id' as const,
  },
  'update-doctor-reason-persons': {
    ...update,
    refusals: refusalsOf('/reasons/:id'),
    route: 'PUT calendar/manage/doctor/reasons/:id/persons' as const,
  },
  'delete-doctor-reason': {
    ...remove,
    refusals: refusalsOf('/reasons/:id'),
    route: 'DELETE calendar/manage/doctor/reasons/:id' as const,
    status: 204 as const,
  },
};

export const manageOperations = { ...practiceCalls, ...doctorCalls, ...reasonRoutes };
