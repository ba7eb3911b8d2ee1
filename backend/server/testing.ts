/*
 * Runs a practice server inside the test's own process: it opens an installation, gives two
 * doctors a database, a token and a port each, and starts the feature that serves them. The port
 * configuration must be set before the server starts, and the ports are read back afterwards, so a
 * test takes them from the returned doctors. Whoever starts it must call `stop`, which ends the
 * server before the installation closes.
 */
import { runCall, runOperation } from '../app/dispatch.ts';
import { operations } from '../app/operations.ts';
import { openInstallation } from '../app/testing.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import { getDbPath, setIsServer } from '../core/data/installation.ts';
import type { DoctorData } from '../core/database.ts';
import type { Operations } from '../core/operation.ts';
import { ensureDoctorDatabase } from '../db/doctor-databases.ts';
import { testMigrationContext } from '../db/testing.ts';
import { getMultiPorts, setMultiPortsConfig } from '../network/ports.ts';
import { practiceServer, startPracticeServer } from './practice-server.ts';
import { freePort } from './testing-ports.ts';

export interface ServedDoctor extends DoctorData {
  token: string;
  port: number;
}

/** For a test: a practice server with two doctors at ports of its own. */
export async function startTestServer(more: Operations = {}) {
  const { folder, close } = openInstallation();
  const doctors = await Promise.all(
    ['10000001', '20000002'].map(async (code): Promise<ServedDoctor> => {
      const doctor = DoctorCode.from(code);
      const db = ensureDoctorDatabase(doctor, getDbPath(doctor), testMigrationContext);
      // `freePort` closes its probe before it returns, so nothing holds the port until the
      // practice server listens on it.
      return { doctor, db, token: `token-${code}`, port: await freePort() };
    }),
  );
  setMultiPortsConfig(
    doctors.map(({ doctor, token, port }) => ({ port, codePrestataire: doctor, serverToken: token })),
  );
  setIsServer(true);
  // `more` is spread last, so an operation of a test replaces the regular one of the same name.
  const feature = practiceServer({ ...operations, ...more }, runOperation);
  await feature.start?.({ runCall });
  await startPracticeServer();
  // Another program may have been quicker at a port, which moves the doctor to the next one.
  for (const { codePrestataire, port } of getMultiPorts())
    doctors.find(({ doctor }) => doctor === codePrestataire)!.port = port;
  return {
    folder,
    doctors: doctors as [ServedDoctor, ServedDoctor],
    async stop() {
      await feature.stop?.();
      await close();
    },
  };
}
