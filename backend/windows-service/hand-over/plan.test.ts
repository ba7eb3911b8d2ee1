/*
 * Follows a stored path on a mapped drive through planning, translation and the way back, against
 * a temporary installation and a companion whose answers are set in its state folder.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openInstallation } from '../../app/testing.ts';
import { readJson, writeJson } from '../../core/files/files.ts';
import { applyPathChanges } from './path-changes.ts';
import { planHandOver } from './plan.ts';

test('stored paths get the names that the service knows, and back', async () => {
  const { folder, close } = openInstallation();
  onTestFinished(close);
  const state = mkdtempSync(join(tmpdir(), 'companion-'));
  onTestFinished(() => rmSync(state, { recursive: true }));
  vi.stubEnv('VUZO_COMPANION', join(import.meta.dirname, '../../../stand-ins/companion/companion.ts'));
  vi.stubEnv('VUZO_COMPANION_STATE', state);
  onTestFinished(() => void vi.unstubAllEnvs());
  // The other fields come along because the whole content is compared: only the path may differ
  // afterwards.
  const labs = (path: string) => ({ regibox: { enabled: true, path, rows: [], excluded: ['1'] } });
  writeJson(join(folder, 'regibox.json'), labs('Z:\\Labo'));
  const stored = () => readJson(join(folder, 'regibox.json'));

  writeJson(join(state, 'faults.json'), { 'session-drives': { drives: { Z: '\\\\nas\\cabinet' } } });
  const { folders, paths } = await planHandOver();
  expect(folders).toContainEqual(
    expect.objectContaining({ path: '\\\\nas\\cabinet\\Labo', owner: 'Regibox' }),
  );
  // A kill in between repeats it.
  for (let times = 0; times < 2; times++) applyPathChanges(folder, paths, 'forward');
  // The second pass found the translated content, which no longer equals the original, and wrote
  // nothing.
  expect(stored()).toEqual(labs('\\\\nas\\cabinet\\Labo'));
  applyPathChanges(folder, paths, 'back');
  expect(stored()).toEqual(labs('Z:\\Labo'));

  // The file holds the Z: path again by now. Without an answer about the drives it can't be
  // translated, so planning must reject and name that path.
  writeJson(join(state, 'faults.json'), { 'session-drives': 'crash' });
  await expect(planHandOver()).rejects.toMatchObject({ path: 'Z:\\Labo' });
});
