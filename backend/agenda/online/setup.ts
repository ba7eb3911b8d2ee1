/** The persons, hours, reasons and note types of an online agenda. */
import { byName, type CalendarPerson } from '#shared/agenda/persons.ts';
import { type AppointmentReason, reasonDisplayText, type TranslatedText } from '#shared/agenda/reasons.ts';
import { asArray } from '#shared/json.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { SerialQueue } from '../../core/processes/queue.ts';
import { refuse } from '../../core/refusal.ts';
import type {
  exception,
  hours,
  newNoteType,
  newPerson,
  newReason,
  noteTypeChanges,
  Parsed,
  personChanges,
  reasonChanges,
} from '../inputs.ts';
import { dbToIso } from '../offline/rows.ts';
import { createWithoutKey } from './create-without-key.ts';
import { Fields, readList } from './fields.ts';
import { personReader, readException, readNoteType, readReason, readWorkingHours } from './read-setup.ts';
import { type AgendaAsked, askOnlineAgenda, unreadable } from './request.ts';

/** The changes to one kind of record. Each is announced, and returns the record that the service answers. */
function writer<Row extends { id: number }>(
  here: DoctorData,
  read: (answer: unknown) => Row | null,
  announceChange = () => announce('agendaSetup', here.doctor),
) {
  const change = async (...asked: AgendaAsked): Promise<Row> => {
    const answer = await askOnlineAgenda(here, ...asked);
    announceChange();
    return read(answer) ?? unreadable();
  };
  return {
    change,
    /** Adds a record to the list that this path answers. `isAlike` says whether one of the list may be what was sent. */
    add: (path: string, json: object, isAlike: (row: Row) => boolean): Promise<Row> =>
      createWithoutKey(
        here,
        { path, json },
        {
          listAlike: async () =>
            readList(await askOnlineAgenda(here, `GET ${path}`, { isForChange: true }), read).filter(isAlike),
          create: (ifLost) => change(`POST ${path}`, { json, ifLost }),
        },
      ),
  };
}

async function remove(here: DoctorData, route: `DELETE ${string}`): Promise<void> {
  await askOnlineAgenda(here, route);
  announce('agendaSetup', here.doctor);
}

const PERSONS = 'calendar/appointment-persons';

export async function listOnlinePersons(here: DoctorData): Promise<CalendarPerson[]> {
  const persons = readList(await askOnlineAgenda(here, `GET ${PERSONS}`), personReader(here.doctor));
  const moved = here.db.all<{ id: number; formerId: number }>`
    SELECT backend_id AS id, local_id AS formerId FROM calendar_transfer_map WHERE kind = 'person'`;
  const formerIds = new Map(moved.map(({ id, formerId }) => [id, formerId]));
  const withFormer = persons.map((person) => ({ ...person, formerId: formerIds.get(person.id) }));
  return [...new Map(withFormer.map((person) => [person.id, person])).values()].sort(byName);
}

export const getOnlinePerson = async (here: DoctorData, id: number): Promise<CalendarPerson> =>
  personReader(here.doctor)(await askOnlineAgenda(here, `GET ${PERSONS}/${id}`)) ?? unreadable();

export const createOnlinePerson = (here: DoctorData, person: Parsed<typeof newPerson>) =>
  writer(here, personReader(here.doctor)).add(PERSONS, person, ({ name }) => name === person.name);

/** The service expects the whole person. Only its list has the key of the outside booking platform, which must go back. */
export async function updateOnlinePerson(
  here: DoctorData,
  id: number,
  changes: Parsed<typeof personChanges>,
): Promise<CalendarPerson> {
  const read = personReader(here.doctor);
  const listed = asArray(await askOnlineAgenda(here, `GET ${PERSONS}`)).find((each) => read(each)?.id === id);
  const person = read(listed) ?? refuse('agenda_person_missing');
  const { id: _, doctorCode, practiceName, hasDoctenaKey, ...stored } = person;
  const doctenaApiKey = new Fields(listed).text('doctenaApiKey') ?? undefined;
  const json = { ...stored, doctenaApiKey, ...changes };
  return writer(here, read).change(`PUT ${PERSONS}/${id}`, { json });
}

export const deleteOnlinePerson = (here: DoctorData, id: number) => remove(here, `DELETE ${PERSONS}/${id}`);

const REASONS = 'calendar/manage/doctor/reasons';

export const listOnlineReasons = async (here: DoctorData): Promise<AppointmentReason[]> =>
  readList(await askOnlineAgenda(here, `GET ${REASONS}`), readReason);

export const listOnlinePersonReasons = async (here: DoctorData, person: number) =>
  readList(await askOnlineAgenda(here, `GET search/appointment-reasons/person/${person}`), readReason);

export async function createOnlineReason(
  here: DoctorData,
  { personIds, ...reason }: Parsed<typeof newReason>,
): Promise<AppointmentReason> {
  const sent = inLanguages(reason);
  const created = await writer(here, readReason).add(REASONS, sent, (each) => isNamedAlike(each, sent));
  if (!personIds?.length) return created;
  try {
    return await setPersons(here, created.id, personIds);
  } catch (error) {
    // Left as it is, a retry would add the reason twice.
    await deleteOnlineReason(here, created.id).catch(() => {});
    throw error;
  }
}

