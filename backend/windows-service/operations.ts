import { flag, shortText } from '../core/calls/fields.ts';
import { announce } from '../core/events.ts';
import { operation } from '../core/operation.ts';
import { isServiceClient } from '../core/processes/service-mode.ts';
import { workstationOperations } from '../workstation/operations.ts';
import { awaitedVersion, followVersion } from './client/connection.ts';
import { readServiceClientState } from './client/state.ts';
import { isFirewallClosed, portOperations, portsOfServer } from './firewall.ts';
import { handOverToService } from './hand-over/hand-over.ts';
import { oneAtATime } from './hand-over/one-at-a-time.ts';
import { changeHandOver } from './hand-over/record.ts';
import { removeService, returnToServer } from './hand-over/return.ts';
import type { ServiceResult } from './results.ts';
import { controlService } from './status/control.ts';
import { runElevatedStep } from './status/elevated-step.ts';

/** Longer than an administrator prompt and a slow disk take together. */
const acts = { needs: 'first-start', seconds: 1200 } as const;

/** The actions must work while the service is dead and no password can be checked: "first-start" allows that. */
export const serviceOperations = {
  ...portOperations,
  'is-firewall-closed': operation('desktop', {
    needs: 'start-page',
    reads: ['service', 'installation', 'imaging-receiver'],
    run: (_, call) => isFirewallClosed(call),
  }),
  /** Windows asks for administrator rights. */
  'allow-workstations': operation('desktop', {
    needs: 'start-page',
    seconds: acts.seconds,
    run: (_, call) =>
      oneAtATime(async () => {
        const ports = await portsOfServer(call);
        if (!ports) return { success: false, errorCode: 'service_silent' };
        const result = await runElevatedStep('allow-workstations', null, ['--ports', ports]);
        announce('service', null);
        return result;
      }),
  }),
  'get-service-state': operation('desktop', {
    needs: 'start-page',
    reads: 'service',
    input: { whenOffline: flag.default(false) },
    run: ({ whenOffline }) => readServiceClientState(whenOffline),
  }),
  /** Set while somebody keeps windows open that are older than the service. */
  'get-awaited-version': operation('desktop', { needs: 'nothing', reads: 'service', run: awaitedVersion }),
  /** Answers at once: the windows first save what they are sending, which includes this call. */
  'follow-service-version': operation('desktop', { needs: 'nothing', run: () => void followVersion() }),
  /** Without a password, for a service that is registered already. */
  'hand-over-to-service': operation('desktop', {
    ...acts,
    input: { password: shortText.nullable() },
    run: ({ password }) => oneAtATime(() => handOverToService(password)),
  }),
  /** At a client of the service: registers it again, with the account's present password. */
  'repair-service': operation('desktop', {
    ...acts,
    input: { password: shortText },
    run: ({ password }, call) =>
      oneAtATime(async () => {
        const ports = await portsOfServer(call);
        const result = await runElevatedStep('register', password, ports ? ['--ports', ports] : []);
        return result.success ? startService() : { ...result, step: 'register' };
      }),
  }),
  'start-service': operation('desktop', { ...acts, run: () => oneAtATime(startService) }),
  'restart-service': operation('desktop', {
    ...acts,
    run: (_, { ask }) =>
      oneAtATime(async () => {
        if (!isServiceClient()) return { success: false, step: 'start', errorCode: 'unsupported' };
        const isRestarting = await ask(workstationOperations['restart-application'], {}).then(
          () => true,
          () => false,
        );
        if (isRestarting) return { success: true };
        // It runs, and doesn't answer.
        const stopped = await controlService('stop');
        return stopped.success ? startService() : { ...stopped, step: 'start' };
      }),
  }),
  'return-to-server': operation('desktop', {
    ...acts,
    run: (_, { ask }) => oneAtATime(() => returnToServer(ask)),
  }),
  'remove-service': operation('desktop', {
    ...acts,
    run: () =>
      oneAtATime(async () => {
        const removed = await removeService();
        if (removed.success) changeHandOver({ createdService: false, failure: null });
        return removed;
      }),
  }),
};

async function startService(): Promise<ServiceResult> {
  const started = await controlService('start');
  return started.success ? started : { ...started, step: 'start' };
}
