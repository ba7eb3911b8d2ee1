import { z } from 'zod';
import { spellingsOf } from '#shared/patients/names.ts';
import type { AiInstruction, PracticeTaskSettings } from '#shared/tasks/settings.ts';
import type { TaskPerson } from '#shared/tasks/task.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { readJsonSetting, writeSetting } from '../../db/settings.ts';
import { getDoctorRow } from '../../doctors/doctors.ts';
import { readTaskSettings } from '../../files/files.ts';
import { listUsers } from '../../users/users.ts';
import { listPeople } from '../people.ts';

const ROUTING_KEY = 'task-results-routing';

/** Where a doctor's new results go. A person who has left isn't followed: see `resultRecipient`. */
export const resultsRouting = z.object({
  boardUuid: z.string().nullable().catch(null),
  recipient: z
    .discriminatedUnion('kind', [
      z.object({ kind: z.literal('person'), uuid: z.string() }),
      z.object({ kind: z.literal('ai'), instructionUuid: z.string() }),
    ])
    .nullable()
    .catch(null),
  labels: z.array(z.string()).catch([]),
});
export type ResultsRouting = z.output<typeof resultsRouting>;

export const readRouting = (db: Database): ResultsRouting =>
  resultsRouting.parse(readJsonSetting(db, ROUTING_KEY) ?? {});

/** The person who gets a doctor's results: the one chosen, else an administrator, else the first user. */
export function resultRecipient(db: Database, { recipient }: ResultsRouting): TaskPerson | null {
  const users = listUsers(db);
  const chosen = recipient?.kind === 'person' ? recipient.uuid : null;
  const user =
    users.find(({ practiceUserUuid }) => practiceUserUuid === chosen) ??
    users.find(({ isAdmin }) => isAdmin) ??
    users[0];
  return user?.practiceUserUuid ? { uuid: user.practiceUserUuid, userId: user.id, name: user.name } : null;
}

/** Who gets a task from the AI: the person who gave it, while he works here, else the one who receives results. */
export const receiverOfReturned = (db: Database, giver: string | null | undefined): string | null =>
  (listPeople(db).find(({ uuid }) => uuid === giver) ?? resultRecipient(db, readRouting(db)))?.uuid ?? null;

/** The instruction under which the AI gets a doctor's new results, if it does. */
export const resultInstruction = (
  { recipient }: ResultsRouting,
  { instructions }: Pick<PracticeTaskSettings, 'instructions'>,
): AiInstruction | undefined =>
  recipient?.kind === 'ai' ? instructions.find(({ uuid }) => uuid === recipient.instructionUuid) : undefined;

export const writeRouting = ({ db, doctor }: DoctorData, routing: ResultsRouting): void =>
  writeSetting(db, doctor, ROUTING_KEY, JSON.stringify(routing));

/**
 * A doctor's new results go to himself once he has a sign-in, unless somebody was chosen. Stored as a choice, it outlasts
 * later changes of names. Where two people could be meant, nothing changes.
 */
export function sendResultsToDoctor(data: DoctorData, person: string): void {
  const routing = readRouting(data.db);
  const people = listPeople(data.db);
  const { recipient } = routing;
  if (recipient?.kind === 'ai' || people.some(({ uuid }) => uuid === recipient?.uuid)) return;
  const { name, surname } = getDoctorRow(data.db) ?? {};
  if (!name?.trim() || !surname?.trim()) return;
  const wanted = wordsOfName(`${name} ${surname}`);
  const namesakes = people.filter((each) => wordsOfName(each.name).some((words) => wanted.includes(words)));
  if (namesakes.length === 1 && namesakes[0]!.uuid === person)
    writeRouting(data, { ...routing, recipient: { kind: 'person', uuid: person } });
}

/** Somebody whom the doctor's new results went to has left: the rule for those who remain decides anew. */
export function replaceRecipient(data: DoctorData, gone: string): void {
  const { recipient } = readRouting(data.db);
  if (recipient?.kind !== 'person' || recipient.uuid !== gone) return;
  for (const { uuid } of listPeople(data.db)) sendResultsToDoctor(data, uuid);
}

const TITLES = ['dr', 'dre', 'docteur', 'doctor', 'dokter', 'prof', 'med', 'dent'];

/** The words of a name in each of its spellings, in any order and without titles: "Dr Mueller Sophie" is Sophie Müller. */
const wordsOfName = (name: string | null): string[] =>
  spellingsOf(name).map((spelling) =>
    (spelling.match(/\p{L}+/gu) ?? [])
      .filter((word) => !TITLES.includes(word))
      .sort()
      .join(' '),
  );

/** A person who gets results by the routing has another id now. */
export function rewriteRecipient(data: DoctorData, from: string, to: string): void {
  const routing = readRouting(data.db);
  if (routing.recipient?.kind === 'person' && routing.recipient.uuid === from)
    writeRouting(data, { ...routing, recipient: { kind: 'person', uuid: to } });
}

/** What a change may give. What it doesn't name stays. */
export const routingChange = z.object({
  boardUuid: z.string().max(100).nullish(),
  recipient: z
    .union([
      z.object({ kind: z.literal('person'), uuid: z.string().max(100) }),
      z.object({ kind: z.literal('ai'), instructionUuid: z.string().max(100) }),
    ])
    .nullish(),
  labels: z.array(z.string().max(100)).max(200).optional(),
  labelAdd: z.string().max(100).optional(),
  labelRemove: z.string().max(100).optional(),
});

export function changeRouting(data: DoctorData, change: z.output<typeof routingChange>): void {
  const { boards, labels: known, instructions } = readTaskSettings(data);
  const { labelAdd, labelRemove, ...given } = change;
  const present = readRouting(data.db);
  const { boardUuid = present.boardUuid, recipient = present.recipient, labels = present.labels } = given;
  const has = (list: readonly { uuid: string | null }[], uuid: string) =>
    list.some((each) => each.uuid === uuid);
  const isKnown =
    (!given.boardUuid || has(boards, given.boardUuid)) &&
    (given.recipient?.kind !== 'person' || has(listPeople(data.db), given.recipient.uuid)) &&
    (given.recipient?.kind !== 'ai' || has(instructions, given.recipient.instructionUuid));
  if (!isKnown) refuse('task_part_gone');
  const wanted = new Set([...labels, ...(labelAdd ? [labelAdd] : [])]);
  wanted.delete(labelRemove ?? '');
  writeRouting(data, { boardUuid, recipient, labels: [...wanted].filter((label) => has(known, label)) });
}

/** The routing, and who gets the results by it. */
export function shownRouting(data: DoctorData) {
  const routing = readRouting(data.db);
  const instruction = resultInstruction(routing, readTaskSettings(data));
  if (instruction) return { routing, effective: { kind: 'ai' as const, instructionUuid: instruction.uuid } };
  const person = resultRecipient(data.db, routing);
  return { routing, effective: person && { kind: 'person' as const, uuid: person.uuid, name: person.name } };
}
