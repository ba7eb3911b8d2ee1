/*
 * Registers the updater as a feature, with its operations and its start and stop.
 */
import { defineFeature } from '../core/feature.ts';
import { updateOperations } from './operations.ts';
import { startUpdater, stopUpdater } from './updater.ts';

export const updates = defineFeature({
  operations: updateOperations,
  changes: ['updates'],
  start: startUpdater,
  stop: stopUpdater,
});

/**
 * Adds the updater's refusal codes to the shared type, as the next block does for its event.
 */
declare module '../core/refusal.ts' {
  interface Refusals {
    updates: 'update_at_next_start' | 'update_waits_for_work';
  }
}
declare module '../core/events.ts' {
  interface Changes {
    /** What the updater of this computer does. */
    updates: undefined;
  }
}