interface Named {
  reasonName?: TranslatedText | string;
}
export const isNamedAlike = (one: Named, other: Named): boolean =>
  reasonDisplayText(one.reasonName, 'fr') === reasonDisplayText(other.reasonName, 'fr');

/** An edit sends back all that it has just read, so two at once would undo each other. By practice or doctor. */
export const wholeEdits = new SerialQueue<DoctorCode | number>();

export async function updateOnlineReason(
  here: DoctorData,
  id: number,
  { personIds, ...changes }: Parsed<typeof reasonChanges>,
): Promise<AppointmentReason> {
  const given = Object.entries(inLanguages(changes)).filter(([, value]) => value !== undefined);
  /** The service expects the whole reason. */
  const edit = async () => {
    const listed = readList(await askOnlineAgenda(here, `GET ${REASONS}`, { isForChange: true }), readReason);
    const {
      id: _,
      persons,
      ...stored
    } = listed.find((reason) => reason.id === id) ?? refuse('agenda_reason_missing');
    const json = { ...stored, ...Object.fromEntries(given) };
    return writer(here, readReason).change(`PUT ${REASONS}/${id}`, { json });
  };
  if (!personIds) return wholeEdits.run(here.doctor, edit);
  if (given.length) await wholeEdits.run(here.doctor, edit);
  return setPersons(here, id, personIds);
}

const setPersons = (here: DoctorData, id: number, personIds: readonly number[]) =>
  writer(here, readReason).change(`PUT ${REASONS}/${id}/persons`, { json: { personIds } });

/** A name that is typed in one language is French. */
const inLanguages = ({ reasonName, ...reason }: Omit<Parsed<typeof reasonChanges>, 'personIds'>) => ({
  ...reason,
  ...(reasonName && {
    reasonName: typeof reasonName === 'string' ? { fr: reasonName, fallback: 'fr' as const } : reasonName,
  }),
});

export const deleteOnlineReason = (here: DoctorData, id: number) => remove(here, `DELETE ${REASONS}/${id}`);

const NOTE_TYPES = 'calendar/manage/doctor/note-types';

export const listOnlineNoteTypes = async (here: DoctorData) =>
  readList(await askOnlineAgenda(here, `GET ${NOTE_TYPES}`), readNoteType);
export const createOnlineNoteType = (here: DoctorData, type: Parsed<typeof newNoteType>) =>
  writer(here, readNoteType).add(NOTE_TYPES, type, ({ name }) => name === type.name);
export const updateOnlineNoteType = (here: DoctorData, id: number, changes: Parsed<typeof noteTypeChanges>) =>
  writer(here, readNoteType).change(`PUT ${NOTE_TYPES}/${id}`, { json: changes });
export const deleteOnlineNoteType = (here: DoctorData, id: number) =>
  remove(here, `DELETE ${NOTE_TYPES}/${id}`);

interface Place {
  person: number;
  id?: number;
}

/** The calls about one kind of a person's rows. Without an id, a saved row is a new one. */
function personRows<Row extends { id: number }, Input>(
  name: string,
  read: (answer: unknown) => Row | null,
  bodyOf: (input: Input) => object,
  /** The service lists rows in the order in which they were added. */
  sortKey: (row: Row) => string,
) {
  const path = ({ person, id }: Place) => `calendar/persons/${person}/${name}${id ? `/${id}` : ''}`;
  return {
    list: async (here: DoctorData, person: number): Promise<Row[]> =>
      readList(await askOnlineAgenda(here, `GET ${path({ person })}`), read).sort((one, other) =>
        sortKey(one) < sortKey(other) ? -1 : 1,
      ),
    async save(here: DoctorData, { person, id, ...row }: Place & Input): Promise<Row> {
      const json = bodyOf(row as Input);
      const { add, change } = writer(here, read, () => announce('workingHours', here.doctor, { person }));
      if (id) return change(`PUT ${path({ person, id })}`, { json });
      // The service may answer a time with its seconds.
      return add(path({ person }), json, (stored) =>
        Object.entries(json).every(([name, sent]) =>
          String(stored[name as keyof Row]).startsWith(String(sent)),
        ),
      );
    },
    async replace(here: DoctorData, person: number, rows: Input[]): Promise<Row[]> {
      await askOnlineAgenda(here, `PUT ${path({ person })}`, { json: rows.map(bodyOf) });
      announce('workingHours', here.doctor, { person });
      return this.list(here, person);
    },
    async remove(here: DoctorData, place: Place): Promise<void> {
      await askOnlineAgenda(here, `DELETE ${path(place)}`);
      announce('workingHours', here.doctor, { person: place.person });
    },
  };
}

export const onlineHours = personRows(
  'working-hours',
  readWorkingHours,
  ({ dayOfWeek, startTime, endTime }: Parsed<typeof hours>) => ({
    dayOfWeek,
    startTime: startTime.slice(0, 5),
    endTime: endTime.slice(0, 5),
  }),
  ({ dayOfWeek, startTime }) => `${dayOfWeek} ${startTime}`,
);
export const onlineExceptions = personRows(
  'working-hours-exceptions',
  readException,
  ({ status, startAt, endAt }: Parsed<typeof exception>) => ({
    status,
    startAt: dbToIso(startAt),
    endAt: dbToIso(endAt),
  }),
  ({ startAt }) => startAt,
);
