import { defineFeature } from '../core/feature.ts';
import { backgroundWorkOperations } from './background-work.ts';
import { interfaceSettingsOperations } from './interface-settings.ts';
import { workstationOperations } from './operations.ts';
import { serverConnectionOperations } from './server-connection.ts';

export const workstation = defineFeature({
  operations: {
    ...workstationOperations,
    ...backgroundWorkOperations,
    ...interfaceSettingsOperations,
    ...serverConnectionOperations,
  },
});

declare module '../core/refusal.ts' {
  interface Refusals {
    workstation: 'folder_missing' | 'no_window' | 'open_at_login_refused' | 'server_not_found';
  }
}
