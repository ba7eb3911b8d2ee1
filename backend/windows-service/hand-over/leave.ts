import { serverFolder } from '../../core/processes/service-mode.ts';
import { buildWindowProfile, ForeignFolderError } from '../profile/person.ts';
import { setHandedOver } from '../profile/profiles.ts';
import { changeHandOver, type HandOverFailure } from './record.ts';

let isWanted = false;

/** From now on, the end of this process hands the practice over. */
export function leaveToServiceAtEnd(): void {
  isWanted = true;
}

/**
 * The last thing that the application does with the server's folder, once it serves nobody and its browser and databases
 * are closed. If it fails, nothing was handed over, and the next start serves as before.
 */
export function leaveToService(): void {
  if (!isWanted) return;
  const server = serverFolder();
  try {
    buildWindowProfile(server);
    setHandedOver(server, true);
  } catch (error) {
    console.error('[vuzo] the practice was not handed over:', error);
    const failure: HandOverFailure = {
      step: 'profile',
      errorCode: 'profile_failed',
      message: (error as Error).message,
      ...(error instanceof ForeignFolderError && { reason: 'window_folder_foreign', path: error.path }),
    };
    changeHandOver({ phase: null, check: null, paths: [], failure }, server);
  }
}
