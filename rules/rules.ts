/** The public API of the billing rules. */

export { suffixMultipliers as SUFFIX_MULT } from '#shared/billing/codes/suffixes.ts';
export { actUnits } from './acts.ts';
export { RULES_LEVEL1 } from './articles.ts';
export { runContextChecks } from './context-checks.ts';
export { type LivreBleuSpecialty, livreBleuSpecialtyOf } from './doctor-specialty.ts';
export { pdfPageFromRef, runAllChecks } from './engine.ts';
export type { ManualRemarkNote } from './listed-remarks.ts';
export { getNomenclature, initNomenclature, isNomenclatureLoaded, pdfPageFromLine } from './nomenclature.ts';
export {
  ESTABLISHMENT_LABELS,
  establishmentLabel,
  establishmentMatches,
  HOSPITAL_ESTABLISHMENTS,
  SPECIALTY_GROUPS,
  specialtyLabel,
  specialtyMatches,
} from './practice.ts';
export { RULES_LEVEL2 } from './remarks.ts';
export {
  checkTemplateCodes,
  type LivreBleu,
  type TemplateCheckResult,
  type TemplateRow,
} from './template-check.ts';
export type {
  NomenclatureData,
  NomenclatureEntry,
  RuleContext,
  RuleDefinition,
  RuleFinding,
  RuleRow,
  Severity,
} from './types.ts';
