/*
 * Builds linked tables in memory and then writes them either as COPY blocks of a PostgreSQL dump
 * or as nested XML for each patient. Ids are places in a table and later rows refer to them, so a
 * parent has to be added before its children. The patient's id also leads to his documents, which
 * travel beside the rows until they are zipped. Counting happens while the rows are built and does
 * not depend on the form.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { addDays } from '#shared/dates.ts';
import { element, withDeclaration, type Xml } from '#shared/xml/write.ts';
import { Dice } from '../../core/data/demo-practice.ts';
import type { SampleDoctor, SamplePerson } from './practice.ts';
import { columnsOf, type SampleRow, type SampleTables } from './write-tables.ts';

/**
 * Deleted people are counted as well, since the number of people is the length of the list.
 */
interface SampleCounts {
  people: number;
  visits: number;
  prescriptions: number;
  documents: number;
  invoices: number;
  labResults: number;
}

/**
 * Writes a Gecamed export: a plain database dump with a ZIP of its documents beside it, or a folder with an XML file and a
 * ZIP file for each patient, which lacks the invoices and laboratory results.
 */
export function writeGecamedSample(
  folder: string,
  form: 'dump' | 'xml',
  { doctors, people }: { doctors: readonly SampleDoctor[]; people: readonly SamplePerson[] },
): SampleCounts {
  const { tables, files, counts } = gecamedTables(doctors, people);
  mkdirSync(folder, { recursive: true });
  if (form === 'dump') {
    writeFileSync(join(folder, 'gecamed.pgdump'), writeDump(tables));
    // One archive takes the documents of all patients. Their names come from incident ids, which
    // are unique across patients, so merging overwrites none.
    writeFileSync(join(folder, 'gecamed.fileszip'), zipSync(Object.assign({}, ...files.values())));
  } else writePatientFiles(folder, tables, files);
  return counts;
}

