import { defineFeature } from '../core/feature.ts';
import { isService } from '../core/processes/service-mode.ts';
import { remoteSupportOperations } from './operations.ts';
import { getRemoteDesktopConfig } from './settings.ts';
import { support } from './support.ts';

export const remoteSupport = defineFeature({
  operations: remoteSupportOperations,
  changes: ['remote-support'],
  start() {
    if (isService() || !getRemoteDesktopConfig().enabled) return;
    try {
      support.start();
    } catch (error) {
      console.error('[remote-desktop] init failed', (error as Error).message);
    }
  },
  stop: () => support.stop(),
});

declare module '../core/events.ts' {
  interface Changes {
    'remote-support': null;
  }
}
declare module '../core/refusal.ts' {
  interface Refusals {
    remoteSupport:
      | 'support_full_control'
      | 'support_no_display'
      | 'support_session_over'
      | 'support_session_running';
  }
}
