import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { runCall, runOperation } from '../app/dispatch.ts';
import { operations } from '../app/operations.ts';
import type { DoctorData } from '../core/database.ts';
import { DoctorCode } from '../core/doctor-code.ts';
import { getDbPath, setIsMulti, setIsServer, setUserDataFolder } from '../core/installation.ts';
import type { Operations } from '../core/operation.ts';
import { ensureDoctorDatabase } from '../db/doctor-databases.ts';
import { removeDataFolder, testMigrationContext } from '../db/testing.ts';
import { getMultiPorts, setMultiPortsConfig } from '../network/ports.ts';
import { practiceServer, startPracticeServer } from './practice-server.ts';

export interface ServedDoctor extends DoctorData {
  token: string;
  port: number;
}

/** For a test: a practice server with two doctors at ports of its own. */
export async function startTestServer(more: Operations = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'vuzo-server-'));
  setUserDataFolder(folder);
  setIsMulti(true);
  const doctors = await Promise.all(
    ['10000001', '20000002'].map(async (code): Promise<ServedDoctor> => {
      const doctor = DoctorCode.from(code);
      const db = ensureDoctorDatabase(doctor, getDbPath(doctor), testMigrationContext);
      return { doctor, db, token: `token-${code}`, port: await freePort() };
    }),
  );
  setMultiPortsConfig(
    doctors.map(({ doctor, token, port }) => ({ port, codePrestataire: doctor, serverToken: token })),
  );
  setIsServer(true);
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
      await removeDataFolder(folder);
    },
  };
}

/** Below the ports that systems give to outgoing connections, any of which would take it at the wrong moment. */
export async function freePort(): Promise<number> {
  for (;;) {
    const port = randomInt(20_000, 32_000);
    const server = createServer();
    const isFree = await new Promise((answer) => {
      server.on('error', () => answer(false)).listen(port, () => answer(true));
    });
    if (!isFree) continue;
    server.close();
    await once(server, 'close');
    return port;
  }
}
