/*
 * Decides which runtime of the eConnector a doctor uses, native or container, and keeps it
 * installed, running and answering. ensureRuntime checks the status, installs and starts what is
 * lacking, and enters the doctor in `watched`; watchRuntimes and keepSignedIn work through that
 * map. The settings hold the choice of runtime and version, while port and state are asked of the
 * runtime itself. Both runtimes answer on a local port, which callRuntime addresses.
 */
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { z } from 'zod';
import { parseJson } from '#shared/json.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { work } from '../../core/processes/work.ts';
import { refuse } from '../../core/refusal.ts';
import { readSetting, writeSetting } from '../../db/settings.ts';
import { callService, isServiceSetUp, type ServiceRequest } from '../../network/services.ts';
import { hasEconnectorSaasP12Settings } from '../p12/p12-store.ts';
import { container } from './container.ts';
import { native, stopNativePrograms } from './native.ts';
import { DEFAULT_VERSION, findRelease, isVersion } from './releases.ts';
import { getValidSaasAccessToken } from './sign-in.ts';

export const SETUP_WORK = 'econnector-setup';
const START_TIMEOUT_MS = 120_000;

export const isNative = (db: Database): boolean => readSetting(db, 'econnectorSaasNative') === 'true';
export const runtimeOf = (db: Database) => (isNative(db) ? native : container);

/**
 * Each runtime has its own keys, such as econnectorSaasNativeVersion and
 * econnectorSaasImageVersion, so switching leaves the other's version as it was.
 */
const versionKey = (db: Database, which: 'Version' | 'Installed') =>
  `econnectorSaas${isNative(db) ? 'Native' : 'Image'}${which}`;
function customVersion(db: Database): string | null {
  const stored = readSetting(db, versionKey(db, 'Version'));
  // A stored text that is not a version counts as none, and the default applies.
  return stored && isVersion(stored) ? stored : null;
}
const effectiveVersion = (db: Database) => customVersion(db) ?? DEFAULT_VERSION;

/** The doctors whose runtime should be running. The watchdog restarts it if it isn't. */
const watched = new Map<DoctorCode, DoctorData>();

/** Installs and starts the doctor's runtime unless the right one answers already. Returns its port. */
export function ensureRuntime({ doctor, db }: DoctorData): Promise<number> {
  const here = { doctor, db };
  return work(SETUP_WORK, doctor, async (tools) => {
    const [runtime, version] = [runtimeOf(db), effectiveVersion(db)];
    tools.progress(null, 'check');
    let { port, isReady } = await runtimeStatus(here);
    // A runtime that is stale, silent or of another version is replaced in the same way as a
    // missing one.
    if (!port || !isReady) {
      if (!isNative(db) && !hasEconnectorSaasP12Settings(db)) refuse('econnector_certificates_missing');
      if (!(await runtime.isInstalled(version)))
        await runtime.install(await findRelease(runtime.channel, version), tools);
      tools.progress(null, 'start');
      // Stopping comes first even when nothing answers: the container has a fixed name, and a
      // leftover would block the new one.
      await runtime.stop(doctor);
      port = await freePort();
      await runtime.start(here, version, port);
      await untilItAnswers(here, port, tools.signal);
    }
    writeSetting(db, doctor, versionKey(db, 'Installed'), version);
    // Reached only once the runtime answers, so a first start that fails is not watched.
    watched.set(doctor, here);
    tools.progress(1, 'ready');
    return port;
  });
}

export async function stopRuntime({ doctor, db }: DoctorData): Promise<void> {
  // Taken off the watch before the stop; a round of the watchdog that begins meanwhile would
  // otherwise start it again.
  watched.delete(doctor);
  await runtimeOf(db).stop(doctor);
  announce('settings', doctor);
}

/** Containers outlive the application, and are found again at its next start. */
export function stopRuntimes(): Promise<void> {
  watched.clear();
  return stopNativePrograms();
}

/** Restarts the runtimes that have ended. One that fails to start is left to the user, who sees why. */
export async function watchRuntimes(): Promise<void> {
  // A copy, since the map can change while the loop waits.
  for (const here of [...watched.values()]) {
    try {
      // One that is only slow may be in the middle of a payment.
      if (!(await runtimeOf(here.db).find(here))) await ensureRuntime(here);
    } catch (error) {
      // Off the watch, so the next round doesn't try again; a later ensureRuntime that succeeds
      // puts it back.
      watched.delete(here.doctor);
      console.warn(`[econnector] the runtime of ${here.doctor} could not be restarted: ${error}`);
    }
  }
}

/** Refreshes the tokens of those doctors, so that a quiet hour doesn't sign them out. */
export async function keepSignedIn(): Promise<void> {
  // One doctor's failed refresh neither stops the others nor rejects the whole.
  await Promise.allSettled([...watched.values()].map(getValidSaasAccessToken));
}

