import { useState } from 'react';
import type { UpdateDownloadState } from '#shared/updates/state.ts';
import { notifyError } from '../data/notifications.ts';
import { makeRequest, useAction, useAnswer } from '../data/operations.ts';

const idle: UpdateDownloadState = { status: 'idle' };

/**
 * What the updater does, as far as the practice servers can work with that version: an update that they don't allow is
 * shown nowhere. Windows that stayed open while their computer's service was updated are offered its version. While the
 * list of doctors is open, a server that was updated meanwhile is noticed sooner.
 */
export function useUpdate({ isDoctorListOpen = false } = {}) {
  const { data: ofComputer = idle } = useAnswer('get-update-state', {});
  const { data: awaited } = useAnswer('get-awaited-version', {});
  const known: UpdateDownloadState = awaited ? { status: 'ready', version: awaited } : ofComputer;
  const version =
    known.status === 'failed' ? known.failure.version : known.status !== 'idle' && known.version;
  const { data: isAllowed } = useAnswer(
    'server-allows-update',
    { version: version || '' },
    { enabled: Boolean(version), refetchInterval: isDoctorListOpen ? 5_000 : 30_000 },
  );
  const state = !version || isAllowed ? known : idle;
  const install = useAction('install-update');
  const follow = useAction('follow-service-version');
  const [isRetrying, setRetrying] = useState(false);
  // Not as an action: a closing window would wait for the whole download.
  const retry = () => {
    setRetrying(true);
    makeRequest('check-for-updates', {})
      .catch(notifyError)
      .finally(() => setRetrying(false));
  };
  return {
    state,
    isRetrying,
    /** Two presses before the next state send one request. */
    install: () => {
      if (awaited) follow.mutate({});
      else if (state.status === 'ready' && !install.isPending) install.mutate({ version: state.version });
    },
    retry,
  };
}

/** What the rail counts: an update that waits for the user, or one that failed. */
export function useUpdateCount(): number {
  const { status } = useUpdate().state;
  return Number(status === 'ready' || status === 'installing' || status === 'failed');
}

export const useIsUpdating = (): boolean => useUpdate().state.status !== 'idle';
