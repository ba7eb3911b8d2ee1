import { randomBytes } from 'node:crypto';
import type { Desktop } from '#desktop/desktop.ts';
import type { StandIn } from '#stand-ins/harness.ts';
import { openAgenda } from '#stand-ins/online/agenda-setup.ts';
import { type AppAccount, Backend, onlineBackend, type RegisteredDoctor } from '#stand-ins/online/backend.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import type { DoctorData } from '../core/database.ts';
import { setDesktop } from '../core/desktop.ts';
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
  const backend = new Backend({ doctors: practice.map(activate) });
  for (const doctor of backend.doctors) openAgenda(backend, doctor);
  return { backend, standIn: await testStandIn('VUZO_ONLINE_BACKEND', onlineBackend(backend)) };
}

function activate(here: DoctorData, index: number): RegisteredDoctor {
  const seed = `seed of ${here.doctor}`;
  saveDoctorSeed(here, seed);
  saveOnlineDoctor(here, index + 1);
  return {
    id: index + 1,
    name: `Dr ${here.doctor}`,
    activationCode: 'ABC',
    secretPublicKey: secretPublicKeyOf(seed),
    publicKey: keyPairOf(seed).publicKey,
    signed: ['agenda', 'agenda-dpa'],
  };
}

/** Someone who uses the patient app. */
export const testAccount = (account: Partial<AppAccount> = {}): AppAccount => ({
  ...{ id: 501, firstName: 'Anna', lastName: 'Muster', matricule: '1980010112345' },
  ...keyPairFrom(randomBytes(32)),
  ...account,
});
