/*
 * Defines the calls that sign a doctor in to the eConnector, set up its runtime and tell what is
 * still missing. Handlers mostly pass their call context on to the deployment or sign-in module
 * and shape the answer. A desktop sign-in has two halves: the first opens a local listener, keeps
 * it in `callbacks` and returns the address of the sign-in page; the second awaits the code from
 * that listener and has it exchanged for tokens. Progress of a set-up travels separately, as
 * change events turned into a stream.
 */
import { PassThrough } from 'node:stream';
import { z } from 'zod';
import { FileAnswer } from '#desktop/file-answer.ts';
import { filled, flag, oneOf, shortText } from '../../core/calls/fields.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { DoctorData } from '../../core/database.ts';
import { announce, onChange } from '../../core/events.ts';
import { operation } from '../../core/operation.ts';
import { workState } from '../../core/processes/work.ts';
import { Refusal, refuse } from '../../core/refusal.ts';
import { doctorSetting } from '../../db/doctor-setting.ts';
import { getDoctorRow } from '../../doctors/doctors.ts';
import { isServiceSetUp, serviceAddress } from '../../network/services.ts';
import { hasEconnectorSaasP12Settings } from '../p12/p12-store.ts';
import { dockerPrerequisites, runWindowsStep, type WindowsStep } from './container.ts';
import {
  callLocalProgram,
  callRuntime,
  chooseNative,
  chooseVersion,
  ensureRuntime,
  isNative,
  resolveSaasContainerPort,
  runtimeOf,
  runtimeStatus,
  SETUP_WORK,
  stopRuntime,
  versionInfo,
} from './deployment.ts';
import { abandonSignIn, beginSignIn, exchangeSaasAuthCode, getValidSaasAccessToken } from './sign-in.ts';
import { listenForSignIn, type SignInCallback } from './sign-in-callback.ts';

/**
 * Half an hour, six times what `anyUser` allows.
 */
const SETUP_SECONDS = 1800;
/** Whoever may send a document may also start what sends it. */
const anyUser = { needs: 'user', seconds: 300 } as const;
const status = { ...anyUser, reads: 'settings' } as const;
/**
 * For calls that change, stop or restart the runtime. `saas-docker-ensure` and
 * `saas-service-available` have the same time limit but ask only for `user`, so that sending a
 * document can start the runtime.
 */
const setUp = { needs: 'settings.access', seconds: SETUP_SECONDS } as const;

const [getSendMode, setSendMode] = doctorSetting('ecit-send-mode', oneOf('Econnector', 'Saas'), 'Saas');

const startCallback = operation('POST econnector/saas-start-callback', {
  ...anyUser,
  input: { redirectUri: z.string().regex(/^http:\/\/127\.0\.0\.1:\d+\/callback$/), state: shortText },
  run: ({ redirectUri, state }, { doctor }) => ({
    status: 'listening',
    authUrl: beginSignIn(doctor, redirectUri, state),
  }),
});

/**
 * Answers `error` when the sign-in service turns the grant down with 400 or 401. Without an
 * earlier `startCallback` there is no verifier, and the call is refused instead of answered.
 */
const exchangeCode = operation('POST econnector/saas-exchange-code', {
  ...anyUser,
  input: { code: filled },
  run: async ({ code }, call) =>
    (await exchangeSaasAuthCode(call, code))
      ? { status: 'success' }
      : { status: 'error', message: 'Failed to exchange code for tokens' },
});

/**
 * `success` is never false here: if the runtime cannot be brought up, `ensureRuntime` rejects and
 * the whole call fails with it.
 */
const ensure = async (here: DoctorData) => ({
  success: true,
  status: 'running',
  port: await ensureRuntime(here),
});

/**
 * Builds one operation per Windows step, all with the same rights and time limit. The log line is
 * written before the step runs, so a step that fails or hangs still shows who asked for it.
 */
const windowsStep = (path: string, step: WindowsStep) =>
  operation(`POST econnector/${path}`, {
    ...setUp,
    run(_, { address }) {
      console.log(`[econnector] ${step}, asked for by ${address ? `the client ${address}` : 'the server'}`);
      return runWindowsStep(step);
    },
  });

