/*
 * Answers which two-digit codes a work leave can use: the practice's own list from the
 * installation setting, or the built-in sample while that list is empty. The schema admits only
 * codes of exactly two digits.
 */
import { z } from 'zod';
import { defineSetting } from '../core/data/installation.ts';

/** The CNS's hundred two-digit diagnosis codes, once the practice has supplied them. See shared/documents/README.md. */
const [getLoadedCodes] = defineSetting(
  'workLeaveDiagnosisCodes',
  z.array(z.object({ code: z.string().regex(/^\d\d$/), icd10: z.string(), label: z.string() })),
  [],
);

/** A sample: eight of the hundred. */
const sampleCodes = [
  { code: '00', icd10: 'H81.1', label: 'Vertige bénin paroxystique' },
  { code: '01', icd10: 'G43.9', label: 'Migraine, sans précision' },
  { code: '02', icd10: 'I64', label: 'Accident vasculaire cérébral, non précisé' },
  { code: '12', icd10: 'U07.10', label: 'COVID-19, forme respiratoire' },
  { code: '61', icd10: 'I10', label: 'Hypertension essentielle (primitive)' },
  { code: '64', icd10: 'Z32.1', label: 'Grossesse confirmée' },
  { code: '74', icd10: 'F32.9', label: 'Épisode dépressif, sans précision' },
  { code: '99', icd10: 'C55', label: 'Tumeur maligne utérus' },
];

export function workLeaveDiagnosisCodes() {
  const loaded = getLoadedCodes();
  // Both fields follow from the same length, so `isSample` is true exactly when `codes` is the
  // sample, and `codes` is not empty in either case.
  return { codes: loaded.length ? loaded : sampleCodes, isSample: !loaded.length };
}
