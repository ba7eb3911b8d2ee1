import { utcMoment } from '#shared/dates.ts';
import { type ChronicListState, chronicLineTexts } from '#shared/records/chronic-lists.ts';
import {
  type FixedDataHistoryEntry,
  type FixedDataRow,
  type FixedDataType,
  isSameFixedDataType,
} from '#shared/records/fixed-data.ts';
import { mergeImportedText } from '#shared/records/merge-texts.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import {
  bodyOf,
  type DatedLines,
  deleteChronicTreatmentList,
  importChronicTreatmentList,
  listChronicTreatmentListHistory,
  listChronicTreatmentLists,
} from './chronic-lists.ts';
import {
  addFieldHistory,
  getFixedDataTypes,
  listFixedDataHistory,
  removeField,
  saveFixedDataWithConflicts,
  updateFixedDataTypes,
} from './fixed-data.ts';
import type { FixedDataHome } from './home.ts';
import { addImportedText } from './imported-texts.ts';

/** A fixed text with the texts that it has replaced, the oldest first. */
export interface TextWithHistory extends Pick<FixedDataRow, 'text'> {
  id: number;
  typeId: number;
  /** Undefined for a text that an earlier version stored for a colleague who has the type. */
  type: FixedDataType | undefined;
  history: FixedDataHistoryEntry[];
}

export function readTexts(db: Database, patientId: number): TextWithHistory[] {
  const types = getFixedDataTypes(db);
  const history = listFixedDataHistory(db, patientId).reverse();
  return db.all<{ id: number; typeId: number; text: string | null }>`
    SELECT id, fixed_data_type_id AS typeId, text FROM fixed_data WHERE patient_id = ${patientId} ORDER BY id`.map(
    (field) => ({
      ...field,
      type: types.find(({ id }) => id === field.typeId),
      history: history.filter((entry) => entry.fixed_data_id === field.id),
    }),
  );
}

/** Takes a card's texts and lists away, once they stand on another doctor's card. */
export function dropTexts(from: FixedDataHome, given: readonly TextWithHistory[]): void {
  from.db.transaction(() => {
    for (const { id } of given) removeField(from, id);
    for (const { id } of listChronicTreatmentLists(from.db, [from.patientId]))
      deleteChronicTreatmentList(from, id);
  });
}

/**
 * Adds a card's fixed texts, with their history, and its chronic lists to another doctor's card of the same person. What is
 * there already isn't added again. Returns the texts that now stand there.
 */
export function giveTexts(
  from: Pick<FixedDataHome, 'db' | 'patientId'>,
  to: FixedDataHome,
): TextWithHistory[] {
  return to.db.transaction(() => {
    const given = readTexts(from.db, from.patientId).filter((field) => giveText(field, to));
    giveLists(from, to);
    return given;
  });
}

/** The fixed texts alone. */
export function moveFields(from: FixedDataHome, to: FixedDataHome): void {
  const given = to.db.transaction(() =>
    readTexts(from.db, from.patientId).filter((field) => giveText(field, to)),
  );
  for (const { id } of given) removeField(from, id);
}

/**
 * Adds a text's type where it is missing. Returns false if its id means something else there: that doctor never saw this
 * text.
 */
export function shareType(to: DoctorData, { typeId, type }: TextWithHistory): boolean {
  const there = getFixedDataTypes(to.db).find(({ id }) => id === typeId);
  if (type && !there) updateFixedDataTypes(to, [{ ...type, is_active: type.is_active !== 0 }]);
  return !type || !there || isSameFixedDataType(type, there);
}

function giveText(given: TextWithHistory, to: FixedDataHome): boolean {
  if (!shareType(to, given)) return false;
  const { typeId, text, history } = given;
  const field = readTexts(to.db, to.patientId).find((each) => each.typeId === typeId);
  if (!field) saveFixedDataWithConflicts(to, to.patientId, [{ fixed_data_type_id: typeId, text }]);
  addFieldHistory(to, to.patientId, typeId, history);
  const wasThere = field?.history.some((entry) => mergeImportedText(entry.text, text ?? '') === null);
  if (field && !wasThere) addImportedText(to, typeId, text ?? '');
  return true;
}

/**
 * Adds the lists that the other card neither has nor had. Returns whether there were any. If they come from a later state
 * of the same database, an older list that reads the same is another one: a treatment that was stopped and begun again.
 */
export function giveLists(
  from: Pick<FixedDataHome, 'db' | 'patientId'>,
  to: FixedDataHome,
  isLaterState = false,
): boolean {
  const known = [
    ...listChronicTreatmentLists(to.db, [to.patientId]).map((list) => ({ id: list.id, state: list })),
    ...listChronicTreatmentListHistory(to.db, to.patientId).map((version) => ({
      id: version.list_id,
      state: version.before,
    })),
  ];
  const versions = listChronicTreatmentListHistory(from.db, from.patientId).reverse();
  const missing = listChronicTreatmentLists(from.db, [from.patientId]).filter(
    (list) =>
      !known.some(
        ({ id, state }) => (!isLaterState || id >= list.id) && wordingOf(state) === wordingOf(list),
      ),
  );
  for (const list of missing) {
    const earlier = versions.filter(({ list_id }) => list_id === list.id);
    const since = [list.created_at ?? utcMoment(), ...earlier.map(({ changed_at }) => changed_at)];
    const [first, ...later] = [...earlier.map(({ before }) => before), list].map(
      (state, index): DatedLines => ({ date: since[index]!, ...bodyOf(state, true) }),
    );
    importChronicTreatmentList(to, to.patientId, { name: list.name, versions: [first!, ...later] });
  }
  return missing.length > 0;
}

/** Equal for lists that read the same, also in two databases. */
export const wordingOf = ({ name, lines }: ChronicListState): string =>
  JSON.stringify([name, chronicLineTexts(lines)]);
