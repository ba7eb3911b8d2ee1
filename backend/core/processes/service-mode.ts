import { userDataFile } from '../data/installation.ts';

/**
 * On Windows the practice server can run as a service, which works on when nobody is signed in. The windows at that
 * computer then have a back end of their own: a client workstation of the service, with its own data folder.
 */
interface ServiceMode {
  runsAs: 'service' | 'client';
  /** The data folder of the practice server. */
  serverFolder: string;
}

let mode: ServiceMode | null = null;

export function setServiceMode(next: ServiceMode | null): void {
  mode = next;
}

export const isService = (): boolean => mode?.runsAs === 'service';

export const isServiceClient = (): boolean => mode?.runsAs === 'client';

/** The data folder of this computer's practice server, whichever process has it open. */
export const serverFolder = (): string => mode?.serverFolder ?? userDataFile();
