import { Agent } from 'node:http';
import type { DoctorCode } from '../core/doctor-code.ts';
import { getDoctorClientToken } from '../core/installation.ts';
import { refuse } from '../core/refusal.ts';
import { addressOfDoctor, doctorAt, provesToken } from './discovery.ts';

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
  const token = getDoctorClientToken(doctor) ?? refuse('missing_token');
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
  const [host, port] = (await provesToken(address, token))?.split(':') ?? [];
  // Unused connections go before the server closes them, so that no request meets one that is being closed.
  if (host && port) return { host, port, token, agent: new Agent({ keepAlive: true, timeout: 30_000 }) };
  const answering = await doctorAt(address);
  return refuse(answering?.codePrestataire === doctor ? 'invalid_token' : 'server_unreachable');
}
