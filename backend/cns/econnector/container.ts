/*
 * Runs the eConnector as one Docker container per doctor and performs the Windows steps that get
 * Docker ready. The container itself holds the state: start writes port, version and a certificate
 * fingerprint into its labels, and find reads them back and compares the fingerprint with the
 * saved settings. The image must be installed before start, and an earlier container of the same
 * name must be gone. Commands go through run, which gives a failing exit code in its result, or
 * through mustRun, which turns it into a refusal.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { release } from 'node:os';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { userDataFile } from '../../core/data/installation.ts';
import { sha256Hex } from '../../core/data/sha256.ts';
import { runProgram } from '../../core/processes/programs.ts';
import { refuse } from '../../core/refusal.ts';
import { getMachineInformation } from '../../workstation/workstation.ts';
import { type EconnectorSaasP12Settings, getEconnectorSaasP12Settings } from '../p12/p12-store.ts';
import { download } from './releases.ts';
import type { Runtime } from './runtime.ts';

const IMAGE = 'econnector';
const INNER_PORT = 8080;
const nameOf = (doctor: DoctorCode) => `econnector-${doctor}`;
const certificateFolder = (doctor: DoctorCode) => userDataFile('econnector-p12', doctor);

/** The eConnector in a container, through the `docker` command. Its labels say what it was started with. */
export const container: Runtime = {
  channel: 'container',

  async isInstalled(version) {
    // Asked first, because without a running Docker the inspection fails too and would look like a
    // missing image.
    if (!(await dockerPrerequisites()).dockerRunning) refuse('docker_not_running');
    return (await run('docker', ['image', 'inspect', `${IMAGE}:${version}`])).ok;
  },

  async install(release, progress) {
    const archive = userDataFile('econnector', `image-${crypto.randomUUID()}.tar`);
    await download(release, archive, progress);
    progress.progress(null, 'install');
    // The archive is removed whether or not loading succeeds; its random name keeps two
    // installations apart.
    await mustRun('docker', ['load', '--input', archive]).finally(() => rmSync(archive));
  },

  async find({ doctor, db }) {
    const labels = ['port', 'version', 'certificates'].map((name) => `{{.Label "${name}"}}`).join(' ');
    // The anchors matter: Docker's name filter otherwise matches parts of names, and one doctor's
    // code could begin another's.
    const { ok, output } = await run('docker', [
      'ps',
      '--filter',
      `name=^${nameOf(doctor)}$`,
      '--format',
      labels,
    ]);
    // The line reads like `49152 1.0.0 3f…`, so no label may contain a space. `docker ps` lists
    // running containers only; with no match the output is empty, version is undefined and the
    // result is null.
    const [port, version, certificates] = output.trim().split(' ');
    if (!ok || !version) return null;
    return {
      port: Number(port),
      version,
      isStale: certificates !== fingerprint(getEconnectorSaasP12Settings(db)),
    };
  },

  async start({ doctor, db }, version, port) {
    const settings = getEconnectorSaasP12Settings(db) ?? refuse('econnector_certificates_missing');
    const folder = certificateFolder(doctor);
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    const mounts = Object.entries({ auth: settings.p12AuthBase64, sign: settings.p12SignBase64 }).flatMap(
      ([kind, base64]) => {
        const file = `${folder}/econnector-${kind}-${port}.p12`;
        writeFileSync(file, Buffer.from(base64, 'base64'));
        return ['--volume', `${file}:/certificates/${kind}.p12:ro`];
      },
    );
    const labels = Object.entries({ port, version, certificates: fingerprint(settings) });
    // Values on a command line would show in every user's process list.
    const secrets = {
      P12_AUTH_PASSWORD: settings.p12AuthPassword,
      P12_SIGN_PASSWORD: settings.p12SignPassword,
    };
    const options = [
      ...['--detach', '--pull', 'never', '--name', nameOf(doctor)],
      ...['--publish', `127.0.0.1:${port}:${INNER_PORT}`, ...mounts],
      ...labels.flatMap(([name, value]) => ['--label', `${name}=${value}`]),
      ...Object.keys(secrets).flatMap((name) => ['--env', name]),
    ];
    await mustRun('docker', ['run', ...options, `${IMAGE}:${version}`], secrets);
  },

  async stop(doctor) {
    // The exit code is ignored, so stopping a container that doesn't exist is fine. It goes before
    // its folder, from which it has files mounted.
    await run('docker', ['rm', '--force', nameOf(doctor)]);
    rmSync(certificateFolder(doctor), { recursive: true, force: true });
  },

  logs: async (doctor) => (await run('docker', ['logs', '--tail', '500', nameOf(doctor)])).output,
};

