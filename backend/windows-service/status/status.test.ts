/*
 * Feeds statusOf with hand-made answers, without running a companion, and checks the state or the
 * error it derives. The cases of the first two tests start from one sound, stopped registration
 * and change a few fields, which also pins down which finding wins over another.
 */
import { expect, it } from 'vitest';
import { statusOf } from './status.ts';

const service = { ownProgram: true, ownAccount: true, account: 'PC\\anna', binaryPath: 'C:\\Vuzo', state: 1 };
const boot = { untriedAutoStart: true, registeredBeforeBoot: true };
const failed = { error: 1069, message: 'no logon', at: 5 };

// Some rows hold two findings: a running service hides an old start failure, and exit code 77 wins
// over a failed logon. With `restartAt: 2` the restart is long past, so the last exit decides, and
// its missing serviceError is read as 0.
it.each([
  [{}, 'stopped'],
  [{ state: 2 }, 'starting'],
  [{ state: 3 }, 'stopping'],
  [{ state: 4, lastStartFailure: { ...failed, logon: true } }, 'running'],
  [{ readable: false }, 'unreadable'],
  [{ accountUnknown: true, ownAccount: false }, 'ownerUnknown'],
  [{ ownAccount: false, state: 4 }, 'other'],
  [{ problems: ['start type'] }, 'incomplete'],
  [{ lastCrash: { at: 1, restartAt: Date.now() + 1e7 } }, 'starting'],
  [{ lastCrash: { at: 1, restartAt: 2 }, lastExit: { error: 3 } }, 'stopped'],
  [{ lastExit: { serviceError: 77 }, lastStartFailure: { ...failed, logon: true } }, 'updateInterrupted'],
  [{ lastStartFailure: { ...failed, logon: true } }, 'logonFailed'],
  [{ lastStartFailure: failed }, 'startFailed'],
  [{ lastExit: { serviceError: 5, error: 1066 } }, 'startFailed'],
  [boot, 'waitingForAutoStart'],
] as const)('reads the registration %j as "%s"', (differences, state) => {
  // 9000 - 4000 leaves 5000 ms for the automatic start, which matters to the `boot` row alone.
  const raw = { logonRight: true, autoStartGraceMs: 9000, uptimeMs: 4000 };
  const found = { ...raw, service: { ...service, ...differences } };
  expect(statusOf(found, 'serviceClient').state).toBe(state);
});

it('expects no automatic start once its time has passed, or where the account may not log on', () => {
  const found = {
    logonRight: true,
    autoStartGraceMs: 9000,
    uptimeMs: 4000,
    service: { ...service, ...boot },
  };
  expect(statusOf(found, 'server').state).toBe('stopped');
  // An uptime of 9000 uses up the grace exactly, and 0 ms left no longer counts as waiting.
  for (const differences of [{ uptimeMs: 9000 }, { logonRight: false }, { gpo: { denied: { name: 'P' } } }])
    expect(statusOf({ ...found, ...differences }, 'serviceClient').state).toBe('stopped');
});

it('says why no state could be read', () => {
  expect(statusOf({ error: 'access denied' }, 'server')).toMatchObject({ error: 'access denied' });
  expect(statusOf(null, 'server')).toMatchObject({ error: 'zuv-winhelper gave no status' });
  expect(statusOf({ service: { exists: null } }, 'server').error).toBe('The service could not be read');
});
