import { randomBytes } from 'node:crypto';
import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import type { OnlinePractice } from '#shared/agenda/status.ts';
import { languages } from '#shared/languages.ts';
import { announce } from '../events.ts';
import { foldersIn, readJson, writeFileAtomic, writeJson } from '../files/files.ts';
import { desktop } from '../processes/desktop.ts';
import { machineDigest } from '../processes/machine-id.ts';
import { DoctorCode } from './doctor-code.ts';

/**
 * The settings of this installation, as opposed to those of one doctor: one small file each in the
 * user-data folder. Only the back end reads and writes them.
 */
let folder = '';
const held = new Map<string, unknown>();

export function setUserDataFolder(path: string): void {
  folder = path;
  held.clear();
}

export function userDataFile(...names: string[]): string {
  if (!folder) throw new Error('the user-data folder is not known yet');
  return join(folder, ...names);
}

/**
 * Returns the getter and setter of a setting, persisted as {name: value} in "name.json". An invalid value reads as
 * the fallback, which may be worked out at that moment.
 */
export function defineSetting<Value>(
  name: string,
  schema: z.ZodType<Value>,
  fallback: Value | (() => Value),
) {
  const read = (): Value => {
    if (!held.has(name)) {
      const parsed = schema.safeParse(readStored(userDataFile(`${name}.json`), name));
      const missing = () => (fallback instanceof Function ? fallback() : fallback);
      held.set(name, parsed.success ? parsed.data : missing());
    }
    return held.get(name) as Value;
  };
  const write = (value: Value): Value => {
    writeJson(userDataFile(`${name}.json`), { [name]: value });
    held.set(name, value);
    announce('installation', null);
    return value;
  };
  return [read, write] as const;
}

/** A damaged file must not keep the application from starting. */
export function readStored(file: string, name: string): unknown {
  try {
    return (readJson(file) as Record<string, unknown> | null | undefined)?.[name];
  } catch (error) {
    if (!(error instanceof SyntaxError)) throw error;
    console.error(`[vuzo] the setting ${file} is damaged and counts as not set`);
    return undefined;
  }
}

/** Like `defineSetting`, but per doctor, in "doctors/CODE/file". Nothing reads anew what no page shows. */
function defineDoctorFileSetting<Value>(
  file: string,
  name: string,
  schema: z.ZodType<Value>,
  { isShown = true } = {},
) {
  const read = (code: DoctorCode): Value | null => {
    const parsed = schema.safeParse(readStored(userDataFile('doctors', code, file), name));
    return parsed.success ? parsed.data : null;
  };
  const write = (value: Value, code: DoctorCode): void => {
    writeJson(userDataFile('doctors', code, file), { [name]: value });
    if (isShown) announce('installation', null);
  };
  return [read, write] as const;
}

const flag = z.boolean();
const maybe = flag.nullable();

export const [getLang, setLang] = defineSetting('lang', z.enum(languages).nullable(), null);
/** Without its file, the databases must still be found. */
export const [getIsMulti, setIsMulti] = defineSetting('isMulti', flag, () =>
  foldersIn(userDataFile('multi-corvan-tide')).some((doctor) =>
    existsSync(userDataFile('multi-corvan-tide', doctor, 'db.db')),
  ),
);
/** Without its file, workstations must still be served. Only a server has given doctors their ports. */
export const [getIsServer, setIsServer] = defineSetting('isServer', flag, () =>
  existsSync(userDataFile('multiPorts.json')),
);
/** Null until the user has chosen this computer's role. */
export const [getIsClientWithNullForSetuppingProcess, setIsClient] = defineSetting('isClient', maybe, null);
export const getIsClient = () => getIsClientWithNullForSetuppingProcess() === true;
/** True shows the record-keeping edition, false the billing edition. */
export const [getIsFullWithNullForSetuppingProcess, setIsFull] = defineSetting('isFull', maybe, null);
export const [getIsDemo, setIsDemo] = defineSetting('isDemo', flag, false);
export const [getIsDuty, setIsDuty] = defineSetting('isDuty', maybe, null);
export const [getIsOnDutyNow, setIsOnDutyNow] = defineSetting('isOnDutyNow', maybe, null);
export const [getReferral, setReferral] = defineSetting('referral', z.string().nullable(), null);
/** The practice at the online agenda that this installation shows. */
export const [getPractice, setPractice] = defineSetting<OnlinePractice | null>(
  'practice',
  z.object({ practiceId: z.number().int().positive(), practiceName: z.string().nullable() }).nullable(),
  null,
);
/** The address and port of this workstation's practice server. */
export const [getServerIpAndPort] = defineSetting('serverIpAndPort', z.string(), '');