export async function runtimeStatus(here: DoctorData) {
  const instance = await runtimeOf(here.db).find(here);
  // Health is asked only where an instance was found. One can run without answering, for example
  // while it starts.
  const health = instance && (await healthAt(instance.port));
  return {
    port: instance?.port ?? null,
    version: instance?.version ?? null,
    running: !!instance,
    available: !!health,
    /** It answers, in the chosen version and with the saved certificates. */
    isReady: !!health && !instance?.isStale && instance?.version === effectiveVersion(here.db),
    activationPending: health?.activated === false,
  };
}

/** Refuses unless the doctor's runtime is running with the saved certificates. */
export async function resolveSaasContainerPort(here: DoctorData): Promise<number> {
  // Goes by the running instance and its certificates: neither its health nor its version is
  // checked here.
  const instance = await runtimeOf(here.db).find(here);
  return instance && !instance.isStale ? instance.port : refuse('DOCKER_NOT_RUNNING');
}

export const callRuntime = (port: number, request: ServiceRequest) =>
  callService('econnector', { ...request, address: `http://127.0.0.1:${port}` });

/** The CNS's desktop program listens at a fixed port. */
export const callLocalProgram = (request: ServiceRequest) =>
  callService('econnector', {
    ...request,
    address: isServiceSetUp('econnector') ? undefined : 'http://localhost:16900',
  });

export async function versionInfo(here: DoctorData) {
  const { db } = here;
  return {
    installedVersion: readSetting(db, versionKey(db, 'Installed')),
    effectiveVersion: effectiveVersion(db),
    defaultVersion: DEFAULT_VERSION,
    customVersion: customVersion(db),
    hasP12: hasEconnectorSaasP12Settings(db),
    nativeBackend: isNative(db),
    nativeActivationPending: isNative(db) && (await runtimeStatus(here)).activationPending,
  };
}

/** An empty version returns to the default one. Any other must be published. */
export async function chooseVersion({ doctor, db }: DoctorData, version: string): Promise<void> {
  // The default version is stored as null too, so the doctor then follows DEFAULT_VERSION when it
  // changes.
  const isCustom = version !== '' && version !== DEFAULT_VERSION;
  if (isCustom && !isVersion(version)) refuse('econnector_version_invalid');
  if (isCustom) await findRelease(runtimeOf(db).channel, version);
  writeSetting(db, doctor, versionKey(db, 'Version'), isCustom ? version : null);
}

export async function chooseNative(here: DoctorData, enabled: boolean): Promise<void> {
  if (enabled === isNative(here.db)) return;
  // Must come before the setting is written: runtimeOf reads it, and afterwards would stop the
  // newly chosen runtime and leave the old one running.
  await stopRuntime(here);
  writeSetting(here.db, here.doctor, 'econnectorSaasNative', String(enabled));
}

/**
 * activated may be absent; only an explicit false counts as a pending activation.
 */
const health = z.object({ status: z.literal('ok'), activated: z.boolean().optional() });

async function healthAt(port: number) {
  // A failed call, a status that isn't ok and a body of another shape give undefined, which
  // callers read as not available.
  const response = await callRuntime(port, { path: '/saas/v1/health', timeoutMs: 5000 }).catch(() => null);
  return response?.ok ? health.safeParse(parseJson(String(response.body))).data : undefined;
}

async function untilItAnswers(here: DoctorData, port: number, signal: AbortSignal): Promise<void> {
  const deadline = Date.now() + START_TIMEOUT_MS;
  // Pauses grow by half from 100 ms: 100, 150, 225 and so on, up to 2 seconds.
  for (let pause = 100; !(await healthAt(port)); pause = Math.min(pause * 1.5, 2000)) {
    if (signal.aborted) refuse('cancelled');
    // A runtime that has ended is given up at once, without waiting out the two minutes.
    if (Date.now() > deadline || !(await runtimeOf(here.db).find(here))) refuse('econnector_not_started');
    await wait(pause);
  }
}

async function freePort(): Promise<number> {
  // Port 0 lets the system pick a free one. The probe must be closed before the number is
  // returned, since the runtime binds the same port.
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  await once(server.close(), 'close');
  return port;
}

declare module '../../core/refusal.ts' {
  interface Refusals {
    econnector:
      | 'DOCKER_NOT_RUNNING'
      | 'docker_failed'
      | 'docker_not_running'
      | 'econnector_activation_refused'
      | 'econnector_certificates_missing'
      | 'econnector_command_failed'
      | 'econnector_download_damaged'
      | 'econnector_download_failed'
      | 'econnector_not_started'
      | 'econnector_sign_in_failed'
      | 'econnector_signed_out'
      | 'econnector_version_invalid'
      | 'econnector_version_not_found'
      | 'econnector_windows_only'
      | 'load_silent'
      | 'uac_declined'
      | 'unsupported_build'
      | 'virtualization_disabled'
      | 'wsl_failed';
  }
}
