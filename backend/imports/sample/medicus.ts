/*
 * Turns the people of `samplePractice` into dBase rows, which gather in a map from relative path
 * to rows and reach the disk only after the loop. The scans are different: they are written while
 * the loop runs, so their folders are made first. Patient, record, visits and invoice hang
 * together by keys derived from the person's `id`. The counts come unchanged from
 * `samplePractice`.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { addDays } from '#shared/dates.ts';
import { type SampleCounts, type SampleDoctor, type SamplePerson, samplePractice } from './practice.ts';
import { writeDbf } from './write-dbf.ts';
import type { SampleRow } from './write-tables.ts';

/** Writes the data folder of SIMS Medicus: the common tables, the invoices of each doctor, and the scans beside them. */
export async function writeMedicusSample(
  folder: string,
  { doctors, people }: { doctors: readonly SampleDoctor[]; people: readonly SamplePerson[] },
): Promise<SampleCounts> {
  const { files, counts } = samplePractice(people);
  const tables = new Map<string, SampleRow[]>();
  // The table's name is also its path below `folder`: 'comm/DOC' ends as comm/DOC.DBF.
  const add = (table: string, row: SampleRow) => {
    if (!tables.has(table)) tables.set(table, []);
    tables.get(table)!.push(row);
  };
  const scans = join(folder, 'docs');
  mkdirSync(join(scans, 'copie'), { recursive: true });

  for (const [index, { firstName, lastName, providerCode }] of doctors.entries())
    add('comm/DOC', {
      DOC_CLE: index + 1,
      DOC_COD: providerCode,
      NOM: `${lastName.toUpperCase()} ${firstName}`,
      SPECI: 'Médecin généraliste',
    });
  add('comm/CAISSE', { CAISSE_CLE: 1, CAISSE_COD: 'CNS' });
  for (const { id, card, doctor, visits, invoiced, scan } of files) {
    // Visits are sorted by day, so this is the earliest. It dates the scan, the invoice and the
    // payment, and each `first!` relies on there being one.
    const [first] = visits;
    const key = { PAT_CLE: id };
    add('comm/PATIENT', {
      ...key,
      PAT_NOM: card.name ? `${card.surname}, ${card.name}` : card.surname,
      PAT_MAT: card.noMatricule ? '' : card.matricule,
      PAT_SEX: card.sex === 'male' ? 'M' : card.sex === 'female' ? 'F' : '',
      PAT_LOC: 'L-1234 Luxembourg',
      PAT_ADR: `${id}, rue de l’Église`,
      PAT_PYS: 'LUXEMBOURG',
      PAT_MEP: card.phone,
      CAISSE_CLE: 1,
      PAT_MES: id % 5 ? '' : 'Hypertension artérielle',
    });
    add('comm/DOSIERH', { DOS_CLE: 1000 + id, ...key, DOS_TXT: 'Dossier' });
    for (const [number, { day, reason, diagnosis }] of visits.entries()) {
      // Ties the DOSM row to its two DOSL rows. Two visits may fall on the same day; the hour,
      // 8:30, then 9:30, keeps them apart.
      const visit = { DOS_CLE: 1000 + id, DOS_DCRE: day, DOS_HCRE: `${8 + number}:30` };
      add('comm/DOSM', { ...visit, DOS_DAT: day, DOS_RES: reason });
      // Lines come in any order.
      add('comm/DOSL', { ...visit, DOS_LIG: 2, DOS_TXT: diagnosis });
      add('comm/DOSL', { ...visit, DOS_LIG: 1, DOS_TXT: 'Auscultation normale' });
    }
    if (scan) {
      // '0000000A.PDF' becomes '0000000A' and 'PDF'. The row is added even if the scan is missing,
      // so that it points to no file.
      const [stem, extension] = scan.name.split('.');
      add('comm/DOCEXT', {
        ...key,
        DOC_FIC: stem,
        DOC_EXT: extension,
        DOC_DCRE: first!.day,
        DOC_TXT: 'Rapport de radiologie',
      });
      if (scan.place !== 'missing') writeFileSync(join(scans, scan.name), scan.bytes);
      if (scan.place === 'twice') writeFileSync(join(scans, 'copie', scan.name), scan.bytes);
    }
    // Doctor 0 has the folder doc01. The loop over TARIF below must build the same name.
    const own = `doc${String(doctor + 1).padStart(2, '0')}`;
    // One invoice for each person, so his `id` serves as its key.
    const invoice = { FAC_CLE: id };
    add(`${own}/FACTURE`, {
      ...invoice,
      ...key,
      FAC_DAT: first!.day,
      FAC_TOT: invoiced / 100,
      FAC_SEQ: `F${id}`,
    });
    add(`${own}/VISITE`, {
      ...invoice,
      VIS_CLE: id,
      VIS_DAT: first!.day,
      TARIF_CLE: 'C1',
      VIS_NBR: 1,
      VIS_MNT: invoiced / 100,
    });
    add(`${own}/PAYEM`, {
      ...invoice,
      PAYEM_MNT: invoiced / 100,
      PAYEM_VAL: addDays(first!.day, 10),
      BQE_CLE: 'BIL',
    });
  }
  // Doctors without patients get this table too.
  for (const [index] of doctors.entries())
    add(`doc${String(index + 1).padStart(2, '0')}/TARIF`, { TARIF_CLE: 'C1', TARIF_DES: 'Consultation' });
  for (const [name, rows] of tables) await writeDbf(join(folder, `${name}.DBF`), rows);
  return counts;
}