/** Returns the doctors whose databases are here or, on a client, those that it can reach. */
export function knownDoctors(): DoctorCode[] {
  return foldersIn(userDataFile('doctors')).flatMap((name) => DoctorCode.parse(name) ?? []);
}
export const [getDoctorName, setDoctorName] = defineDoctorFileSetting('name', 'name', z.string());
/** A name that was typed on this workstation isn't replaced by the server's. */
export const [getIsNamedByHand, setIsNamedByHand] = defineDoctorFileSetting(
  'namedByHand.json',
  'namedByHand',
  flag,
);
export const [getConfigDoctorArveloExternalId, setConfigDoctorArveloExternalId] = defineDoctorFileSetting(
  'id',
  'id',
  z.number().int().positive(),
);
/** An archived doctor has left the practice for now and is listed apart. */
const [getIsArchived, setIsDoctorArchived] = defineDoctorFileSetting('archived.json', 'archived', flag);
export const isDoctorArchived = (doctor: DoctorCode): boolean => getIsArchived(doctor) === true;
export { setIsDoctorArchived };
/** On a workstation: his server has told that he was removed from the practice. Nobody asks him until he is served again. */
export const [getIsRemovedAtServer, setIsRemovedAtServer] = defineDoctorFileSetting(
  'removed.json',
  'removed',
  flag,
);
export const [getDoctorServerIpAndPort, setDoctorServerIpAndPort] = defineDoctorFileSetting(
  'serverIpAndPort.json',
  'serverIpAndPort',
  z.string(),
);
/** The digest of the computer that serves this doctor; see `machineDigest`. */
export const [getServerComputer, setServerComputer] = defineDoctorFileSetting(
  'serverComputer.json',
  'serverComputer',
  z.string().nullable(),
);
/** Where that computer last proved itself, and the latest entry that it had then. */
export const [getServerState, setServerState] = defineDoctorFileSetting(
  'serverState.json',
  'serverState',
  z.object({ host: z.string(), lastEntry: z.string() }).nullable(),
  { isShown: false },
);
export const [getDoctorClientToken, setDoctorClientToken] = defineDoctorFileSetting(
  'clientToken.json',
  'clientToken',
  z.string(),
);

/** The password that a user chose to remember on this computer, encrypted by the system's secure storage. */
const [getSealedPassword, setSealedPassword] = defineDoctorFileSetting(
  'userPassword.json',
  'password',
  z.string().nullable(),
);
export function getStoredUserPassword(code: DoctorCode): string | null {
  const sealed = getSealedPassword(code);
  if (!sealed) return null;
  try {
    return desktop().secure.decrypt(sealed);
  } catch (error) {
    // Earlier versions stored it in the clear. An encrypted one is a long run of Base64.
    if (!/^[A-Za-z\d+/]{55,}={0,2}$/.test(sealed)) {
      setStoredUserPassword(code, sealed);
      return sealed;
    }
    if (!unreadable.has(sealed))
      console.error('[vuzo] a remembered password could not be read:', (error as Error).message);
    unreadable.add(sealed);
    return null;
  }
}
/** The remembered passwords whose failure stands in the log: every call of a window tries them again. */
const unreadable = new Set<string>();
/** Pass null to clear the password. */
export function setStoredUserPassword(code: DoctorCode, password: string | null): void {
  setSealedPassword(password && desktop().secure.encrypt(password), code);
}

/** Whether the doctor allows error reports to the maker. */
const [getSendReports, setSendReports] = defineDoctorFileSetting('sendReports.json', 'isSendReports', flag);
export const isSendReports = (doctor: DoctorCode): boolean => getSendReports(doctor) === true;
export { setSendReports };
/** A report about no doctor in particular needs the consent of all of them. */
export function reportsAllowedForDoctor(doctor: DoctorCode | null): boolean {
  const asked = doctor ? [doctor] : knownDoctors();
  return asked.length > 0 && asked.every(isSendReports);
}

const [getStoredMachineHash, setMachineHash] = defineSetting('machineHash', z.string().nullable(), null);
/** The computer that got it. */
const [getHashedMachine, setHashedMachine] = defineSetting('hashedMachine', z.string().nullable(), null);
/** An anonymous id of this computer. If the data folder was copied from another one, it gets its own. */
export function getMachineHash(): string {
  const machine = machineDigest();
  const isCopied = machine !== null && ![null, machine].includes(getHashedMachine());
  const hash = (!isCopied && getStoredMachineHash()) || setMachineHash(randomBytes(16).toString('hex'))!;
  if (machine && getHashedMachine() !== machine) setHashedMachine(machine);
  return hash;
}

/** Returns the doctors whose databases are on this computer: none on a client workstation. */
export function heldDoctors(): DoctorCode[] {
  if (getIsClient()) return [];
  if (!getIsMulti()) return knownDoctors().slice(0, 1);
  const folders = foldersIn(userDataFile('multi-corvan-tide')).flatMap(
    (name) => DoctorCode.parse(name) ?? [],
  );
  return folders.filter((doctor) => !existsSync(removalMark(doctor)));
}

/** A marker file beside the database of a doctor who was removed from this installation. */
export const removalMark = (doctor: DoctorCode) => userDataFile('multi-corvan-tide', doctor, 'removed');
export function markDoctorRemoved(doctor: DoctorCode, removed: boolean): void {
  if (removed) writeFileAtomic(removalMark(doctor), '');
  else rmSync(removalMark(doctor), { force: true });
}
/** What a restore makes of it: the people of his account are those of then, until the start has seen to them. */
export const returnMark = (doctor: DoctorCode) => userDataFile('multi-corvan-tide', doctor, 'returned');

const [getDataFolder, setDataFolder] = defineSetting('dataFolder', z.string().nullable(), null);

/** The folder that holds a doctor's database. */
export function getDbPath(doctor: DoctorCode): string {
  return getIsMulti() ? userDataFile('multi-corvan-tide', doctor) : getSingleDbPath();
}
export const getBackupsPath = (doctor: DoctorCode): string => userDataFile('backups', doctor);
/** The database folder of a single-doctor installation. It may be on a removable drive. */
export const getSingleDbPath = (): string => getDataFolder() ?? userDataFile('corvan-tide');
export const setDbPath = (folder: string): string => setDataFolder(folder) ?? folder;
