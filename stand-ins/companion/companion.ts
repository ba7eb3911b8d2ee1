// Stands in for zuv-winhelper.exe: the same commands and answers, on every system. It keeps its state in the folder
// that VUZO_COMPANION_STATE names, and really runs the back end. README.md says how it is made to fail.
import { spawn } from 'node:child_process';
import { chmodSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { userInfo } from 'node:os';
import { setTimeout as wait } from 'node:timers/promises';
import { parseArgs } from 'node:util';
import { runHost } from './host.ts';
import { noteInput } from './remote-input.ts';
import {
  type Host,
  isAlive,
  type Registration,
  RUNNING,
  readState,
  removeState,
  STOPPED,
  writeState,
} from './state.ts';

type Answer = Record<string, unknown>;

/** What a test or a person at the demo has asked to go wrong, by command. An object replaces fields of the answer. */
type Fault = 'decline' | 'stall' | 'crash' | 'crash-after' | 'lie' | Answer;

const { positionals, values } = parseArgs({
  allowPositionals: true,
  options: {
    app: { type: 'string', default: '' },
    data: { type: 'string', default: '' },
    result: { type: 'string' },
    status: { type: 'string' },
    'return-marker': { type: 'string' },
    ports: { type: 'string' },
  },
});
const [command = '', detail = ''] = positionals;
const account = userInfo().username;

const commands: Record<string, () => Promise<Answer> | Answer> = {
  'service-status': status,
  'service-control start': start,
  'service-control stop': stop,
  register,
  remove,
  'session-drives': () => ({ drives: {} }),
  'firewall-status': () => ({ allowed: readState('firewall.json') === values.ports, blocked: false }),
  'allow-workstations': openFirewall,
};

if (command === 'service') await runHost();
else if (command === 'write-owner-file') await writeOwnerFile(detail);
else if (command === 'remote-input') {
  await meetFault(command);
  noteInput(detail);
} else await answer(command === 'service-control' ? `${command} ${detail}` : command);

async function answer(name: string): Promise<void> {
  const run = commands[name];
  if (!run) return fail(`Unknown command: ${name}`);
  const fault = await meetFault(name);
  if (values.status && !beginStep(values.status)) return fail('Nobody waits for this step any more');
  const isRefused = typeof fault === 'object' && fault.success === false;
  const done = isRefused
    ? {}
    : fault === 'lie'
      ? { success: true, created: true, removed: true }
      : await run();
  if (fault === 'crash-after') fail('The stand-in was told to crash after its work');
  const text = JSON.stringify({ ...done, ...(typeof fault === 'object' && fault) });
  if (values.result) writeFileSync(values.result, text);
  else process.stdout.write(text);
}

/** Ends or holds the process if it is to fail before it does anything. */
async function meetFault(name: string): Promise<Fault | undefined> {
  const fault = readState<Record<string, Fault>>('faults.json')?.[name];
  // Windows' exit code for a cancelled operation.
  if (fault === 'decline') process.exit(1223);
  if (fault === 'crash') fail('The stand-in was told to crash');
  if (fault === 'stall') await wait(2 ** 31 - 1);
  return fault;
}

function fail(message: string): never {
  console.error(message);
  process.exit(3);
}

/** Says that the prompt was answered, unless the one who asked has given up. */
function beginStep(file: string): boolean {
  try {
    writeFileSync(file, String(process.pid), { flag: 'wx' });
    return true;
  } catch {
    return false;
  }
}

async function readInput(): Promise<string> {
  const pieces: Buffer[] = [];
  for await (const piece of process.stdin) pieces.push(piece);
  return Buffer.concat(pieces).toString();
}

function status(): Answer {
  const registration = readState<Registration>('service.json');
  const right = { account, logonRight: registration !== null, rightGrantedByZuv: registration !== null };
  if (!registration) return { ...right, service: null };
  const host = readState<Host>('host.json');
  const isRunning = host !== null && isAlive(host.pid);
  const service = {
    exists: true,
    readable: true,
    ownProgram: registration.app === values.app,
    ownAccount: registration.account === account,
    account: registration.account,
    binaryPath: registration.app,
    problems: [],
    state: isRunning ? host.state : STOPPED,
    ...readState<Answer>('exit.json'),
  };
  return { ...right, service };
}

async function start(): Promise<Answer> {
  if (!readState('service.json')) return { success: false, errorCode: 'service_missing' };
  const host = readState<Host>('host.json');
  if (host && isAlive(host.pid)) {
    // It may be waiting after a crash.
    writeState('start-now', true);
    return { success: true, wasRunning: true, state: host.state };
  }
  removeState('host.json', 'exit.json', 'stop', 'start-now');
  // Apart from the caller, as a service is.
  spawn(process.execPath, [import.meta.filename, 'service'], { detached: true, stdio: 'ignore' }).unref();
  for (let tries = 0; tries < 200; tries++) {
    if (readState('host.json')) return { success: true, wasRunning: false, state: RUNNING };
    await wait(50);
  }
  return { success: false, errorCode: 'service_start_failed', message: 'The service does not respond' };
}

async function stop(): Promise<Answer> {
  if (!readState('service.json')) return { success: false, errorCode: 'service_missing' };
  const host = readState<Host>('host.json');
  if (!host || !isAlive(host.pid)) return { success: true, wasRunning: false, state: STOPPED };
  writeState('stop', true);
  while (readState('host.json') && isAlive(host.pid)) await wait(50);
  return { success: true, wasRunning: true, state: STOPPED };
}

async function register(): Promise<Answer> {
  const password = await readInput();
  if (password === 'wrong') return { success: false, errorCode: 'wrong_password', account, logonError: 1326 };
  const created = !readState('service.json');
  if (values.ports) openFirewall();
  writeState('service.json', { account, app: values.app, data: values.data } satisfies Registration);
  return { success: true, account, created, rightGranted: created };
}

function openFirewall(): Answer {
  writeState('firewall.json', values.ports);
  return { success: true };
}

async function remove(): Promise<Answer> {
  await stop();
  const removed = readState('service.json') !== null;
  removeState('service.json', 'host.json', 'exit.json');
  if (values['return-marker']) rmSync(values['return-marker'], { force: true });
  return { success: true, account, removed, rightRevoked: removed };
}

async function writeOwnerFile(file: string): Promise<void> {
  const fault = await meetFault('write-owner-file');
  const text = await readInput();
  if (fault === 'lie') return;
  writeFileSync(`${file}.new`, text, { mode: 0o600 });
  chmodSync(`${file}.new`, 0o600);
  renameSync(`${file}.new`, file);
}
