import { Agent } from 'node:http';
import type { DoctorCode } from '../core/doctor-code.ts';
import { getDoctorClientToken } from '../core/installation.ts';
import { refuse } from '../core/refusal.ts';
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
  const isHis = async () => (await doctorAt(address))?.codePrestataire === doctor;
  return provenServerAt(doctor, address, token, isHis);
}

/** The same for any server that can prove a token. `isThere` tells a wrong token from a missing server. */
export function provenServerAt(
  name: string,
  address: string,
  token: string,
  isThere: () => Promise<boolean> = async () => false,
): Promise<ProvenServer> {
  const known = proofs.get(name);
  if (known && !known.isOver && known.address === address && known.token === token) return known.server;
  const proof: Proof = { address, token, server: prove(name, address, token, isThere), isOver: false };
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
}

async function prove(
  name: string,
  address: string,
  token: string,
  isThere: () => Promise<boolean>,
): Promise<ProvenServer> {
  // Two tries, because a server that is just starting may miss the first.
  for (let tries = 1; tries <= 2; tries++) {
    const [host, port] = (await provesToken(address, token))?.split(':') ?? [];
    if (host && port) return { host, port, token, agent: new ServerAgent(name) };
    if (!(await isThere())) refuse('server_unreachable');
  }
  return refuse('invalid_token');
}
