import { flag } from '../core/calls/fields.ts';
import {
  getIsDuty,
  getIsOnDutyNow,
  getSingleDbPath,
  setIsDuty,
  setIsOnDutyNow,
} from '../core/data/installation.ts';
import { operation } from '../core/operation.ts';
import { desktop } from '../core/processes/desktop.ts';
import { refuse } from '../core/refusal.ts';
import { detectAndSetDbUsbDrive, isDutyDriveMissing } from '../db/data-folder.ts';

/** In duty mode a single doctor works from a removable drive, and no account opens until it is found. */
export const dutyOperations = {
  'get-duty': operation('computer', {
    needs: 'nothing',
    reads: 'installation',
    run: () => ({ isDuty: getIsDuty() ?? false, isOnDutyNow: getIsOnDutyNow() ?? false }),
  }),
  'set-is-duty': operation('computer', {
    needs: 'settings.access',
    input: { value: flag },
    run: ({ value }) => setIsDuty(value),
  }),
  'set-is-on-duty-now': operation('computer', {
    needs: 'settings.access',
    input: { value: flag },
    run: ({ value }) => setIsOnDutyNow(value),
  }),
  /** Without the drive there is no user to check. Once it is there, this must not switch the data folder. */
  'find-duty-drive': operation('computer', {
    needs: 'nothing',
    run: async () => {
      const drives = await desktop().system.removableDrives();
      if (isDutyDriveMissing()) detectAndSetDbUsbDrive(getSingleDbPath(), drives);
      if (isDutyDriveMissing()) refuse('duty_drive_missing');
      if (getIsDuty()) setIsOnDutyNow(true);
    },
  }),
};
