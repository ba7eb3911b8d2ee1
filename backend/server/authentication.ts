/*
 * Decides whether a request to the practice server is admitted and describes who sent it. cameTo
 * has to record the port of a request first, because the token check, the doctor and the origin
 * are all derived from it. requireToken then checks the token, and callerOf gathers the caller
 * from headers and body. To act on a second doctor as well, the caller goes through
 * authorizeTargetDoctor, which checks that doctor's own token and users. Refused access is logged
 * for the doctors concerned.
 */
import type { IncomingMessage } from 'node:http';
import type { FastifyReply, FastifyRequest } from 'fastify';
import { logRefusedAccess } from '../core/calls/access-log.ts';
import { sameSecret } from '../core/calls/same-secret.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import { sha256Hex } from '../core/data/sha256.ts';
import type { Caller } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { databaseOf } from '../db/doctor-databases.ts';
import { firstInstallId } from '../db/install-id.ts';
import { type PracticeServerPort, servedPorts } from '../network/ports.ts';
import {
  ACCOUNT_HEADER,
  EXECUTOR_HEADER,
  PROOF_ROUTE,
  readOthersHeader,
  readOthersInBody,
  readPasswordHeader,
} from '../network/routes.ts';
import { AT_SERVER_HEADER, atServerProof, DOCTOR_HEADER } from '../network/window-channel.ts';
import { attempts, findCallingUser, hasUsers, passwordDigest } from '../users/users.ts';

/** The reasons for refusing a workstation, which then asks its user for what is missing. */
const authErrors = [
  'missing_token',
  'invalid_token',
  'missing_user_password',
  'invalid_user_password',
  'permission_denied',
];
/**
 * The code other_database, with which requireToken can also refuse, is not among these.
 */
export const isAuthError = (code: string): boolean => authErrors.includes(code);

/** A doctor's port or, without a doctor, the one for this computer's windows when the server runs as a service. */
export type EntryPort = Omit<PracticeServerPort, 'codePrestataire'> & { codePrestataire: DoctorCode | null };

/**
 * The keys are held weakly, so an entry goes with its request and needs no removal.
 */
const ports = new WeakMap<IncomingMessage, EntryPort>();
/** Records at which port a request arrived. */
export const cameTo = (request: IncomingMessage, port: EntryPort): unknown => ports.set(request, port);
/**
 * Only valid after cameTo has run for the request; before that there is no entry, and reading a
 * field of the result throws.
 */
const portOf = (request: FastifyRequest): EntryPort => ports.get(request.raw)!;

/** The doctor of a request. The port for this computer's windows takes him from a header. */
export const doctorOf = (request: FastifyRequest): DoctorCode | null =>
  portOf(request).codePrestataire ?? DoctorCode.parse(request.headers[DOCTOR_HEADER]);

let windowToken: string | null = null;
/** Makes known the token of this computer's windows. Null admits none. */
export function admitWindows(token: string | null): void {
  windowToken = token;
}

/**
 * A port without a doctor serves only this computer's windows, so arriving there is enough. At a
 * doctor's port the request has to show the proof made from the window token and that port's
 * number. Without a window token, nobody there counts as local.
 */
function isFromThisComputer(request: FastifyRequest): boolean {
  const { codePrestataire, port } = portOf(request);
  const shown = request.raw.headersDistinct[AT_SERVER_HEADER]?.[0];
  return !codePrestataire || (windowToken !== null && sameSecret(shown, atServerProof(windowToken, port)));
}

/** Checks the doctor's token before anything else of the request is read. */
export async function requireToken(request: FastifyRequest): Promise<void> {
  const { operation } = request.routeOptions.config ?? {};
  const isForWindows = !portOf(request).codePrestataire;
  // At a doctor's port, an operation that needs nothing passes without a token. At the port for
  // windows only the proof route does.
  if (operation?.needs === 'nothing' && (!isForWindows || operation.route === PROOF_ROUTE)) return;
  const { authorization } = request.headers;
  if (!authorization) refuse('missing_token');
  // The whole header is compared with the token, so a prefix such as "Bearer " would make it
  // invalid.
  if (!sameSecret(authorization, portOf(request).serverToken)) refuse('invalid_token');
  // A mail request names whose mailboxes it expects, in case the ports have changed hands.
  const expected = request.headers['x-mail-doctor'];
  // The port for windows has no doctor of its own, so a request with this header is refused there.
  if (expected && expected !== portOf(request).codePrestataire) refuse('permission_denied');
  const account = request.raw.headersDistinct[ACCOUNT_HEADER]?.[0];
  // The account header carries the install id that the sender expects in the doctor's database.
  // Without the header nothing is compared.
  if (account && isOtherDatabase(account, doctorOf(request))) refuse('other_database');
}

/** One that can't be read says why by itself. */
function isOtherDatabase(installId: string, doctor: DoctorCode | null): boolean {
  try {
    return doctor !== null && firstInstallId(databaseOf(doctor)) !== installId;
  } catch {
    return false;
  }
}

