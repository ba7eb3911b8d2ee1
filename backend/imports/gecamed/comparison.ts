import { join } from 'node:path';
import { importDay, valueText } from '#shared/imports/values.ts';
import { normalizeMatricule } from '#shared/patients/matricule.ts';
import type { Database } from '../../core/database.ts';
import { listXmlFiles, readPatientFile } from './tables.ts';

export interface ComparedPatient {
  id: string;
  matricule: string;
  name: string;
  /** Null for a patient of the dump without a file. */
  xmlFile: string | null;
  missing: { type: string; count: number; dates: string[] }[];
}

export interface Comparison {
  files: number;
  patients: number;
  results: ComparedPatient[];
}

/** Laboratory results have never been part of the XML export. */
const neverExported = /^labo\.result$/i;

/**
 * Finds the kinds of entries that the dump has of a patient and his XML file lacks: for each file, or for each patient of
 * the dump who has a matricule.
 */
export async function compareWithDump(
  dump: Database,
  folder: string,
  direction: 'xml-to-db' | 'db-to-xml',
  report: (done: number, all: number) => void,
): Promise<Comparison> {
  const files = await listXmlFiles(folder);
  const pairs =
    direction === 'xml-to-db'
      ? files.flatMap((xmlFile) => {
          const id = /^(\d+)_/.exec(xmlFile)?.[1];
          const patient = id && patientsOf(dump, id)[0];
          return patient ? { patient, xmlFile } : [];
        })
      : patientsOf(dump, null).map((patient) => ({
          patient,
          xmlFile: files.find((name) => name.toLowerCase().endsWith(`_${patient.matricule}.xml`)) ?? null,
        }));
  const results: ComparedPatient[] = [];
  for (const [index, { patient, xmlFile }] of pairs.entries()) {
    if (index % 200 === 0) report(index, pairs.length);
    const exported = xmlFile ? await typesInFile(join(folder, xmlFile)) : new Set<string>();
    const missing = entriesOf(dump, patient.id).filter(
      ({ type }) => !exported.has(type.toLowerCase()) && !neverExported.test(type),
    );
    if (missing.length) results.push({ ...patient, xmlFile, missing });
  }
  return { files: files.length, patients: pairs.length, results };
}

type Patient = Pick<ComparedPatient, 'id' | 'matricule' | 'name'>;

/** The patient of that id, or everybody with a matricule. */
const patientsOf = (dump: Database, id: string | null): Patient[] =>
  dump.all<Record<'id' | 'matricule' | 'first' | 'last', string | null>>`
      SELECT id, social_security_number AS matricule, first_name AS first, sur_name AS last FROM own_patient
      WHERE iif(${id} IS NULL, social_security_number <> '', id = ${id}) ORDER BY sur_name, first_name`.map(
    ({ id, matricule, first, last }) => ({
      id: id!,
      matricule: normalizeMatricule(matricule),
      name: [first, last].map(valueText).filter(Boolean).join(' ') || `Patient #${id}`,
    }),
  );

function entriesOf(dump: Database, patient: string): ComparedPatient['missing'] {
  const rows = dump.all<{ type: string | null; day: string | null }>`
    SELECT coalesce(nullif(entry.type, ''), kind.name) AS type, coalesce(entry.created, incident_date) AS day
    FROM own_incident AS incident JOIN own_incident_entry AS entry ON incident_id = incident.id
    LEFT JOIN own_incident_entry_types AS kind ON kind.id = entry_type_id WHERE patient_id = ${patient}
    UNION ALL SELECT 'prescription', coalesce(prescription_date, incident_date)
    FROM own_incident AS incident JOIN own_prescription AS prescription ON incident_id = incident.id
    WHERE patient_id = ${patient}
    UNION ALL SELECT 'measurement', incident_date
    FROM own_incident AS incident JOIN own_measurement ON incident_id = incident.id WHERE patient_id = ${patient}`;
  const byType = Map.groupBy(
    rows.filter(({ type }) => type),
    ({ type }) => type!,
  );
  return [...byType].map(([type, entries]) => ({
    type,
    count: entries.length,
    dates: [...new Set(entries.flatMap(({ day }) => importDay(day) ?? []))].sort(),
  }));
}

/** A file that can't be read has nothing. */
async function typesInFile(path: string): Promise<Set<string>> {
  const file = await readPatientFile(path).catch(() => null);
  const names = (file?.incident_entry ?? []).map(({ type }) => valueText(type).toLowerCase());
  if (file?.prescription.length) names.push('prescription');
  if (file?.measurement.length) names.push('measurement');
  return new Set(names);
}
