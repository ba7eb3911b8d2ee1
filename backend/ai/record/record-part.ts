import { asArray, asObject, parseJson } from '#shared/json.ts';
import type { NotesElsewhere, PatientAggregateFixedData } from '#shared/records/aggregate.ts';
import { chronicLineTexts } from '#shared/records/chronic-lists.ts';
import { type Draft, prescriptionDraftTypes } from '#shared/records/consultations.ts';
import { CHRONIC_TREATMENT_TYPE } from '#shared/records/fixed-data.ts';
import { rowId, shortText } from '../../core/calls/fields.ts';
import { operation } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { getDoctorRow } from '../../doctors/doctors.ts';
import { getPatient } from '../../patients/patients.ts';
import {
  byMatricule,
  getPatientAggregateFixedData,
  identityOf,
  patientIdsOf,
  readHistoryMembers,
} from '../../record/record.ts';
import {
  cut,
  historyMembers,
  listUnreadItems,
  measuresText,
  type RecordItem,
  type RecordSection,
} from './history-items.ts';

export interface DoctorRecordPart {
  doctorId: string;
  doctorName: string;
  specialty: string | null;
  /** How another doctor of the practice finds the same person, or null if he can't. */
  identity: ReturnType<typeof identityOf>;
  card: { name: string | null; birthDate: string | null; sex: string | null; matricule: string | null };
  /** The doctor of the practice who keeps the patient's fixed data. */
  fixedDataHome: string | null;
  fixedData: { type: string; text: string }[];
  /** An older practice server doesn’t send it. */
  notesElsewhere?: NotesElsewhere[];
  /** With the day on which each was begun, if that is known: a forgotten one isn't today's visit. */
  drafts: { field: string; begun?: string; text: string }[];
  /** Newest first, as many as fit. */
  items: RecordItem[];
  /** The date of the first item that didn't fit. */
  next: string | null;
  /** What the period leaves out because it is older. */
  older: { oldest: string | null; counts: Partial<Record<RecordSection, number>> };
  /** The parts of the record that could not be read. */
  failed: string[];
}

/** One answer to a model holds about so many characters, whatever the record's length. */
export const LONGEST_ANSWER = 80_000;

/** What one doctor has about a patient, as a model reads it. Colleagues are asked by matricule. */
export const readRecordPart = operation('POST ai/record-part', {
  needs: 'patients.profile',
  executors: true,
  others: true,
  input: {
    patientId: rowId.nullish(),
    ...{ matricule: byMatricule.matricule.nullish(), person: byMatricule.person },
    since: shortText.nullable(),
    before: shortText.nullable(),
  },
  async run({ patientId, matricule, person, since, before }, call): Promise<DoctorRecordPart | null> {
    const id = patientId ?? (matricule ? patientIdsOf(call.db, { matricule, person })[0] : undefined);
    if (!id) return null;
    const card = getPatient(call, id) ?? refuse('patient_missing');
    const doctor = getDoctorRow(call.db);
    const fixed = getPatientAggregateFixedData(call, id);
    const history = readHistoryMembers(call.db, [id], historyMembers);
    const identity = identityOf(call.db, id);
    const name = [card.surname, card.name].map((part) => part?.trim()).filter(Boolean);
    return {
      doctorId: call.doctor,
      doctorName: doctor?.title_name_surname.trim() || call.doctor,
      specialty: doctor?.specialty_v2_text || null,
      identity,
      card: {
        name: name.join(' ') || null,
        birthDate: card.birth_date,
        sex: card.sex,
        matricule: identity?.matricule ?? null,
      },
      fixedDataHome: fixed.fixedDataHomeDoctorCode,
      fixedData: fixedDataOf(fixed),
      notesElsewhere: fixed.notesElsewhere,
      drafts: draftsOf(fixed),
      ...(await takeItems(listUnreadItems(call, history), since, before)),
      failed: [...history.failed, ...fixed.failed],
    };
  },
});

