import { join } from 'node:path';
import { withCheckDigits } from '#shared/patients/matricule.ts';
import { type DemoSeed, demoDoctors } from '../core/data/demo-practice.ts';
import { getIsDemo } from '../core/data/installation.ts';
import type { Database } from '../core/database.ts';
import { filesRootOfDoctor } from '../files/files.ts';
import { cardOf, listActivePatientIdentities, type PatientCard, readCard } from '../patients/patients.ts';

const programs = ['medipro', 'praxis'] as const;

/** It goes with the demo doctor's files. */
const demoExportFolder = (program: (typeof programs)[number]): string =>
  join(filesRootOfDoctor(demoDoctors[0]!), `export-${program}`);

/** The exports of other programs that the demo offers to load. */
export const offeredDemoExports = (): { program: string; path: string }[] =>
  getIsDemo() ? programs.map((program) => ({ program, path: demoExportFolder(program) })) : [];

const KNOWN = 12;

/** A list to try the import of lists with: some patients with a new telephone, and the strangers. Null outside the demo. */
export function offeredDemoList(db: Database): string | null {
  if (!getIsDemo()) return null;
  const known = listActivePatientIdentities(db).slice(0, KNOWN);
  const rows = [
    ...known.map(({ surname, name, matricule }, index) => [
      surname,
      name,
      matricule,
      `691 200 ${101 + index}`,
    ]),
    ...strangers.map(({ surname, name, birthDate, phone }, index) => [
      surname,
      name,
      withCheckDigits(`${birthDate!.replaceAll('-', '')}${101 + index}`),
      phone,
    ]),
  ];
  return [['Nom', 'Prénom', 'Matricule', 'Téléphone'], ...rows].map((row) => row.join(';')).join('\r\n');
}

/** Writes an export with some of the practice's patients, some strangers, and two about whom the user must decide. */
export const seedDemo: DemoSeed = async function* ({ doctors }) {
  const { writeMediproSample } = await import('./sample/medipro.ts');
  const { writePraxisSample } = await import('./sample/praxis.ts');
  const [{ db, doctor }, colleague] = doctors;
  const known = listActivePatientIdentities(db)
    .slice(0, KNOWN)
    .map(({ id }): PatientCard => {
      const row = readCard(db, id)!;
      return { ...cardOf(row), matricule: String(row.matricule) };
    });
  yield 0.3;
  const [first, second] = known;
  const people: PatientCard[] = [
    ...known,
    // Without number and birth date, nobody but the practice knows whether she is the patient of that name.
    { surname: first!.surname, name: first!.name, matricule: '' },
    // A newborn under the number of a parent.
    { surname: second!.surname, name: 'Elio', matricule: second!.matricule, birthDate: '2024-05-12' },
    ...strangers,
  ];
  const practice = {
    doctors: [
      { firstName: 'Kestra', lastName: 'Dolvan', providerCode: doctor },
      { firstName: 'Ancien', lastName: 'Remplaçant', providerCode: colleague.doctor },
    ],
    people: people.map((card, index) => ({ card, doctor: index % 9 === 8 ? 1 : 0 })),
  };
  writeMediproSample(demoExportFolder('medipro'), 'csv', practice);
  yield 0.6;
  writePraxisSample(demoExportFolder('praxis'), practice);
  yield 1;
};

const strangers: PatientCard[] = [
  ['Ries', 'Mathilde', '1951-02-11', '621 900 101'],
  ['Ries', 'Pol', '1949-08-30', '621 900 102'],
  ['Wagener', 'Chiara', '1993-12-01', '621 900 103'],
  ['Duarte', 'Tiago', '1987-06-19', '621 900 104'],
  ['Koch', 'Liette', '1964-04-05', '621 900 105'],
  ['Steinmetz', 'Yann', '2011-10-23', '621 900 106'],
].map(([surname, name, birthDate, phone]) => ({ surname, name, birthDate, phone, matricule: '' }));
