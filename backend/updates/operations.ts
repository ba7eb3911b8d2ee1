import { callingWindow, desktop } from '../core/desktop.ts';
import { shortText } from '../core/fields.ts';
import { operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { isWorkRunning } from '../core/work.ts';
import { versionFolder } from './first-start.ts';
import { readReleaseNotes } from './release-notes.ts';
import { serversAllow } from './servers.ts';
import { checkForUpdates, installAtNextStart, installUpdate, updateState } from './updater.ts';

export const updateOperations = {
  'get-update-state': operation('desktop', { needs: 'nothing', reads: 'updates', run: () => updateState() }),
  'check-for-updates': operation('desktop', {
    needs: 'nothing',
    seconds: 3600,
    run: () => checkForUpdates(),
  }),
  /** Whether the practice servers of this workstation can work with a version. */
  'server-allows-update': operation('desktop', {
    needs: 'nothing',
    reads: 'installation',
    input: { version: shortText },
    run: ({ version }) => serversAllow(version),
  }),
  /** The notes of the installed version. Once another one is ready, its notes are the newer ones. */
  'get-release-notes': operation('desktop', {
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
  'install-update': operation('desktop', {
    needs: 'nothing',
    input: { version: shortText },
    run: async ({ version }, call) => {
      if (isWorkRunning()) refuse('update_waits_for_work');
      // A restart without a window would tell its new address to nobody.
      if (!desktop().hasDisplay) {
        if (await installAtNextStart(version)) refuse('update_at_next_start');
        return;
      }
      if (!callingWindow(call)) refuse('no_window');
      void installUpdate(version);
    },
  }),
};
