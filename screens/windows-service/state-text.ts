/*
 * Turns the answer to `get-service-state` into one sentence for the practice, with French as the
 * default text. `stateText` tries its cases from top to bottom and stops at the first match, so
 * their order decides which of several true facts is told. Sentences without values come from the
 * `states` table; those that name an account, a path or a Windows message have `t` calls of their
 * own. `shortState` reads the same table by name alone, for a smaller set of states.
 */
import type { TFunction } from 'i18next';
import type { AnswerOf } from '../data/operations.ts';
import { type Text, text } from '../data/text.ts';

/**
 * An answer with `available: false` doesn't fit this type, so a caller has to narrow it first.
 */
export type ServiceClientState = Extract<AnswerOf<'get-service-state'>, { available: true }>;

/** Windows' own numbers. */
const LOGON_FAILURE = 1326;
/**
 * A right is missing here, not a password, so `logonText` leads to `rightMissing` instead of
 * asking for a new one.
 */
export const LOGON_TYPE_NOT_GRANTED = 1385;

/**
 * Some keys are also values of `state.state`, and the last lookup in `stateText` finds them by
 * that name; others, such as `clientMissing`, are picked in code. A state whose sentence needs
 * values, such as `startFailed`, has no entry.
 */
const states = {
  running: text('econnectorSaasDockerModal.checklist.steps.vuzo.state.running', 'Le cabinet est ouvert.'),
  starting: text('econnectorSaasDockerModal.checklist.steps.vuzo.state.starting', 'Le cabinet s’ouvre…'),
  waitingForAutoStart: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.state.waitingForAutoStart',
    'Windows vient de démarrer. Le cabinet s’ouvre dans un instant.',
  ),
  stopping: text('econnectorSaasDockerModal.checklist.steps.vuzo.state.stopping', 'Le cabinet se ferme…'),
  stopped: text('econnectorSaasDockerModal.checklist.steps.vuzo.state.stopped', 'Le cabinet est fermé.'),
  incomplete: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.state.incomplete',
    'L’installation est incomplète. Terminez-la avec le mot de passe de Windows.',
  ),
  notReady: text('econnectorSaasDockerModal.checklist.steps.vuzo.state.notReady', 'Windows n’est pas prêt.'),
  off: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.state.off',
    'Quand Vuzo est fermé ici, les autres postes n’ont plus accès aux données.',
  ),
  notInUse: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.state.notInUse',
    'Tout est prêt. Les autres postes dépendent encore de cette fenêtre.',
  ),
  unreadable: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.state.unreadable',
    'Windows ne laisse pas lire l’état du service « Vuzo ».',
  ),
  updateInterrupted: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.state.updateInterrupted',
    'Une mise à jour a été interrompue. Redémarrez cet ordinateur.',
  ),
  helperMissing: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.state.helperMissing',
    'Il manque un programme de Vuzo (zuv-winhelper.exe). Réinstallez Vuzo.',
  ),
  settingsUnreadable: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.state.settingsUnreadable',
    'Les réglages du serveur sont illisibles. Vérifiez que le disque du cabinet répond.',
  ),
  clientRunning: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.state.clientRunning',
    'Les autres postes travaillent, même quand personne n’est connecté à cet ordinateur.',
  ),
  clientUnreachable: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.state.clientUnreachable',
    'Le serveur du cabinet ne répond pas.',
  ),
  clientMissing: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.state.clientMissing',
    'Windows n’ouvre plus le cabinet tout seul. Les données sont intactes.',
  ),
  clientStopped: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.state.clientStopped',
    'Le serveur du cabinet est arrêté. Aucun poste n’a accès aux données.',
  ),
} satisfies Record<string, Text>;

const isOneOf = <Key extends string>(name: string | undefined, ...keys: Key[]): name is Key =>
  keys.includes(name as Key);

