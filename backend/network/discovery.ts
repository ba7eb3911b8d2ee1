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
import { lanAddresses } from './lan.ts';
import { alternativeServerPort, MULTI_SERVER_PORT_MIN } from './ports.ts';

/** Each doctor of a practice server answers on a port of his own. These are the first ones. */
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

/** The doctors whose data lie on the same machine as this one's, he among them. */
export function doctorsOnHostOf(doctor: DoctorCode): DoctorCode[] {
  const hostOf = (each: DoctorCode) => addressOfDoctor(each).split(':')[0];
  return knownDoctors().filter((each) => hostOf(each) === hostOf(doctor));
}

/** Who a practice server serves at an address; nothing when none answers there. */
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
 * Whether the machine at an address knows the doctor's token: answers its address in numbers, at which it may then be
 * trusted. The token itself doesn't leave this computer.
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

/** The doctors that practice servers serve: on the whole local network, or at one host. */
export async function findServedDoctors(host?: string): Promise<ServedDoctor[]> {
  const found: ServedDoctor[] = [];
  for await (const served of servedDoctors(host ? [host] : await neighbours(), PORTS)) found.push(...served);
  return found;
}

/**
 * A practice server may get another address over night. Looks for the doctor at his known address, then on the
 * network; a machine that can't prove itself is passed over, whatever it says.
 */
export async function findServerAgain(doctor: DoctorCode, everywhere: boolean): Promise<boolean> {
  if (await isAtKnownAddress(doctor)) return true;
  if (!everywhere || !getDoctorClientToken(doctor)) return false;
  searching ??= followDoctors().finally(() => {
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

async function followDoctors(): Promise<void> {
  const lost = new Map<DoctorCode, string>();
  const look = async (doctor: DoctorCode) => {
    const token = getDoctorClientToken(doctor);
    if (token && !(await isAtKnownAddress(doctor))) lost.set(doctor, token);
  };
  await Promise.all(knownDoctors().map(look));
  // Wherever the server went, each doctor kept his port.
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

/** One port after the other: a few hundred connections at a time are no strain for any computer. */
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

/** Every address of the networks that this computer is part of. */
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
