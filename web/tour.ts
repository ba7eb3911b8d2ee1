import { type DoctorData, listTableColumns, sql } from '#backend/core/database.ts';
import { insertMedicationsList } from '#backend/prescriptions/medication-lists.ts';
import { insertText } from '#backend/prescriptions/texts.ts';
import { demoMedicines } from '#backend/reference/reference.ts';
import { addDays, localDay, utcMoment } from '#shared/dates.ts';

/**
 * Host pages point at rows by their place, and name the patients 1 and 2. So these have a new prescription first in
 * their history, then a text, and the newest invoices are theirs: an open direct payment, and two that were deleted.
 */
export function prepareTour(here: DoctorData): void {
  const { db } = here;
  db.transaction(() => {
    // Sample prices: the tour shows what a patient pays for a medicine.
    db.run`INSERT INTO medications_cns_registry (id, package, quantity, price, coverage)
      SELECT id, '', 20, 300 + id * 137 % 1500, 80 FROM medications WHERE esante_id IS NOT NULL AND cns_id IS NULL`;
    db.run`UPDATE medications SET cns_id = id WHERE esante_id IS NOT NULL AND cns_id IS NULL`;
    const line = demoMedicines(here);
    const yesterday = addDays(localDay(), -1);
    for (const patientId of [2, 1]) {
      insertText(here, patientId, {
        text: 'Repos et hydratation\nContrôle dans une semaine',
        created_at: `${yesterday} 08:10:00`,
        isImport: true,
      });
      insertMedicationsList(here, patientId, {
        medicationBlocks: [
          line('Paracétamol 1 g', '1 comprimé si douleur, au plus 3 par jour'),
          line('Ibuprofène 400', '1 comprimé aux repas, pendant 5 jours'),
          line('Pantoprazole 40', '1 comprimé le matin, pendant 5 jours'),
          line('Amoxicilline 1 g', '1 comprimé matin et soir, pendant 6 jours'),
        ],
        created_at: `${yesterday} 08:20:00`,
        isImport: true,
      });
    }
    const now = utcMoment(new Date());
    const changed = ['id', 'created_at', 'paid_by_patient_at', 'paid_by_cns_at', 'deleted_at'];
    const copied = listTableColumns(db, 'invoices').filter((column) => !changed.includes(column));
    const columns = sql.join(copied.map(sql.named), ', ');
    for (const deletedAt of [now, now, null]) {
      db.run`INSERT INTO invoices (created_at, paid_by_patient_at, deleted_at, ${columns})
        SELECT ${now}, ${now}, ${deletedAt}, ${columns} FROM invoices
        WHERE patient_id = 1 AND is_pid AND deleted_at IS NULL ORDER BY id LIMIT 1`;
    }
  });
}
