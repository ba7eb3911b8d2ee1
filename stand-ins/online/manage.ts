/*
 * Lets doctors read and change what patients see of them: their practices, the reasons for a
 * visit, the specialities on offer and their own profile. Practices, persons and reasons live in
 * the backend's agenda, while profiles and offered specialities are kept here for as long as these
 * routes exist. Each handler runs inside `own`, which first checks the doctor and the practice and
 * then turns the returned value into a response. Handlers therefore return plain data, `undefined`
 * for something not found, or `incomplete` for a change that lacks a field.
 */
import { json } from '../harness.ts';
import type { AgendaRow, Backend, RegisteredDoctor } from './backend.ts';
import { type BackendRequest, bodyOf, type Routes, refusal } from './routes.ts';

const specialities = [
  { id: 1, name: { fr: 'Médecine générale', de: 'Allgemeinmedizin', en: 'General practice' } },
  { id: 2, name: { fr: 'Pédiatrie', de: 'Kinderheilkunde', en: 'Paediatrics' } },
  { id: 3, name: { fr: 'Cardiologie', de: 'Kardiologie', en: 'Cardiology' } },
];
const languages = [
  { id: 1, name: 'Français' },
  { id: 2, name: 'Deutsch' },
  { id: 3, name: 'Lëtzebuergesch' },
  { id: 4, name: 'English' },
];

/** What a practice tells its patients. */
const practiceFields = `name phoneNumber website street houseNumber postalCode city country addressDetails
  description latitude longitude accessibility workingHours`.split(/\s+/);

/**
 * A symbol equals nothing but itself, so no real answer can be mistaken for it. Only undefined
 * counts as missing below: a field sent as null passes, and a field that the record lacks isn't
 * demanded.
 */
const incomplete = Symbol('incomplete');
/** A change must hold every field that the record has. */
const replaceFields = (record: Record<string, unknown>, sent: Record<string, unknown>, fields: string[]) =>
  fields.some((field) => field in record && sent[field] === undefined)
    ? incomplete
    : Object.assign(record, sent);

interface Profile {
  details: Record<string, unknown>;
  specialities: { specialityId: number; isPrimary: boolean }[];
  languages: { languageId: number }[];
  /**
   * Null while the feed is off. `feedOf` derives `enabled` from this alone.
   */
  feed: string | null;
}

