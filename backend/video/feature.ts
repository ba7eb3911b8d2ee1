import { defineFeature } from '../core/feature.ts';
import { videoOperations } from './operations.ts';

export const video = defineFeature({ operations: videoOperations, changes: ['videoCall'] });

declare module '../core/events.ts' {
  interface Changes {
    /** A video consultation opened or closed on this computer. */
    videoCall: undefined;
  }
}