/**
 * Links the two halves of a desktop sign-in, with at most one listener per doctor.
 */
const callbacks = new Map<DoctorCode, SignInCallback>();

export const econnectorOperations = {
  'get-ecit-send-mode': getSendMode,
  'set-ecit-send-mode': setSendMode,

  /** Any HTTP answer shows that the local program is running. */
  'econnector-status': operation('GET econnector/status', {
    ...anyUser,
    // Both outcomes become an answer, so a program that is not running yields `unavailable` rather
    // than a failed call.
    run: () =>
      callLocalProgram({ timeoutMs: 3000 }).then(
        () => ({ status: 'ok' }),
        () => ({ status: 'unavailable' }),
      ),
  }),

  'econnector-download-address': operation('desktop', {
    needs: 'user',
    // The platform is part of the path, for example `desktop/win32`. Null tells the caller that no
    // download service is set up.
    run: () =>
      isServiceSetUp('econnectorDownloads')
        ? new URL(`desktop/${process.platform}`, serviceAddress('econnectorDownloads')).href
        : null,
  }),

  /** Says what must happen next before a document can go through the deployed eConnector. */
  'econnector-saas-quick-check': operation('GET econnector/saas-quick-check', {
    ...status,
    // The first gap found is the step returned, so the order of the checks is the order in which
    // the user must act. With certificates saved and the runtime ready and activated, but no
    // usable token, the answer is `signIn`. The token comes last because looking it up may refresh
    // it over the network.
    async run(_, call) {
      if (!isServiceSetUp('econnectorSignIn')) refuse('service_not_set_up');
      // The native program needs no certificates, so it skips this step.
      if (!isNative(call.db) && !hasEconnectorSaasP12Settings(call.db))
        return { step: 'certificates' } as const;
      const { isReady, activationPending } = await runtimeStatus(call);
      if (!isReady) return { step: 'runtime' } as const;
      if (activationPending) return { step: 'activation' } as const;
      return { step: (await getValidSaasAccessToken(call)) ? 'ready' : 'signIn' } as const;
    },
  }),

  // The sign-in. The tokens stay with the database; only the browser's return is caught on the user's computer.
  'econnector-saas-status': operation('GET econnector/saas-status', {
    ...status,
    // A token close to expiry is refreshed on the way. `auth_required` therefore means that none
    // can be read or that the refresh was turned down; an outage makes the call fail instead.
    run: async (_, call) => ({ status: (await getValidSaasAccessToken(call)) ? 'valid' : 'auth_required' }),
  }),
  'econnector-saas-start-callback': startCallback,
  'econnector-saas-exchange-code': exchangeCode,
  'econnector-saas-stop-callback': operation('POST econnector/saas-stop-callback', {
    ...anyUser,
    // Forgets the verifier, so a code that arrives later can no longer be exchanged until a new
    // sign-in begins.
    run(_, { doctor }) {
      abandonSignIn(doctor);
      return { status: 'stopped' };
    },
  }),
  'begin-econnector-sign-in': operation('desktop', {
    needs: 'user',
    async run(_, call) {
      const callback = await listenForSignIn(call.language);
      // Closing the earlier listener resolves its code to null, so a `finish-econnector-sign-in`
      // still waiting on it is refused now and not only at the time limit.
      callbacks.get(call.doctor)?.close();
      callbacks.set(call.doctor, callback);
      return call.ask(startCallback, { redirectUri: callback.redirectUri, state: callback.state });
    },
  }),
  /** Answers once the user has signed in in the browser. */
  'finish-econnector-sign-in': operation('desktop', {
    needs: 'user',
    async run(_, call) {
      // Waits for the browser's return, a newer sign-in or the time limit. If no sign-in was
      // begun, `code` is undefined and leads to the same refusal.
      const code = await callbacks.get(call.doctor)?.code;
      if (!code || (await call.ask(exchangeCode, { code })).status !== 'success')
        refuse('econnector_sign_in_failed');
    },
  }),

  'econnector-saas-p12-settings-has': operation('GET econnector/saas-p12-settings-has', {
    ...status,
    run: (_, { db }) => ({
      hasSettings: hasEconnectorSaasP12Settings(db),
      neededForEconnector: !isNative(db),
    }),
  }),

  // The runtime. These routes serve the native program too.
  'econnector-saas-docker-status': operation('GET econnector/saas-docker-status', {
    ...status,
    run: (_, call) => runtimeStatus(call),
  }),
  'econnector-saas-quick-service-check': operation('GET econnector/saas-quick-service-check', {
    ...status,
    async run(_, call) {
      const { available, port } = await runtimeStatus(call);
      return { available, port };
    },
  }),
  /** Starts the runtime first, if need be. */
  'econnector-saas-service-available': operation('GET econnector/saas-service-available', {
    needs: 'user',
    seconds: SETUP_SECONDS,
    async run(_, call) {
      // A failed start is kept as data, so that the status can still be read and returned beside
      // the error.
      const failure = await ensureRuntime(call).then(
        () => null,
        (error: Error) => ({ available: false, error: error.message }),
      );
      const dockerStatus = await runtimeStatus(call);
      // `failure` is spread last so that its `available: false` overrides the status. After a
      // successful start it is null, which spreads to nothing.
      return { available: dockerStatus.available, dockerStatus, port: dockerStatus.port, ...failure };
    },
  }),
  'econnector-saas-docker-ensure': operation('POST econnector/saas-docker-ensure', {
    needs: 'user',
    seconds: SETUP_SECONDS,
    run: (_, call) => ensure(call),
  }),
  'econnector-saas-docker-start': operation('POST econnector/saas-docker-start', {
    ...setUp,
    run: (_, call) => ensure(call),
  }),
  'econnector-saas-docker-stop': operation('POST econnector/saas-docker-stop', {
    ...setUp,
    run: (_, call) => stopRuntime(call).then(() => ({ success: true })),
  }),
  'econnector-saas-docker-logs': operation('GET econnector/saas-docker-logs', {
    ...setUp,
    run: async (_, { db, doctor }) => ({ logs: await runtimeOf(db).logs(doctor) }),
  }),
  'econnector-saas-docker-progress-stream': operation('GET econnector/saas-docker-progress-stream', {
    needs: 'user',
    run: (_, { doctor }) => progressStream(doctor),
  }),
  'econnector-saas-docker-prerequisites': operation('GET econnector/saas-docker-prerequisites', {
    ...anyUser,
    run: dockerPrerequisites,
  }),
  'econnector-saas-docker-enable-wsl': windowsStep('saas-docker-enable-wsl', 'enableWsl'),
  'econnector-saas-docker-install-docker': windowsStep('saas-docker-install-docker', 'installDocker'),
  'econnector-saas-docker-install': windowsStep('saas-docker-install', 'install'),
  'econnector-saas-docker-recreate-vm': windowsStep('saas-docker-recreate-vm', 'recreateVm'),
  'econnector-saas-docker-start-desktop': windowsStep('saas-docker-start-desktop', 'startDesktop'),
  'econnector-saas-docker-restart-desktop': windowsStep('saas-docker-restart-desktop', 'restartDesktop'),

  'econnector-saas-native-status': operation('GET econnector/saas-native-status', {
    ...status,
    run: async (_, call) =>
      isNative(call.db) ? { enabled: true, ...(await runtimeStatus(call)) } : { enabled: false },
  }),
  'econnector-saas-native-set': operation('POST econnector/saas-native-set', {
    ...setUp,
    input: { enabled: flag },
    run: ({ enabled }, call) => chooseNative(call, enabled),
  }),
  'econnector-saas-native-restart': operation('POST econnector/saas-native-restart', {
    ...setUp,
    // Starting waits for the stop to finish; if the stop fails, nothing is started.
    run: (_, call) => stopRuntime(call).then(() => ensure(call)),
  }),
  /** Whom a key request is made for. */
  'econnector-saas-native-activation-form': operation('GET econnector/saas-native-activation-form', {
    needs: 'settings.access',
    run(_, { db, doctor }) {
      // `refuse` throws, so the fields are never taken from a missing row.
      const { name, surname, email, telephone } = getDoctorRow(db) ?? refuse('not_found');
      return { codePrestataire: doctor, name, surname, email, telephone };
    },
  }),
  'econnector-saas-native-activation-request': operation('POST econnector/saas-native-activation-request', {
    ...setUp,
    run: (_, call) => activate(call, 'request', {}),
  }),
  'econnector-saas-native-activation-verify': operation('POST econnector/saas-native-activation-verify', {
    ...setUp,
    input: { code: filled },
    run: (input, call) => activate(call, 'verify', input),
  }),

  'econnector-saas-image-version-get': operation('GET econnector/saas-image-version', {
    ...status,
    run: (_, call) => versionInfo(call),
  }),
  'econnector-saas-image-version-set': operation('POST econnector/saas-image-version', {
    ...setUp,
    input: { version: shortText.nullish() },
    async run({ version }, call) {
      try {
        // Null, a missing version and blank text all reach `chooseVersion` as the same empty text.
        await chooseVersion(call, version?.trim() ?? '');
        return { success: true as const, info: await versionInfo(call) };
      } catch (error) {
        // Only refusals become an answer; any other error is passed on.
        // `econnector_version_not_found` gives `not-found`, while a code absent from
        // `versionErrors` gives `unreachable`, with the code itself kept in `message`.
        if (!(error instanceof Refusal)) throw error;
        const errorCode = versionErrors[error.code] ?? 'unreachable';
        return { success: false as const, errorCode, message: error.code };
      }
    },
  }),
};

