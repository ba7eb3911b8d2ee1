import { randomBytes, timingSafeEqual } from 'node:crypto';
import { lookup } from 'node:dns/promises';
import { connect } from 'node:net';
import { z } from 'zod';
import { proofOfServer } from '#shared/server-proof.ts';
import { DoctorCode } from '../core/doctor-code.ts';
import {
  getDoctorClientToken,
  getDoctorServerIpAndPort,
  knownDoctors,
  setDoctorServerIpAndPort,
} from '../core/installation.ts';
import { lanAddresses } from '../core/lan.ts';

/** Each doctor of a practice server answers on a port of his own. */
const PORTS = Array.from({ length: 7 }, (_, index) => 54382 + index);

export interface ServedDoctor {
  codePrestataire: DoctorCode;
  name: string;
  address: string;
  version: string | null;
  id: number | null;
}

const nameAnswer = z.object({
  code_prestataire: z.coerce.string(),
  title_name_surname: z.string().nullish(),
  version: z.string().nullish(),
  id: z.number().nullish(),
});

/** Who a practice server serves at an address; nothing when none answers there. */
export async function doctorAt(address: string): Promise<ServedDoctor | null> {
  const answer = nameAnswer.safeParse(await get(`http://${address}/api/doctor/name`));
  const codePrestataire = DoctorCode.parse(answer.data?.code_prestataire);
  if (!answer.data || !codePrestataire) return null;
  const { title_name_surname: name, version = null, id = null } = answer.data;
  return { codePrestataire, name: name || codePrestataire, address, version, id };
}

/** Whether the machine at an address knows the doctor's token. The token itself doesn't leave this computer. */
export async function provesToken(address: string, token: string): Promise<boolean> {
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
  return given.length === wanted.length && timingSafeEqual(given, wanted);
}

/** The doctors that practice servers serve: on the whole local network, or at one host. */
export async function findServedDoctors(host?: string): Promise<ServedDoctor[]> {
  const hosts = host ? [host] : await neighbours();
  const found: ServedDoctor[] = [];
  // One port after the other: a few hundred connections at a time are no strain for any computer.
  for (const port of PORTS) {
    const served = await Promise.all(
      hosts.map(async (each) => ((await answers(each, port)) ? doctorAt(`${each}:${port}`) : null)),
    );
    found.push(...served.filter((doctor) => doctor !== null));
  }
  return found;
}

/**
 * A practice server may get another address over night. Looks for the doctor at his known address, then on the
 * network; a machine that can't prove itself is passed over, whatever it says.
 */
export async function findServerAgain(doctor: DoctorCode, everywhere: boolean): Promise<boolean> {
  const token = getDoctorClientToken(doctor);
  const known = getDoctorServerIpAndPort(doctor);
  if (!token) return false;
  if (known && (await provesToken(known, token))) return true;
  if (!everywhere) return false;
  for (const served of await findServedDoctors()) await follow(served);
  return getDoctorServerIpAndPort(doctor) !== known;
}

async function follow({ codePrestataire: doctor, address }: ServedDoctor): Promise<void> {
  const token = knownDoctors().includes(doctor) && getDoctorClientToken(doctor);
  if (!token || getDoctorServerIpAndPort(doctor) === address) return;
  if (await provesToken(address, token)) setDoctorServerIpAndPort(address, doctor);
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
