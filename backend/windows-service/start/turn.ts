import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { readStored } from '../../core/data/installation.ts';
import { readHandOver } from '../hand-over/record.ts';
import { isHandedOver } from '../profile/profiles.ts';

export type ServiceServing = 'serve' | 'notServer' | 'notHandedOver' | 'unreadable';

/** Whether the service is to serve the practice. A folder that can't be read doesn't mean that there is no server. */
export function decideServiceServing(server: string): ServiceServing {
  try {
    const isServer = readStored(join(server, 'isServer.json'), 'isServer');
    // As without the service: a damaged file makes no workstation of a server.
    if (!(isServer ?? existsSync(join(server, 'multiPorts.json')))) return 'notServer';
    return isHandedOver(server) ? 'serve' : 'notHandedOver';
  } catch (error) {
    console.error(
      '[service] isServer.json could not be read:',
      Object(error).code ?? (error as Error).message,
    );
    return 'unreadable';
  }
}

/** During a hand-over the service waits until the application has let go of the folder. */
export function turnOfService(server: string): 'now' | 'later' | 'never' {
  if (isHandedOver(server)) return 'now';
  return readHandOver(server).phase === 'staged' ? 'later' : 'never';
}
