import { randomBytes } from 'node:crypto';
import { lookup } from 'node:dns/promises';
import { connect } from 'node:net';
import { z } from 'zod';
import { asObject } from '#shared/json.ts';
import { proofOfComputer, proofOfServer, type ServingComputer } from '#shared/server-proof.ts';
import { sameSecret } from '../core/calls/same-secret.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import {
  getDoctorClientToken,
  getDoctorServerIpAndPort,
  getIsRemovedAtServer,
  getServerComputer,
  getServerIpAndPort,
  getServerState,
  knownDoctors,
  setDoctorServerIpAndPort,
  setIsRemovedAtServer,
  setServerComputer,
  setServerState,
} from '../core/data/installation.ts';
import { isServiceClient } from '../core/processes/service-mode.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { lanAddresses } from './lan.ts';
import { alternativeServerPort, MULTI_SERVER_PORT_MIN } from './ports.ts';

/** A practice server uses one port per doctor. Discovery scans the first few. */
const PORTS = Array.from({ length: 7 }, (_, index) => MULTI_SERVER_PORT_MIN + index);

export interface ServedDoctor {
  codePrestataire: DoctorCode;
  name: string;
  address: string;
  version: string | null;
  id: number | null;
  archived: boolean;
}

const nameAnswer = z.object({
  code_prestataire: z.coerce.string(),
  title_name_surname: z.string().nullish(),
  version: z.string().nullish(),
  id: z.number().nullish(),
  archived: z.boolean().nullish(),
});

export const addressOfDoctor = (doctor: DoctorCode): string =>
  getDoctorServerIpAndPort(doctor) || getServerIpAndPort();

export const isAtThisComputer = (doctor: DoctorCode): boolean =>
  addressOfDoctor(doctor).startsWith('127.0.0.1:');

/** Returns the doctors on the same server as this one, including him. */
export function doctorsOnHostOf(doctor: DoctorCode): DoctorCode[] {
  const host = hostOf(addressOfDoctor(doctor));
  return knownDoctors().filter((each) => hostOf(addressOfDoctor(each)) === host);
}

/** Returns the doctor that is served at an address, or null if no practice server answers. */
export async function doctorAt(address: string): Promise<ServedDoctor | null> {
  const answer = nameAnswer.safeParse(await get(`http://${address}/api/doctor/name`));
  const codePrestataire = DoctorCode.parse(answer.data?.code_prestataire);
  if (!answer.data || !codePrestataire) return null;
  const { title_name_surname: name, version = null, id = null, archived } = answer.data;
  return {
    codePrestataire,
    name: name || codePrestataire,
    address,
    version,
    id,
    archived: archived === true,
  };
}

/**
 * Challenges the machine at an address to prove that it knows the doctor's token, without sending the token. Returns
 * the verified IP address and port, or null. Name the doctor unless somebody has chosen this address for him: another
 * computer than the one that served him so far may hold an old copy, and is refused.
 */
export async function provesToken(
  address: string,
  token: string,
  doctor: DoctorCode | null,
): Promise<string | null> {
  const proven = await proofAt(address, token).catch((error) => {
    if (error instanceof Refusal) return null;
    throw error;
  });
  if (proven?.computer && doctor) {
    const known = getServerComputer(doctor);
    if (!known || (known !== proven.computer && isHisFormerServer(address, doctor)))
      setServerComputer(proven.computer, doctor);
    else if (known !== proven.computer || isOlderClone(doctor, proven))
      refuse('server_unreachable', { other: { address: proven.address, lastEntry: proven.lastEntry } });
    keepState(doctor, proven);
  }
  if (proven && doctor && getIsRemovedAtServer(doctor)) setIsRemovedAtServer(false, doctor);
  return proven?.address ?? null;
}

type ProvenComputer = { address: string } & Partial<ServingComputer>;
const hostOf = (address: string): string => address.split(':')[0]!;

/**
 * A clone of the server's disk has the same id. It is known by entries that are older than the server's at another host. At
 * its own host, the server may have been restored from a backup.
 */
function isOlderClone(doctor: DoctorCode, { address, lastEntry }: ProvenComputer): boolean {
  const known = getServerState(doctor);
  return !!known && !!lastEntry && hostOf(address) !== known.host && lastEntry < known.lastEntry;
}

