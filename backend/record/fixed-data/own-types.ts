import {
  type FixedDataHistoryEntry,
  type FixedDataRow,
  type FixedDataSaveItem,
  isSameFixedDataType,
  isStandardType,
} from '#shared/records/fixed-data.ts';
import type { Database } from '../../core/database.ts';
import {
  getFixedDataTypes,
  listFixedData,
  listFixedDataHistory,
  listTypesWithHistory,
  saveFixedDataWithConflicts,
} from './fixed-data.ts';
import type { FixedDataHome } from './home.ts';

/**
 * Returns the types whose texts a doctor keeps himself although the patient's home is a colleague's: those that he
 * added and the colleague doesn't have, or for which he has a text already.
 */
export function typesKeptHere(own: FixedDataHome, home: FixedDataHome): number[] {
  if (own.doctor === home.doctor) return [];
  const theirs = getFixedDataTypes(home.db);
  return getFixedDataTypes(own.db)
    .filter((type) => !isStandardType(type.id))
    .filter((type) => hasField(own, type.id) || !theirs.some((other) => isSameFixedDataType(type, other)))
    .map(({ id }) => id);
}

/** The patient's texts as this doctor sees them, from his home and from here. */
export function listSharedFixedData(own: FixedDataHome, home: FixedDataHome): FixedDataRow[] {
  const kept = typesKeptHere(own, home);
  const isKept = (row: FixedDataRow) => kept.includes(row.fixed_data_type_id ?? 0);
  const texts = listFixedData(home.db, [home.patientId]).filter((row) => !isKept(row));
  if (!kept.length) return texts;
  const lost = getFixedDataTypes(own.db).flatMap(({ id, name }) => {
    const field = kept.includes(id) && lostField(own, home, id);
    return field ? { ...field, fixed_data_type_id: id, fixed_data_type_name: name } : [];
  });
  return [...texts, ...listFixedData(own.db, [own.patientId]).filter(isKept), ...lost];
}

export function listSharedHistory(own: FixedDataHome, home: FixedDataHome): FixedDataHistoryEntry[] {
  const kept = typesKeptHere(own, home);
  const isKept = (entry: FixedDataHistoryEntry) => kept.includes(entry.fixed_data_type_id);
  const here = kept.length ? listFixedDataHistory(own.db, own.patientId).filter(isKept) : [];
  return [...listFixedDataHistory(home.db, home.patientId).filter((entry) => !isKept(entry)), ...here].sort(
    (one, other) => other.changed_at.localeCompare(one.changed_at),
  );
}

export function sharedTypesWithHistory(own: FixedDataHome, home: FixedDataHome): number[] {
  const kept = typesKeptHere(own, home);
  return [
    ...listTypesWithHistory(home.db, home.patientId).filter((id) => !kept.includes(id)),
    ...(kept.length ? listTypesWithHistory(own.db, own.patientId).filter((id) => kept.includes(id)) : []),
  ];
}

/** Saves texts that a doctor keeps himself, each over the one that was shown. */
export function saveKeptHere(own: FixedDataHome, home: FixedDataHome, items: readonly FixedDataSaveItem[]) {
  return own.db.transaction(() => {
    for (const { fixed_data_type_id } of items) {
      const lost = lostField(own, home, fixed_data_type_id);
      if (lost) saveFixedDataWithConflicts(own, own.patientId, [{ fixed_data_type_id, text: lost.text }]);
    }
    return saveFixedDataWithConflicts(own, own.patientId, items);
  });
}

const hasField = ({ db, patientId }: { db: Database; patientId: number }, typeId: number): boolean =>
  db.value`SELECT 1 FROM fixed_data WHERE patient_id = ${patientId} AND fixed_data_type_id = ${typeId}` === 1;

/** A text that an earlier version stored at the home under a type that doesn't exist there, where nobody saw it. */
function lostField(own: FixedDataHome, home: FixedDataHome, typeId: number) {
  if (hasField(own, typeId)) return undefined;
  return home.db.get<Pick<FixedDataRow, 'id' | 'patient_id' | 'text'>>`
    SELECT id, patient_id, text FROM fixed_data
    WHERE patient_id = ${home.patientId} AND fixed_data_type_id = ${typeId}
      AND fixed_data_type_id NOT IN (SELECT id FROM fixed_data_types)`;
}
