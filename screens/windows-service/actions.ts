/*
 * Decides from the state of the Windows service which single action the step offers, and whether
 * that needs the Windows password. The choice is made twice: passwordLabel looks for a reason to
 * ask for the password, otherAction for something that works without it, and actionFor gives the
 * password precedence. The small predicates are shared with the step, which uses them for its
 * hints and its second button.
 */
import { type Text, text } from '../data/text.ts';
import { LOGON_TYPE_NOT_GRANTED, type ServiceClientState } from './state-text.ts';

/** What the one button of the step does. */
export interface ServiceAction {
  operation:
    | 'hand-over-to-service'
    | 'repair-service'
    | 'start-service'
    | 'restart-service'
    | 'return-to-server';
  label: Text;
  needsPassword: boolean;
}

const enable = text(
  'econnectorSaasDockerModal.checklist.steps.vuzo.enable',
  'Ouvrir le cabinet en permanence',
);
const savePassword = text(
  'econnectorSaasDockerModal.checklist.steps.vuzo.savePassword',
  'Enregistrer le mot de passe',
);
export const returnLabel = text(
  'econnectorSaasDockerModal.checklist.steps.vuzo.returnToServer',
  'Reprendre le cabinet dans cette fenêtre',
);
/**
 * The keys are also the return type of otherAction, so an operation offered without a password
 * needs its label here. repair-service is absent because it is only offered with one.
 */
const others = {
  'start-service': text('econnectorSaasDockerModal.checklist.steps.vuzo.start', 'Ouvrir le cabinet'),
  'restart-service': text('econnectorSaasDockerModal.checklist.steps.vuzo.restart', 'Redémarrer le serveur'),
  'return-to-server': returnLabel,
  'hand-over-to-service': enable,
} as const;

/**
 * An undefined state counts as not ours, like the four listed ones; any other state passes,
 * including one added later.
 */
const isOurs = ({ state }: ServiceClientState): boolean =>
  state !== undefined && !['off', 'other', 'unreadable', 'ownerUnknown'].includes(state);

export const isPolicyBlocked = (state: ServiceClientState): boolean =>
  Boolean(state.gpoConflict || state.gpoDenied);
/**
 * Only an explicit false counts, so an unknown right raises no alarm. logonFailed is left out
 * because passwordLabel picks a label of its own for it.
 */
export const isRightMissing = (state: ServiceClientState): boolean =>
  isOurs(state) && state.logonRight === false && state.state !== 'logonFailed';
/** The application granted a right that nothing uses any more. */
export const isOrphanRight = (state: ServiceClientState): boolean =>
  state.role === 'server' && state.state === 'off' && state.logonRightGrantedByZuv === true;
export const canRemove = (state: ServiceClientState): boolean => isOurs(state) || isOrphanRight(state);

/**
 * Null means no button, which is the case while the state carries an error.
 */
export function actionFor(state: ServiceClientState): ServiceAction | null {
  if (state.error) return null;
  const isClient = state.role === 'serviceClient';
  const other = otherAction(state, isClient);
  const label = passwordLabel(state, isClient);
  // A client whose service is off would get the password label too, but there the practice is
  // taken back instead. So off gives hand-over-to-service with a password on the server, and
  // return-to-server without one on a client.
  if (label && !(isClient && state.state === 'off'))
    return { operation: isClient ? 'repair-service' : 'hand-over-to-service', label, needsPassword: true };
  return other && { operation: other, label: others[other], needsPassword: false };
}

function passwordLabel(state: ServiceClientState, isClient: boolean): Text | null {
  if (state.state === 'logonFailed')
    return state.failure?.error === LOGON_TYPE_NOT_GRANTED ? enable : savePassword;
  // A failed start asks for the password only on the server; a client falls through to otherAction
  // and simply starts the service again.
  const isDue =
    state.state === 'off' ||
    state.state === 'incomplete' ||
    isRightMissing(state) ||
    (state.state === 'startFailed' && !isClient);
  return isDue ? enable : null;
}

function otherAction({ state, serving }: ServiceClientState, isClient: boolean): keyof typeof others | null {
  // On the server a stopped service is handed over again without a password, unless its logon
  // right is missing, which passwordLabel has caught before.
  if (!isClient) return state === 'stopped' ? 'hand-over-to-service' : null;
  if (state === 'stopped' || state === 'startFailed') return 'start-service';
  // Running without serving means that Windows holds the service up but the practice doesn't
  // answer, so it is restarted.
  if (state === 'running' && !serving) return 'restart-service';
  return state === 'off' ? 'return-to-server' : null;
}
