import { addDays, localDay } from '#shared/dates.ts';
import { type RecordKind, recordKinds } from '#shared/records/kinds.ts';
import { addDoctor, openInstallation } from '../app/testing.ts';
import { figure } from '../app/testing-figures.ts';
import { type Database, insert, sql } from '../core/database.ts';
import { followUps, turningPoints } from './demo/visits.ts';

const kinds = Object.values<RecordKind>(recordKinds).filter(({ storage }) => storage !== 'own');
const visits = [...followUps, ...Object.values(turningPoints)];

/** Gives a patient 1,000 consultations, 300 documents and 200 files with their extracted text. */
export function seedLargeRecord(db: Database, patientId: number): void {
  const rowAt = (daysAgo: number) => ({
    patient_id: patientId,
    created_at: `${addDays(localDay(), -1 - daysAgo)} 09:30:00`,
  });
  db.transaction(() => {
    for (let index = 0; index < 1000; index++) {
      const [reason, findings, diagnosis, treatment, icd10] = visits[index % visits.length]!;
      const measures = JSON.stringify({ sys: `${120 + (index % 30)}`, dia: '80', tai: '170', poi: '82' });
      const data = { 1: reason, 2: findings, 3: diagnosis, 4: measures, 5: treatment, 11: icd10 };
      insert(db, 'consultation_data', { ...rowAt(index * 5), data: JSON.stringify(data) });
    }
    for (let index = 0; index < 300; index++) {
      const { table, storage } = kinds[index % kinds.length]!;
      const required = db.all<{ name: string }>`SELECT name FROM pragma_table_info(${table})
        WHERE "notnull" AND dflt_value IS NULL AND NOT pk`;
      insert(db, table, {
        ...Object.fromEntries(required.map(({ name }) => [name, ''])),
        ...rowAt(index * 16),
        ...(storage === 'json' && { data_json: JSON.stringify({ remarks: visits[0]![1].repeat(8) }) }),
      });
    }
    for (let index = 0; index < 200; index++) {
      const file = { name: `rapport-${index}.pdf`, type: 'pdf', title: `Rapport ${index}` };
      insert(db, 'files', { ...rowAt(index * 25), ...file, content: visits[0]![1].repeat(100) });
    }
  });
}

/** Opening that record through the dispatch, against the bare SQL for the same rows; and writing a draft. */
export async function bench() {
  const { close } = openInstallation();
  try {
    const { db, ask } = addDoctor();
    for (let id = 1; id <= 20; id++) {
      insert(db, 'patients', {
        id,
        matricule: id,
        title: '',
        name: 'Jean',
        surname: 'Muller',
        address: '',
      });
      seedLargeRecord(db, id);
    }
    const patientId = 7;
    const bare = [
      ...['consultation_data', 'patient_memos', ...kinds.map(({ table }) => table)].map(
        (table) => `SELECT * FROM ${sql.named(table).text} WHERE patient_id = ? AND deleted_at IS NULL`,
      ),
      'SELECT id, name, type, source, title, description, created_at FROM files WHERE patient_id = ?',
    ].map((text) => db.connection.prepare(text));
    const bareDraft = db.connection.prepare('UPDATE auto_savings SET text = ? WHERE patient_id = ?');
    let typed = '';
    const type = () => (typed += 'a');
    return [
      await figure(
        'record-history',
        () => ask('get-patient-aggregate-history', { patientId }),
        () => bare.map((statement) => statement.all(patientId)),
      ),
      await figure(
        'record-draft',
        () => ask('update-auto-saving', { patientId, consultation_data_type_id: 1, text: type() }),
        () => bareDraft.run(type(), patientId),
      ),
    ];
  } finally {
    await close();
  }
}
