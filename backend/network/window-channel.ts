import { join } from 'node:path';
import { z } from 'zod';
import { proofOfServer } from '#shared/server-proof.ts';
import { readJsonIfWhole } from '../core/files/files.ts';
import { serverFolder } from '../core/processes/service-mode.ts';
import { refuse } from '../core/refusal.ts';
import { type ProvenServer, provenServerAt } from './proven-server.ts';

/**
 * A practice server that runs as a service has a further port, for what the windows of its computer do without a doctor.
 * Only their account can read the file that says where it is, and with which token.
 */
const channel = z.object({
  port: z.number().int().positive(),
  token: z.string().min(32),
  /** The service's process. */
  pid: z.number().int(),
  version: z.string().default(''),
});
export type WindowChannel = z.output<typeof channel>;

export const windowChannelFile = (): string => join(serverFolder(), 'window-channel.json');

/** Null while the service has not started. */
export const readWindowChannel = (): WindowChannel | null =>
  channel.safeParse(readJsonIfWhole(windowChannelFile())).data ?? null;

/** The name of the channel among the proven servers, which otherwise are named by their doctor. */
export const WINDOW_CHANNEL = 'window channel';

export async function provenWindowChannel(): Promise<ProvenServer> {
  const { port, token } = readWindowChannel() ?? refuse('server_unreachable');
  return provenServerAt(WINDOW_CHANNEL, `127.0.0.1:${port}`, token, null);
}

/** Names the doctor of a call over the channel. */
export const DOCTOR_HEADER = 'x-doctor';

/** Shows a doctor's port that a call comes from a window of its own computer. */
export const AT_SERVER_HEADER = 'x-at-server';

/** It is worth nothing at any other port, so whoever answers at a doctor's port in the service's absence gains nothing. */
export const atServerProof = (token: string, port: number | string): string =>
  proofOfServer(token, 'window', `127.0.0.1:${port}`);
