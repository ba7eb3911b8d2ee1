import { shortText } from '../core/calls/fields.ts';
import { operation } from '../core/operation.ts';
import { callingWindow } from '../core/processes/desktop.ts';
import { isService } from '../core/processes/service-mode.ts';
import { isWorkRunning } from '../core/processes/work.ts';
import { refuse } from '../core/refusal.ts';
import { canRestart } from '../workstation/workstation.ts';
import { versionFolder } from './first-start.ts';
import { readReleaseNotes } from './release-notes.ts';
import { serversAllow } from './servers.ts';
import { checkForUpdates, installAtNextStart, installUpdate, updateState } from './updater.ts';

/** Where the practice server runs as a service, its updater serves the windows of its computer too. */
export const updateOperations = {
  'get-update-state': operation('computer', { needs: 'nothing', reads: 'updates', run: () => updateState() }),
  'check-for-updates': operation('computer', {
    needs: 'nothing',
    seconds: 3600,
    run: () => checkForUpdates(),
  }),
  /** Whether the practice servers of this workstation can work with a version. */
  'server-allows-update': operation('computer', {
    needs: 'nothing',
    reads: 'installation',
    input: { version: shortText },
    run: ({ version }) => serversAllow(version),
  }),
  /** The notes of the installed version. Once another one is ready, its notes are the newer ones. */
  'get-release-notes': operation('computer', {
    needs: 'nothing',
    reads: 'updates',
    run: () => {
      const state = updateState();
      return readReleaseNotes(
        state.status === 'ready' || state.status === 'installing' ? versionFolder(state.version) : undefined,
      );
    },
  }),
  /** Answers at once: the windows first save what they are sending, which includes this call. */
  'install-update': operation('computer', {
    needs: 'nothing',
    input: { version: shortText },
    run: async ({ version }, call) => {
      if (isWorkRunning()) refuse('update_waits_for_work');
      if (!canRestart()) {
        if (await installAtNextStart(version)) refuse('update_at_next_start');
        return;
      }
      if (!isService() && !callingWindow(call)) refuse('no_window');
      void installUpdate(version);
    },
  }),
};
