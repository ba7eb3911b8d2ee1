/*
 * Turns the answer of a service operation into the sentences shown to the user. A success has
 * something to say only about a Windows right that the account keeps. A failure is looked up from
 * the most precise to the most general: its reason, then its error code, then the step at which it
 * stopped. For a failed hand-over on the server, it adds that the practice goes on as before and,
 * where needed, that part of the installation is still there.
 */
import type { TFunction } from 'i18next';
import type { AnswerOf } from '../data/operations.ts';
import { type Text, text } from '../data/text.ts';
import { clientMissing, helperMissing, otherService, shortState } from './state-text.ts';

/**
 * The hand-over's answer stands for the other operations too, so they share one wording.
 */
export type ServiceResult = AnswerOf<'hand-over-to-service'>;

/**
 * Looked up before the error codes, because a reason names the exact obstacle, mostly with its
 * path or doctor. A reason that isn't listed falls through to the code.
 */
const reasons: Record<string, Text> = {
  ports_unreadable: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.portsUnreadable',
    'Le fichier des ports des médecins est illisible : {{path}}',
  ),
  window_folder_foreign: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.windowFolderForeign',
    'Vuzo a besoin de ce dossier, qui contient déjà autre chose : {{path}}',
  ),
  paths_untranslated: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.pathsUntranslated',
    'Ces lecteurs réseau n’ont pas pu être vérifiés : {{path}}',
  ),
  disk_mismatch: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.wrongDocumentDisk',
    'Ce n’est pas le disque des documents de {{doctor}} : {{path}}',
  ),
  folder_unreachable: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.folderUnreachable',
    'Sans personne à l’ordinateur, ce dossier de {{doctor}} serait hors d’atteinte : {{path}}',
  ),
  folder_not_writable: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.folderNotWritable',
    'Sans personne à l’ordinateur, rien ne pourrait être enregistré pour {{doctor}} dans {{path}}',
  ),
  secrets_unreadable: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.secretsUnreadable',
    'Sans personne à l’ordinateur, les mots de passe des messageries, certificats et sauvegardes seraient illisibles.',
  ),
};

/**
 * Keyed by errorCode. The placeholders must be among the values that resultText passes to t, or
 * they stay unfilled.
 */
const codes: Record<string, Text> = {
  service_missing: clientMissing,
  helper_missing: helperMissing,
  service_silent: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.silent',
    'Le cabinet ne s’est pas ouvert à temps.',
  ),
  interrupted: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.interrupted',
    'Le passage a été interrompu.',
  ),
  windows_stay: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.windowsStay',
    'Une fenêtre est restée ouverte, car elle servait encore.',
  ),
  service_still_there: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.stillThere',
    'Windows n’a pas rendu le cabinet à cette fenêtre. {{state}}',
  ),
  service_not_ready: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.notReady',
    'Ce n’est pas possible en ce moment. {{state}}',
  ),
  busy: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.busy',
    'Un autre travail est en cours. Réessayez quand il est terminé.',
  ),
  unsupported: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.unsupported',
    'Cette fenêtre ne peut pas le faire.',
  ),
  person_not_carried: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.personNotCarried',
    'Vos réglages n’ont pas pu être repris. Le cabinet reste comme il était.',
  ),
  owner_unknown: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.ownerUnknown',
    'Le service « Vuzo » appartient à un compte inconnu de Windows.',
  ),
  gpo_unknown: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.gpoUnknown',
    'Les stratégies de groupe de Windows sont illisibles : {{policies}}',
  ),
  install_missing: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.state.installMissing',
    'Le dossier du programme manque : {{path}}. Réinstallez Vuzo.',
  ),
  access_denied: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.accessDenied',
    'Windows a refusé l’accès à {{account}}.',
  ),
  uac_declined: text(
    'econnectorSaasDockerModal.uacDeclined',
    'Windows demandait une autorisation, qui a été refusée. Rien n’a changé.',
  ),
  uac_timeout: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.uacTimeout',
    'Personne n’a répondu à la demande d’autorisation de Windows. Rien n’a changé.',
  ),
  wrong_password: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.wrongPassword',
    'Ce n’est pas le mot de passe Windows de {{account}}.',
  ),
  account_not_admin: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.notAdmin',
    '{{account}} n’est pas administrateur de cet ordinateur.',
  ),
  logon_denied: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.logonDenied',
    'Windows interdit à {{account}} d’ouvrir le cabinet tout seul.',
  ),
  gpo_conflict: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.gpoConflict',
    'La stratégie de groupe « {{policy}} » retirerait ce droit à {{account}}.',
  ),
  gpo_denied: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.gpoDenied',
    'La stratégie de groupe « {{policy}} » interdit ce droit à {{account}}.',
  ),
  logon_failed: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.logonFailed',
    'Windows n’a pas reconnu {{account}} : {{message}}',
  ),
  service_marked_for_delete: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.markedForDelete',
    'Windows termine encore un changement. Redémarrez cet ordinateur, puis réessayez.',
  ),
  service_stop_failed: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.stopFailed',
    'Le cabinet ne s’est pas fermé en {{seconds}} secondes.',
  ),
};

