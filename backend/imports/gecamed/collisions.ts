/*
 * Reads a folder of XML exports one file at a time and finds matricules that stand for more than
 * one person. Each readable file with a matricule becomes a summary of a person, and files of the
 * same person under that matricule are merged into one summary. Whoever then shares a matricule
 * with somebody else is returned as a collision. The counts in a summary come from the same
 * function that lists a file's records, so counts and lists follow the same filters.
 */
import { join } from 'node:path';
import type { CollidingPerson, Collision, PersonKind } from '#shared/imports/collisions.ts';
import { blockText, importDay, joinLines, valueText } from '#shared/imports/values.ts';
import { normalizeMatricule } from '#shared/patients/matricule.ts';
import { fold } from '#shared/text.ts';
import { permanentTypes } from './layout.ts';
import { listXmlFiles, type PatientFile, readPatientFile } from './tables.ts';

export interface CollisionScan {
  files: number;
  /**
   * Counts files that have a usable matricule, not different people: a person with two such files
   * counts twice.
   */
  patients: number;
  /**
   * A file that can be read but has no matricule is in neither count, so patients and unreadable
   * together can be less than files.
   */
  unreadable: number;
  /** Those of the most people first. */
  collisions: Collision[];
}

const typeNames = {
  problems: 'Problèmes',
  treatments: 'Traitements',
  allergies: 'Allergies',
  antecedents: 'Antécédents',
};

/** Finds matricules that different people share in a folder of XML exports. */
export async function scanCollisions(
  folder: string,
  report: (done: number, all: number) => void,
): Promise<CollisionScan> {
  const files = await listXmlFiles(folder);
  const scan = { files: files.length, patients: 0, unreadable: 0 };
  // Matricule first, then the key of a person within it. An inner map with more than one entry is
  // a collision.
  const people = new Map<string, Map<string, CollidingPerson>>();
  for (const [index, name] of files.entries()) {
    // Reports at 0, 200, 400 and so on, so the last report is below the full number.
    if (index % 200 === 0) report(index, files.length);
    // One broken file must not end the scan: it becomes null, is counted as unreadable and is
    // passed over below.
    const file = await readPatientFile(join(folder, name)).catch(() => null);
    if (!file) scan.unreadable++;
    const [patient] = file?.patient ?? [];
    const matricule = normalizeMatricule(patient?.social_security_number);
    if (!file || !matricule) continue;
    scan.patients++;
    const found = personOf(name, file);
    const same = people.get(matricule) ?? new Map<string, CollidingPerson>();
    // The number that starts the file name decides who is who; without one, names and birthday do.
    // Files 12_a.xml and 12_b.xml with one matricule are thus one person, while 12_a.xml and
    // 15_a.xml collide even if the names agree.
    const key = found.gecamedId ?? identityOf(found);
    const known = same.get(key);
    same.set(key, known ? joinPeople(known, found) : found);
    people.set(matricule, same);
  }
  // Matricules with three people come before those with two, and equal numbers are ordered by
  // matricule, which keeps the result the same from run to run.
  const collisions = [...people]
    .filter(([, same]) => same.size > 1)
    .map(([matricule, same]) => ({ matricule, people: [...same.values()] }))
    .sort(
      (one, other) => other.people.length - one.people.length || (one.matricule < other.matricule ? -1 : 1),
    );
  return { ...scan, collisions };
}

/**
 * Folding and collapsing white space keep differences in spelling such as a double space from
 * making two people of one.
 */
const identityOf = ({ lastName, firstName, maidenName, birthday }: CollidingPerson) =>
  [lastName, firstName, maidenName, birthday].map((text) => fold(text).replace(/\s+/g, ' ')).join('|');

/**
 * Needs a file with a patient row; the scan passes over files without a matricule before it calls
 * this.
 */
