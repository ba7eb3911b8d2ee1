import { defineFeature } from '../core/feature.ts';
import { closeInbox, fileWaitingGroups, openInbox } from './inbox/inbox.ts';
import { inboxOperations } from './inbox/operations.ts';
import { imagingOperations } from './operations.ts';
import { receiverOperations } from './receiver/operations.ts';
import { applyReceiverSettings, closeReceiver } from './receiver/receiver.ts';

export const imaging = defineFeature({
  operations: { ...imagingOperations, ...inboxOperations, ...receiverOperations },
  changes: ['imaging-inbox', 'imaging-receiver'],
  jobs: [{ name: 'imaging_inbox', when: '* * * * *', run: fileWaitingGroups }],
  start() {
    openInbox();
    applyReceiverSettings();
  },
  async stop() {
    closeReceiver();
    await closeInbox();
  },
});

declare module '../core/events.ts' {
  interface Changes {
    /** A group of images was filed, failed or went. */
    'imaging-inbox': undefined;
    /** The DICOM receiver has started, stopped or failed. */
    'imaging-receiver': undefined;
  }
}
