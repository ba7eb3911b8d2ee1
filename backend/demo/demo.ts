import { rmSync } from 'node:fs';
import { specialtyForText } from '#shared/doctors/specialities.ts';
import { flushActivityLog } from '../core/calls/activity-log.ts';
import { reportError } from '../core/calls/reports.ts';
import { type DemoPractice, demoDoctors, isDemoDoctor } from '../core/data/demo-practice.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import {
  getIsClient,
  getLang,
  heldDoctors,
  knownDoctors,
  setIsClient,
  setIsDemo,
  setIsMulti,
  setIsServer,
  setLang,
  userDataFile,
} from '../core/data/installation.ts';
import { announce } from '../core/events.ts';
import { installedFeatures } from '../core/feature.ts';
import { isService } from '../core/processes/service-mode.ts';
import { work } from '../core/processes/work.ts';
import { refuse } from '../core/refusal.ts';
import { closeDatabase, databaseOf } from '../db/doctor-databases.ts';
import { createDoctor, type DoctorCard } from '../doctors/doctors.ts';
import { forgetRegiboxDoctors } from '../labs/labs.ts';
import { getMultiPorts, setMultiPortsConfig } from '../network/ports.ts';
import { forgetRecentPatients } from '../patients/patients.ts';
import { newKeys } from './new-keys.ts';
import { newPeople } from './people.ts';
import { getDemoDoctorsRemoval, setDemoDoctorsRemoval } from './settings.ts';

/** The work key under which windows follow the creation. */
export const DEMO_CREATION = 'demo-practice';

/** The demo doesn't mix with real patients. */
export const isReadyForDemo = (): boolean => !getIsClient() && !knownDoctors().length;

/** Sets the language and the role that the first start would ask for. */
export function answerFirstQuestions(): void {
  if (!getLang()) setLang('fr');
  setIsMulti(true);
  setIsClient(false);
}

/** Fills a new installation with the demo practice. Returns the doctor to open first. */
export function createDemoPractice(): Promise<DoctorCode> {
  return work(DEMO_CREATION, null, async function* () {
    if (!isReadyForDemo()) refuse('not_a_new_installation');
    answerFirstQuestions();
    // If the process is killed before the end, the next start removes what was created.
    setDemoDoctorsRemoval({ codes: [...demoDoctors] });
    const shares = installedFeatures().flatMap(({ demo }) => demo ?? []);
    const allWeights = shares.reduce((sum, { weight }) => sum + weight, 0);
    try {
      yield { part: 0, step: shares[0]!.step };
      const practice = await openDemoPractice();
      let done = 0;
      for (const { step, weight, seed } of shares) {
        yield { part: done / allWeights, step };
        for await (const part of seed(practice)) yield (done + part * weight) / allWeights;
        done += weight;
      }
    } catch (error) {
      await removeDemoDoctors();
      throw error;
    }
    setIsDemo(true);
    setIsServer(true);
    setDemoDoctorsRemoval({ codes: [] });
    return demoDoctors[0]!;
  });
}

const specialityOf = (label: string): DoctorCard => ({
  specialty: Number(specialtyForText(label)?.value),
  specialty_text: label,
});
const cards: [DoctorCard, DoctorCard, DoctorCard] = [
  {
    title: 'Dr',
    name: 'Kestra',
    surname: 'Dolvan',
    healthId: '9900000001',
    ...specialityOf('Médecine générale'),
    email: 'dolvan@cabinet.example',
  },
  {
    title: 'Dr',
    name: 'Joris',
    surname: 'Vantell',
    healthId: '9900000002',
    ...specialityOf('Médecine interne'),
    email: 'vantell@cabinet.example',
  },
  {
    title: 'Mme',
    name: 'Mila',
    surname: 'Ferrand',
    healthId: '9900000003',
    ...specialityOf('Diététique'),
    email: 'ferrand@cabinet.example',
  },
];
const address: DoctorCard = {
  numeroRue: '12',
  rue: 'Grand-Rue',
  codePays: 'LU',
  codePostal: '1661',
  localite: 'Luxembourg',
  telephone: '26 00 00 10',
};

async function openDemoPractice(): Promise<DemoPractice> {
  const [first, second, third] = demoDoctors as [DoctorCode, DoctorCode, DoctorCode];
  createDoctor(first, { ...cards[0], ...address }, { keys: await newKeys('Kestra', 'Dolvan') });
  createDoctor(second, { ...cards[1], ...address });
  createDoctor(third, { ...cards[2], ...address });
  return {
    doctors: [
      { doctor: first, db: databaseOf(first) },
      { doctor: second, db: databaseOf(second) },
    ],
    dietitian: { doctor: third, db: databaseOf(third) },
    people: newPeople(),
  };
}

/** Removes the demo from this installation. Files that are still locked are removed at the next start. */
export async function removeDemoDoctors(): Promise<void> {
  setDemoDoctorsRemoval({ codes: [...demoDoctors] });
  // Pending log lines would recreate the folder.
  await flushActivityLog();
  removeDueDemoDoctors();
}

/** Carries out a requested removal, or cleans up after a killed creation. Real doctors are never touched. */
export function removeDueDemoDoctors(): void {
  // Whatever the setting holds, only the demo's own doctors are removed.
  const due = demoDoctors.filter((doctor) => getDemoDoctorsRemoval().codes.includes(doctor));
  if (!due.length) return;
  const left = due.filter((doctor) => {
    closeDatabase(doctor);
    return !foldersOfDoctors.every((folder) => removeFolder(folder, doctor));
  });
  forgetRecentPatients(due);
  forgetRegiboxDoctors(due);
  const ports = getMultiPorts();
  const others = ports.filter(({ codePrestataire }) => !isDemoDoctor(codePrestataire));
  if (others.length < ports.length) setMultiPortsConfig(others);
  setIsDemo(false);
  // A service goes on: its windows wait for the practice's own doctors.
  if (!isService() && !heldDoctors().some((doctor) => !isDemoDoctor(doctor))) setIsServer(false);
  setDemoDoctorsRemoval({ codes: left });
  announce('doctors', null);
}

/** In the data folder. Each has a folder of every doctor, under his code. */
const foldersOfDoctors = ['doctors', 'multi-corvan-tide', 'files', 'logs', 'backups', 'rescued'];

function removeFolder(folder: string, doctor: DoctorCode): boolean {
  try {
    rmSync(userDataFile(folder, doctor), { recursive: true, force: true, maxRetries: 3 });
    return true;
  } catch (error) {
    console.error(`[demo] ${folder}/${doctor} could not be removed:`, error);
    reportError(error, 'demo-doctors-removal', doctor);
    return false;
  }
}
