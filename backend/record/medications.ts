import type { MedicationBlock } from '#shared/records/chronic-lists.ts';
import { type Database, type DoctorData, sql } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { medicineName, registryJoins } from '../reference/reference.ts';

/** Joins a table that has a `medication_instruction_id` to what `medicationColumns` reads. */
export const medicationJoins = sql`
  LEFT JOIN medication_instructions AS pair ON pair.id = medication_instruction_id
  LEFT JOIN medication_instructions_text AS instruction ON instruction.id = pair.instruction_text_id
  LEFT JOIN medications AS medication ON medication.id = pair.medication_id
  ${registryJoins}`;

export const medicationColumns = sql`medication_instruction_id, pair.medication_id, medication.esante_id,
  medication.cns_id, ${medicineName} AS full_name, instruction.instructions`;

/** Finds or creates the pair of a medicine and an instruction text. Returns null for a line without a name. */
export function ensureMedicationInstruction(here: DoctorData, block: MedicationBlock): number | null {
  const { db } = here;
  if (!block.line1) return null;
  const instructions = block.line2 ?? '';
  const textId =
    db.value<number>`SELECT id FROM medication_instructions_text WHERE instructions = ${instructions}` ??
    db.run`INSERT INTO medication_instructions_text (instructions) VALUES (${instructions})`.id;
  const medicationId =
    block.medicationId || findByRegistryIds(db, block) || ensureTypedMedication(here, block.line1, block);
  return (
    db.value<number>`SELECT id FROM medication_instructions
      WHERE medication_id = ${medicationId} AND instruction_text_id = ${textId}` ??
    db.run`INSERT INTO medication_instructions (medication_id, instruction_text_id)
      VALUES (${medicationId}, ${textId})`.id
  );
}

function findByRegistryIds(db: Database, { esanteId, cnsId }: MedicationBlock): number | undefined {
  if (!esanteId && !cnsId) return undefined;
  return db.value`SELECT id FROM medications
    WHERE esante_id IS ${esanteId || null} AND cns_id IS ${cnsId || null}`;
}

/** A name that an import hid from the search becomes searchable once a user types it. */
function ensureTypedMedication(
  { db, doctor }: DoctorData,
  name: string,
  { hideFromSearch = false }: MedicationBlock,
): number {
  const known = db.get<{ id: number; isHidden: 0 | 1 }>`
    SELECT id, hidden_from_search AS isHidden FROM medications_extra_registry WHERE name = ${name}`;
  const isShown = !hideFromSearch && known?.isHidden !== 0;
  if (isShown) announce('drugs', doctor);
  if (known && isShown)
    db.run`UPDATE medications_extra_registry SET hidden_from_search = 0 WHERE id = ${known.id}`;
  const extraId =
    known?.id ??
    db.run`INSERT INTO medications_extra_registry (name, hidden_from_search) VALUES (${name}, ${hideFromSearch})`
      .id;
  return (
    db.value<number>`SELECT id FROM medications WHERE extra_id = ${extraId}` ??
    db.run`INSERT INTO medications (extra_id) VALUES (${extraId})`.id
  );
}