export function callerOf(request: FastifyRequest): Caller {
  const header = request.headers['x-other-doctors'];
  // Body entries come last and so replace those of the header for the same doctor. A header that
  // is missing adds nothing, since spreading false yields no fields.
  const sent = {
    ...(typeof header === 'string' && readOthersHeader(header)),
    ...readOthersInBody(request.body),
  };
  return {
    window: null,
    address: request.ip,
    isAtServer: isFromThisComputer(request),
    doctor: doctorOf(request),
    password: passwordOf(request),
    session: sessionKeyOf(request),
    executor: request.raw.headersDistinct[EXECUTOR_HEADER]?.[0] || undefined,
    others: {
      doctors: Object.keys(sent).flatMap((code) => DoctorCode.parse(code) ?? []),
      // The key is a doctor's code as it was sent; a doctor who wasn't named has no password here.
      passwordAt: (doctor) => sent[doctor]?.password ?? null,
      // Resolves to nothing on success and throws a refusal otherwise. The token comes from the
      // request, but the password is the one passed in, not the one of passwordAt.
      authorise: async (doctor, password) => {
        const token = sent[doctor]?.token ?? null;
        const outcome = await authorizeTargetDoctor(request, doctor, { token, password });
        if (!outcome.ok) refuse(outcome.code);
      },
    },
  };
}

const sessionKeyOf = (request: FastifyRequest) => request.raw.headersDistinct['x-session']?.[0];

const passwordOf = (request: FastifyRequest) =>
  readPasswordHeader(request.raw.headersDistinct['x-user-password']?.[0]);

/** Returns a refusal of the above, and keeps it in the doctor's activity log: secrets as digests only. */
export async function refuseRequest(
  request: FastifyRequest,
  reply: FastifyReply,
  code: string,
  { userId = null, ...details }: { userId?: number | null } & Record<string, unknown> = {},
): Promise<FastifyReply> {
  const { authorization, 'user-agent': userAgent = null } = request.headers;
  const password = passwordOf(request);
  const doctor = doctorOf(request);
  // A digest is added only for the secret that was refused. With a wrong password, for example,
  // the valid token leaves no trace but hasAuthorizationHeader.
  const access = {
    authError: code,
    method: request.method,
    path: request.originalUrl,
    remoteAddress: request.ip,
    userAgent,
    hasAuthorizationHeader: authorization !== undefined,
    hasUserPassword: password !== null,
    ...details,
    ...(code === 'invalid_token' && authorization && { authorizationHash: sha256Hex(authorization) }),
    ...(code === 'invalid_user_password' && password && { userPasswordHash: passwordDigest(password) }),
  };
  // Without a doctor there is no log to write to, but the request is still answered with 403.
  if (doctor) await logRefusedAccess(doctor, userId, access);
  return reply.code(403).header('x-auth-error', code).send({ authError: code });
}

type TargetOutcome =
  { ok: true } | { ok: false; code: 'target_doctor_not_on_server' | 'target_doctor_unauthorized' };

/** Whether a request to one doctor may also act on another one of this server. */
export async function authorizeTargetDoctor(
  request: FastifyRequest,
  targetDoctor: DoctorCode,
  { token, password }: { token: string | null; password: string | null },
): Promise<TargetOutcome> {
  const target = servedPorts.get(targetDoctor);
  // A doctor without a served port has no token to compare with, and this outcome isn't logged.
  if (!target) return { ok: false, code: 'target_doctor_not_on_server' };

  // Logs the exact reason for the doctor who was addressed and, if the target has another port,
  // for the target too, with the port the request came from. The caller learns only that access
  // was denied. The token can't be null where it is hashed, because that reason is given only
  // after the check for a missing one.
  const deny = async (authError: string): Promise<TargetOutcome> => {
    const doctor = doctorOf(request);
    const sourcePort = portOf(request).port;
    const details = {
      authError,
      method: request.method,
      path: request.originalUrl,
      targetDoctorCode: targetDoctor,
      remoteAddress: request.ip,
      targetAuthorizationHash: authError === 'invalid_target_token' ? sha256Hex(token!) : null,
    };
    if (doctor) await logRefusedAccess(doctor, null, details);
    if (target.port !== sourcePort) await logRefusedAccess(targetDoctor, null, { ...details, sourcePort });
    return { ok: false, code: 'target_doctor_unauthorized' };
  };
  if (!token) return deny('missing_target_token');
  if (!sameSecret(token, target.serverToken)) return deny('invalid_target_token');
  const db = databaseOf(targetDoctor);
  // Where the target has no users, its token alone is enough and no password is asked for.
  if (!hasUsers(db)) return { ok: true };
  if (!password) return deny('missing_target_user_password');
  const session = sessionKeyOf(request);
  // An address that has no attempts left still gets through if it is already signed in with this
  // password and session. Otherwise the password isn't even looked at, and nothing is logged.
  if (!attempts.allowsAttempt(request.ip) && !attempts.isSignedIn(request.ip, password, session))
    return { ok: false, code: 'target_doctor_unauthorized' };
  // The user is sought in the target's database, so the password has to belong to one of that
  // doctor's users.
  const user = await findCallingUser(
    { doctor: targetDoctor, db },
    { address: request.ip, window: null, session },
    password,
  );
  return user ? { ok: true } : deny('invalid_target_user_password');
}