/** What the practice notices of the service's state. */
export function stateText(t: TFunction, state: ServiceClientState): string {
  const say = (name: keyof typeof states) => t(states[name].key, states[name].french);
  const { account = '' } = state;
  const isClient = state.role === 'serviceClient';
  if (state.isUnreadable) return say('settingsUnreadable');
  // Has to come before the general `error` case, which would otherwise show the raw message when
  // both fields are set.
  if (state.errorCode === 'helper_missing') return say('helperMissing');
  if (state.error) return checkFailed(t, state.error);
  // `serving` outranks the service's own state. A client that is "running" reads `clientRunning`
  // while it serves, and `clientUnreachable` only when it doesn't.
  if (state.serving) return say('clientRunning');
  if (isClient && state.state === 'running') return say('clientUnreachable');
  if (isClient && state.state === 'off') return say('clientMissing');
  if (isClient && state.state === 'stopped') return say('clientStopped');
  // Clients have returned by now, so "stopped" here means that the service is installed but not
  // relied on.
  if (state.state === 'stopped') return say('notInUse');
  // "other" and "ownerUnknown" need `state.other`, just as "logonFailed" and "startFailed" need
  // `state.failure`. Without that object the access throws.
  if (state.state === 'other') return otherService(t, state.other!.account, state.other!.binaryPath);
  if (state.state === 'ownerUnknown')
    return t(
      'econnectorSaasDockerModal.checklist.steps.vuzo.state.ownerUnknown',
      'Le service « Vuzo » appartient à un compte inconnu de Windows ({{account}}).',
      { account: state.other!.account },
    );
  if (state.state === 'logonFailed') return logonText(t, state, account);
  // `||` also replaces an empty message, so the sentence then ends with the error number.
  if (state.state === 'startFailed')
    return t(
      'econnectorSaasDockerModal.checklist.steps.vuzo.state.startFailed',
      'Le cabinet n’a pas pu s’ouvrir : {{message}}',
      { message: state.failure!.message || state.failure!.error },
    );
  // "starting" has an entry and gets its own sentence. A name without one reads as "stopped".
  return say(
    isOneOf(state.state, ...(Object.keys(states) as (keyof typeof states)[])) ? state.state : 'stopped',
  );
}

function logonText(t: TFunction, state: ServiceClientState, account: string): string {
  const { failure } = state;
  if (failure!.error === LOGON_FAILURE)
    return t(
      'econnectorSaasDockerModal.checklist.steps.vuzo.state.logonFailed',
      'Le mot de passe Windows de {{account}} a changé. Indiquez le nouveau pour rouvrir le cabinet.',
      { account },
    );
  // Takes the whole state, because the group policy flags decide how much is said.
  if (failure!.error === LOGON_TYPE_NOT_GRANTED) return rightMissing(t, state);
  return t(
    'econnectorSaasDockerModal.checklist.steps.vuzo.state.logonOther',
    'Windows n’a pas pu ouvrir le cabinet : {{message}}',
    { message: failure!.message || failure!.error },
  );
}

export const checkFailed = (t: TFunction, message: string): string =>
  t(
    'econnectorSaasDockerModal.checklist.steps.vuzo.state.checkFailed',
    'La vérification a échoué : {{message}}',
    { message },
  );

export const otherService = (t: TFunction, account: string, path: string): string =>
  t(
    'econnectorSaasDockerModal.checklist.steps.vuzo.state.other',
    'Une autre installation ouvre déjà un cabinet sur cet ordinateur ({{account}}, {{path}}).',
    { account, path },
  );

/** The password grants the right, unless a group policy forbids it. */
export function rightMissing(t: TFunction, state: ServiceClientState): string {
  const missing = t(
    'econnectorSaasDockerModal.checklist.steps.vuzo.rightMissing',
    'Windows ne permet pas encore à {{account}} d’ouvrir le cabinet tout seul.',
    { account: state.account },
  );
  if (state.gpoConflict || state.gpoDenied) return missing;
  // The hint has a key of its own, so both sentences must make sense alone in each language.
  return `${missing} ${t(
    'econnectorSaasDockerModal.checklist.steps.vuzo.rightHint',
    'Son mot de passe suffit pour le permettre.',
  )}`;
}

/** The same inside another sentence's message. */
export function shortState(t: TFunction, name: string | undefined): string {
  // Narrower than the table on purpose of the lookup below: "off" has an entry, yet it reads as
  // `notReady` here, as does `undefined`.
  const known = isOneOf(
    name,
    'running',
    'starting',
    'waitingForAutoStart',
    'stopping',
    'stopped',
    'incomplete',
  );
  const { key, french } = states[known ? name : 'notReady'];
  return t(key, french);
}

/**
 * Exported as key and French text, still untranslated, so whoever shows them must pass both to
 * `t`.
 */
export const clientMissing = states.clientMissing;
export const helperMissing = states.helperMissing;
