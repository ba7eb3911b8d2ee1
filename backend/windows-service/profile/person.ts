import { randomBytes } from 'node:crypto';
import { cpSync, existsSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { foldersIn, readJson, readJsonIfWhole, writeFileAtomic, writeJson } from '../../core/files/files.ts';
import { isOurs, markAsOurs, setHandedOver, windowProfileOf } from './profiles.ts';

/** What belongs to the person at this computer and not to the practice: it goes where the windows go. */
const personsFiles = [
  'lang.json',
  'isFull.json',
  'windowSize.json',
  'openAtLogin.json',
  'machineHash.json',
  'hashedMachine.json',
  'printers.json',
  'scanner.json',
  'recentPatients.json',
  'startMessaging.json',
  'regiboxLaunch.json',
  'imagingLink.json',
  'remoteDesktop.json',
  'supportIdentity.json',
];
/** What the windows need as well, and may change at either place. On the way back the later change stays. */
const bothsFiles = [
  'practice.json',
  'cnsIdentifiers.json',
  'cnsAddresses.json',
  'labExchange.json',
  'demande-echange-resultats-laboratoire.pdf',
  'dental-imaging.json',
];
/** Not the consent to error reports: a copy would still allow them after it is withdrawn at the server. */
const doctorsFiles = ['name', 'id', 'archived.json', 'namedByHand.json', 'userPassword.json'];
const PASSWORD = 'userPassword.json';

/** The browser makes them anew. */
const caches = /^(.*Cache|Crashpad|Singleton.*|BrowserMetrics.*|component_crx_cache|lockfile)$/;

/**
 * Makes the windows' folder from the server's, once the browser has closed. It must be whole: among other things it
 * holds the keys of payments whose outcome is open, without which a patient could be billed twice.
 */
export function buildWindowProfile(server: string): void {
  const profile = windowProfileOf(server);
  if (existsSync(profile) && !isOurs(profile)) throw new ForeignFolderError(profile);
  const coming = `${profile}.new-${randomBytes(4).toString('hex')}`;
  try {
    markAsOurs(coming);
    copyFiles(server, coming, [...personsFiles, ...bothsFiles]);
    for (const doctor of foldersIn(join(server, 'doctors')))
      copyFiles(join(server, 'doctors', doctor), join(coming, 'doctors', doctor), doctorsFiles);
    joinKeys(server, coming);
    copyBrowser(server, coming);
    rmSync(profile, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
    renameSync(coming, profile);
  } catch (error) {
    rmSync(coming, { recursive: true, force: true });
    throw error;
  }
}

export class ForeignFolderError extends Error {
  readonly path: string;

  constructor(path: string) {
    super(`${path} is in the way: Vuzo did not make it`);
    this.path = path;
  }
}

/** The way back. Until its last step the service's clients go on, and the next start repeats it. */
export function takeBackFromWindows(server: string): void {
  const profile = windowProfileOf(server);
  if (isOurs(profile)) {
    joinKeys(profile, server);
    const later = bothsFiles.filter((name) => changedAt(join(profile, name)) > changedAt(join(server, name)));
    copyFiles(profile, server, [...personsFiles, ...later]);
    for (const doctor of foldersIn(join(server, 'doctors')))
      copyFiles(join(profile, 'doctors', doctor), join(server, 'doctors', doctor), [PASSWORD]);
    copyBrowser(profile, server);
  }
  setHandedOver(server, false);
}

/**
 * A password that stays behind would let everybody act through the service. The windows have it by now, and bring it
 * back.
 */
export function forgetRememberedPasswords(server: string): void {
  for (const doctor of foldersIn(join(server, 'doctors')))
    rmSync(join(server, 'doctors', doctor, PASSWORD), { force: true });
}

const changedAt = (file: string) => statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0;

function copyFiles(from: string, to: string, names: readonly string[]): void {
  for (const name of names)
    if (existsSync(join(from, name))) writeFileAtomic(join(to, name), readFileSync(join(from, name)));
}

/** Its local storage, its cookies and the sign-ins of websites. */
function copyBrowser(from: string, to: string): void {
  const [source, target] = [join(from, 'windows'), join(to, 'windows')];
  if (!existsSync(source)) return;
  rmSync(`${target}.new`, { recursive: true, force: true });
  cpSync(source, `${target}.new`, { recursive: true, filter: (path) => !caches.test(basename(path)) });
  rmSync(target, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
  renameSync(`${target}.new`, target);
}

const KEYS = 'secure-storage.json';

/** Both folders may have got a key of their own meanwhile, and no key may ever be lost. */
function joinKeys(from: string, to: string): void {
  const known = readJson(join(from, KEYS)) as Record<string, string[]> | undefined;
  if (!known) return;
  const own = readJsonIfWhole(join(to, KEYS)) as typeof known | undefined;
  const joined = (name: string) => [...new Set([...(own?.[name] ?? []), ...(known[name] ?? [])])];
  writeJson(join(to, KEYS), { keys: joined('keys'), inKeyring: joined('inKeyring') });
}
