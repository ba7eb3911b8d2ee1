/*
 * Serves what a doctor arranges before appointments can be booked: practices, persons, reasons,
 * note types and hours. Two helpers turn a table into routes, one for rows that belong to a doctor
 * and one for rows that belong to one of his persons, and both look rows up by id and owner
 * together. The tables are arrays of the backend that the appointment routes use too, so rows are
 * changed in place and arrays are spliced, not replaced. `openAgenda` supplies the first practice,
 * person and reason that the rest builds on.
 */
import { json } from '../harness.ts';
import type { AgendaRow, Backend, RegisteredDoctor } from './backend.ts';
import { bodyOf, forSignedDoctors, type Routes, refusal } from './routes.ts';

/**
 * Ids from a path are text and those in rows are numbers. What can't be read as a number becomes 0
 * and not NaN.
 */
export const idOf = (text: string | number | undefined): number => Number(text) || 0;
/**
 * A row of another doctor is treated like one that doesn't exist, so callers answer 404 in both
 * cases and needn't compare owners themselves.
 */
export const ownRow = (
  table: AgendaRow[],
  id: string | number | undefined,
  { id: doctorId }: RegisteredDoctor,
) => table.find((row) => row.id === idOf(id) && row.doctorId === doctorId);

/**
 * Spreading this copies the top level only, so persons made from it share one `message` object.
 * Replace that object in a row and don't change it in place.
 */
export const emptyPerson = {
  ...{
    role: 1,
    message: {},
    showSchoolHolidays: false,
    isSelectableAsParent: false,
    isSelectableAsChild: false,
  },
  ...{ isSearchable: false, searchReasonId: null, bookingAllowedUntilDate: null },
  ...{ doctenaPracticeId: null, doctenaCalendarId: null, doctenaApiKey: null },
};
/**
 * The nested objects and the `personIds` list are shared between rows in the same way, so a new
 * reason is given a list of its own.
 */
export const emptyReason = {
  ...{ descriptionMessage: {}, durationMinutes: 30, color: null, isDefault: false, isPrivate: false },
  ...{ isAutoApprove: false, isAttachmentRequired: false, attachmentRequirements: {} },
  ...{
    cancellationHoursBefore: null,
    patientType: null,
    maxPatientsPerSlot: null,
    personIds: [] as number[],
  },
};

const openFrom = (start_hour: number, end_hour: number) => ({
  start_hour,
  start_minute: 0,
  end_hour,
  end_minute: 0,
});
/**
 * A full day is two spans, 8 to 12 and 14 to 18, so the break is simply the time that no span
 * covers.
 */
const [halfDay, fullDay] = [[openFrom(8, 12)], [openFrom(8, 12), openFrom(14, 18)]];

/** What the demo's doctors have told their patients already. */
const samplePractice = {
  ...{ street: 'rue de la Démonstration', houseNumber: '3', postalCode: '9000', city: 'Ettelbruck' },
  ...{ country: 'Luxembourg', latitude: 49.8475, longitude: 6.1042, phoneNumber: '27 11 22 33' },
  website: 'https://cabinet.example',
  addressDetails: { fr: 'Au deuxième étage.', de: 'Im zweiten Stock.', fallback: 'fr' },
  description: { fr: 'Cabinet d’exemple : il n’existe pas.', fallback: 'fr' },
  accessibility: ['elevator', 'parking'],
  workingHours: [fullDay, fullDay, halfDay, fullDay, fullDay, [], []],
};

/**
 * Gives a doctor what the service creates at his activation: a practice, which he shares with the earlier doctors, a
 * person and a reason.
 */
export function openAgenda(backend: Backend, { id: doctorId, name }: RegisteredDoctor) {
  // Only the first doctor creates a practice. Those after him get a person and a reason of their
  // own at that same practice.
  const { practices, persons, reasons } = backend.agenda;
  if (!practices.length) {
    // Without history this is false, and spreading false adds nothing. The sample has no `name` or
    // `phone`, so it adds to those two fields and doesn't replace them.
    const known = backend.hasHistory && samplePractice;
    practices.push({ id: backend.nextId(), doctorId, name: 'Cabinet Exemple', phone: '27112233', ...known });
  }
  const practiceId = practices[0]!.id;
  const person: AgendaRow = {
    ...emptyPerson,
    ...{ id: backend.nextId(), doctorId, practiceId, name, isSelectableAsParent: true },
  };
  // The person must be made first, because the reason lists that person's new id.
  const reason: AgendaRow = {
    ...emptyReason,
    ...{ id: backend.nextId(), doctorId, reasonName: { fr: 'Consultation', fallback: 'fr' } },
    ...{ color: '#3b82f6', isDefault: true, personIds: [person.id] },
  };
  persons.push(person);
  reasons.push(reason);
  // These are the stored rows and not copies, so a change to them shows in the agenda.
  return { practice: practices[0]!, person, reason };
}

