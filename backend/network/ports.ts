import { randomInt } from 'node:crypto';
import { z } from 'zod';
import { DoctorCode } from '../core/data/doctor-code.ts';
import { userDataFile } from '../core/data/installation.ts';
import { readJson, writeJson } from '../core/files/files.ts';

/** One doctor whom this installation serves to other workstations. */
export interface PracticeServerPort {
  port: number;
  codePrestataire: DoctorCode;
  /** The token that a workstation must send. */
  serverToken: string;
}

export const MULTI_SERVER_PORT_MIN = 54382;
export const MULTI_SERVER_PORT_MAX = 54481;
/** Windows reserves ranges of high ports, different ones at each boot, but none this low. */
export const MULTI_SERVER_PORT_FALLBACK_MIN = 44382;
export const MULTI_SERVER_PORT_FALLBACK_MAX = 44481;

const ordinary = portsFrom(MULTI_SERVER_PORT_MIN, MULTI_SERVER_PORT_MAX);
const fallback = portsFrom(MULTI_SERVER_PORT_FALLBACK_MIN, MULTI_SERVER_PORT_FALLBACK_MAX);

/** For Windows' firewall. */
export const servedPortRanges: readonly string[] = [
  `${MULTI_SERVER_PORT_MIN}-${MULTI_SERVER_PORT_MAX}`,
  `${MULTI_SERVER_PORT_FALLBACK_MIN}-${MULTI_SERVER_PORT_FALLBACK_MAX}`,
];

export const isMultiServerPort = (port: number): boolean => [...ordinary, ...fallback].includes(port);

/** Returns the matching port of the other range, which a workstation tries next. */
export function alternativeServerPort(port: number): number | undefined {
  return fallback[ordinary.indexOf(port)] ?? ordinary[fallback.indexOf(port)];
}

/** Returns the other ports at which a doctor may be served, the likeliest first. */
export function otherPorts(port: number): number[] {
  const alternative = alternativeServerPort(port);
  return [...new Set([...(alternative ? [alternative] : []), ...fallback, ...ordinary])];
}

export const getMultiPortsConfigPath = (): string => userDataFile('multiPorts.json');

const entrySchema = z.object({
  port: z.coerce.number().int().min(1).max(65535),
  codePrestataire: z.coerce
    .string()
    .regex(/^\d{1,32}$/)
    .transform(DoctorCode.from),
  serverToken: z.string().regex(/^\S+$/),
});

/**
 * Returns the served doctors by ascending port, or an empty list if the file doesn't exist. Throws if it is
 * unreadable.
 */
export function getMultiPorts(): PracticeServerPort[] {
  const entries = z.record(z.string(), z.looseObject({})).parse(readJson(getMultiPortsConfigPath()) ?? {});
  // A doctor whose entry is damaged counts as new; the others keep theirs.
  return Object.entries(entries).flatMap(
    ([port, entry]) => entrySchema.safeParse({ ...entry, port }).data ?? [],
  );
}

/** The doctors being served now. Requests use this map, because the file may be locked for a while. */
export const servedPorts = new Map<DoctorCode, PracticeServerPort>();

export function setMultiPortsConfig(ports: readonly PracticeServerPort[]): void {
  writeJson(getMultiPortsConfigPath(), Object.fromEntries(ports.map((entry) => [entry.port, entry])));
}

/** Assigns ports to the doctors that have none. Returns those for whom no port is left. */
export function addPorts(ports: PracticeServerPort[], doctors: readonly DoctorCode[]): DoctorCode[] {
  return doctors.filter((codePrestataire) => {
    if (ports.some((entry) => entry.codePrestataire === codePrestataire)) return false;
    const port = ordinary.find((free) => !ports.some((entry) => entry.port === free));
    if (port) ports.push({ port, codePrestataire, serverToken: newToken() });
    return !port;
  });
}

/** People read these from one screen and type them at another: no letter looks like another. */
const LETTERS = 'abdefghmnqrtuyABDEFGHJMNQRTUY234679';
const newToken = () => Array.from({ length: 20 }, () => LETTERS[randomInt(LETTERS.length)]).join('');

function portsFrom(first: number, last: number): number[] {
  return Array.from({ length: last - first + 1 }, (_, index) => first + index);
}