function gecamedTables(doctors: readonly SampleDoctor[], people: readonly SamplePerson[]) {
  // Only the number of people goes into the dice, not the time or the content of the list.
  const dice = new Dice(people.length);
  const counts = {
    people: people.length,
    visits: 0,
    prescriptions: 0,
    documents: 0,
    invoices: 0,
    labResults: 0,
  };
  // The order of the entry types fixes their ids: Motif is 1, Diagnostic 3 and Document 5. The
  // entries below use these as plain numbers, so a new type belongs at the end.
  const tables: SampleTables = {
    physician: doctors.map(({ firstName, lastName, providerCode }, index) => ({
      id: index + 1,
      name: lastName,
      first_name: firstName,
      ucm_code: providerCode,
      speciality: 'Médecine générale',
    })),
    incident_entry_types: ['Motif', 'Examen', 'Diagnostic', 'Traitement', 'Document'].map((name, index) => ({
      id: index + 1,
      name,
    })),
    prescription_type: [{ id: 1, name: 'Analyses' }],
    prescription_template: [
      { id: 1, physician_id: 1, prescription_type_id: 1, name: 'Bilan', text: 'Hémogramme\nGlycémie' },
    ],
    billing_template: [{ id: 1, physician_id: 1, name: 'Visite' }],
    billing_template_rate: [{ billing_template_id: 1, position: 1, code: 'V1', quantity: 1 }],
  };
  // Creates the table with its first row and numbers from 1. A row must not bring an id of its
  // own: it would replace the one that is returned here, and references would miss it.
  const add = (table: string, row: SampleRow) => {
    tables[table] ??= [];
    const id = tables[table].length + 1;
    tables[table].push({ id, ...row });
    return id;
  };
  /** The documents of each patient, by their names. */
  const files = new Map<number, Record<string, Uint8Array>>();
  for (const { card, doctor, isDeleted } of people) {
    // The doctor is a place in the list that starts at 0, whereas ids start at 1: doctor 0 is
    // physician 1.
    const physician = doctor + 1;
    // A missing number is null, which becomes \N in the dump and no element at all in the XML. The
    // letters t and f are how PostgreSQL writes booleans.
    const patient = add('patient', {
      physician_id: physician,
      social_security_number: card.noMatricule ? null : card.matricule,
      sur_name: card.surname,
      maiden_name: card.maidenName,
      first_name: card.name,
      birth_date: card.birthDate,
      phone: card.phone,
      street_name: 'rue de l’Église',
      street_number: String(dice.between(1, 90)),
      zip: 'L-1234',
      locality: 'Luxembourg',
      country: 'Luxembourg',
      deleted: isDeleted ? 't' : 'f',
    });
    const documents: Record<string, Uint8Array> = {};
    // The map holds the same object that the visits fill below, so it can be registered while
    // still empty.
    files.set(patient, documents);
    for (let visit = dice.between(1, 3); visit > 0; visit--) {
      counts.visits++;
      // Each visit draws its own day, so they do not follow one another in time. An offset of 900
      // leads to 2026-06-19.
      const day = addDays('2024-01-01', dice.between(0, 900));
      const incident = add('incident', {
        patient_id: patient,
        physician_id: physician,
        incident_date: `${day} 10:15:00`,
      });
      // The content has a tab, a line break and a backslash, the signs that would break a row of
      // the dump if writeDump did not escape them.
      add('incident_entry', {
        incident_id: incident,
        entry_type_id: 1,
        created: `${day} 10:15:00`,
        content: 'Toux\tsèche\ndepuis trois jours \\ nuits',
      });
      // Here the column gets a bare day, while the entry above has a time: both ways of writing
      // occur.
      add('incident_entry', { incident_id: incident, entry_type_id: 3, created: day, content: 'Bronchite' });
      // The loop counts down, so with three visits the passes 3 and 2 end here and only pass 1
      // goes on. That gives a patient one prescription, document, invoice and laboratory result,
      // however many visits he has.
      if (visit > 1) continue;
      counts.prescriptions++;
      add('prescription', {
        incident_id: incident,
        physician_id: physician,
        prescription_date: day,
        content: 'Paracétamol 1 g\n1-1-1',
      });
      counts.documents++;
      // This name is the link between the entry and the bytes in the archive. The original name is
      // the same for all documents and could not serve for that.
      const name = `${incident}.txt`;
      documents[name] = strToU8(`Rapport ${incident}`);
      add('incident_entry', {
        incident_id: incident,
        entry_type_id: 5,
        created: day,
        file_name: name,
        original_name: 'Rapport.txt',
      });
      counts.invoices++;
      const invoice = add('invoice', {
        patient_id: patient,
        physician_id: physician,
        number: `G${incident}`,
        created: day,
        paid_on: addDays(day, 12),
      });
      // The amount is a text because the number would be written as 49.3.
      add('act', {
        invoice_id: invoice,
        code: 'C1',
        quantity: 1,
        amount: '49.30',
        additional_act_info: '36, 37',
      });
      counts.labResults++;
      addLabResult(add, patient, physician, day);
    }
    add('permanent_data', { patient_id: patient, type: 3, text: 'Pénicilline' });
  }
  return { tables, files, counts };
}

type Add = (table: string, row: SampleRow) => number;

/**
 * Works from the outside in: the id of the result goes into the analyses and the antibiogram, and
 * the id of the antibiogram into the culture and the antibiotics.
 */
function addLabResult(add: Add, patient: number, physician: number, day: string): void {
  const result = add('laboratory_result', {
    patient_id: patient,
    physician_id: physician,
    downloaded: `${day} 18:00:00`,
    specimen_date: `${day} 07:30:00`,
    reference: `L${patient}`,
    status: 'Complet',
    laboratory: 'Labo du Nord',
    laboratory_code: '70000001',
  });
  // The two rows do not have the same columns. What a row lacks comes out as \N in the dump.
  const analyses: SampleRow[] = [
    { name: 'Leucocytes', value: '12,4', unit: '10³/µL', reference_value: '< 10', alarm: 'H' },
    { title: 'HÉMATOLOGIE', name: 'Hémoglobine', value: '13,1', unit: 'g/dL', previous_value: '13,4' },
  ];
  // The second one was written first.
  for (const [index, row] of analyses.entries())
    add('laboratory_analysis', { laboratory_result_id: result, position: 2 - index, ...row });
  const antibiogram = add('laboratory_antibiogram', {
    laboratory_result_id: result,
    position: 1,
    comment: 'Urines',
  });
  // The antibiogram and the sequence number together tie an antibiotic to its culture.
  const of = { laboratory_antibiogram_id: antibiogram, sequence_number: 1 };
  add('laboratory_culture', { ...of, name: 'E. coli', concentration: '10^5', unit: 'UFC/mL' });
  const tested = { name: 'Amoxicilline', interpretation: 'Résistant', mic: '32', mic_unit: 'mg/L' };
  add('laboratory_antibiotic', { ...of, ...tested });
  // Without a sequence number this one hangs on the antibiogram only, and it has no name either.
  add('laboratory_antibiotic', { laboratory_antibiogram_id: antibiogram, interpretation: 'Sensible' });
}

