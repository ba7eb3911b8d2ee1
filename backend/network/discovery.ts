import { randomBytes, timingSafeEqual } from 'node:crypto';
import { lookup } from 'node:dns/promises';
import { connect } from 'node:net';
import { z } from 'zod';
import { proofOfServer } from '#shared/server-proof.ts';
import { DoctorCode } from '../core/doctor-code.ts';
import {
  getDoctorClientToken,
  getDoctorServerIpAndPort,
  getServerIpAndPort,
  knownDoctors,
  setDoctorServerIpAndPort,
} from '../core/installation.ts';
import { isServiceClient } from '../core/service-mode.ts';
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
  const hostOf = (each: DoctorCode) => addressOfDoctor(each).split(':')[0];
  return knownDoctors().filter((each) => hostOf(each) === hostOf(doctor));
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
 * the verified IP address and port, or null.
 */
export async function provesToken(address: string, token: string): Promise<string | null> {
  const { hostname, port } = new URL(`http://${address}`);
  const dialled = await lookup(hostname, 4).then(
    (found) => `${found.address}:${port}`,
    () => address,
  );
  const challenge = randomBytes(24).toString('base64url');
  const query = new URLSearchParams({ challenge, address: dialled });
  const answer = (await get(`http://${dialled}/api/doctor/proof?${query}`)) as { proof?: unknown } | null;
  const wanted = Buffer.from(proofOfServer(token, challenge, dialled));
  const given = Buffer.from(String(answer?.proof));
  return given.length === wanted.length && timingSafeEqual(given, wanted) ? dialled : null;
}

/** Scans the local network, or one host, for served doctors. */
export async function findServedDoctors(host?: string): Promise<ServedDoctor[]> {
  const found: ServedDoctor[] = [];
  for await (const served of servedDoctors(host ? [host] : await neighbours(), PORTS)) found.push(...served);
  return found;
}

/**
 * A practice server's address can change overnight. Looks for the doctor at the known address, then on the network,
 * and skips any machine that can't prove the token.
 */
export async function findServerAgain(doctor: DoctorCode, everywhere: boolean): Promise<boolean> {
  if (await isAtKnownAddress(doctor)) return true;
  // The service of this computer can't have moved.
  if (!everywhere || isServiceClient() || !getDoctorClientToken(doctor)) return false;
  searching ??= findMovedDoctors().finally(() => {
    searching = null;
  });
  await searching;
  return isAtKnownAddress(doctor);
}

async function isAtKnownAddress(doctor: DoctorCode): Promise<boolean> {
  const token = getDoctorClientToken(doctor);
  const [host, port] = addressOfDoctor(doctor).split(':');
  if (!token || !port) return false;
  if (await provesToken(`${host}:${port}`, token)) return true;
  const other = alternativeServerPort(Number(port));
  if (!other || !(await provesToken(`${host}:${other}`, token))) return false;
  setDoctorServerIpAndPort(`${host}:${other}`, doctor);
  return true;
}

/** All doctors who lost their server share one search. */
let searching: Promise<void> | null = null;

async function findMovedDoctors(): Promise<void> {
  const lost = new Map<DoctorCode, string>();
  const look = async (doctor: DoctorCode) => {
    const token = getDoctorClientToken(doctor);
    if (token && !(await isAtKnownAddress(doctor))) lost.set(doctor, token);
  };
  await Promise.all(knownDoctors().map(look));
  // A server that changed its address still uses the same ports.
  const known = [...lost.keys()].map((doctor) => Number(addressOfDoctor(doctor).split(':')[1]));
  for await (const served of servedDoctors(await neighbours(), [...known.filter(Boolean), ...PORTS])) {
    for (const { codePrestataire: doctor, address } of served) {
      const token = lost.get(doctor);
      if (!token || !(await provesToken(address, token))) continue;
      setDoctorServerIpAndPort(address, doctor);
      lost.delete(doctor);
    }
    if (!lost.size) return;
  }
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

async function get(address: string): Promise<unknown> {
  try {
    const response = await fetch(address, { redirect: 'error', signal: AbortSignal.timeout(2000) });
    return response.ok ? await response.json() : null;
  } catch {
    return null;
  }
}
