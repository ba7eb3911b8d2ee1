/* What other features may use of the reference lists. */

export { analysesSource, LAB_NOMENCLATURE, type LabAnalyses, listAnalyses } from './analyses.ts';
export { demoMedicines } from './demo.ts';
export { medicineName, registryJoins } from './drug-search-list.ts';
export { icd10Labels } from './icd10.ts';