function writeDump(tables: SampleTables): string {
  // Backslashes are doubled first. Done later, this would also double those that the other steps
  // add, and a tab would be read back as a backslash and a t. A text that really reads \N becomes
  // \\N and so stays different from null.
  const cell = (value: SampleRow[string]) =>
    value === null || value === undefined
      ? '\\N'
      : String(value)
          .replaceAll('\\', '\\\\')
          .replaceAll('\t', '\\t')
          .replaceAll('\n', '\\n')
          .replaceAll('\r', '\\r');
  const copies = Object.entries(tables).map(([name, rows]) => {
    const columns = columnsOf(rows);
    const lines = rows.map((row) => columns.map((column) => cell(row[column])).join('\t'));
    // The line with \. ends the rows of a table; what follows is read as SQL again.
    return `COPY gecamed.${name} (${columns.join(', ')}) FROM stdin;\n${lines.map((line) => `${line}\n`).join('')}\\.\n`;
  });
  return [
    '--\n-- PostgreSQL database dump\n--\n',
    ...copies,
    '--\n-- PostgreSQL database dump complete\n--\n',
  ].join('\n');
}

/** Each row stands within what it belongs to. */
function writePatientFiles(
  folder: string,
  tables: SampleTables,
  files: ReadonlyMap<number, Record<string, Uint8Array>>,
): void {
  // Groups the children once by the id of their parent. Map keys keep their type, so both sides
  // must be numbers: 1 does not find "1". A table that was never filled gives an empty map.
  const rowsOf = (name: string, key: string) => Map.groupBy(tables[name] ?? [], (row) => row[key]);
  const byIncident = ['incident_entry', 'prescription'].map(
    (name) => [name, rowsOf(name, 'incident_id')] as const,
  );
  // These two lists decide what is nested in the XML. Apart from the physicians, a table that
  // stands in neither is left out, as the invoices are.
  const byPatient = ['incident', 'permanent_data'].map((name) => [name, rowsOf(name, 'patient_id')] as const);
  const types = new Map(tables.incident_entry_types!.map(({ id, name }) => [id, name]));
  // Calls itself for the children, from patient to incident to entry, and ends there because other
  // names have none. The id of an entry type gives way to its name, so 1 becomes Motif; a row
  // without one keeps its own type, such as the 3 in permanent_data.
  const write = (name: string, { entry_type_id, ...row }: SampleRow): Xml =>
    element(name, [
      ...Object.entries({ ...row, type: types.get(entry_type_id) ?? row.type })
        .filter(([, value]) => value !== null && value !== undefined)
        .map(([column, value]) => element(column, value)),
      ...(name === 'patient' ? byPatient : name === 'incident' ? byIncident : []).flatMap(([inner, rows]) =>
        (rows.get(row.id) ?? []).map((one) => write(inner, one)),
      ),
    ]);
  for (const patient of tables.patient!) {
    const id = Number(patient.id);
    // Patient 7 without a number gets the files 7_.xml and 7_.zip; the id keeps the names apart.
    const name = join(folder, `${id}_${patient.social_security_number ?? ''}`);
    mkdirSync(dirname(name), { recursive: true });
    // Every file repeats all physicians, so that the physician_id in it can be resolved without
    // another file.
    const physicians = tables.physician!.map((physician) => write('physician', physician));
    writeFileSync(
      `${name}.xml`,
      withDeclaration(element('export', [...physicians, write('patient', patient)])),
    );
    writeFileSync(`${name}.zip`, zipSync(files.get(id)!));
  }
}