/**
 * Used when neither table knows the failure. All but logon carry the raw message, so that
 * something concrete is still said.
 */
const failed = {
  profile: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.profileFailed',
    'Le passage n’a pas pu être préparé : {{message}}',
  ),
  start: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.startFailed',
    'Windows n’a pas pu ouvrir le cabinet : {{message}}',
  ),
  logon: text(
    'econnectorSaasDockerModal.checklist.steps.vuzo.result.startLogon',
    'Windows n’a pas accepté le mot de passe de {{account}}.',
  ),
  other: text('econnectorSaasDockerModal.checklist.steps.vuzo.result.failed', 'Windows répond : {{message}}'),
};

/** Null when there is nothing more to say than what one sees. */
export function resultText(
  t: TFunction,
  result: ServiceResult,
  at: { account?: string | undefined; isServer: boolean },
): string | null {
  // The account named in the answer wins over the one the caller knows, as the operation may have
  // concerned another.
  const account = result.account ?? at.account ?? '';
  if (result.success) return rightText(t, result, account);
  const { errorCode = '', reason = '', step, otherAccount = '', otherBinaryPath = '' } = result;
  // An empty message also gives way to the code, which is why this isn't a nullish check.
  const message = result.message || errorCode;
  const said = (): string => {
    // A service belonging to something else is described by its account and program, which the
    // tables have no placeholders for, so it comes before the lookup.
    if (errorCode === 'service_other') return otherService(t, otherAccount, otherBinaryPath);
    const known = reasons[reason] ?? codes[errorCode];
    // Chosen in advance but used only if nothing is known. At the start step, a logon problem is
    // told as a password that was not accepted; any other step gets the preparation sentence.
    const general = step === 'start' ? (result.logon ? failed.logon : failed.start) : failed.profile;
    // An unlisted code at step profile or marker gives the preparation sentence, at start one of
    // the two start sentences. At register or remove, or without a step, it gives the plain one: a
    // message of "Access is denied" becomes "Windows répond : Access is denied".
    const { key, french } =
      known ?? (step && step !== 'register' && step !== 'remove' ? general : failed.other);
    // Every value is passed whichever sentence was chosen, with an empty string for what the
    // answer lacks; the list of policies is joined with semicolons, and the seconds fall back to
    // 60.
    return t(key, french, {
      ...{ account, message, path: result.path ?? '', doctor: result.doctor ?? '' },
      ...{ policy: result.gpo ?? '', policies: result.gpoErrors?.join('; ') ?? '' },
      ...{ state: shortState(t, result.state), seconds: result.seconds ?? 60 },
    });
  };
  // Only at these steps, and only on the server, is it added that the practice works as before; a
  // client has already handed it over.
  const isOfHandOver = at.isServer && (step === 'profile' || step === 'marker' || step === 'start');
  // A sentence follows here, so the first one needs an end. The pattern matches the end of the
  // text only if no closing mark stands before it: "… : Access is denied" gets a full stop,
  // "Réessayez quand il est terminé." stays as it is. The last sentence needs an explicit false,
  // so an answer that says nothing about undoing adds nothing.
  const sentences = [
    isOfHandOver ? said().replace(/(?<![.!?…])$/, '.') : said(),
    isOfHandOver &&
      t(
        'econnectorSaasDockerModal.checklist.steps.vuzo.result.staysServer',
        'Le cabinet travaille comme avant.',
      ),
    isOfHandOver &&
      result.undone === false &&
      t(
        'econnectorSaasDockerModal.checklist.steps.vuzo.result.notUndone',
        'Windows garde encore une partie de l’installation ; vous pouvez l’enlever ici.',
      ),
  ];
  // The conditions that did not hold are false in the list and drop out before joining.
  return sentences.filter(Boolean).join(' ');
}

/**
 * Tells after a success which right the account still has. The services are those of other
 * programs that use it too.
 */
function rightText(
  t: TFunction,
  { rightKeptFor, rightUncertain }: ServiceResult,
  account: string,
): string | null {
  // Doubt comes first: if both lists are filled, only the uncertain one is told. A missing list
  // and an empty one are treated alike.
  if (rightUncertain?.length)
    return t(
      'econnectorSaasDockerModal.checklist.steps.vuzo.result.rightUncertain',
      '{{account}} garde peut-être un droit dont se servent d’autres programmes : {{services}}',
      { account, services: rightUncertain.join(', ') },
    );
  if (rightKeptFor?.length)
    return t(
      'econnectorSaasDockerModal.checklist.steps.vuzo.result.rightKept',
      '{{account}} garde un droit dont se servent d’autres programmes : {{services}}',
      { account, services: rightKeptFor.join(', ') },
    );
  // With null the step shows no alert, since its state line already tells the success.
  return null;
}