/**
 * Earlier versions noted a colleague's new computer also for whoever stayed at the former one. It has never served him, and is
 * known at another host than his.
 */
function isHisFormerServer(address: string, doctor: DoctorCode): boolean {
  const [host, noted] = [hostOf(addressOfDoctor(doctor)), getServerComputer(doctor)];
  if (getServerState(doctor) || hostOf(address) !== host) return false;
  return knownDoctors().some(
    (each) => getServerComputer(each) === noted && hostOf(addressOfDoctor(each)) !== host,
  );
}

function keepState(doctor: DoctorCode, { address, lastEntry }: ProvenComputer): void {
  const [host, known] = [hostOf(address), getServerState(doctor)];
  // A database that can't be read at the moment says nothing about its age.
  if (!lastEntry || (host === known?.host && lastEntry === known.lastEntry)) return;
  try {
    setServerState({ host, lastEntry }, doctor);
  } catch (error) {
    // On a full disk people must still reach their server.
    console.error('[client] the server’s latest entry was not noted:', error);
  }
}

const proofAnswer = z.object({
  proof: z.string(),
  computer: z.string().optional(),
  lastEntry: z.string().nullable().default(null),
  computerProof: z.string().default(''),
});

/**
 * What a machine proves with the token: where it is and, unless its version is older, which computer. Refuses if it doesn't
 * know the address as its own, such as behind a forwarded port.
 */
export async function proofAt(address: string, token: string): Promise<ProvenComputer | null> {
  const { hostname, port } = new URL(`http://${address}`);
  const dialled = await lookup(hostname, 4).then(
    (found) => `${found.address}:${port}`,
    () => address,
  );
  const challenge = randomBytes(24).toString('base64url');
  const query = new URLSearchParams({ challenge, address: dialled });
  const body = await get(`http://${dialled}/api/doctor/proof?${query}`);
  if (asObject(asObject(body).refusal).code === 'not_my_address') refuse('not_my_address');
  const answer = proofAnswer.safeParse(body).data;
  if (!answer || !sameSecret(answer.proof, proofOfServer(token, challenge, dialled))) return null;
  const { computer, lastEntry, computerProof } = answer;
  if (!computer) return { address: dialled };
  const serving = { computer, lastEntry };
  if (!sameSecret(computerProof, proofOfComputer(token, challenge, dialled, serving))) return null;
  return { address: dialled, ...serving };
}

/** Scans the local network, or one host, for served doctors. */
export async function findServedDoctors(host?: string): Promise<ServedDoctor[]> {
  const found: ServedDoctor[] = [];
  for await (const served of servedDoctors(host ? [host] : await neighbours(), PORTS)) found.push(...served);
  return found;
}

/** By doctor, the refusal of another computer that could serve him. */
type OtherComputers = Map<DoctorCode, Refusal>;

/**
 * A practice server's address can change overnight. Looks for the doctor at the known address, then on the network. If only
 * another computer is found, it is named in a refusal.
 */
export async function findServerAgain(doctor: DoctorCode, everywhere: boolean): Promise<boolean> {
  const others: OtherComputers = new Map();
  if (await isAtKnownAddress(doctor, others)) return true;
  // The service of this computer can't have moved.
  if (everywhere && !isServiceClient() && getDoctorClientToken(doctor)) {
    searching ??= findMovedDoctors().finally(() => {
      searching = null;
    });
    for (const [each, other] of await searching) others.set(each, other);
    if (await isAtKnownAddress(doctor, others)) return true;
  }
  const other = others.get(doctor);
  if (other) throw other;
  return false;
}

async function isAtKnownAddress(doctor: DoctorCode, others: OtherComputers): Promise<boolean> {
  const [host, port] = addressOfDoctor(doctor).split(':');
  if (!port) return false;
  if (await servesAt(`${host}:${port}`, doctor, others)) return true;
  const other = alternativeServerPort(Number(port));
  if (!other || !(await servesAt(`${host}:${other}`, doctor, others))) return false;
  setDoctorServerIpAndPort(`${host}:${other}`, doctor);
  return true;
}

/** Whether the doctor's own server answers at an address. */
async function servesAt(address: string, doctor: DoctorCode, others: OtherComputers): Promise<boolean> {
  const token = getDoctorClientToken(doctor);
  try {
    return !!token && (await provesToken(address, token, doctor)) !== null;
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    others.set(doctor, error);
    return false;
  }
}

