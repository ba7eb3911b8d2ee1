import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import { asObject } from '#shared/json.ts';
import {
  getIsClient,
  getIsDemo,
  setIsClient,
  setIsDemo,
  setIsMulti,
  userDataFile,
} from '../../core/data/installation.ts';
import { announce } from '../../core/events.ts';
import { foldersIn, readJsonIfWhole, writeJson } from '../../core/files/files.ts';
import { serverFolder } from '../../core/processes/service-mode.ts';

/**
 * Keyed by port. The code is coerced to a string because it is compared with folder names below.
 */
const ports = z.record(z.string(), z.object({ codePrestataire: z.coerce.string(), serverToken: z.string() }));

/** Makes this back end a client workstation of the service, for exactly the doctors that it serves. */
export function followServedDoctors(): void {
  if (!getIsClient()) {
    setIsMulti(true);
    setIsClient(true);
  }
  const server = serverFolder();
  const served = ports.safeParse(readJsonIfWhole(join(server, 'multiPorts.json'))).data;
  // It may be being written.
  if (!served) return;
  const { isDemo } = asObject(readJsonIfWhole(join(server, 'isDemo.json')));
  if (getIsDemo() !== (isDemo === true)) setIsDemo(isDemo === true);
  const held = foldersIn(join(server, 'doctors'));
  // A port whose doctor has no folder at the server is left out, and a local folder of that doctor
  // then counts as gone.
  const doctors = Object.entries(served).filter(([, { codePrestataire }]) => held.includes(codePrestataire));
  // Writes for every doctor before the results are looked at; a test that stopped at the first
  // change would leave the later doctors unwritten.
  const changes = doctors.map(([port, { codePrestataire, serverToken }]) =>
    writeClientFiles(codePrestataire, {
      'serverIpAndPort.json': { serverIpAndPort: `127.0.0.1:${port}` },
      'clientToken.json': { clientToken: serverToken },
      ...sharedFiles(join(server, 'doctors', codePrestataire)),
    }),
  );
  const gone = foldersIn(userDataFile('doctors')).filter(
    (code) => !doctors.some(([, { codePrestataire }]) => codePrestataire === code),
  );
  for (const code of gone) {
    console.log('[vuzo] the window follows the service: doctor', code, 'is gone from the server');
    rmSync(userDataFile('doctors', code), { recursive: true, force: true, maxRetries: 3 });
  }
  if (gone.length || changes.includes(true)) announce('installation', null);
}

const sharedFiles = (folder: string) =>
  Object.fromEntries(
    ['name', 'id', 'archived.json'].flatMap((name) => {
      // What cannot be read is left out of the files to write, so an earlier local copy stays.
      const content = readJsonIfWhole(join(folder, name));
      return content === undefined ? [] : [[name, content]];
    }),
  );

function writeClientFiles(doctor: string, files: Record<string, unknown>): boolean {
  const changed = Object.entries(files).filter(
    ([name, content]) => !isDeepStrictEqual(readJsonIfWhole(userDataFile('doctors', doctor, name)), content),
  );
  for (const [name, content] of changed) writeJson(userDataFile('doctors', doctor, name), content);
  return changed.length > 0;
}
