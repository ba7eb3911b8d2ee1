/*
 * Plays duty mode through from the missing drive to the found one, with folders in a temporary
 * installation acting as removable drives. The operations run in sequence on shared installation
 * settings, so each step builds on the one before.
 */
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { askAs, openInstallation } from '../app/testing.ts';
import { getSingleDbPath, setIsMulti } from '../core/data/installation.ts';
import { writeFileAtomic } from '../core/files/files.ts';
import { setDesktop } from '../core/processes/desktop.ts';

test('duty mode waits for the drive, and then stays on it', async () => {
  const { folder, close } = openInstallation();
  onTestFinished(close);
  setIsMulti(false);
  // The desktop's function reads this variable at each call, so a later plugIn changes what the
  // next search sees.
  let drives: string[] = [];
  setDesktop({ system: { removableDrives: async () => drives } } as Desktop);
  const plugIn = (name: string, activeSince: string) => {
    const data = join(folder, name, 'corvan-tide');
    writeFileAtomic(join(data, 'db.db'), '');
    writeFileAtomic(join(data, 'active-drive'), activeSince);
    drives = [join(folder, name)];
    return data;
  };
  const ask = askAs(null, null);
  const waits = async () => (await ask('get-installation')).waitsForDutyDrive;
  expect(await waits()).toBe(false);
  await ask('set-is-duty', { value: true });
  expect(await waits()).toBe(true);
  await expect(ask('find-duty-drive')).rejects.toThrow('duty_drive_missing');

  const data = plugIn('first', '1600000000');
  await ask('find-duty-drive');
  expect(await waits()).toBe(false);
  expect(await ask('get-duty')).toEqual({ isDuty: true, isOnDutyNow: true });

  // This drive has the later `active-drive` time and is now the only one listed. The data folder
  // must still be the first one, because find-duty-drive switches only while the drive is missing.
  plugIn('newer', '1700000000');
  await ask('find-duty-drive');
  expect(getSingleDbPath()).toBe(data);
});
