/*
 * Binds the imaging parts into one feature for the core: their operations in one table, the names
 * of their events, two jobs due every minute, and the hooks for startup and shutdown. It keeps no
 * state itself; what `start` opens lives in the imported modules, and `stop` closes it. The
 * declarations at the end add the event names and refusal codes to the core's types.
 */
import { defineFeature } from '../core/feature.ts';
import { leaveOut } from '../db/exchange-tables.ts';
import { diagnosticsOperations } from './diagnostics/operations.ts';
import { folderOperations } from './folders/operations.ts';
import { watcherRounds } from './folders/watcher.ts';
import { closeInbox, fileWaitingGroups, openInbox } from './inbox/inbox.ts';
import { inboxOperations } from './inbox/operations.ts';
import { removeCutUploads } from './inbox/receive-upload.ts';
import { imagingOperations } from './operations.ts';
import { programOperations } from './programs/operations.ts';
import { removeOldTransferFiles } from './programs/vdds.ts';
import { receiverOperations } from './receiver/operations.ts';
import { applyReceiverSettings, closeReceiver } from './receiver/receiver.ts';
import { tabletOperations } from './tablet/operations.ts';

export const imaging = defineFeature({
  operations: {
    ...imagingOperations,
    ...inboxOperations,
    ...receiverOperations,
    ...folderOperations,
    ...tabletOperations,
    ...programOperations,
    ...diagnosticsOperations,
  },
  changes: ['imaging-inbox', 'imaging-receiver', 'imaging-folders'],
  jobs: [
    { name: 'imaging_inbox', when: '* * * * *', run: fileWaitingGroups },
    { name: 'external_scan_worker', when: '* * * * *', run: () => watcherRounds.start() },
  ],
  demo: {
    step: 'imaging',
    weight: 1,
    async *seed(practice) {
      yield* (await import('./demo/demo.ts')).seedDemo(practice);
    },
  },
  prepare() {
    removeOldTransferFiles();
    removeCutUploads();
  },
  start() {
    openInbox();
    watcherRounds.open();
    applyReceiverSettings();
  },
  // The inbox is opened first and closed last, so it outlasts the calls that open and close the
  // watcher and the receiver.
  async stop() {
    watcherRounds.close();
    closeReceiver();
    await closeInbox();
  },
  extensions: [...leaveOut('practice', 'imaging_keys')],
});

declare module '../core/events.ts' {
  interface Changes {
    /** A group of images was filed, failed or went. */
    'imaging-inbox': undefined;
    /** The DICOM receiver has started, stopped or failed. */
    'imaging-receiver': undefined;
    /** A round over this computer's imaging folders has ended. */
    'imaging-folders': undefined;
  }
}

declare module '../core/refusal.ts' {
  // Of these, only `no_images` is among the `ownFaults` of `collectImages`: after it the round
  // goes on with the doctor's next image, after the others it doesn't.
  interface Refusals {
    imaging: 'imaging_folder_required' | 'imaging_folder_unreadable' | 'no_images' | 'tablet';
  }
}
