import { printedDay } from '#shared/dates.ts';
import type { PageContext } from '#shared/documents/pages/context.ts';
import { fillPrescriptionFreeText } from '#shared/prescriptions/free-text.ts';
import { chronicLineTexts } from '#shared/records/chronic-lists.ts';
import { parseConsultationData } from '#shared/records/consultations.ts';
import { ALLERGIES_TYPE, CHRONIC_TREATMENT_TYPE } from '#shared/records/fixed-data.ts';
import { fillTemplateFields } from '#shared/records/template-fields.ts';
import { useColleagueGroups } from '../../record/store/colleagues.ts';
import { useOwnHistory } from '../../record/store/history.ts';
import { useLatestMeasures } from '../../record/store/latest-measures.ts';
import { useRecordData, useRecordStore } from '../../record/store/record.ts';
import { joinNotes } from './join-notes.ts';

const noteTokens = {
  currentProblems: 1,
  chronicTreatments: CHRONIC_TREATMENT_TYPE,
  allergies: ALLERGIES_TYPE,
} as const;

/** The types of fixed data that a text takes in. */
export const notedTypesIn = (text: string): number[] =>
  Object.entries(noteTokens).flatMap(([token, typeId]) => (text.includes(`{${token}}`) ? typeId : []));

/** What a text can take from the open record. It is filled before it is stored, so a reprint reads the same. */
export function useRecordTokens(patientId: number) {
  const { visit, fixed } = useRecordStore(patientId);
  const { consultationDataTypes: types = [], chronicTreatmentLists: lists = [] } =
    useRecordData(patientId).data ?? {};
  const past = (useOwnHistory(patientId).data?.consultations ?? [])
    .map(({ created_at, data }) => ({ created_at, texts: parseConsultationData(data) }))
    .sort((one, other) => (other.created_at ?? '').localeCompare(one.created_at ?? ''));
  const current = visit.state.texts;
  const colleagues = {
    [noteTokens.currentProblems]: useColleagueGroups(patientId, noteTokens.currentProblems),
    [CHRONIC_TREATMENT_TYPE]: useColleagueGroups(patientId, CHRONIC_TREATMENT_TYPE),
    [ALLERGIES_TYPE]: useColleagueGroups(patientId, ALLERGIES_TYPE),
  };
  const notesIn = (some: typeof lists) =>
    some.map(({ name, lines }) => ({ name, text: chronicLineTexts(lines).join('\n') }));
  /** A letter also tells what the colleagues note. A prescription would order their medicines. */
  function notesOf(typeId: keyof typeof colleagues, isLetter: boolean): string {
    const ownLists = typeId === CHRONIC_TREATMENT_TYPE ? notesIn(lists) : [];
    const theirs = colleagues[typeId].map(({ entries, lists }) => [...entries, ...notesIn(lists)]);
    return joinNotes([{ text: fixed.field(typeId).text }, ...ownLists], isLetter ? theirs : []);
  }
  const weight = useLatestMeasures(patientId).poi;
  return {
    // A dose may be based on it, so it isn't rounded, and its day is stated too.
    latestWeight: weight && `${String(weight.value).replace('.', ',')} kg (${printedDay(weight.day)})`,
    fill: (text: string, context: PageContext, isLetter: boolean) =>
      fillPrescriptionFreeText(fillTemplateFields(text, context.patient, { types, current, past }), context, {
        currentProblems: notesOf(noteTokens.currentProblems, isLetter),
        chronicTreatments: notesOf(noteTokens.chronicTreatments, isLetter),
        allergies: notesOf(noteTokens.allergies, isLetter),
      }),
  };
}