function personOf(name: string, file: PatientFile): CollidingPerson {
  const patient = file.patient[0]!;
  // Days are text with the year first, so sorting them as text puts them in order of time.
  // Incidents without a readable day drop out.
  const days = file.incident.flatMap((incident) => importDay(incident.incident_date) ?? []).sort();
  // An undated incident counts as the year 9999 and goes behind the dated ones, so its physician
  // is taken only if no incident has a day. toSorted leaves the file's own order alone.
  const [first] = file.incident.toSorted((one, other) =>
    (importDay(one.incident_date) ?? '9999') < (importDay(other.incident_date) ?? '9999') ? -1 : 1,
  );
  return {
    gecamedId: /^(\d+)_/.exec(name)?.[1] ?? null,
    firstName: valueText(patient.first_name),
    lastName: valueText(patient.sur_name),
    maidenName: valueText(patient.maiden_name),
    birthday: importDay(patient.birth_date) ?? valueText(patient.birth_date),
    insurance: valueText(patient.insurance),
    xmlFiles: [name],
    firstPhysicianId: first?.physician_id ?? null,
    latestIncidentDate: days.at(-1) ?? null,
    consultations: recordsOf(file, 'consultations').length,
    prescriptions: recordsOf(file, 'texts').length,
    fixedDataTypes: recordsOf(file, 'fixed_data').map(({ date }) => date!),
    files: recordsOf(file, 'files').length,
    memos: recordsOf(file, 'memos').length,
  };
}

/**
 * Names, birthday and insurance stay those of the file read first. Counts are added up, so 3 and 2
 * consultations give 5, whereas types of fixed data are listed once each.
 */
const joinPeople = (one: CollidingPerson, other: CollidingPerson): CollidingPerson => ({
  ...one,
  xmlFiles: [...one.xmlFiles, ...other.xmlFiles],
  firstPhysicianId: one.firstPhysicianId ?? other.firstPhysicianId,
  latestIncidentDate:
    [one.latestIncidentDate, other.latestIncidentDate]
      .filter((day) => day !== null)
      .sort()
      .at(-1) ?? null,
  consultations: one.consultations + other.consultations,
  prescriptions: one.prescriptions + other.prescriptions,
  files: one.files + other.files,
  memos: one.memos + other.memos,
  fixedDataTypes: [...new Set([...one.fixedDataTypes, ...other.fixedDataTypes])],
});

export interface PersonRecord {
  /** The day, or the type of a fixed text. */
  date: string | null;
  text: string;
}

/** What a patient's file holds of one kind. */
export function recordsOf(file: PatientFile, kind: PersonKind): PersonRecord[] {
  const dayOf = new Map(file.incident.map(({ id, incident_date }) => [id, importDay(incident_date)]));
  // Entries with a file name are files and the others are consultation text; both cases below use
  // this test, so no entry is in both.
  const isFile = ({ file_name }: Record<string, string>) => !!valueText(file_name);
  switch (kind) {
    case 'consultations':
      // One record for each incident, with its entries as lines of one text. An incident whose
      // entries are all empty or files gives no record.
      return file.incident.flatMap(({ id, incident_date }) => {
        const text = joinLines(
          file.incident_entry
            .filter((entry) => entry.incident_id === id && !isFile(entry) && valueText(entry.content))
            .map(({ type, content }) => `${valueText(type)}: ${blockText(content)}`),
        );
        return text ? { date: importDay(incident_date), text } : [];
      });
    case 'texts':
      return file.prescription
        .filter(({ content }) => valueText(content))
        .map((row) => ({ date: importDay(row.prescription_date), text: blockText(row.content) }));
    case 'files':
      // The day of the incident comes first; the entry's own creation day serves if the incident
      // is absent or undated.
      return file.incident_entry.filter(isFile).map((entry) => ({
        date: dayOf.get(entry.incident_id!) ?? importDay(entry.created),
        text: joinLines([
          valueText(entry.original_name) || valueText(entry.file_name),
          blockText(entry.content),
        ]),
      }));
    case 'memos':
      return file.patient_memo
        .filter(({ note }) => valueText(note))
        .map((row) => ({ date: importDay(row.created), text: blockText(row.note) }));
    case 'fixed_data':
      return file.permanent_data
        .filter(({ text }) => valueText(text))
        .map(({ type, text }) => {
          // A type that isn't known keeps its own text as its name. The date is therefore never
          // null for this kind, which the summary of a person relies on.
          const known = permanentTypes[valueText(type)];
          return { date: known ? typeNames[known] : valueText(type), text: blockText(text) };
        });
  }
}
