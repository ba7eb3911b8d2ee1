import { randomBytes } from 'node:crypto';
import type { Desktop } from '#desktop/desktop.ts';
import type { StandIn } from '#stand-ins/harness.ts';
import { openAgenda } from '#stand-ins/online/agenda-setup.ts';
import { type AppAccount, Backend, onlineBackend, type RegisteredDoctor } from '#stand-ins/online/backend.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { stopConnection } from '../agenda/online/connection.ts';
import type { DoctorData } from '../core/database.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { testMigrationContext } from '../db/testing.ts';
import { saveOnlineDoctor } from './activation-state.ts';
import { keyPairFrom } from './cipher.ts';
import { keyPairOf, saveDoctorSeed, secretPublicKeyOf } from './doctor-key.ts';

/**
 * Starts the online backend's stand-in for one test, with these doctors activated: the first has the id 1. Each has a
 * person and a reason in the online agenda. It sets a desktop toolkit that has only secure storage.
 */
export async function testOnlineBackend(
  ...practice: DoctorData[]
): Promise<{ backend: Backend; standIn: StandIn }> {
  setDesktop({ secure: testMigrationContext.secure } as Desktop);
  // An earlier test of this process may have lost its service, which the agenda would take for an outage of this one.
  stopConnection();
  const backend = new Backend();
  for (const here of practice) activateInStandIn(backend, here);
  for (const doctor of backend.doctors) openAgenda(backend, doctor);
  return { backend, standIn: await testStandIn('VUZO_ONLINE_BACKEND', onlineBackend(backend)) };
}

/** Lets the doctor and the stand-in know each other as after an activation with signed agreements. */
export function activateInStandIn(backend: Backend, here: DoctorData): RegisteredDoctor {
  const seed = `seed of ${here.doctor}`;
  const id = backend.doctors.length + 1;
  saveDoctorSeed(here, seed);
  saveOnlineDoctor(here, id);
  const doctor = {
    id,
    name: `Dr ${here.doctor}`,
    activationCode: 'ABC',
    secretPublicKey: secretPublicKeyOf(seed),
    publicKey: keyPairOf(seed).publicKey,
    signed: ['agenda', 'agenda-dpa'],
  };
  backend.doctors.push(doctor);
  return doctor;
}

/** Someone who uses the patient app. */
export const testAccount = (account: Partial<AppAccount> = {}): AppAccount => ({
  ...{ id: 501, firstName: 'Anna', lastName: 'Muster', matricule: '1980010112345' },
  ...keyPairFrom(randomBytes(32)),
  ...account,
});
