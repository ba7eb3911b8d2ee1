import { parseJson } from '../../../json.ts';
import type { LayoutRow } from '../../pages/columns.ts';
import type { layout } from './layout.ts';

export type Row = LayoutRow<typeof layout>;

/** Both are stored by their place in the list, from 1. */
export const prescriptionTypes = ['new-treatment', 'zb10', 'extension'];
export const treatmentTypes = ['common-pathology', 'heavy-pathology', 'post-surgery'];

/** The labels are our wording, not the nomenclature's. */
export const treatments: Record<string, string> = {
  ZB10: 'Bilan, puis traitement fixé par le kinésithérapeute',
  ZK10: 'Traitement d’une partie du corps',
  ZK11: 'Traitement de plusieurs parties du corps',
  ...Object.fromEntries(
    [12, 13, 14, 15, 16, 17, 18, 19].map((n) => [`ZK${n}`, 'Acte selon la nomenclature']),
  ),
};

/** After an assessment, the physiotherapist sets the number and the rhythm of the sessions. */
export const hasCount = (treatmentType: unknown): boolean => treatmentType !== 'ZB10';

/** Returns undefined unless the column holds a list. */
export function bodyPartsOf(stored: unknown): string[] | undefined {
  const parts = parseJson(String(stored));
  return Array.isArray(parts) ? parts.map(String) : undefined;
}

/** What the page prints: only the values that belong to the chosen types. */
export function physiotherapyModel(row: Row) {
  const typeTraitement = treatmentTypes[Number(row.type_traitement) - 1] ?? treatmentTypes[0]!;
  const treatmentType = row.traitement ?? '';
  const parts: Record<string, string | null | undefined> = {
    ZK10: row.zk10_body_part,
    ZK11: bodyPartsOf(row.zk11_body_parts)?.join(', '),
  };
  return {
    typeTraitement,
    treatmentType,
    pathologie: (typeTraitement === 'heavy-pathology' && row.pathologie) || '',
    dateIntervention: (typeTraitement === 'post-surgery' && row.date_intervention) || '',
    nombre: hasCount(treatmentType) ? String(row.number ?? '') : '',
    seances: hasCount(treatmentType) ? (row.frequency ?? '') : '',
    bodyParts: parts[treatmentType] ?? '',
  };
}