/** Reads the newest items of the period. Those of one moment are all taken, or none of them. */
async function takeItems(
  all: ReturnType<typeof listUnreadItems>,
  since: string | null,
  before: string | null,
): Promise<Pick<DoctorRecordPart, 'items' | 'next' | 'older'>> {
  const older: DoctorRecordPart['older'] = { oldest: null, counts: {} };
  const period = all.filter(({ section, date }) => {
    if (since === null || (date && date >= since)) return !before || (date !== '' && date < before);
    older.counts[section] = (older.counts[section] ?? 0) + 1;
    if (date && (!older.oldest || date < older.oldest)) older.oldest = date;
    return false;
  });
  period.sort((one, other) => (one.date < other.date ? 1 : one.date > other.date ? -1 : 0));
  const items: RecordItem[] = [];
  let size = 0;
  let next: string | null = null;
  for (const { section, date, read } of period) {
    if (size > LONGEST_ANSWER && date !== items.at(-1)?.date) {
      next = date;
      break;
    }
    const found = await read();
    if (!found?.content) continue;
    const item = { section, date, content: found.content, ...found };
    items.push(item);
    size += JSON.stringify(item.content).length;
  }
  return { items, next, older };
}

function fixedDataOf({ fixedData, fixedDataTypes, chronicTreatmentLists }: PatientAggregateFixedData) {
  const chronic = chronicTreatmentLists.flatMap(({ name, lines }) => {
    const text = [name, ...chronicLineTexts(lines)].filter(Boolean).join('\n');
    const type = fixedDataTypes.find(({ id }) => id === CHRONIC_TREATMENT_TYPE)?.name;
    return lines.length ? { type: type ?? 'Chronic treatment', text: cut(text) } : [];
  });
  const texts = fixedData.flatMap(({ fixed_data_type_name, fixed_data_type_id, text }) =>
    text?.trim()
      ? { type: fixed_data_type_name ?? `Type ${fixed_data_type_id}`, text: cut(text.trim()) }
      : [],
  );
  return [...texts, ...chronic];
}

const prescriptionNames: Record<number, string> = {
  [prescriptionDraftTypes.text]: 'Ordonnance texte',
  [prescriptionDraftTypes.medications]: 'Médicaments',
  [prescriptionDraftTypes.analyses]: 'Analyses',
};

/** What was typed about the patient, and not saved yet. */
function draftsOf({ autoSavings, consultationDataTypes, fixedDataTypes }: PatientAggregateFixedData) {
  const textOf = (draft: Draft) => {
    const type = consultationDataTypes.find(({ id }) => id === draft.consultation_data_type_id);
    if (type?.is_health_parameters) return measuresText(draft.text ?? '');
    const lines = asArray(parseJson(draft.text)).map((line) => {
      const { line1, line2, desc, label } = asObject(line);
      return [line1 ?? desc ?? label, line2].filter(Boolean).join(' — ');
    });
    return lines.filter(Boolean).join('\n') || (draft.text?.trim() ?? '');
  };
  const fieldOf = (draft: Draft) => {
    const named = (types: { id: number; name: string }[], id: number) =>
      types.find((type) => type.id === id)?.name ?? `Type ${id}`;
    if (draft.consultation_data_type_id) return named(consultationDataTypes, draft.consultation_data_type_id);
    if (draft.fixed_data_type_id) return named(fixedDataTypes, draft.fixed_data_type_id);
    return prescriptionNames[draft.prescription_type_id ?? 0] ?? 'Prescription';
  };
  return autoSavings
    .filter(({ prescription_type_id }) => prescription_type_id !== prescriptionDraftTypes.textKind)
    .flatMap((draft) => {
      const text = textOf(draft);
      const begun = draft.begun_at?.slice(0, 10);
      return text ? { field: fieldOf(draft), ...(begun && { begun }), text: cut(text) } : [];
    });
}
