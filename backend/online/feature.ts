/*
 * Ties the following of live events to the feature's lifecycle and declares a refusal.
 */
import { defineFeature } from '../core/feature.ts';
import { followLiveEvents } from './relay/live-events.ts';

export const online = defineFeature({ ...followLiveEvents() });

declare module '../core/refusal.ts' {
  interface Refusals {
    online: 'Doctor secret public key not found';
  }
}