/** What doctors and practices tell their patients. */
export function manageRoutes(backend: Backend): Routes {
  const { agenda } = backend;
  const profiles = new Map<number, Profile>();
  // What each practice has chosen from `availableAt`. `doctorSpecialityId` ties a row to its entry
  // there.
  const offered: (AgendaRow & { practiceId: number; specialityId: number; doctorSpecialityId: number })[] =
    [];

  const profileOf = ({ id, name }: RegisteredDoctor): Profile => {
    // The first word is the title, the second the first name, and the rest the last name: "Dr A B
    // C" gives "Dr", "A" and "B C". The defaults step in only when a word is missing.
    const [title = 'Dr', firstName = '', ...rest] = name.split(' ');
    const fresh: Profile = {
      details: {
        ...{ title, firstName, lastName: rest.join(' '), email: null },
        ...{ acceptsOnlyKnownPatients: false, description: {} },
      },
      specialities: [{ specialityId: 1, isPrimary: true }],
      languages: [{ languageId: 1 }, { languageId: 3 }],
      feed: null,
    };
    // The first call stores the profile and later ones return that same object, so handlers can
    // change it in place. `fresh` is then dropped.
    if (!profiles.has(id)) profiles.set(id, fresh);
    return profiles.get(id)!;
  };

  /** Only a doctor's own practice and reasons answer. */
  type Answer = (request: BackendRequest, doctor: RegisteredDoctor) => unknown;
  const own =
    (answer: Answer): Routes[string] =>
    async (request, doctor) => {
      if (!doctor) return refusal(401, 'A doctor key is needed');
      const practice = request.params.practice;
      // Checked only on routes with a practice in their path. A practice where the doctor doesn't
      // work gets the same 404 as one that doesn't exist.
      if (practice && !agenda.practices.some((row) => row.id === Number(practice) && worksAt(doctor, row)))
        return refusal(404, 'Practice not found', 'not_found');
      const answered = await answer(request, doctor);
      // Must come before the conversion to JSON, which can't represent a symbol.
      if (answered === incomplete) return refusal(400, 'A required field is missing');
      return answered === undefined ? refusal(404, 'Not found', 'not_found') : json(answered);
    };
  // It is enough to own the practice or to be listed among its persons.
  const worksAt = (doctor: RegisteredDoctor, practice: AgendaRow) =>
    practice.doctorId === doctor.id ||
    agenda.persons.some((person) => person.practiceId === practice.id && person.doctorId === doctor.id);

  const practiceOf = ({ params }: BackendRequest) =>
    agenda.practices.find(({ id }) => id === Number(params.practice));
  // `owner` narrows the search to the practice in the path, so the id of another practice's reason
  // isn't found.
  const reasonOf = ({ params }: BackendRequest, owner: (row: AgendaRow) => boolean) =>
    agenda.reasons.find((row) => row.id === Number(params.id) && owner(row));
  // Stored as plain ids but sent as objects: `[4, 9]` becomes `[{ personId: 4 }, { personId: 9
  // }]`.
  const answerReason = ({ personIds, ...reason }: AgendaRow) => ({
    ...reason,
    persons: personIds.map((personId: number) => ({ personId })),
  });
  const ofPractice =
    ({ params }: BackendRequest) =>
    (row: AgendaRow) =>
      row.practiceId === Number(params.practice);

  // Follows the persons of the practice to their doctors, and these to their profiles. The
  // combined id is the doctor's times 100 plus the speciality's, so doctor 7 with speciality 3
  // gives 703. It stays unique while speciality ids are below 100.
  function availableAt(practiceId: number) {
    const doctorIds = new Set(
      agenda.persons.filter((person) => person.practiceId === practiceId).map(({ doctorId }) => doctorId),
    );
    return backend.doctors
      .filter(({ id }) => doctorIds.has(id))
      .flatMap((doctor) =>
        profileOf(doctor).specialities.map(({ specialityId }) => ({
          doctorSpecialityId: doctor.id * 100 + specialityId,
          specialityId,
          name: specialities.find(({ id }) => id === specialityId)?.name,
        })),
      );
  }

  return {
    'GET /calendar/manage/practices/:practice': own(practiceOf),
    'PUT /calendar/manage/practices/:practice': own((request) => {
      const { practiceName, ...fields } = bodyOf(request);
      // The client says `practiceName` where the record says `name`. Without this step the
      // record's name would count as missing.
      const sent = { name: practiceName, ...fields };
      return replaceFields(practiceOf(request)!, sent, practiceFields);
    }),
    'GET /calendar/manage/practices/:practice/persons': own((request) =>
      agenda.persons.filter(ofPractice(request)).map(({ id, name }) => ({ id, fullName: name })),
    ),
    'GET /calendar/manage/practices/:practice/reasons': own((request) =>
      agenda.reasons.filter(ofPractice(request)).map(answerReason),
    ),
    'POST /calendar/manage/practices/:practice/reasons': own((request, { id: doctorId }) => {
      const practiceId = Number(request.params.practice);
      // The order matters: the body overrides the empty lists, and the new id overrides any id in
      // the body. The doctor and the practice are added last for the same reason.
      const reason = { personIds: [], specialities: [], ...bodyOf(request), id: backend.nextId() };
      agenda.reasons.push({ ...reason, doctorId, practiceId });
      return answerReason(agenda.reasons.at(-1)!);
    }),
    'PUT /calendar/manage/practices/:practice/reasons/:id': own((request) => {
      const reason = reasonOf(request, ofPractice(request));
      // Only the fields sent are changed, and none is required, unlike with the practice itself.
      // An unknown reason stays undefined and becomes a 404.
      return reason && answerReason(Object.assign(reason, bodyOf(request)));
    }),
    'DELETE /calendar/manage/practices/:practice/reasons/:id': own((request) => {
      const reason = reasonOf(request, ofPractice(request));
      // Returns undefined for the 404, whereas the empty object below reports success.
      if (!reason) return;
      agenda.reasons.splice(agenda.reasons.indexOf(reason), 1);
      return {};
    }),
    'PUT /calendar/manage/practices/:practice/reasons/:id/persons': own((request) => {
      const reason = reasonOf(request, ofPractice(request));
      return reason && answerReason(Object.assign(reason, { personIds: bodyOf(request).personIds }));
    }),
    'PUT /calendar/manage/practices/:practice/reasons/:id/specialities': own((request) => {
      const reason = reasonOf(request, ofPractice(request));
      const chosen = bodyOf(request).practiceSpecialityIds.map((id: number) => ({ id }));
      return reason && Object.assign(reason, { specialities: chosen });
    }),
    'GET /calendar/manage/practices/:practice/specialities': own((request) =>
      offered.filter(ofPractice(request)),
    ),
    'GET /calendar/manage/practices/:practice/available-doctor-specialities': own(({ params }) =>
      availableAt(Number(params.practice)),
    ),
    'PUT /calendar/manage/practices/:practice/specialities': own((request, { id: doctorId }) => {
      const practiceId = Number(request.params.practice);
      const wanted: number[] = bodyOf(request).doctorSpecialityIds;
      // `filter` gives a new array, so removing rows from `offered` doesn't disturb the loop.
      for (const row of offered.filter(ofPractice(request))) {
        if (!wanted.includes(row.doctorSpecialityId)) offered.splice(offered.indexOf(row), 1);
      }
      // Only what the practice's doctors have can be added, and other wanted ids are ignored
      // without an error. Rows that stay wanted keep their id.
      for (const each of availableAt(practiceId)) {
        const isNew = !offered.some((row) => row.doctorSpecialityId === each.doctorSpecialityId);
        if (isNew && wanted.includes(each.doctorSpecialityId))
          offered.push({ ...each, id: backend.nextId(), doctorId, practiceId });
      }
      return offered.filter(ofPractice(request));
    }),

    'GET /calendar/manage/doctor': own((_, doctor) => profileOf(doctor).details),
    'PUT /calendar/manage/doctor': own((request, doctor) => {
      const { details } = profileOf(doctor);
      // The required fields are those stored at this moment. An extra field that was sent once is
      // stored too, and must be sent from then on.
      return replaceFields(details, bodyOf(request), Object.keys(details));
    }),
    'GET /calendar/manage/doctor/specialities': own((_, doctor) => profileOf(doctor).specialities),
    'PUT /calendar/manage/doctor/specialities': own((request, doctor) => {
      // Replaces the whole list, and `availableAt` reads it at the next call.
      profileOf(doctor).specialities = bodyOf(request).specialities;
      return {};
    }),
    'GET /calendar/manage/doctor/languages': own((_, doctor) => profileOf(doctor).languages),
    'PUT /calendar/manage/doctor/languages': own((request, doctor) => {
      profileOf(doctor).languages = bodyOf(request).languageIds.map((languageId: number) => ({ languageId }));
      return {};
    }),
    'GET /calendar/manage/doctor/persons': own((_, { id: doctorId }) =>
      agenda.persons
        .filter((person) => person.doctorId === doctorId)
        .map(({ id, full_name }) => ({ id, fullName: full_name })),
    ),
    'GET /calendar/manage/specialities': own(() => specialities),
    'GET /calendar/manage/languages': own(() => languages),

    'GET /calendar/manage/ics-feed': own((_, doctor) => feedOf(profileOf(doctor))),
    'POST /calendar/manage/ics-feed/regenerate': own((_, doctor) => {
      const profile = profileOf(doctor);
      // A fresh id makes a new address each time, and the former one is no longer kept.
      profile.feed = `https://agenda.example/feeds/${backend.nextId()}.ics`;
      return feedOf(profile);
    }),
    'DELETE /calendar/manage/ics-feed': own((_, doctor) => {
      const profile = profileOf(doctor);
      profile.feed = null;
      return feedOf(profile);
    }),

    /** It only marks the text with the language. */
    'POST /calendar/translate': own((request) => {
      // The text "Hello" for `['fr', 'de']` gives `{ fr: '[fr] Hello', de: '[de] Hello' }`.
      // Without languages the result is an empty object.
      const { text, targetLanguages = [] } = bodyOf(request);
      return {
        translations: Object.fromEntries(targetLanguages.map((to: string) => [to, `[${to}] ${text}`])),
      };
    }),
  };
}

const feedOf = ({ feed }: Profile) => ({ enabled: feed !== null, url: feed });
