import { Agent } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { getDoctorClientToken } from '../core/data/installation.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { addressOfDoctor, doctorAt, provesToken } from './discovery.ts';

/**
 * Closes idle connections before the server does, so that no request races a closing one. After any closed connection
 * the server may be another machine, which must prove the token again.
 */
class ServerAgent extends Agent {
  readonly #name: string;

  constructor(name: string) {
    super({ keepAlive: true, timeout: 30_000 });
    this.#name = name;
  }

  override createConnection(...options: Parameters<Agent['createConnection']>) {
    return super.createConnection(...options)?.once('close', () => endProof(this.#name));
  }
}

/** A practice server that has proved the doctor's token, with its connection pool. */
export interface ProvenServer {
  host: string;
  port: string;
  token: string;
  agent: Agent;
}

interface Proof {
  address: string;
  token: string;
  server: Promise<ProvenServer>;
  isOver: boolean;
}
/** By doctor code, or by the server's own name. */
const proofs = new Map<string, Proof>();

/**
 * Returns the doctor's verified server, to which the token and passwords may be sent. After a lost connection it is
 * verified again: another machine may have taken its address.
 */
export async function provenServer(doctor: DoctorCode): Promise<ProvenServer> {
  const token = getDoctorClientToken(doctor) || refuse('missing_token');
  const address = addressOfDoctor(doctor) || refuse('server_address_missing');
  return provenServerAt(doctor, address, token, doctor);
}

/** The same for any server that can prove a token. Only of a doctor's can it be told whether the token is wrong. */
export function provenServerAt(
  name: string,
  address: string,
  token: string,
  doctor: DoctorCode | null,
): Promise<ProvenServer> {
  const known = proofs.get(name);
  if (known && !known.isOver && known.address === address && known.token === token) return known.server;
  const proof: Proof = { address, token, server: prove(name, address, token, doctor), isOver: false };
  proofs.set(name, proof);
  proof.server.catch(() => {
    proof.isOver = true;
    // Abort the requests that still wait for the old server.
    known?.server.then(({ agent }) => agent.destroy()).catch(() => {});
  });
  return proof.server;
}

export function endProof(name: string): void {
  const proof = proofs.get(name);
  if (proof) proof.isOver = true;
  lostAt.set(name, performance.now());
}

/** How long a change waits for a server that has just gone. */
const RESTART_MS = 10_000;
/** When each server's last connection was lost. */
const lostAt = new Map<string, number>();
const restarts = new Map<string, Promise<void>>();

/**
 * Reaches a server that may be restarting, as after an update. Nothing was sent yet, so the change isn't lost and can't
 * be stored twice. All changes wait together, and go on in their order.
 */
export async function reachRestarting(
  name: string,
  reach: () => Promise<ProvenServer>,
): Promise<ProvenServer> {
  if (!restarts.has(name)) {
    try {
      return await reach();
    } catch (error) {
      if (!mayBeRestarting(name, error)) throw error;
      if (!restarts.has(name))
        restarts.set(
          name,
          untilBack(name, reach).finally(() => restarts.delete(name)),
        );
    }
  }
  await restarts.get(name);
  return reach();
}

const mayBeRestarting = (name: string, error: unknown): boolean =>
  error instanceof Refusal &&
  error.code === 'server_unreachable' &&
  performance.now() - (lostAt.get(name) ?? -Infinity) < RESTART_MS;

async function untilBack(name: string, reach: () => Promise<ProvenServer>): Promise<void> {
  const isAway = () =>
    reach().then(
      () => false,
      (error) => mayBeRestarting(name, error),
    );
  do await wait(200);
  while (await isAway());
}

async function prove(
  name: string,
  address: string,
  token: string,
  doctor: DoctorCode | null,
): Promise<ProvenServer> {
  // Two tries, because a server that is just starting may miss the first.
  for (let tries = 1; tries <= 2; tries++) {
    const [host, port] = (await provesToken(address, token, doctor))?.split(':') ?? [];
    if (host && port) return { host, port, token, agent: new ServerAgent(name) };
    const isThere = doctor && (await doctorAt(address))?.codePrestataire === doctor;
    if (!isThere) refuse('server_unreachable');
  }
  return refuse('invalid_token');
}
