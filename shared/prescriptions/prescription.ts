import { groupsOf } from '../group-by.ts';
import { asObject, parseJson } from '../json.ts';
import type { MedicationBlock } from '../records/chronic-lists.ts';

/** The boxes that can be ticked on the form for medicines and texts. */
export const particulars = ['urgence', 'nuit', 'trousse', 'preventif'] as const;
export type Particular = (typeof particulars)[number];

/** What every prescription states besides its lines. Its times are local. */
export interface PrescriptionHead {
  created_at: string | null;
  valid_until: string | null;
  incident_date: string | null;
  incident_number: string | null;
  particularites: Particular[];
  remarques: string;
}

/** The columns that the tables of texts, medicines and lab tests share. */
export interface PrescriptionColumns {
  created_at: string | null;
  incident_date: string | null;
  incident_number: string | null;
  /** JSON; see `readMeta`. */
  meta: string | null;
}

/** Both are null until the patient app's service has confirmed its copy. */
export interface PatientAppCopy {
  uploaded_at: string | null;
  backend_prescription_id: number | null;
}

export interface TextEntry extends PrescriptionColumns, PatientAppCopy {
  id: number;
  patient_id: number;
  is_letter: 1 | null;
  is_analys: 1 | null;
  /** The text's lines, trimmed. */
  list: string[];
}

/** A medicine with its instructions, as a line of a prescription or template is read. */
export interface MedicationLine {
  medication_details_id: number;
  medication_list_id: number;
  medication_id: number | null;
  esante_id: number | null;
  cns_id: number | null;
  extra_id: number | null;
  extra_name: string | null;
  full_name: string | null;
  instructions: string | null;
  num: number | null;
  package: string | null;
  /** Cents. */
  price: number | null;
  /** Percent. */
  coverage: number | null;
}

/** One line of a prescription, with the prescription's own columns repeated. */
export interface MedicationsListRow extends MedicationLine, PatientAppCopy {
  patient_id: number;
  medication_created_at: string | null;
  medication_incident_number: string | null;
  medication_incident_date: string | null;
  meta: string | null;
}

/** A lab test as the screens edit it. */
export interface AnalysisBlock {
  cnsCodeId: number | null;
  code: string;
  desc: string;
  label: string;
}

/** Returns an empty object for JSON that can't be read. */
export function readMeta(json: string | null | undefined): Record<string, unknown> {
  return asObject(parseJson(json));
}

export function headOf({
  created_at,
  incident_date,
  incident_number,
  meta,
}: PrescriptionColumns): PrescriptionHead {
  const { valid_until, particularites, remarques } = readMeta(meta);
  return {
    created_at,
    incident_date,
    incident_number,
    valid_until: typeof valid_until === 'string' ? valid_until : null,
    particularites: particulars.filter(
      (key) => Array.isArray(particularites) && particularites.includes(key),
    ),
    remarques: typeof remarques === 'string' ? remarques : '',
  };
}

export interface MedicationGroup extends PrescriptionColumns {
  id: number;
  patient_id: number;
  uploaded_at: string | null;
  items: MedicationsListRow[];
  attachedText?: TextEntry;
}

/** Puts the flat rows together as prescriptions, each with its attached text. */
export const groupMedications = (
  rows: readonly MedicationsListRow[],
  texts: Readonly<Record<string, TextEntry>>,
): MedicationGroup[] =>
  groupsOf(rows, (row) => row.medication_list_id).map((items) => {
    const [first] = items;
    return {
      id: first.medication_list_id,
      patient_id: first.patient_id,
      created_at: first.medication_created_at,
      incident_date: first.medication_incident_date,
      incident_number: first.medication_incident_number,
      meta: first.meta,
      uploaded_at: first.uploaded_at,
      items,
      attachedText: texts[String(readMeta(first.meta).attached_text_id)],
    };
  });

/** The texts that aren't shown inside one of these prescriptions. */
export function standaloneTexts(
  texts: Readonly<Record<string, TextEntry>>,
  groups: readonly MedicationGroup[],
): TextEntry[] {
  const attached = new Set(groups.map(({ attachedText }) => attachedText));
  return Object.values(texts).filter((text) => !attached.has(text));
}

type StoredLine = Pick<
  MedicationLine,
  'full_name' | 'instructions' | 'medication_id' | 'esante_id' | 'cns_id'
>;

/** A stored line, ready to be edited. A colleague's medication id would name another medicine here. */
export const blockOf = (line: StoredLine, isColleagues = false): MedicationBlock => ({
  line1: line.full_name ?? '',
  line2: line.instructions ?? '',
  medicationId: isColleagues ? null : line.medication_id,
  esanteId: line.esante_id,
  cnsId: line.cns_id,
});

export const namedBlocks = <Block extends MedicationBlock>(blocks: readonly Block[]): Block[] =>
  blocks.filter(({ line1 }) => line1?.trim());

/** Imported texts spell a line break as a backslash and an n. */
export const withLineBreaks = (text: string): string => text.replaceAll('\\n', '\n');

/** A text as the store returns it: its lines are trimmed. */
export const trimLines = (text: string): string => text.replace(/^[^\S\n]+|[^\S\n]+$/gm, '');
