/*
 * Distributes people with their visits and scans over tables that CLT_NO links. Rows gather in
 * memory while the scans go to disk at once; the tables follow as DBF files, one after the other,
 * and the settings come last. The counts are those of samplePractice, except for invoices: no
 * table here holds them, so they are zero.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { printedDay } from '#shared/dates.ts';
import { type SampleCounts, type SamplePerson, samplePractice } from './practice.ts';
import { writeDbf } from './write-dbf.ts';
import type { SampleRow } from './write-tables.ts';

/** Writes the folder of Gestomed, the program of one doctor: its tables, its settings, and the scans below it. */
export async function writeGestomedSample(
  folder: string,
  people: readonly SamplePerson[],
): Promise<SampleCounts> {
  const { files, counts } = samplePractice(people);
  const tables: Record<'clients' | 'CltSuppl' | 'RTFNOTES' | 'ORDONN' | 'DOCUMENT' | 'Ordtxt', SampleRow[]> =
    {
      clients: [],
      CltSuppl: [],
      RTFNOTES: [],
      ORDONN: [],
      DOCUMENT: [],
      Ordtxt: [{ DESIG: 'Paracétamol 1 g', PRESENTAT: '20 comprimés', DEF_DOSAGE: '1-1-1' }],
    };
  const scans = join(folder, 'IMAGES');
  // Creates the export folder too, which the tables and the settings need later.
  mkdirSync(join(scans, 'COPIE'), { recursive: true });
  for (const { id, card, visits, scan } of files) {
    const key = { CLT_NO: id };
    const [first] = visits;
    tables.clients.push({
      ...key,
      NOM: card.surname,
      PRENOM: card.name,
      NOM2: card.maidenName,
      MATRICULE: card.noMatricule ? '' : card.matricule,
      DATE_NAISS: card.birthDate,
      TITRE: card.sex === 'male' ? 'MR' : card.sex === 'female' ? 'MME' : '',
      RUE: 'rue de la Gare',
      NO: String(id),
      CODE_POST: 'L-1234',
      LIEU: 'Luxembourg',
      TEL: card.phone,
      CAISSE_MAL: 'CNS',
      REMARQUES: id % 5 ? '' : 'Hypertension artérielle',
    });
    // Takes the last visit, where prescription and document take the first, so a person needs at
    // least one. Person 8 lands in section B, persons 1 to 7 in A.
    tables.CltSuppl.push({ ...key, LASTUPDT: visits.at(-1)!.day, SECTION: id % 8 ? 'A' : 'B' });
    const notes = visits.map(({ day, reason, diagnosis }) => `${printedDay(day)}: ${reason}\n${diagnosis}`);
    tables.RTFNOTES.push({ ...key, TXT: rtf(notes.join('\n')) });
    // Persons 1, 5 and 9 get a prescription, 2 to 4 do not.
    if (id % 4 === 1) tables.ORDONN.push({ ...key, ORD_DT: first!.day, ORDTXT: rtf('Paracétamol 1 g') });
    if (!scan) continue;
    tables.DOCUMENT.push({
      ...key,
      DOC_NO: scan.name,
      DOC_DT: first!.day,
      CONCERNE: 'Rapport de radiologie',
    });
    // A missing scan keeps its row in DOCUMENT but has no file. One that is there twice has the
    // same name and bytes in COPIE.
    if (scan.place !== 'missing') writeFileSync(join(scans, scan.name), scan.bytes);
    if (scan.place === 'twice') writeFileSync(join(scans, 'COPIE', scan.name), scan.bytes);
  }
  for (const [name, rows] of Object.entries(tables)) await writeDbf(join(folder, `${name}.DBF`), rows);
  writeFileSync(
    join(folder, 'Med.ini'),
    '[Ecran]\r\nLargeur=800\r\n[Registres]\r\nRTFNOTES=Dossier\r\n',
    'latin1',
  );
  return { ...counts, invoices: 0 };
}

const rtf = (text: string): string => {
  const escaped = text
    .replace(/[\\{}]/g, '\\$&')
    .replace(/[^\0-\x7f]/g, (sign) => `\\u${sign.charCodeAt(0)}?`)
    .replaceAll('\n', '\\par\n');
  return `{\\rtf1\\ansi ${escaped}}`;
};