/**
 * Somebody has chosen a computer for a doctor. His colleagues, whose data were on the same one before, follow soon if they
 * are served there, and no longer at the former one.
 */
export function followToComputer(doctor: DoctorCode, chosen: ProvenComputer): void {
  const former = getServerComputer(doctor);
  const { computer } = chosen;
  if (!computer || (former === computer && !isOlderClone(doctor, chosen))) return;
  const go = (each: DoctorCode) => {
    setServerComputer(computer, each);
    setServerState(null, each);
  };
  go(doctor);
  if (!former) return;
  const follow = async (colleague: DoctorCode) => {
    if (await isAtKnownAddress(colleague, new Map())) return;
    const [port, token] = [addressOfDoctor(colleague).split(':')[1], getDoctorClientToken(colleague)];
    const found = token && (await proofAt(`${hostOf(chosen.address)}:${port}`, token));
    if (!found || found.computer !== computer) return;
    go(colleague);
    setDoctorServerIpAndPort(found.address, colleague);
  };
  Promise.all(
    knownDoctors()
      .filter((each) => each !== doctor && getServerComputer(each) === former)
      .map(follow),
  ).catch((error) => console.error('[client] the colleagues stay at their former server:', error));
}

/** All doctors who lost their server share one search. */
let searching: Promise<OtherComputers> | null = null;

async function findMovedDoctors(): Promise<OtherComputers> {
  const others: OtherComputers = new Map();
  const lost = new Set<DoctorCode>();
  const look = async (doctor: DoctorCode) => {
    if (getDoctorClientToken(doctor) && !(await isAtKnownAddress(doctor, others))) lost.add(doctor);
  };
  await Promise.all(knownDoctors().map(look));
  // A server that changed its address still uses the same ports.
  const known = [...lost].map((doctor) => Number(addressOfDoctor(doctor).split(':')[1]));
  for await (const served of servedDoctors(await neighbours(), [...known.filter(Boolean), ...PORTS])) {
    for (const { codePrestataire: doctor, address } of served) {
      if (!lost.has(doctor)) continue;
      if (await servesAt(address, doctor, others)) {
        setDoctorServerIpAndPort(address, doctor);
        lost.delete(doctor);
      } else if (!others.has(doctor)) {
        // A restored server has new tokens.
        others.set(doctor, new Refusal('server_unreachable', { other: { address, lastEntry: null } }));
      }
    }
    if (!lost.size) break;
  }
  return others;
}

/** Scans one port at a time, which limits the open connections to a few hundred. */
async function* servedDoctors(hosts: string[], ports: number[]): AsyncGenerator<ServedDoctor[]> {
  for (const port of new Set(ports)) {
    const places = [port, alternativeServerPort(port)].flatMap((each) =>
      each ? hosts.map((host) => ({ host, port: each })) : [],
    );
    const served = await Promise.all(
      places.map(async ({ host, port }) =>
        (await answers(host, port)) ? doctorAt(`${host}:${port}`) : null,
      ),
    );
    yield served.filter((doctor) => doctor !== null);
  }
}

/** Returns every address of this computer's local networks. */
async function neighbours(): Promise<string[]> {
  const own = (await lanAddresses()).filter(({ junk }) => !junk).map(({ ip }) => ip);
  const networks = new Set(own.map((ip) => ip.slice(0, ip.lastIndexOf('.'))));
  return [...networks].flatMap((network) =>
    Array.from({ length: 254 }, (_, index) => `${network}.${index + 1}`),
  );
}

function answers(host: string, port: number): Promise<boolean> {
  return new Promise((answer) => {
    const socket = connect({ host, port, timeout: 500 });
    const end = (open: boolean) => {
      socket.destroy();
      answer(open);
    };
    socket.on('connect', () => end(true));
    socket.on('timeout', () => end(false));
    socket.on('error', () => end(false));
  });
}

/** Also the body of a refusal. */
async function get(address: string): Promise<unknown> {
  try {
    const response = await fetch(address, { redirect: 'error', signal: AbortSignal.timeout(2000) });
    return await response.json();
  } catch {
    return null;
  }
}
