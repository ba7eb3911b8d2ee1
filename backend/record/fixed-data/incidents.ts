import { normalizeFixedDataForCompare as comparable } from '#shared/records/fixed-data.ts';
import type { Database } from '../../core/database.ts';
import { getVersionInstalledAt } from '../../db/doctor-databases.ts';

/** Before this release, all of a patient's fixed data could be overwritten at once. */
const FIXED_IN_VERSION = '10.1.94';

interface TextChange {
  fixedDataTypeId: number;
  fixedDataTypeName: string;
  oldText: string | null;
  newText: string | null;
}

export interface FixedDataIncident {
  patientId: number;
  patientName: string;
  patientSurname: string;
  matricule: string;
  changedAt: string;
  changes: TextChange[];
  /** Their changes are keyed by type id, like the current texts. */
  laterChanges: { timestamp: string; changes: Record<number, TextChange> }[];
  currentTexts: Record<number, { fixedDataTypeName: string; text: string | null }>;
}

interface Field {
  typeId: number;
  typeName: string;
  text: string | null;
  /** Oldest first. */
  history: { text: string | null; changedAt: string }[];
}

/** Finds the instants at which a patient's fixed data were overwritten and not restored since, newest first. */
export function findFixedDataIncidents(db: Database) {
  const cutOff = getVersionInstalledAt(db, FIXED_IN_VERSION);
  const incidents = [...fieldsByPatient(db)].flatMap(([patientId, fields]): FixedDataIncident[] => {
    const instants = [...new Set(fields.flatMap(({ history }) => history.map(({ changedAt }) => changedAt)))]
      .filter((instant) => !cutOff || instant < cutOff)
      .sort();
    return instants
      .filter((instant) => isIncident(fields, instant))
      .map((changedAt) => ({
        ...patientOf(db, patientId),
        changedAt,
        changes: changesAt(fields, changedAt),
        laterChanges: instants
          .filter((instant) => instant > changedAt)
          .map((timestamp) => ({
            timestamp,
            changes: Object.fromEntries(
              changesAt(fields, timestamp).map((each) => [each.fixedDataTypeId, each]),
            ),
          })),
        currentTexts: Object.fromEntries(
          fields.map(({ typeId, typeName, text }) => [typeId, { fixedDataTypeName: typeName, text }]),
        ),
      }));
  });
  incidents.sort(
    (one, other) => other.changedAt.localeCompare(one.changedAt) || one.patientId - other.patientId,
  );
  return { incidents, fixVersionInstalledAt: cutOff };
}

function isIncident(fields: readonly Field[], instant: string): boolean {
  const changed = fields.filter(({ history }) => history.some(({ changedAt }) => changedAt === instant));
  if (fields.some((field) => !changed.includes(field) && comparable(textAfter(field, instant)))) return false;
  const replaced = changesAt(changed, instant)
    .map(({ oldText, newText }) => [comparable(oldText), comparable(newText)] as const)
    .filter(([before, after]) => before && after && before !== after);
  const isRestored = changed.every(({ text, history }) => comparable(text) === comparable(history[0]!.text));
  return (
    !isRestored && replaced.length > 0 && replaced.every(([before, after]) => isOverwrite(before, after))
  );
}

/** An edit keeps something of the old text; an overwrite keeps none of its lines. */
function isOverwrite(before: string, after: string): boolean {
  return !before.includes(after) && !before.split('\n').some((line) => line && after.includes(line));
}

const changesAt = (fields: readonly Field[], instant: string): TextChange[] =>
  fields.flatMap((field) => {
    const entry = field.history.findLast(({ changedAt }) => changedAt === instant);
    const type = { fixedDataTypeId: field.typeId, fixedDataTypeName: field.typeName };
    return entry ? { ...type, oldText: entry.text, newText: textAfter(field, instant) } : [];
  });

const textAfter = (field: Field, instant: string): string | null =>
  (field.history.find(({ changedAt }) => changedAt > instant) ?? field).text;

function fieldsByPatient(db: Database): Map<number, Field[]> {
  const rows = db.all<Omit<Field, 'history'> & { patientId: number; history: string }>`
    SELECT patient_id AS patientId, fixed_data_type_id AS typeId, field.text,
      coalesce(type.name, 'Type ' || fixed_data_type_id) AS typeName,
      (SELECT json_group_array(json_object('text', entry.text, 'changedAt', changed_at) ORDER BY changed_at, entry.id)
        FROM fixed_data_history AS entry WHERE fixed_data_id = field.id AND changed_at IS NOT NULL) AS history
    FROM fixed_data AS field LEFT JOIN fixed_data_types AS type ON type.id = fixed_data_type_id
    ORDER BY patient_id, fixed_data_type_id`;
  const patients = new Map<number, Field[]>();
  for (const { patientId, history, ...field } of rows)
    patients.set(patientId, [...(patients.get(patientId) ?? []), { ...field, history: JSON.parse(history) }]);
  return patients;
}

function patientOf(db: Database, patientId: number) {
  const card = db.get<{ name: string; surname: string; matricule: number | string }>`
    SELECT name, surname, matricule FROM patients WHERE id = ${patientId}`;
  const { name = '', surname = '', matricule = '' } = card ?? {};
  return { patientId, patientName: name, patientSurname: surname, matricule: String(matricule) };
}
