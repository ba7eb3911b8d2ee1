import { canonicalJson } from '#shared/json.ts';
import { type ExchangeRecord, type MedicationInstruction, readProductName } from '../records.ts';
import type { ImportRun } from './import-run.ts';
import type { Values } from './local-rows.ts';

/** The list of medicines with their instructions, to which prescriptions refer. */
export class Medicines {
  /** Most prescriptions name the same few. */
  readonly #known = new Map<string, number>();

  constructor(readonly run: ImportRun) {}

  /**
   * Returns the id of a line of the list, which is added where it is missing. A product that isn't in the list of this
   * practice keeps its name as text, or the prescription would show only how to take it.
   */
  resolve({ instruction, product }: Pick<ExchangeRecord, 'instruction' | 'product'>): number | null {
    if (!instruction) return null;
    const name = canonicalJson({ ...instruction, product });
    const id = this.#known.get(name) ?? this.#findOrAdd(this.#named(instruction, product));
    this.#known.set(name, id);
    return id;
  }

  #named(instruction: MedicationInstruction, product: unknown): MedicationInstruction {
    const { db, rows } = this.run;
    if (typeof product !== 'string' || readProductName(db, instruction) !== null) return instruction;
    // The search offers the products of this practice's own list.
    if (!rows.findEqual('medications_extra_registry', { name: product }))
      rows.insert('medications_extra_registry', { name: product, hidden_from_search: 1 });
    return { ...instruction, extra_name: product };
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