/**
 * Without settings this hashes the text `undefined undefined`, so a container started with
 * certificates becomes stale once they are deleted.
 */
const fingerprint = (settings: EconnectorSaasP12Settings | null) =>
  sha256Hex(`${settings?.p12AuthBase64} ${settings?.p12SignBase64}`);

export async function dockerPrerequisites() {
  const { ok, isMissing } = await run('docker', ['info', '--format', '{{.ServerVersion}}']);
  const isWindows = process.platform === 'win32';
  return {
    isWindows,
    platform: process.platform,
    wslEnabled: !isWindows || (await run('wsl.exe', ['--status'])).ok,
    dockerInstalled: !isMissing,
    dockerRunning: ok,
  };
}

/**
 * Shared constants, because runWindowsStep and failures recognise a command by identity and not by
 * content.
 */
const enableWsl = ['wsl.exe', '--install', '--no-distribution'] as const;
const installDocker = ['winget.exe', 'install', '--exact', '--id', 'Docker.DockerDesktop'] as const;
const desktop = (command: string) => ['docker', 'desktop', command] as const;
const windowsSteps = {
  enableWsl: [enableWsl],
  installDocker: [installDocker],
  install: [enableWsl, installDocker],
  startDesktop: [desktop('start')],
  restartDesktop: [desktop('restart')],
  // Docker Desktop creates its machine anew when it finds none. Images and volumes lie on a disk of their own.
  recreateVm: [desktop('stop'), ['wsl.exe', '--unregister', 'docker-desktop'], desktop('start')],
} as const;
export type WindowsStep = keyof typeof windowsSteps;

const failures = new Map<readonly string[], 'wsl_failed' | 'docker_failed'>([
  [enableWsl, 'wsl_failed'],
  [installDocker, 'docker_failed'],
]);
/** The first build of Windows that installs WSL by one command. */
const FIRST_BUILD_WITH_WSL = 19041;

/** Elsewhere, Docker is installed and started with the system's own tools. */
export async function runWindowsStep(step: WindowsStep): Promise<{ success: true }> {
  if (process.platform !== 'win32') refuse('econnector_windows_only');
  for (const command of windowsSteps[step]) {
    // The build is the third part of the release: 10.0.19045 gives 19045, which is enough.
    if (command === enableWsl && Number(release().split('.')[2]) < FIRST_BUILD_WITH_WSL)
      refuse('unsupported_build');
    const [program, ...options] = command;
    await mustRun(program, options, {}, failures.get(command));
  }
  return { success: true };
}

async function mustRun(
  program: string,
  options: readonly string[],
  env = {},
  failure: 'wsl_failed' | 'docker_failed' | 'econnector_command_failed' = 'econnector_command_failed',
): Promise<void> {
  // Up to 25 minutes, where run allows 20 seconds by default: loading an image or installing a
  // program can take long.
  const { ok, code, isTimedOut, output } = await run(program, options, env, 25 * 60);
  if (ok) return;
  console.error(`[econnector] ${program} ${options[0]} ended with ${code}:`, output);
  if (isTimedOut) refuse('load_silent');
  // Windows gives its own codes as the program's, or writes them into its message.
  const codes = `${((code ?? 0) >>> 0).toString(16)} ${output.toLowerCase()}`;
  // `>>> 0` makes a negative code unsigned: -2147023673 becomes 800704c7. A bare 1223 becomes 4c7,
  // and the anchor and the space make it match only as the whole exit code.
  if (/^4c7 |800704c7/.test(codes)) refuse('uac_declined');
  if (codes.includes('80370102') || (await getMachineInformation()).virtualization === 'switched off')
    refuse('virtualization_disabled');
  refuse(failure, { reason: output.slice(-300) });
}

async function run(program: string, options: readonly string[], env = {}, seconds = 20) {
  const { stdout, stderr, ...outcome } = await runProgram(program, options, seconds * 1000, env);
  // WSL writes UTF-16.
  return { ...outcome, ok: outcome.code === 0, output: (stdout + stderr).replaceAll('\0', '').trim() };
}