const versionErrors: Record<string, 'invalid' | 'not-found' | 'unreachable'> = {
  econnector_version_invalid: 'invalid',
  econnector_version_not_found: 'not-found',
};

/**
 * Shared by both activation steps, whose name ends the path, as in
 * `/saas/v1/activation/<doctor>/verify`. The change is announced only after the runtime has
 * accepted the step, so a refused code announces nothing.
 */
async function activate(here: DoctorData, step: 'request' | 'verify', json: object): Promise<void> {
  const path = `/saas/v1/activation/${here.doctor}/${step}`;
  const { ok } = await callRuntime(await resolveSaasContainerPort(here), { path, json, ifLost: 'tell' });
  if (!ok) refuse('econnector_activation_refused');
  announce('settings', here.doctor);
}

/** The set-up's progress as server-sent events, for other programs. Windows use `WorkProgress`. */
function progressStream(doctor: DoctorCode): FileAnswer {
  // The stream and its subscription are created inside this callback, so nothing listens for
  // changes before the answer is produced. The subscription ends when the body closes; without
  // that, each finished client would leave a listener behind.
  return new FileAnswer(() => {
    const body = new PassThrough();
    const unsubscribe = onChange((change) => {
      if (change.kind !== 'work' || change.doctor !== doctor) return;
      // The change only tells which work moved, so its current state is read here. Other work of
      // the same doctor gives false and is skipped, as is work that has no state.
      const work = (change.scope as { key: string }).key === SETUP_WORK && workState(SETUP_WORK, doctor);
      if (!work) return;
      // An error takes the place of the step name, so a client needs to watch only `stage` to
      // notice a failure.
      const event = { doctor, stage: work.error ? 'error' : work.step, part: work.part };
      // The blank line ends the event; without it the client would keep waiting for more of the
      // same one.
      body.write(`data: ${JSON.stringify(event)}\n\n`);
    });
    // A first comment line makes the headers leave at once.
    body.on('close', unsubscribe).write(':\n\n');
    // Caches and buffering proxies would hold events back, so both are told not to.
    const headers = {
      'content-type': 'text/event-stream',
      'cache-control': 'no-cache',
      'x-accel-buffering': 'no',
    };
    return { status: 200, headers, body };
  });
}
