/*
 * Checks when a window process is told to wait for another version, by writing the channel file
 * into a temporary server folder and switching the service mode around it.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { writeJson } from '../../core/files/files.ts';
import { setServiceMode } from '../../core/processes/service-mode.ts';
import { version } from '../../core/processes/version.ts';
import { awaitedVersion } from './connection.ts';

test('windows that stayed open during an update are offered the version of their service', () => {
  const serverFolder = mkdtempSync(join(tmpdir(), 'vuzo-served-'));
  onTestFinished(() => {
    setServiceMode(null);
    rmSync(serverFolder, { recursive: true });
  });
  const channel = { port: 1, token: 'x'.repeat(32), pid: 1 };
  const serve = (served: string) =>
    writeJson(join(serverFolder, 'window-channel.json'), { ...channel, version: served });
  setServiceMode({ runsAs: 'client', serverFolder });
  // No channel file has been written yet, so there is no version to compare.
  expect(awaitedVersion()).toBeNull();
  serve(version);
  expect(awaitedVersion()).toBeNull();
  serve('99.1');
  expect(awaitedVersion()).toBe('99.1');
  // The file still says 99.1, but a process that runs as the service follows nobody.
  setServiceMode({ runsAs: 'service', serverFolder });
  expect(awaitedVersion()).toBeNull();
});
