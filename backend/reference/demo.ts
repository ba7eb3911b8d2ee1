import type { MedicationBlock } from '#shared/records/chronic-lists.ts';
import type { DoctorData } from '../core/database.ts';
import { ensureDrugRegistry } from './drug-registry.ts';
import { getDrugs } from './drug-search-list.ts';
import { FIRST_SAMPLE_ID } from './samples.ts';

/** Returns a function that writes a line for a demo doctor. It finds the medicine by the start of its name. */
export function demoMedicines(here: DoctorData): (start: string, instructions: string) => MedicationBlock {
  ensureDrugRegistry(here);
  // The check's stand-in takes any virtual product. A real doctor's samples have none, so they never read as checked.
  here.db.run`UPDATE medications_esante_registry SET vmp_id = id WHERE id >= ${FIRST_SAMPLE_ID}`;
  const drugs = getDrugs(here.db);
  return (start, line2) => {
    const drug = drugs.find(({ full_name }) => full_name.startsWith(start));
    return { line1: drug?.full_name ?? start, line2, medicationId: drug?.medication_id };
  };
}
