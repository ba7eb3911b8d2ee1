/* What other features may use of the reference lists. */

export { analysesSource, LAB_NOMENCLATURE, listAnalyses } from './analyses.ts';
export { ensureDrugRegistry } from './drug-registry.ts';
export { getDrugs, medicineName, registryJoins } from './drug-search-list.ts';
