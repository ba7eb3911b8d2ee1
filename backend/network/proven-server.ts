import { Agent } from 'node:http';
import type { DoctorCode } from '../core/doctor-code.ts';
import { getDoctorClientToken } from '../core/installation.ts';
import { refuse } from '../core/refusal.ts';
import { addressOfDoctor, doctorAt, provesToken } from './discovery.ts';

/**
 * Unused connections go before the server closes them, so that no request meets one that is being closed. When it
 * does close one, it is ending, and whoever answers next has to prove himself.
 */
class ServerAgent extends Agent {
  readonly #doctor: DoctorCode;

  constructor(doctor: DoctorCode) {
    super({ keepAlive: true, timeout: 30_000 });
    this.#doctor = doctor;
  }

  override createConnection(...options: Parameters<Agent['createConnection']>) {
    return super.createConnection(...options)?.once('end', () => endProof(this.#doctor));
  }
}

/** A practice server that has shown that it knows the doctor's token, and the open connections to it. */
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
const proofs = new Map<DoctorCode, Proof>();

/**
 * The server of a doctor, to which a token or a password may go. Once its connection is lost it has to prove itself
 * again: another machine may have got its address meanwhile.
 */
export async function provenServer(doctor: DoctorCode): Promise<ProvenServer> {
  const token = getDoctorClientToken(doctor) || refuse('missing_token');
  const address = addressOfDoctor(doctor) || refuse('server_address_missing');
  const known = proofs.get(doctor);
  if (known && !known.isOver && known.address === address && known.token === token) return known.server;
  const proof: Proof = { address, token, server: prove(doctor, address, token), isOver: false };
  proofs.set(doctor, proof);
  proof.server.catch(() => {
    proof.isOver = true;
    // Whatever still waits for an answer from there waits in vain.
    known?.server.then(({ agent }) => agent.destroy()).catch(() => {});
  });
  return proof.server;
}

export function endProof(doctor: DoctorCode): void {
  const proof = proofs.get(doctor);
  if (proof) proof.isOver = true;
}

async function prove(doctor: DoctorCode, address: string, token: string): Promise<ProvenServer> {
  // Twice, since a server that is just starting may be there for the second question only.
  for (let tries = 1; tries <= 2; tries++) {
    const [host, port] = (await provesToken(address, token))?.split(':') ?? [];
    if (host && port) return { host, port, token, agent: new ServerAgent(doctor) };
    if ((await doctorAt(address))?.codePrestataire !== doctor) refuse('server_unreachable');
  }
  return refuse('invalid_token');
}
