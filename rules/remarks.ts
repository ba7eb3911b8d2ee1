import { ALLERGOLOGY_REMARKS } from './remarks/allergology.ts';
import { DENTISTRY_REMARKS } from './remarks/dentistry.ts';
import { EAR_NOSE_THROAT_REMARKS } from './remarks/ear-nose-throat.ts';
import { GENERAL_ACT_REMARKS } from './remarks/general-acts.ts';
import { GYNAECOLOGY_REMARKS } from './remarks/gynaecology.ts';
import { IMAGING_REMARKS } from './remarks/imaging.ts';
import { LABEL_RULES } from './remarks/labels.ts';
import { MEDICINE_REMARKS } from './remarks/medicine.ts';
import { OPHTHALMOLOGY_RULES } from './remarks/ophthalmology.ts';
import { SURGERY_REMARKS } from './remarks/surgery.ts';
import { UROLOGY_REMARKS } from './remarks/urology.ts';
import type { RuleDefinition } from './types.ts';

/** The remarks of the nomenclature by number, then what labels state, then ophthalmology. */
export const RULES_LEVEL2: RuleDefinition[] = [
  ...GENERAL_ACT_REMARKS,
  ...MEDICINE_REMARKS,
  ...SURGERY_REMARKS,
  ...EAR_NOSE_THROAT_REMARKS,
  ...UROLOGY_REMARKS,
  ...GYNAECOLOGY_REMARKS,
  ...IMAGING_REMARKS,
  ...DENTISTRY_REMARKS,
  ...ALLERGOLOGY_REMARKS,
  ...LABEL_RULES,
  ...OPHTHALMOLOGY_RULES,
];
