/*
 * Compiles a Windows helper and two small C programs, puts them on the C: drive of a new Wine
 * prefix and checks how the helper answers commands, registry values and files. ask reads a JSON
 * answer from standard output and step reads one from a result file; both go through run. The
 * tests share one prefix and run in order, so each finds what earlier ones left there. Setup has
 * to finish first, and teardown stops Wine before it deletes the folder.
 */
import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import {
  closeSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { statusOf } from '#backend/windows-service/status/status.ts';
import { buildCompanion, buildProgram } from '../tools/companion.ts';

const folder = mkdtempSync(join(tmpdir(), 'companion-'));
const drive = join(folder, 'prefix', 'drive_c');
const app = ['--app', 'C:\\Vuzo'];
const env = {
  ...process.env,
  WINEPREFIX: join(folder, 'prefix'),
  WINEDEBUG: '-all',
  LC_ALL: 'C.UTF-8',
  // No offer to install what isn't needed.
  WINEDLLOVERRIDES: 'mscoree,mshtml=',
  DISPLAY: '',
};

/** Keeps Windows up between the commands. */
let session: ChildProcess;

beforeAll(async () => {
  // The C program back-end.c is compiled under the name node.exe into the folder of version 1.0.0.
  // No other version folder is ever made, and the update steps of the first test rely on that.
  const version = join(folder, 'Vuzo', 'versions', '1.0.0');
  mkdirSync(version, { recursive: true });
  const [backEnd = '', inputClient = ''] = ['back-end.c', 'input-client.c'].map((name) =>
    join(import.meta.dirname, '..', 'companion', 'testing', name),
  );
  // These can run side by side because the programs are built outside the prefix, which wineboot
  // is still creating. They are moved onto the drive once all are done.
  await Promise.all([
    startWindows(),
    buildCompanion(join(folder, 'Vuzo', 'zuv-winhelper.exe')),
    buildProgram([backEnd], join(version, 'node.exe')),
    buildProgram([inputClient], join(folder, 'Vuzo', 'input-client.exe')),
  ]);
  renameSync(join(folder, 'Vuzo'), join(drive, 'Vuzo'));
  mkdirSync(join(drive, 'Données'));
  setCurrent('1.0.0');
});

async function startWindows(): Promise<void> {
  const quietly: SpawnOptions = { env, stdio: ['pipe', 'ignore', 'ignore'] };
  await once(spawn('wineboot', ['-i'], quietly), 'exit');
  // Otherwise the old session and the new one would each have a service manager.
  await run('wineserver', ['-w']);
  // Standard input stays an open pipe: cmd waits for commands on it and so lives until afterAll
  // closes it.
  session = spawn('wine', ['cmd'], quietly);
}

afterAll(async () => {
  session.stdin?.end();
  await run('wineserver', ['-k']);
  rmSync(folder, { recursive: true, maxRetries: 5 });
});

const setCurrent = (text: string) => writeFileSync(join(drive, 'Vuzo', 'current'), `${text}\n`);

/** Through a file: what Wine starts on the side would hold a pipe open. */
async function run(program: string, args: string[], input = ''): Promise<string> {
  // Opening with w+ empties the file, so an answer never mixes with the one before. The name is
  // the same for each call, which means that two runs must not overlap.
  const output = openSync(join(folder, 'output'), 'w+');
  const child = spawn(program, args, { env, stdio: ['pipe', output, 'ignore'] });
  child.stdin!.end(input);
  await once(child, 'exit');
  closeSync(output);
  return readFileSync(join(folder, 'output'), 'utf8');
}

const ask = async (...command: string[]) =>
  JSON.parse(await run('wine', ['C:\\Vuzo\\zuv-winhelper.exe', ...command]));
const status = async () => statusOf(await ask('service-status', ...app), 'server');

async function step(name: string, input: string, ...more: string[]) {
  const files = ['--result', 'C:\\result.json', '--status', 'C:\\status'];
  const command = [name, ...app, '--data', 'C:\\Données', ...files, ...more];
  await run('wine', ['C:\\Vuzo\\zuv-winhelper.exe', ...command], input);
  const result = join(drive, 'result.json');
  const answer = existsSync(result) ? JSON.parse(readFileSync(result, 'utf8')) : null;
  // Both files go after each step, so that the next one neither reads an old answer nor meets an
  // old status file. With force, a file that was never written is no error.
  for (const file of [result, join(drive, 'status')]) rmSync(file, { force: true });
  return answer;
}

it('runs the back end as a Windows service, through a restart, a crash and an update', async () => {
  expect((await status()).state).toBe('off');
  expect(await ask('service-control', 'start', ...app)).toMatchObject({ errorCode: 'service_missing' });
  // Whoever asked for the step has given up on it.
  writeFileSync(join(drive, 'status'), '');
  // With the status file already there, the step leaves no result and the service stays off. step
  // then deletes that file, so the next register begins without it.
  expect(await step('register', 'Sésame')).toBeNull();
  expect((await status()).state).toBe('off');

  // The firewall refuses, and the practice is served all the same.
  const ports = ['--ports', '54382-54481'];
  expect(await step('register', 'Sésame', ...ports)).toMatchObject({ success: true, created: true });
  // Wine isn't ready at once.
  await expect.poll(() => ask('service-control', 'start', ...app)).toMatchObject({ success: true });
  const starts = () =>
    readFileSync(join(drive, 'Données', 'starts.txt'), 'utf8')
      .trim()
      .split('\n');
  // The poll above stops at its first success, yet three lines are awaited: the back end must come
  // up again without another start command.
  await expect.poll(starts).toHaveLength(3);
  expect(starts()[2]).toMatch(/main\.mjs --service --data C:\\Donn/);
  expect((await status()).state).toBe('running');
  expect(await ask('service-control', 'stop', ...app)).toMatchObject({ success: true, wasRunning: true });
  expect((await status()).state).toBe('stopped');

  // With two versions in the file and only 1.0.0 on the disk, the start still succeeds and hands
  // 1.1.0 to the back end as --after-update. With 1.1.0 alone, as set further down, there is no
  // such folder to start from, and the state becomes updateInterrupted.
  setCurrent('1.1.0 1.0.0');
  await ask('service-control', 'start', ...app);
  await expect.poll(starts).toHaveLength(4);
  expect(starts()[3]).toContain('main.mjs --after-update 1.1.0 --service');
  await ask('service-control', 'stop', ...app);
  setCurrent('1.1.0');
  expect(await ask('service-control', 'start', ...app)).toMatchObject({ success: false });
  expect((await status()).state).toBe('updateInterrupted');

  writeFileSync(join(drive, 'marker'), '');
  expect(await step('remove', '', '--return-marker', 'C:\\marker')).toMatchObject({
    success: true,
    removed: true,
    rightRevoked: true,
  });
  expect(existsSync(join(drive, 'marker'))).toBe(false);
  expect((await status()).state).toBe('off');
});

it('names the group policy that would take the logon right away again', async () => {
  const key =
    'HKLM\\Software\\Microsoft\\Windows\\CurrentVersion\\Group Policy\\History\\{827D319E-6EAC-11D2-A4EA-00C04F79F83A}\\0';
  await run('wine', ['reg', 'add', key, '/v', 'FileSysPath', '/d', 'C:\\policy', '/f']);
  await run('wine', ['reg', 'add', key, '/v', 'DisplayName', '/d', 'Règles du cabinet', '/f']);
  const settings = join(drive, 'policy', 'Microsoft', 'Windows NT', 'SecEdit');
  mkdirSync(settings, { recursive: true });
  const define = (line: string) =>
    writeFileSync(join(settings, 'GptTmpl.inf'), `\uFEFF[Privilege Rights]\r\n${line}\r\n`, 'utf16le');

  // The right is defined without covering the service, hence the conflict. Adding S-1-1-0, the SID
  // of Everyone, resolves it, and the same SID under the deny right gives gpoDenied instead.
  define('SeServiceLogonRight = *S-1-5-80-0');
  expect(await status()).toMatchObject({ gpoConflict: 'Règles du cabinet', gpoDenied: null });
  expect(await step('register', 'x')).toMatchObject({ errorCode: 'gpo_conflict', gpo: 'Règles du cabinet' });
  define('SeServiceLogonRight = *S-1-5-80-0, *S-1-1-0');
  expect(await status()).toMatchObject({ gpoConflict: null, gpoDenied: null });
  define('SeDenyServiceLogonRight = *S-1-1-0');
  expect(await status()).toMatchObject({ gpoConflict: null, gpoDenied: 'Règles du cabinet' });
  // The other tests use the same registry, so the policy is taken out again.
  await run('wine', ['reg', 'delete', key, '/f']);
});

it('sees whether the firewall lets the other workstations in', async () => {
  const ports = '54382-54481,11112';
  const firewall = () => ask('firewall-status', ...app, '--ports', ports);
  const key =
    'HKLM\\System\\CurrentControlSet\\Services\\SharedAccess\\Parameters\\FirewallPolicy\\FirewallRules';
  const setRule = (id: string, rule: string) =>
    run('wine', ['reg', 'add', key, '/v', id, '/d', `v2.31|${rule}|`, '/f']);
  const incoming = 'Active=TRUE|Dir=In|Protocol=6';
  const refusedOf = (program: string) =>
    `Action=Block|${incoming}|Profile=Public|App=${program}|Name=node.exe`;
  await setRule('{1}', refusedOf('C:\\Other\\node.exe'));
  expect(await firewall()).toEqual({ allowed: false, blocked: false });

  const own = `LPort=11112|LPort2_10=54382-54481|Name=Vuzo|Desc=Lets the other workstations of the practice in: `;
  await setRule('{2}', `Action=Allow|${incoming}|${own}${ports}`);
  // The path is in lower case while the folder is C:\Vuzo, so the match has to ignore case. An
  // allowing and a blocking rule are reported side by side; neither hides the other.
  await setRule('{3}', refusedOf('c:\\vuzo\\versions\\1.0.0\\node.exe'));
  expect(await firewall()).toEqual({ allowed: true, blocked: true });
  await setRule('{3}', refusedOf('c:\\vuzo\\versions\\1.0.0\\node.exe').replace('TRUE', 'FALSE'));
  // Only the end of the description differs from the rule that counted as allowed: it no longer
  // names 11112, while the LPort fields still do. So it is the list in the description that turns
  // allowed to false.
  await setRule('{2}', `Action=Allow|${incoming}|${own}54382-54481`);
  expect(await firewall()).toEqual({ allowed: false, blocked: false });

  // Wine's firewall takes no rules.
  const refused = { success: false, errorCode: 'firewall_refused' };
  expect(await step('allow-workstations', '', '--ports', ports)).toMatchObject(refused);
});

it('reads where network drives lead, and writes a file that nobody else can read', async () => {
  await run('wine', ['reg', 'add', 'HKCU\\Network\\P', '/v', 'RemotePath', '/d', '\\\\nas\\practice', '/f']);
  expect(await ask('session-drives')).toEqual({ drives: { P: '\\\\nas\\practice' } });

  const text = '{"token":"é"}';
  await run('wine', ['C:\\Vuzo\\zuv-winhelper.exe', 'write-owner-file', 'C:\\Données\\owner.json'], text);
  const file = join(drive, 'Données', 'owner.json');
  expect(readFileSync(file, 'utf8')).toBe(text);
  expect(statSync(file).mode & 0o007).toBe(0);
});

it('moves the pointer for whoever knows its pipe, and releases the keys when he hangs up', async () => {
  const id = randomUUID();
  // Everybody is this account in Wine.
  const command = ['C:\\Vuzo\\zuv-winhelper.exe', 'remote-input', id, 'S-1-5-21-0-0-0-1000'];
  const companion = spawn('wine', command, { env, stdio: 'ignore' });
  // Listens before the client runs, because the companion may exit before the client's output has
  // been read.
  const ended = once(companion, 'exit');
  const events = [
    { t: 'move', x: 300, y: 200 },
    { t: 'key', code: 'ControlLeft', down: true },
    { t: 'text', value: 'été "1"\n' },
  ].map((event) => `${JSON.stringify(event)}\n`);
  const seen = await run('wine', ['C:\\Vuzo\\input-client.exe', id], events.join(''));
  // No event releases ControlLeft. The last line shows it free at the same position, so the
  // release comes from the client hanging up.
  expect(seen.replaceAll('\r', '')).toBe('ready\n300,200 control\n300,200 free\n');
  await ended;
});