/** Practices, persons, their hours, reasons and note types. */
export function agendaSetupRoutes(backend: Backend): Routes {
  const { practices, persons, reasons, noteTypes, workingHours, exceptions, appointments } = backend.agenda;
  // Turns the stored list of ids into objects: `personIds` [4, 7] is answered as two `persons`,
  // each with `isMain` true.
  const reasonAnswer = ({ personIds, ...reason }: AgendaRow) => ({
    ...reason,
    persons: personIds.map((personId: number) => ({ personId, isMain: true })),
  });
  // The practice's name is looked up for each answer, so a renamed practice shows at once.
  const personAnswer = (person: AgendaRow) => ({
    ...person,
    practiceName: practices.find(({ id }) => id === person.practiceId)?.name ?? null,
    hasDoctenaApiKey: Boolean(person.doctenaApiKey),
  });
  // The count is taken from the appointments each time and isn't stored, so it can't go stale.
  const noteTypeAnswer = (type: AgendaRow) => ({
    ...type,
    usageCount: appointments.filter(({ note_type_id }) => note_type_id === type.id).length,
  });

  const routes: Routes = {
    'GET /calendar/practices': (_, doctor) => {
      // A shared practice carries the id of the doctor who was first, so the others find it only
      // through their own persons.
      const own = persons
        .filter(({ doctorId }) => doctorId === doctor!.id)
        .map(({ practiceId }) => practiceId);
      return json(practices.filter(({ id, doctorId }) => doctorId === doctor!.id || own.includes(id)));
    },

    ...rowRoutes(backend, {
      path: '/calendar/appointment-persons',
      table: persons,
      answer: personAnswer,
      // True means refusal, the opposite of `isValid` for the hours below. The name must hold more
      // than spaces and the role must be 1 or 2.
      check: ({ name, role }) => !name?.trim() || ![1, 2].includes(role),
      // The practice of a first person is the doctor's own.
      empty: (doctor) => ({
        ...emptyPerson,
        practiceId: persons.find(({ doctorId }) => doctorId === doctor.id)?.practiceId ?? practices[0]?.id,
      }),
      // Appointments refer to persons by id, so a person who has any, even a cancelled one, stays.
      // Without one, the result is false and the deletion goes on.
      keep: ({ id, name }) =>
        appointments.some(({ person_ids }) => person_ids.includes(id)) &&
        refusal(400, `HAS_APPOINTMENTS:${name}`),
    }),
    'GET /calendar/appointment-persons/:id'({ params }, doctor) {
      const row = ownRow(persons, params.id, doctor!);
      if (!row) return refusal(404, 'Not found', 'not_found');
      // The key is in the list only.
      const { doctenaApiKey, ...person } = personAnswer(row) as AgendaRow;
      return json(person);
    },
    ...rowRoutes(backend, {
      path: '/calendar/manage/doctor/reasons',
      table: reasons,
      answer: reasonAnswer,
      // The negated comparison also refuses a missing duration and one that isn't a number,
      // besides zero and less.
      check: ({ reasonName, durationMinutes }) => !reasonName || !(durationMinutes > 0),
      // Unless the request brings its own `personIds`, a new reason is offered by all persons the
      // doctor has at that moment.
      empty: (doctor) => ({
        ...emptyReason,
        personIds: persons.filter(({ doctorId }) => doctorId === doctor.id).map(({ id }) => id),
      }),
    }),
    ...rowRoutes(backend, {
      path: '/calendar/manage/doctor/note-types',
      table: noteTypes,
      answer: noteTypeAnswer,
      check: ({ name }) => !name?.trim(),
      takesParts: true,
      empty: () => ({ color: null, sortOrder: 0 }),
      onRemoved({ id }) {
        // Notes of a removed type go with it, so none is left pointing to a missing type. The
        // array is refilled in place because other code holds the same one.
        const others = appointments.filter(({ note_type_id }) => note_type_id !== id);
        appointments.splice(0, appointments.length, ...others);
      },
    }),
    'PUT /calendar/manage/doctor/reasons/:id/persons'(request, doctor) {
      const reason = ownRow(reasons, request.params.id, doctor!);
      if (!reason) return refusal(404, 'Appointment reason not found', 'not_found');
      const { personIds } = bodyOf(request);
      // Ids that aren't persons of this doctor are dropped without an error: with only person 4
      // his, [4, 99] is stored as [4].
      reason.personIds = personIds.filter((id: number) => ownRow(persons, id, doctor!));
      return json(reasonAnswer(reason));
    },
    'GET /calendar/manage/doctor/persons': (_, doctor) =>
      json(persons.filter(({ doctorId }) => doctorId === doctor!.id).map(personAnswer)),
    'GET /search/appointment-reasons/person/:id'({ params }, doctor) {
      const person = ownRow(persons, params.id, doctor!);
      if (!person) return refusal(404, 'Appointment person not found', 'person_not_found');
      return json(reasons.filter(({ personIds }) => personIds.includes(person.id)).map(reasonAnswer));
    },

    ...personRowRoutes('working-hours', workingHours, (hours) => hours.startTime < hours.endTime),
    ...personRowRoutes(
      'working-hours-exceptions',
      exceptions,
      ({ startAt, endAt }) => Date.parse(startAt) < Date.parse(endAt),
    ),
  };

  /** The rows that belong to a person. A PUT without an id replaces them all. */
  function personRowRoutes(name: string, table: AgendaRow[], isValid: (row: AgendaRow) => boolean): Routes {
    const path = `/calendar/persons/:person/${name}`;
    const ofPerson = (id: number) => table.filter(({ personId }) => personId === id);
    const add = (personId: number, doctorId: number, fields: object) => {
      // The ids come after the sent fields, so a body can't choose its own id, doctor or person.
      const row = { ...fields, id: backend.nextId(), doctorId, personId } as AgendaRow;
      if (isValid(row)) table.push(row);
      return isValid(row) ? json(row) : refusal(400, 'The end must be after the start', 'invalid_time');
    };
    // The row must be in the table, since `indexOf` would otherwise give -1 and the last row would
    // be cut out. Callers have just found it there.
    const remove = (row: AgendaRow) => table.splice(table.indexOf(row), 1);
    const known: Routes = {
      [`GET ${path}`]: ({ params }) => json(ofPerson(idOf(params.person))),
      [`POST ${path}`]: (request, doctor) => add(idOf(request.params.person), doctor!.id, bodyOf(request)),
      [`PUT ${path}`](request, doctor) {
        const personId = idOf(request.params.person);
        // `ofPerson` returns a new array, so removing rows from the table doesn't disturb the
        // loop.
        ofPerson(personId).forEach(remove);
        // The answer of each `add` is dropped: a row with wrong times is left out, and the list
        // returned shows what was stored.
        for (const row of bodyOf(request)) add(personId, doctor!.id, row);
        return json(ofPerson(personId));
      },
      [`PUT ${path}/:id`](request, doctor) {
        const row = ownRow(table, request.params.id, doctor!);
        // The change is tried on a copy, so a refused one leaves the stored row as it was.
        const changed = row && { ...row, ...bodyOf(request) };
        if (!row) return refusal(404, 'Not found', 'not_found');
        if (!isValid(changed)) return refusal(400, 'The end must be after the start', 'invalid_time');
        return json(Object.assign(row, changed));
      },
      [`DELETE ${path}/:id`]({ params }, doctor) {
        const row = ownRow(table, params.id, doctor!);
        if (!row) return refusal(404, 'Not found', 'not_found');
        remove(row);
        return json(null);
      },
    };
    // Wraps each route in one check that the person in the path belongs to the doctor, so the
    // handlers above needn't repeat it.
    return Object.fromEntries(
      Object.entries(known).map(([route, answer]) => [
        route,
        (request, doctor) =>
          ownRow(persons, request.params.person, doctor!)
            ? answer(request, doctor)
            : refusal(404, 'Appointment person not found', 'person_not_found'),
      ]),
    );
  }

  // None of these uses a doctor, so they stay outside the wrapper that the other routes get, and
  // they cover the persons of all doctors.
  const publicRoutes: Routes = {
    'GET /health/db': () => json({ ok: true }),
    'GET /practices/:id/persons': ({ params }) =>
      json(
        persons
          .filter(({ practiceId }) => practiceId === idOf(params.id))
          .map((person) => ({
            id: person.id,
            full_name: person.name,
            doctor_id: person.doctorId,
            practice_id: person.practiceId,
            doctena_practice_id: person.doctenaPracticeId,
            doctena_calendar_id: person.doctenaCalendarId,
          })),
      ),
    'POST /practices/by-doctors'(request) {
      // Ids may arrive as text or as numbers. Several persons at one practice still yield it once,
      // because the filter runs over the practices.
      const wanted: number[] = bodyOf(request).doctorIds.map(Number);
      const ids = persons.filter(({ doctorId }) => wanted.includes(doctorId)).map((each) => each.practiceId);
      return json(practices.filter(({ id }) => ids.includes(id)));
    },
  };
  return { ...publicRoutes, ...forSignedDoctors(routes) };
}

