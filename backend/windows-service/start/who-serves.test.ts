/*
 * Runs the wait after a staged hand-over against a scripted list of service states. Status
 * readings, service control and timers are replaced, while the hand-over record is really written
 * and read in a temporary folder.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { changeHandOver, readHandOver } from '../hand-over/record.ts';
import type { ServiceState } from '../status/status.ts';
import { isServedByService } from './who-serves.ts';

/**
 * Hoisted, because the mock factories below are moved above the imports and need it.
 */
const windows = vi.hoisted(() => ({ states: [] as ServiceState[] }));
vi.mock('node:timers/promises', () => ({ setTimeout: () => new Promise(setImmediate) }));
vi.mock('../status/control.ts', () => ({ controlService: async () => ({}) }));
// Each reading uses up one state and the last one repeats, so a final "stopped" reaches the five
// readings in a row that count as down.
vi.mock('../status/status.ts', () => ({
  readServiceStatus: async () => ({
    state: windows.states.length > 1 ? windows.states.shift() : windows.states[0],
  }),
}));

test.each<[string, boolean, ServiceState[], boolean]>([
  ['has ended', false, ['running', 'stopped'], false],
  ['starts once more, and serves', true, ['stopped', 'starting', 'stopped', 'running'], true],
])(
  'after a hand-over that was cut off, the windows wait for a service that %s: %s',
  async (_, serves, states, expected) => {
    const server = join(mkdtempSync(join(tmpdir(), 'vuzo-')), 'data');
    mkdirSync(server);
    onTestFinished(() => rmSync(join(server, '..'), { recursive: true }));
    changeHandOver({ phase: 'staged' }, server);
    windows.states = states;
    const answer = isServedByService(server, async () => ({ release() {} }));
    if (serves) {
      // One state left means both "stopped" readings have passed; "starting" between them reset
      // the count.
      await vi.waitUntil(() => windows.states.length === 1);
      changeHandOver({ phase: 'complete' }, server);
    }
    expect(await answer).toBe(expected);
    if (!serves) expect(readHandOver(server).failure).toMatchObject({ errorCode: 'service_silent' });
  },
);
