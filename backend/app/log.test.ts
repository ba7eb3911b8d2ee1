/*
 * Checks that console errors reach the log for support, while a patient's name from imaging ends
 * up only in the separate imaging log.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { logImaging } from '../imaging/imaging.ts';
import { startLog } from './log.ts';
import { testPractice } from './testing.ts';

test('the log for support has the errors, but not whose images arrive', async () => {
  const { folder } = testPractice();
  const { log, warn, error } = console;
  // startLog replaces these methods for the whole process, so the originals return even when an
  // expectation fails.
  onTestFinished(() => void Object.assign(console, { log, warn, error }));
  startLog();
  logImaging('dbswin 12: linked to patient #1 ("Muller" / "Élise")');
  console.error('[imaging] the group dbswin/12 failed');
  const general = () => readFileSync(join(folder, 'logs', 'current.log'), 'utf8');
  // The stream writes asynchronously. Once this later line has arrived, an earlier one with the
  // name would be there too.
  await vi.waitFor(() => expect(general()).toContain('dbswin/12 failed'));
  expect(general()).not.toContain('Muller');
  const ofImages = join(folder, 'external-scan-log');
  expect(readFileSync(join(ofImages, readdirSync(ofImages)[0]!), 'utf8')).toContain('Muller');
});
