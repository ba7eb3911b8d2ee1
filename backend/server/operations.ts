/*
 * Answers workstations that look for a doctor's server, and the windows that configure serving. A
 * workstation can ask for the summary and the proof without any credentials; the token check and
 * the list of removed doctors need a user. Operations whose route is "computer" have no path, so
 * the HTTP app registers no route for them. The proof draws on the served port, the server token,
 * the machine digest and the newest database entry.
 */
import { existsSync } from 'node:fs';
import { networkInterfaces } from 'node:os';
import { proofOfComputer, proofOfServer } from '#shared/server-proof.ts';
import { filled, flag } from '../core/calls/fields.ts';
import { isDemoDoctor } from '../core/data/demo-practice.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import {
  getConfigDoctorArveloExternalId,
  getIsServer,
  removalMark,
  setIsServer,
  userDataFile,
} from '../core/data/installation.ts';
import { sha256Hex } from '../core/data/sha256.ts';
import type { Database } from '../core/database.ts';
import { operation } from '../core/operation.ts';
import { machineDigest } from '../core/processes/machine-id.ts';
import { isService } from '../core/processes/service-mode.ts';
import { version } from '../core/processes/version.ts';
import { refuse } from '../core/refusal.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { getMultiPorts, servedPorts } from '../network/ports.ts';
import { PROOF_ROUTE } from '../network/routes.ts';
import { serverStartFailures } from './practice-server.ts';

/** The operations by which workstations discover and verify a practice server, and those that configure it. */
export const serverOperations = {
  'get-doctor-summary': operation('GET doctor/name', {
    needs: 'nothing',
    run: (_, { db, doctor }) => getDoctorSummary(db, doctor),
  }),
  'get-doctor-arvelo-id': operation('GET doctor/id', {
    needs: 'nothing',
    run: (_, { doctor }) => ({ doctorArveloExternalId: getConfigDoctorArveloExternalId(doctor) }),
  }),
  /** Proves to a workstation that this is the doctor's server, before it sends a token or a password. */
  'prove-server': operation(PROOF_ROUTE, {
    needs: 'nothing',
    input: { challenge: filled, address: filled },
    run: ({ challenge, address }, { doctor }) => {
      const served = servedPorts.get(doctor);
      // The address must equal one of this computer's addresses joined to the doctor's served
      // port, character for character. A doctor who isn't served is refused in the same way,
      // before any proof is computed.
      if (!served || !ownAddresses(served.port).includes(address)) refuse('not_my_address');
      const { serverToken: token } = served;
      const proof = proofOfServer(token, challenge, address);
      const computer = machineDigest();
      // Without a machine digest the workstation still gets the proof made with the token, but
      // neither computer nor lastEntry.
      if (!computer) return { proof };
      const serving = { computer, lastEntry: lastEntryOf(doctor) };
      // The values sent are the very ones given to proofOfComputer. Changing one of them after
      // that call would make the proof disagree with the answer.
      return { proof, ...serving, computerProof: proofOfComputer(token, challenge, address, serving) };
    },
  }),
  'verify-server-token': operation('GET doctor/verify-server-token', { needs: 'user', run: () => ({}) }),
  /** The digests of the server passwords of those who were removed, by which a workstation recognises them. */
  'get-removed-doctors': operation('GET removed-doctors', {
    needs: 'user',
    run: () =>
      getMultiPorts()
        .filter(({ codePrestataire }) => existsSync(removalMark(codePrestataire)))
        .map(({ serverToken }) => sha256Hex(serverToken)),
  }),
  'get-server-data-path': operation('GET system/data-path', {
    needs: 'user',
    run: () => ({ dataPath: userDataFile() }),
  }),

  'set-is-server': operation('computer', {
    needs: 'settings.access',
    input: { value: flag },
    run: ({ value }) => {
      // A service can't stop being a server through this switch, while setting it to true still
      // goes through.
      if (isService() && !value) refuse('runs_as_service');
      return setIsServer(value);
    },
  }),
  /** The port and token of each served doctor. Empty unless this is a practice server. */
  'get-multi-ports': operation('computer', {
    needs: 'settings.access',
    reads: ['server', 'installation', 'session'],
    // Demo doctors are left out, also on a practice server.
    run: () =>
      getIsServer() ? getMultiPorts().filter(({ codePrestataire }) => !isDemoDoctor(codePrestataire)) : [],
  }),
  'get-server-start-failures': operation('computer', {
    needs: 'nothing',
    reads: 'server',
    run: () => serverStartFailures(),
  }),
};

function getDoctorSummary(db: Database, doctor: DoctorCode) {
  // Of several doctors that aren't deleted, the one with the highest id counts.
  const row = db.get<Record<'title' | 'name' | 'surname', string> & { archived: number }>`
    SELECT title, name, surname, archived FROM doctors WHERE deleted_at IS NULL ORDER BY id DESC LIMIT 1`;
  // Empty parts of the name leave no double space: "Dr", "" and "B" become "Dr B". Without a row
  // the name is null and archived is false.
  return {
    code_prestataire: doctor,
    title_name_surname: row ? [row.title, row.name, row.surname].filter(Boolean).join(' ') : null,
    id: getConfigDoctorArveloExternalId(doctor),
    version,
    archived: row?.archived === 1,
  };
}

/** When somebody last added something. A database that can't be read must not keep its server from being recognised. */
function lastEntryOf(doctor: DoctorCode): string | null {
  try {
    // An empty table gives null as well, so a caller can't tell it from a database that failed to
    // open.
    return databaseOf(doctor).value<string | null>`SELECT max(created_at) FROM created_once` ?? null;
  } catch {
    return null;
  }
}

function ownAddresses(port: number): string[] {
  // Read anew at each call, so an address that the computer has just received counts at once.
  // Loopback addresses are included.
  const addresses = Object.values(networkInterfaces()).flatMap((found = []) => found);
  return addresses.map(({ address }) => `${address}:${port}`);
}
