import { accountOverlays, startScreen, windowOverlays } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { FirstSteps } from './first-steps.tsx';
import { refusals } from './refusals.ts';
import { ServerConnectionWatchdog } from './server-connection-watchdog.tsx';
import { ServerStartFailureNotice } from './server-start-failure-notice.tsx';

export const start = defineFeature({
  refusals,
  extensions: [
    // Not lazy: these are the first thing shown, and must work while the back end is unreachable.
    startScreen.add({ Component: FirstSteps }),
    windowOverlays.add({ Component: ServerStartFailureNotice }),
    accountOverlays.add({ Component: ServerConnectionWatchdog }),
  ],
});
