import type { MedicationBlock } from '../records/chronic-lists.ts';

export const breastFeedings = ['NONE', 'LESS_THAN_ONE_MONTH', 'MORE_THAN_ONE_MONTH'] as const;
export type BreastFeeding = (typeof breastFeedings)[number];

/** Names a medicine for the prescription check. At least one id is set. */
export interface DrugCheckRef {
  medicationId: number | null;
  esanteId: number | null;
}

export interface VidalCheckResult {
  /** The service's report. Without it, nothing was checked. */
  html?: string;
  code?: 'VIDAL_NOTHING_TO_CHECK' | 'VIDAL_SAAS_P12_REQUIRED';
  notChecked?: DrugCheckRef[];
}

const idOrNull = (id: unknown) => (Number.isInteger(id) && (id as number) > 0 ? (id as number) : null);

/** Returns null for a name that was only typed. */
export function drugCheckRef(block: MedicationBlock): DrugCheckRef | null {
  const ref = { medicationId: idOrNull(block.medicationId), esanteId: idOrNull(block.esanteId) };
  return ref.medicationId || ref.esanteId ? ref : null;
}

export const keyOfRef = ({ medicationId, esanteId }: DrugCheckRef): string =>
  medicationId ? `medication:${medicationId}` : `esante:${esanteId}`;
