import { join } from 'node:path';
import { DoctorCode } from '#backend/core/data/doctor-code.ts';
import { setUserDataFolder } from '#backend/core/data/installation.ts';
import { setDesktop } from '#backend/core/processes/desktop.ts';
import { closeAllDatabases, openDoctorDatabase } from '#backend/db/doctor-databases.ts';
import { activateInStandIn } from '#backend/online/testing.ts';
import type { Desktop } from '#desktop/desktop.ts';
import { openSecureStorage } from '#desktop/native/secure.ts';
import { startStandIn } from '#stand-ins/harness.ts';
import { openAgenda } from '#stand-ins/online/agenda-setup.ts';
import { type Backend, onlineBackend, type RegisteredDoctor } from '#stand-ins/online/backend.ts';
import { Relay } from '#stand-ins/online/relay.ts';
import { onlineStorage } from '#stand-ins/online/storage.ts';

/**
 * Moves a doctor's agenda to the online backend's stand-in, before the application starts: `startApplication(async
 * (data) => { addPractice(data); await goOnline(data, backend); })`. It has one person, one reason and one practice.
 */
export async function goOnline(data: string, backend: Backend, code = '90000001'): Promise<RegisteredDoctor> {
  // The keyring always fails here, so the result doesn't depend on the one of the machine that
  // runs the tests.
  const noKeyring = () => Promise.reject(new Error('no keyring'));
  const keyFile = join(data, 'secure-storage.json');
  // Only the secure storage is filled in. The cast hides that the rest of the desktop is
  // undefined.
  setDesktop({ secure: await openSecureStorage({ keyFile, keyring: noKeyring }) } as Desktop);
  setUserDataFolder(data);
  const doctor = DoctorCode.from(code);
  const db = openDoctorDatabase(doctor, join(data, 'multi-corvan-tide', code));
  const registered = activateInStandIn(backend, { db, doctor });
  db.run`UPDATE user_agreement SET accepted_at = CURRENT_TIMESTAMP`;
  // Closed here because the application opens the same files itself afterwards.
  closeAllDatabases();
  openAgenda(backend, registered);
  return registered;
}

/** Starts the online backend with its relay and storage, for the applications that start from now on. */
export async function startOnlineServices(backend: Backend) {
  // The results keep the order of the handlers, which is how the three names find their services.
  const [agenda, relay, storage] = await Promise.all(
    [onlineBackend(backend), new Relay(backend).handler, onlineStorage].map((handler) =>
      startStandIn(handler),
    ),
  );
  const addresses = {
    VUZO_ONLINE_BACKEND: agenda!.address,
    VUZO_ONLINE_RELAY: relay!.address,
    VUZO_ONLINE_STORAGE: storage!.address,
  };
  Object.assign(process.env, addresses);
  return {
    agenda: agenda!,
    async close() {
      // The variables are deleted, not set back to earlier values.
      for (const name of Object.keys(addresses)) delete process.env[name];
      await Promise.all([agenda, relay, storage].map((service) => service!.close()));
    },
  };
}
