import { canonicalJson } from '#shared/json.ts';
import type { MedicationInstruction } from '../records.ts';
import type { ImportRun } from './import-run.ts';
import type { Values } from './local-rows.ts';

/** The list of medicines with their instructions, to which prescriptions refer. */
export class Medicines {
  /** Most prescriptions name the same few. */
  readonly #known = new Map<string, number>();

  constructor(readonly run: ImportRun) {}

  /** Returns the id of a line of the list, which is added where it is missing. */
  resolve(instruction: MedicationInstruction): number {
    const name = canonicalJson(instruction);
    const id = this.#known.get(name) ?? this.#findOrAdd(instruction);
    this.#known.set(name, id);
    return id;
  }

  #findOrAdd({ esante_id, cns_id, extra_name, instructions, num }: MedicationInstruction): number {
    const extra_id = extra_name ? this.#rowOf('medications_extra_registry', { name: extra_name }) : null;
    const medication_id = this.#rowOf(
      'medications',
      extra_id ? { extra_id } : { esante_id, cns_id, extra_id },
    );
    const instruction_text_id =
      instructions === null ? null : this.#rowOf('medication_instructions_text', { instructions });
    return this.#rowOf('medication_instructions', { medication_id, instruction_text_id, num });
  }

  #rowOf(table: string, values: Values): number {
    const { rows } = this.run;
    return rows.findEqual(table, values) ?? rows.insert(table, values);
  }
}
