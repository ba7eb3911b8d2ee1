/*
 * Runs the elevated step, the start and stop commands and the status reader in real child
 * processes, against the companion script that VUZO_COMPANION names. Each test gets its own
 * temporary folder, which holds the script's state and the faults that `fail` asks of it. The hook
 * before each test prepares the folder and the environment, and the one after it stops the service
 * before both are taken away.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { setUserDataFolder } from '../../core/data/installation.ts';
import { controlService } from './control.ts';
import { runElevatedStep } from './elevated-step.ts';
import { readServiceStatus } from './status.ts';

const standIn = join(import.meta.dirname, '../../../stand-ins/companion/companion.ts');
let folder: string;
const inState = (name: string) => join(folder, 'state', name);
/**
 * Each call replaces the whole file, so faults set earlier in the same test no longer apply.
 */
const fail = (faults: object) => writeFileSync(inState('faults.json'), JSON.stringify(faults));

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'service-'));
  setUserDataFolder(folder);
  const backEnd = join(folder, 'back-end.mjs');
  writeFileSync(
    backEnd,
    `process.stdin.on('data', (text) => text.includes('quit') && process.exit(0)).on('end', () => process.exit(0));
     console.error(process.argv.slice(2).join(' '));`,
  );
  vi.stubEnv('VUZO_COMPANION', standIn);
  vi.stubEnv('VUZO_COMPANION_STATE', join(folder, 'state'));
  // applicationOption falls back to process.argv[1] where there is no program folder, so the
  // companion is given this small back end as the application.
  vi.spyOn(process, 'argv', 'get').mockReturnValue([process.execPath, backEnd]);
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
  // `fail` writes into the state folder and writeFileSync creates no folders, so the companion
  // runs once before the test does.
  await readServiceStatus('server');
});
afterEach(async () => {
  // The order counts: a fault or a replaced companion left over from the test could keep the stop
  // from working, and the stop still needs the stubbed environment and the folder.
  rmSync(inState('faults.json'), { force: true });
  vi.stubEnv('VUZO_COMPANION', standIn);
  await controlService('stop');
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

const stateNow = async () => (await readServiceStatus('server')).state;

it('registers the service, runs the back end in it, and removes it with its marker', async () => {
  expect(await stateNow()).toBe('off');
  expect(await controlService('start')).toMatchObject({ success: false, errorCode: 'service_missing' });
  expect(await runElevatedStep('register', 'wrong')).toMatchObject({ errorCode: 'wrong_password' });
  expect(await runElevatedStep('register', 'Sésame 🔑')).toMatchObject({ success: true, created: true });
  expect(await stateNow()).toBe('stopped');
  expect(await controlService('start')).toMatchObject({ success: true, wasRunning: false });
  expect(await stateNow()).toBe('running');
  const log = () => readFileSync(inState('service.log'), 'utf8');
  // The back end prints its arguments as it starts, which may be after the start command has
  // returned, hence the polling.
  await expect.poll(log).toContain(`--service --data ${folder}`);
  expect(await controlService('stop')).toMatchObject({ success: true, wasRunning: true });

  const marker = join(folder, 'marker');
  writeFileSync(marker, '');
  expect(await runElevatedStep('remove', null, ['--return-marker', marker])).toMatchObject({
    success: true,
    removed: true,
  });
  expect(existsSync(marker)).toBe(false);
  expect(await stateNow()).toBe('off');
  expect(JSON.stringify(vi.mocked(console.log).mock.calls)).not.toContain('Sésame');
});

it('names a prompt that is declined or not answered, a step without a result, and a missing companion', async () => {
  fail({ register: 'decline' });
  expect(await runElevatedStep('register', 'x')).toMatchObject({ errorCode: 'uac_declined' });
  fail({ register: 'stall' });
  expect(await runElevatedStep('register', 'x', [], 500)).toMatchObject({ errorCode: 'uac_timeout' });
  // A `success` that is no boolean counts as no result: elevatedResult has no fallback for that
  // field, so parsing throws and readResult marks the step as indeterminate.
  for (const fault of ['crash', 'crash-after', { success: 'yes' }]) {
    fail({ register: fault, 'service-control start': fault });
    expect(await runElevatedStep('register', 'x')).toMatchObject({ success: false, indeterminate: true });
  }
  // The last fault of the loop is still in force. Here a `success` of 'yes' falls back to false,
  // and codeOf supplies 'unknown'.
  expect(await controlService('start')).toMatchObject({ success: false, errorCode: 'unknown' });

  vi.stubEnv('VUZO_COMPANION', '');
  const missing = { success: false, errorCode: 'helper_missing', message: 'zuv-winhelper.exe not found' };
  expect(await runElevatedStep('register', 'x')).toMatchObject(missing);
  expect(await controlService('stop')).toMatchObject(missing);
  expect(await readServiceStatus('server')).toMatchObject({ errorCode: 'helper_missing' });
});

it('says why no state could be read', async () => {
  fail({ 'service-status': 'crash' });
  expect((await readServiceStatus('server')).error).toContain('crash');
});

it('waits for a step whose prompt was answered, however long it takes', async () => {
  const slow = join(folder, 'slow.mjs');
  // The step is argv[2], so the result path is argv[4] and the status path argv[6]. Creating the
  // status file at once tells runElevatedStep that the prompt was answered.
  writeFileSync(
    slow,
    `import { existsSync, writeFileSync } from 'node:fs';
     const [, , , , result, , status] = process.argv;
     writeFileSync(status, '1', { flag: 'wx' });
     setInterval(() => {
       if (!existsSync(${JSON.stringify(join(folder, 'go-on'))})) return;
       writeFileSync(result, '{"success":true,"created":true}');
       process.exit();
     }, 20);`,
  );
  vi.stubEnv('VUZO_COMPANION', slow);
  // The script has to create the status file within these 3000 ms, or the timer creates it first
  // and kills the process.
  const step = runElevatedStep('register', 'x', [], 3000);
  const messages = () => vi.mocked(console.log).mock.calls.flat();
  await expect.poll(messages).toContain('[vuzo-service] the elevated step runs on: waited for to its end');
  writeFileSync(join(folder, 'go-on'), '');
  expect(await step).toMatchObject({ success: true, created: true });
});
