import { createHmac } from 'node:crypto';

/**
 * How a machine shows that it is the practice server, before a workstation sends it a token or a password.
 *
 * The workstation asks `GET /api/doctor/proof?challenge=…&address=…` with a random text and the address that it
 * dialled. The server answers `{ proof }` made with the doctor's token, but only for an address of its own:
 * another machine that passes the question on to the true server can't use the answer.
 */
export function proofOfServer(token: string, challenge: string, address: string): string {
  return createHmac('sha256', token).update(`${challenge}\n${address}`).digest('base64url');
}

/** Which computer answers. A copy of the practice's data proves the same token. */
export interface ServingComputer {
  computer: string;
  /** When somebody last added something there, in UTC. */
  lastEntry: string | null;
}

/** The server answers `{ proof, computer, lastEntry, computerProof }`, unless its system has no id. */
export function proofOfComputer(
  token: string,
  challenge: string,
  address: string,
  { computer, lastEntry }: ServingComputer,
): string {
  const said = JSON.stringify(['computer', challenge, address, computer, lastEntry]);
  return createHmac('sha256', token).update(said).digest('base64url');
}
