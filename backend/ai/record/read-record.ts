import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { getDoctorName } from '../../core/data/installation.ts';
import type { Call } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { recordSections } from './history-items.ts';
import type { RecordPeriod } from './period.ts';
import { type DoctorRecordPart, LONGEST_ANSWER, readRecordPart } from './record-part.ts';

export interface RecordReadResult {
  /** The part of the call's doctor comes first. */
  parts: DoctorRecordPart[];
  /** The names of the colleagues who couldn't be asked. */
  notReached: string[];
}

/** Reads a patient's record at the call's doctor, and at the colleagues who know the same person. */
export async function readPatientRecordForAi(
  call: Pick<Call, 'ask' | 'ofPractice'>,
  patientId: number,
  { since, before }: RecordPeriod,
): Promise<RecordReadResult> {
  const own = (await call.ask(readRecordPart, { patientId, since, before })) ?? refuse('patient_missing');
  if (!own.identity) return { parts: [own], notReached: [] };
  const { answers, failed } = await call.ofPractice(
    readRecordPart,
    { ...own.identity, since, before },
    { colleaguesOnly: true },
  );
  const nameOf = (doctor: DoctorCode) => getDoctorName(doctor)?.trim() || doctor;
  const asked = [...answers, ...failed].map(({ doctor }): string => doctor);
  // This workstation may not know everybody who notes something about the patient.
  const unknown = (own.notesElsewhere ?? []).filter(({ doctorCode }) => !asked.includes(doctorCode));
  return {
    parts: [own, ...answers.flatMap(({ answer }) => answer ?? [])],
    notReached: [
      ...failed.map(({ doctor }) => nameOf(doctor)),
      ...unknown.map(({ doctorName }) => doctorName),
    ],
  };
}

/** The least room for the history beside long fixed data. */
const LEAST_HISTORY = 20_000;

/** The answer to a model, whose text says which part of the period is complete, and how `toolName` reads on. */
export function buildRecordReadAnswer(
  { parts, notReached }: RecordReadResult,
  period: RecordPeriod,
  toolName: string,
  /** Leaves out what names the patient. */
  { isAnonymous = false } = {},
): Record<string, unknown> {
  const [own] = parts as [DoctorRecordPart];
  const by = ({ doctorName }: DoctorRecordPart) => (parts.length > 1 ? { doctor: doctorName } : {});
  const { name, birthDate, sex, matricule } = own.card;
  const head = {
    patient: isAnonymous
      ? { sex }
      : { ...(name && { name }), birth_date: birthDate, sex, ...(matricule && { matricule }) },
    doctors: parts.map(({ doctorId, doctorName, specialty }) => ({
      doctor_id: doctorId,
      name: doctorName,
      ...(specialty && { specialty }),
    })),
    fixed_data: parts
      // Doctors who share a patient's fixed data show the same texts.
      .filter((part) => part === own || part.fixedDataHome !== own.fixedDataHome)
      .flatMap((part) => part.fixedData.map(({ type, text }) => ({ type, ...by(part), text }))),
    drafts_not_saved_yet: parts.flatMap((part) =>
      part.drafts.map(({ field, begun, text }) => ({ field, ...(begun && { begun }), ...by(part), text })),
    ),
  };
  const room = Math.max(LEAST_HISTORY, LONGEST_ANSWER - JSON.stringify(head).length);
  const { taken, isCut } = takeNewest(parts, room);
  const older = olderItems(parts);
  const lastDate = taken.at(-1)?.date;
  const failed = [...new Set(parts.flatMap((part) => part.failed))];
  return {
    ...head,
    period: { since: period.sinceText, ...(period.beforeText && { before: period.beforeText }) },
    ...Object.fromEntries(
      recordSections.map((section) => [
        section,
        taken
          .filter((item) => item.section === section)
          .map(({ date, part, content }) => ({ date, ...by(part), ...content })),
      ]),
    ),
    ...(isCut && {
      complete_since: lastDate,
      next: `This answer is complete for the period only from ${lastDate}: call ${toolName} again with before "${lastDate}" and since "${period.sinceText}" for its earlier items.`,
    }),
    ...(older && {
      older,
      read_older: `Items dated before ${period.sinceText} are not in this answer: call ${toolName} again with since set to an earlier date (or "all") to read them.`,
    }),
    ...(failed.length && { could_not_be_read: failed }),
    ...(notReached.length && { doctors_not_reached: notReached }),
  };
}

/** Takes items until the room is full, and never only some of one moment. The newest moment is always given. */
function takeNewest(parts: readonly DoctorRecordPart[], room: number) {
  const all = parts
    .flatMap((part) => part.items.map((item) => ({ ...item, part })))
    .sort((one, other) => (one.date < other.date ? 1 : one.date > other.date ? -1 : 0));
  // A colleague's part may end earlier than the others: from there on, the answer isn't complete.
  const ends = parts.flatMap(({ next }) => next ?? []).sort();
  let end = ends.at(-1) ?? null;
  let size = 0;
  for (const { date, content } of all) {
    size += JSON.stringify(content).length;
    if (size <= room || date === all[0]!.date) continue;
    if (end === null || date > end) end = date;
    break;
  }
  return { taken: end === null ? all : all.filter(({ date }) => date > end), isCut: end !== null };
}

function olderItems(parts: readonly DoctorRecordPart[]) {
  const counts = recordSections.flatMap((section) => {
    const count = parts.reduce((sum, { older }) => sum + (older.counts[section] ?? 0), 0);
    return count ? [[section, count] as const] : [];
  });
  if (!counts.length) return null;
  const oldest = parts.flatMap(({ older }) => older.oldest?.slice(0, 10) ?? []).sort()[0];
  return { ...Object.fromEntries(counts), ...(oldest && { oldest }) };
}
