/*
 * Runs one child process per doctor and keeps two in-memory maps by doctor. `start` adds an entry
 * to `running` once the process has spawned and the exit handler removes it, so `find` and `stop`
 * see only live processes. `logs` outlasts the process, so its last output can still be read after
 * a crash or stop.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync } from 'node:fs';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { userDataFile } from '../../core/data/installation.ts';
import { refuse } from '../../core/refusal.ts';
import { download } from './releases.ts';
import type { Instance, Runtime } from './runtime.ts';

const LOG_LENGTH = 100_000;
const STOP_GRACE_MS = 3000;

const running = new Map<DoctorCode, Instance & { child: ChildProcess }>();
const logs = new Map<DoctorCode, string>();

const programOf = (version: string) =>
  userDataFile('econnector', 'native', version, `econnector${process.platform === 'win32' ? '.exe' : ''}`);

/** The eConnector as a child process. It needs no certificates: it is activated once with a code. */
export const native: Runtime = {
  channel: `native/${process.platform}-${process.arch}`,
  isInstalled: async (version) => existsSync(programOf(version)),
  install: (release, progress) => download(release, programOf(release.version), progress),
  find: async ({ doctor }) => running.get(doctor) ?? null,

  async start({ doctor }, version, port) {
    const cwd = userDataFile('econnector', 'doctors', doctor);
    mkdirSync(cwd, { recursive: true });
    const options = ['--port', String(port), '--provider', doctor];
    const child = spawn(programOf(version), options, { cwd, windowsHide: true });
    // Keeps the newest 100,000 characters: 99,990 held plus 30 new drops the oldest 20.
    const log = (text: unknown) => logs.set(doctor, `${logs.get(doctor) ?? ''}${text}`.slice(-LOG_LENGTH));
    child.stdout.on('data', log);
    child.stderr.on('data', log);
    child.on('exit', (code, signal) => {
      log(`exited (${signal ?? code})\n`);
      // The late exit of an older process must not remove the entry of its successor, hence the
      // comparison of the child itself.
      if (running.get(doctor)?.child === child) running.delete(doctor);
    });
    // A program that cannot be launched emits `error` instead of `spawn`, which makes `once`
    // reject before anything is entered in `running`.
    await once(child, 'spawn').catch((error: Error) => {
      log(`${error.message}\n`);
      refuse('econnector_not_started');
    });
    running.set(doctor, { child, port, version });
  },

  async stop(doctor) {
    const child = running.get(doctor)?.child;
    if (!child) return;
    // Forces the end only if the process has not exited within three seconds of the ordinary
    // signal.
    const force = setTimeout(() => child.kill('SIGKILL'), STOP_GRACE_MS);
    child.kill();
    await once(child, 'exit');
    clearTimeout(force);
  },

  logs: async (doctor) => logs.get(doctor) ?? '',
};

export async function stopNativePrograms(): Promise<void> {
  await Promise.all([...running.keys()].map(native.stop));
}
