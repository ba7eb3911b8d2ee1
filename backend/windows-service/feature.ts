import { userDataFile } from '../core/data/installation.ts';
import { defineFeature } from '../core/feature.ts';
import { isService, isServiceClient } from '../core/processes/service-mode.ts';
import { connectToService, disconnectFromService } from './client/connection.ts';
import { hasCompanion } from './client/state.ts';
import { serviceOperations } from './operations.ts';
import { removeStaleWindowProfiles } from './profile/profiles.ts';

/** The practice's server as a Windows service, which works on when nobody is signed in at that computer. */
export const windowsService = defineFeature({
  operations: serviceOperations,
  changes: ['service'],
  start() {
    if (isServiceClient()) connectToService();
    else if (!isService() && hasCompanion()) removeStaleWindowProfiles(userDataFile());
  },
  stop: disconnectFromService,
});

declare module '../core/events.ts' {
  interface Changes {
    /** Whether the practice's server runs as a service, and answers. */
    service: undefined;
  }
}
