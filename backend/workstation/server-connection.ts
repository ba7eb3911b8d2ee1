import { filled, flag, listOf, shortText, text, whole } from '../core/calls/fields.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import {
  getDoctorClientToken,
  getDoctorName,
  getDoctorServerIpAndPort,
  getIsNamedByHand,
  isDoctorArchived,
  setConfigDoctorArveloExternalId,
  setDoctorClientToken,
  setDoctorName,
  setDoctorServerIpAndPort,
  setIsDoctorArchived,
  setIsNamedByHand,
} from '../core/data/installation.ts';
import { operation } from '../core/operation.ts';
import { Refusal, type RefusalCode, refuse } from '../core/refusal.ts';
import {
  addressOfDoctor,
  doctorAt,
  findServedDoctors,
  findServerAgain,
  followToComputer,
  proofAt,
  provesToken,
  type ServedDoctor,
} from '../network/discovery.ts';
import { alternativeServerPort } from '../network/ports.ts';

/** The operations by which a client workstation connects to its doctors' practice servers. */
export const serverConnectionOperations = {
  /** True when the doctor's practice server answers, at its known address or, `everywhere`, at a new one. */
  'find-server': operation('desktop', {
    needs: 'nothing',
    input: { everywhere: flag },
    run: ({ everywhere }, { doctor }) => findServerAgain(doctor, everywhere),
  }),
  /** The state of a doctor's practice server, for the choice of an account. It sends no token and no password. */
  'check-doctor-server': operation('desktop', {
    needs: 'nothing',
    reads: 'installation',
    run: (_, { doctor }) => checkDoctorServer(doctor),
  }),
  /** Scans the local network, or one host, for served doctors. */
  'find-served-doctors': operation('desktop', {
    needs: 'nothing',
    input: { host: text('') },
    run: ({ host }) => findServedDoctors(hostIn(host)),
  }),
  /**
   * Tries the addresses in turn, then the one known so far. A `host` replaces them and keeps their port. Without a token,
   * the stored one must do.
   */
  'connect-doctor': operation('desktop', {
    needs: 'nothing',
    input: {
      doctor: filled,
      token: filled.optional(),
      addresses: listOf(filled).default([]),
      host: shortText.default(''),
    },
    run: async ({ doctor: code, token: typed, addresses, host }) => {
      const doctor = DoctorCode.parse(code) ?? refuse('no_doctor');
      const token = typed || getDoctorClientToken(doctor) || refuse('missing_token');
      const port = (addresses[0] ?? getDoctorServerIpAndPort(doctor))?.split(':')[1];
      return connectDoctor(doctor, token, hostIn(host) && port ? [`${hostIn(host)}:${port}`] : addresses);
    },
  }),
  'add-manual-doctor': operation('desktop', {
    needs: 'nothing',
    input: {
      name: filled,
      host: filled,
      port: whole.refine((port) => port > 0 && port < 65536),
      password: filled,
    },
    run: async ({ name, host, port, password }) => {
      // The noted port may have been taken since, and the doctor moved to the alternative port.
      const ports = [port, alternativeServerPort(port) ?? []].flat();
      const found = await Promise.all(ports.map((each) => doctorAt(`${hostIn(host)}:${each}`)));
      const { codePrestataire, address } = found.find((served) => served) ?? refuse('server_not_found');
      await connectDoctor(codePrestataire, password, [address]);
      setIsNamedByHand(true, codePrestataire);
      setDoctorName(name, codePrestataire);
      return { codePrestataire };
    },
  }),
};

async function checkDoctorServer(doctor: DoctorCode) {
  const address = addressOfDoctor(doctor);
  const served = address ? await doctorAt(address) : null;
  if (served?.codePrestataire !== doctor) return { address, isOnline: false } as const;
  const token = getDoctorClientToken(doctor);
  const { version } = served;
  try {
    const isProven = token && (await provesToken(address, token, doctor));
    // Take over the name and archived state only from a verified server.
    if (isProven) takeOverDoctor(served);
    return { address, isOnline: true, version, requiresToken: !isProven } as const;
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return { address, isOnline: true, version, requiresToken: false, isOtherComputer: true } as const;
  }
}

function takeOverDoctor({ codePrestataire: doctor, name, archived }: ServedDoctor): void {
  if (name !== getDoctorName(doctor) && !getIsNamedByHand(doctor)) setDoctorName(name, doctor);
  if (archived !== isDoctorArchived(doctor)) setIsDoctorArchived(archived, doctor);
}

async function connectDoctor(
  doctor: DoctorCode,
  token: string,
  addresses: string[],
): Promise<'saved' | 'unchanged'> {
  const known = getDoctorServerIpAndPort(doctor);
  let refusal: RefusalCode = 'server_not_found';
  for (const address of new Set([...addresses, ...(known ? [known] : [])])) {
    const served = await doctorAt(address);
    if (served?.codePrestataire !== doctor) continue;
    const isMeant = addresses.length === 0 || addresses.includes(address);
    const proven = await proofAt(address, token).catch((error) => {
      if (error instanceof Refusal) return error;
      throw error;
    });
    if (!proven || proven instanceof Refusal) {
      // The token may belong to a new server that wasn't reached, so the old one's refusal says nothing.
      if (isMeant) refusal = proven?.code ?? 'invalid_token';
      continue;
    }
    // Whoever types a new password means the computer that knows it, also if another one was found.
    if (isMeant || token !== getDoctorClientToken(doctor)) followToComputer(doctor, proven);
    if (address === known && token === getDoctorClientToken(doctor)) return 'unchanged';
    takeOverDoctor(served);
    if (served.id) setConfigDoctorArveloExternalId(served.id, doctor);
    setDoctorServerIpAndPort(address, doctor);
    setDoctorClientToken(token, doctor);
    return 'saved';
  }
  // It says nothing about the server that the open account has.
  return refuse(refusal, { isTried: true });
}

/** Extracts the host from a pasted address such as "https://cabinet.local/". */
const hostIn = (typed: string): string | undefined =>
  typed
    .trim()
    .replace(/^https?:\/\//i, '')
    .replace(/[:/].*$/, '') || undefined;