/**
 * What `rowRoutes` needs to know about a table to serve it. The optional members change how rows
 * are updated and deleted.
 */
interface Rows {
  path: string;
  table: AgendaRow[];
  answer(row: AgendaRow): unknown;
  /** Whether required fields are missing. */
  check(row: AgendaRow): boolean;
  /** A change may hold some of the fields only. */
  takesParts?: true;
  /**
   * Called anew for each POST, so the defaults can depend on the doctor's rows at that moment.
   */
  empty(doctor: RegisteredDoctor): object;
  /** Refuses a deletion. */
  keep?(row: AgendaRow): ReturnType<typeof refusal> | false;
  /**
   * Runs once the row has left the table, for whatever else has to go with it.
   */
  onRemoved?(row: AgendaRow): void;
}

/**
 * Builds list, lookup, creation, change and deletion for one table. Each is limited to the
 * doctor's own rows, and `answer` shapes what goes out without altering what is stored.
 */
function rowRoutes(
  backend: Backend,
  { path, table, answer, check, takesParts, empty, keep, onRemoved }: Rows,
): Routes {
  const missing = () => refusal(404, 'Not found', 'not_found');
  return {
    [`GET ${path}`]: (_, doctor) => json(table.filter(({ doctorId }) => doctorId === doctor!.id).map(answer)),
    [`GET ${path}/:id`]({ params }, doctor) {
      const row = ownRow(table, params.id, doctor!);
      return row ? json(answer(row)) : missing();
    },
    [`POST ${path}`](request, doctor) {
      // The id is drawn before the check, so a refused request leaves a gap in the numbering.
      const ids = { id: backend.nextId(), doctorId: doctor!.id };
      const row = { ...empty(doctor!), ...bodyOf(request), ...ids };
      if (check(row)) return refusal(400, 'A required field is missing');
      table.push(row);
      return json(answer(row));
    },
    [`PUT ${path}/:id`](request, doctor) {
      const row = ownRow(table, request.params.id, doctor!);
      if (!row) return missing();
      const sent = bodyOf(request) as AgendaRow;
      // The row's own id and owner come last and win over whatever the body says.
      const changed = { ...row, ...sent, id: row.id, doctorId: row.doctorId };
      // Normally the body alone must hold the required fields: a person sent with a name but no
      // role is refused. With `takesParts` the merged row is checked, so a note type can be sent
      // with just a new color.
      if (check(takesParts ? changed : sent)) return refusal(400, 'A required field is missing');
      // Writing into the existing object keeps it in its place in the table.
      return json(answer(Object.assign(row, changed)));
    },
    [`DELETE ${path}/:id`]({ params }, doctor) {
      const row = ownRow(table, params.id, doctor!);
      if (!row) return missing();
      // Both undefined, when the table has no `keep`, and false let the deletion go on. Anything
      // else is the refusal to send.
      const kept = keep?.(row);
      if (kept) return kept;
      table.splice(table.indexOf(row), 1);
      onRemoved?.(row);
      return json(null);
    },
  };
}
