/** A prescription line as the screens edit it. */
export interface MedicationBlock {
  /** The medicine's name. */
  line1?: string | null;
  /** The instructions. */
  line2?: string | null;
  /** Only valid in the database that it was read from, unlike the two registry ids. */
  medicationId?: number | null;
  esanteId?: number | null;
  cnsId?: number | null;
  hideFromSearch?: boolean;
}

export interface ChronicTreatmentLine {
  line_id: number;
  position: number;
  kind: 'med' | 'text';
  medication_id: number | null;
  esante_id: number | null;
  cns_id: number | null;
  medication_instruction_id: number | null;
  full_name: string | null;
  instructions: string | null;
  text: string | null;
}

export interface ChronicListState {
  name: string | null;
  lines: ChronicTreatmentLine[];
}

export interface ChronicTreatmentList extends ChronicListState {
  id: number;
  patient_id: number;
  position: number;
  created_at: string | null;
  updated_at: string | null;
}

export interface ChronicTreatmentListVersion {
  id: number;
  list_id: number;
  changed_at: string;
  before: ChronicListState;
  /** Null if the list was deleted. */
  after: ChronicListState | null;
}

/** One text per line, for the history and for lists. Empty ones are left out. */
export const chronicLineTexts = (lines: readonly ChronicTreatmentLine[]): string[] =>
  lines
    .map((line) => line.text ?? [line.full_name, line.instructions].filter(Boolean).join(' '))
    .filter((text) => text.trim());
