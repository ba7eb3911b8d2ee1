import type { MedicationInstruction } from '../records.ts';
import type { ImportRun } from './import-run.ts';
import type { Values } from './local-rows.ts';

/** Returns the id of a line of the list of medicines, which is added where it is missing. */
export function resolveInstruction(run: ImportRun, instruction: MedicationInstruction | null): number | null {
  if (!instruction) return null;
  const { esante_id, cns_id, extra_name, instructions, num } = instruction;
  const extra_id = extra_name ? findOrInsert(run, 'medications_extra_registry', { name: extra_name }) : null;
  const medication_id = findOrInsert(
    run,
    'medications',
    extra_id ? { extra_id } : { esante_id, cns_id, extra_id },
  );
  const instruction_text_id =
    instructions === null ? null : findOrInsert(run, 'medication_instructions_text', { instructions });
  return findOrInsert(run, 'medication_instructions', { medication_id, instruction_text_id, num });
}

const findOrInsert = ({ rows }: ImportRun, table: string, values: Values): number =>
  rows.findEqual(table, values) ?? rows.insert(table, values);
