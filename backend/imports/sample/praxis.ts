/*
 * Maps the people of `samplePractice` to rows that refer to each other by text codes, and collects
 * them by table. `writeParadoxTables` writes them at the end into 'Data', a folder it makes
 * itself, while the scans go into 'Documents' during the loop. Days stay "YYYY-MM-DD", the shape
 * by which that writer recognises a date column.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { addDays } from '#shared/dates.ts';
import { type SampleCounts, type SampleDoctor, type SamplePerson, samplePractice } from './practice.ts';
import { writeParadoxTables } from './write-paradox.ts';
import type { SampleRow, SampleTables } from './write-tables.ts';

/** Writes a Praxis export: its tables in one folder, the documents in another. A `doctor` of -1 stands for none. */
export function writePraxisSample(
  folder: string,
  { doctors, people }: { doctors: readonly SampleDoctor[]; people: readonly SamplePerson[] },
): SampleCounts {
  const { files, counts } = samplePractice(people);
  // Doctor 0 is 'D1'; -1 gives an empty text, which the table keeps as a blank cell.
  const codeOf = (doctor: number) => (doctor < 0 ? '' : `D${doctor + 1}`);
  const tables: SampleTables = {
    Doctors: doctors.map(({ firstName, lastName, providerCode }, index) => ({
      DOCCODE: codeOf(index),
      FULLNAME: `${lastName} ${firstName}`,
      MATRICULE: providerCode,
      CABINET: true,
    })),
  };
  const add = (table: string, row: SampleRow) => {
    tables[table] ??= [];
    tables[table].push(row);
  };
  const documents = join(folder, 'Documents');
  mkdirSync(join(documents, 'copie'), { recursive: true });

  for (const { id, card, doctor, visits, invoiced, scan } of files) {
    // Person 12 is 'P00012'. Other tables repeat this code as REFPAT.
    const code = `P${String(id).padStart(5, '0')}`;
    const owned = { REFPAT: code, REFDOC: codeOf(doctor) };
    add('Patients', {
      PATCODE: code,
      REFDOC: codeOf(doctor),
      NAME: card.surname,
      FORNAME: card.name,
      MAIDENNAME: card.maidenName,
      MATRICULE: card.noMatricule ? '0000000000000' : card.matricule,
      BIRTHDATE: card.birthDate,
      SEX: card.sex === 'male' ? 'M' : card.sex === 'female' ? 'F' : '',
      STREET: 'rue de l’Église',
      BUILDING: String(id),
      POSTCODE: 'L-1234',
      LOCALITY: 'Luxembourg',
      COUNTRY: 'L',
      GSM: card.phone,
      NHS: '1',
      PROBLEMS: id % 5 ? '' : 'Hypertension artérielle',
    });
    // The hour rises with each visit, 10:15:00, then 11:15:00, so two on the same day stay
    // distinct.
    for (const [number, { day, reason, diagnosis }] of visits.entries())
      add('Mds', {
        ...owned,
        MDSDATEE: day,
        MDSTIMEE: `${10 + number}:15:00`,
        MDSDATA: `${reason}\r\nAuscultation normale`,
        NOTABENE: diagnosis,
      });
    const { day } = visits[0]!;
    if (scan) {
      // The row holds only the file's name. It is added for a missing scan as well, and a scan
      // that lies twice still has one row.
      add('Dsf', {
        ...owned,
        DSFDATE: day,
        UID: String(id),
        CLASSDSF: 'PDF',
        DSFDATA: scan.name,
        TITLE: 'Rapport de radiologie',
      });
      if (scan.place !== 'missing') writeFileSync(join(documents, scan.name), scan.bytes);
      if (scan.place === 'twice') writeFileSync(join(documents, 'copie', scan.name), scan.bytes);
    }
    // Also the name of the column: Acts and Payment find their invoice by it, as in '24/7' for
    // person 7.
    const INVNUMBER = `24/${id}`;
    const amount = invoiced / 100;
    // An invoice needs a doctor even where the patient has none: -1 becomes 0, thus 'D1'. REFDOC
    // must follow the spread of `owned`, or the empty code would win.
    add('Invoice', {
      ...owned,
      REFDOC: codeOf(Math.max(doctor, 0)),
      INVNUMBER,
      INVDATE: day,
      INVAMOUNT: amount,
    });
    add('Acts', { INVNUMBER, TARIF: 'C1', DESC: 'Consultation', QTY: 1, TOTAL: amount, FIRSTDATE: day });
    add('Payment', { INVNUMBER, PAYAMOUNT: amount, PAYDATE: addDays(day, 10), PAYBANK: 'BCEE' });
  }
  writeParadoxTables(join(folder, 'Data'), tables);
  return counts;
}
