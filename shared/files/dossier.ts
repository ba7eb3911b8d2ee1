import { listedKinds, type RecordDocumentKind } from '../records/kinds.ts';

export type DossierSectionKey = 'personal' | RecordDocumentKind | 'files';

/** What can be ticked for an export, in the order of the exported document. */
export const dossierSectionKeys = [
  ...new Set(['personal', 'prescriptions', 'letters', ...listedKinds, 'files']),
] as [DossierSectionKey, ...DossierSectionKey[]];

/** Word holds texts only. Printed forms need the PDF. */
export const isWordSection = (key: DossierSectionKey): boolean =>
  ['personal', 'prescriptions', 'letters', 'files'].includes(key);

export interface DossierSelection {
  sections: DossierSectionKey[];
  /** Type ids. */
  fixedTypes: number[];
  consultationTypes: number[];
}
