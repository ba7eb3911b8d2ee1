/*
 * Turns whatever an action throws into one sentence for the user, in the user's language. The
 * table pairs refusal codes with a translation key and a French wording, and features add their
 * own entries through one shared variable, which has to be filled before their codes can be
 * explained. An error is tried first as a text that a screen wrote itself, then by its code in the
 * table, then as a lost connection, and ends with a general sentence, so a caller gets a string
 * whatever was thrown. Wordings are translated when they are asked for, not when the table is
 * built.
 */
import i18next from 'i18next';
import { ConnectionLostError, Refusal } from './bridge.ts';
import { type Text, text } from './text.ts';

/** The texts of the refusals that any feature can meet. */
export const commonRefusals = {
  permission_denied: text('refusals.permission', 'Vous n’avez pas le droit de faire cela.'),
  invalid_user_password: text('refusals.password', 'Ce mot de passe n’est pas reconnu.'),
  missing_user_password: text('refusals.signIn', 'Identifiez-vous d’abord avec votre mot de passe.'),
  too_many_attempts: text('refusals.attempts', 'Trop d’essais. Attendez un moment avant de réessayer.'),
  invalid_input: text('refusals.input', 'Une des valeurs saisies n’est pas valable.'),
  no_doctor: text('refusals.noDoctor', 'Choisissez d’abord un médecin.'),
  server_unreachable: text('refusals.server', 'Le serveur du cabinet ne répond pas.'),
  site_needs_window: text(
    'refusals.siteNeedsWindow',
    'Ce site s’ouvre seulement dans le programme Vuzo, pas dans un navigateur.',
  ),
  service_not_set_up: text('refusals.serviceNotSetUp', 'Ce service n’est pas configuré.'),
  service_not_sent: text('refusals.serviceNotSent', 'Le service est injoignable. Rien n’a été envoyé.'),
  service_outcome_unknown: text(
    'refusals.serviceOutcomeUnknown',
    'Le service n’a pas répondu. Il a peut-être reçu la demande : vérifiez avant de la renvoyer.',
  ),
  service_refused: text('refusals.serviceRefused', 'Le service a refusé la demande ({{status}}).'),
  server_address_missing: text('refusals.address', 'L’adresse du serveur du cabinet n’est pas connue.'),
  database_missing: text(
    'refusals.database',
    'Les données de ce médecin ne se trouvent pas sur cet ordinateur.',
  ),
  database_busy: text(
    'refusals.databaseBusy',
    'Des données sont en train d’être importées. Réessayez dans un instant.',
  ),
  writes_running: text(
    'refusals.writesRunning',
    'Une autre opération n’est pas terminée ({{running}}). Rien n’a été importé : réessayez dans un instant.',
  ),
  database_damaged: text(
    'refusals.databaseDamaged',
    'Le fichier des données de ce médecin est endommagé. Restaurez une sauvegarde.',
  ),
  database_replaced: text(
    'refusals.databaseReplaced',
    'Le fichier des données de ce médecin a été supprimé, déplacé ou remplacé pendant que Vuzo l’utilisait. Plus rien n’est enregistré. Remettez-le à sa place ; sinon, redémarrez Vuzo et restaurez une sauvegarde.',
  ),
  database_read_only: text(
    'refusals.databaseReadOnly',
    'Vuzo n’a pas le droit de modifier les données de ce médecin. Vérifiez les droits sur leur dossier.',
  ),
  database_newer: text(
    'refusals.databaseNewer',
    'Ces données viennent d’une version plus récente de Vuzo. Installez-la pour les ouvrir.',
  ),
  database_not_prepared: text(
    'refusals.databaseNotPrepared',
    'Vuzo n’a pas pu préparer les données de ce médecin et n’y a rien changé. Transmettez ceci à l’assistance : {{reason}}',
  ),
  restore_not_undone: text(
    'refusals.restoreNotUndone',
    'Une restauration interrompue n’a pas pu être annulée. Les données sont intactes : redémarrez Vuzo.',
  ),
  sealed_elsewhere: text(
    'refusals.sealedElsewhere',
    'Ce mot de passe ou cette clé a été enregistré sur un autre ordinateur. Saisissez-le à nouveau dans les réglages.',
  ),
  keyring_silent: text(
    'refusals.keyringSilent',
    'Le trousseau de cet ordinateur, qui garde les mots de passe, ne répond pas. Déverrouillez-le, puis réessayez.',
  ),
  unavailable: text(
    'refusals.unavailable',
    'Les réglages communs du cabinet ne peuvent pas être lus pour le moment. Rien n’a été modifié.',
  ),
  not_in_web_demo: text('refusals.notInWebDemo', 'La démonstration en ligne ne le permet pas.'),
  file_unreadable: text(
    'refusals.fileUnreadable',
    '« {{name}} » a changé depuis que vous l’avez choisi. Choisissez-le à nouveau.',
  ),
  disk_silent: text(
    'refusals.diskSilent',
    'Le disque ne répond pas. Vérifiez son câble ou sa connexion au réseau.',
  ),
  disk_full: text('refusals.diskFull', 'Le disque est plein. Libérez de la place, puis réessayez.'),
  'Database is not initialized': text(
    'refusals.databaseIsNotInitialized',
    'Aucun médecin n’est servi à ce port.',
  ),
  'Invalid doctor code': text('refusals.invalidDoctorCode', 'Ce code prestataire n’est pas valable.'),
  invalid_doctor_code: text('refusals.invalidDoctorCode', 'Ce code prestataire n’est pas valable.'),
  already_stored: text(
    'refusals.alreadyStored',
    'C’était déjà enregistré, avec un autre contenu. Vérifiez-le avant de recommencer.',
  ),
  changed_meanwhile: text(
    'refusals.changedMeanwhile',
    'Quelqu’un d’autre a modifié cela entre-temps. Rien n’a été enregistré.',
  ),
  other_database: text(
    'refusals.otherDatabase',
    'Ce poste est maintenant relié à un autre serveur, et cette page vient du précédent. Rien n’a été enregistré : copiez vos saisies et effacez-les ici, puis quittez ce compte et rouvrez-le.',
  ),
  package_missing: text(
    'refusals.packageMissing',
    'Il manque un programme sur cet ordinateur. Installez le paquet « {{name}} », puis réessayez.',
  ),
  cancelled: text('refusals.cancelled', 'L’opération a été annulée.'),
  documents_disk_mismatch: text(
    'refusals.documentsDiskMismatch',
    'Le disque des documents n’est pas celui attendu. Rebranchez le bon disque.',
  ),
  missing_token: text('refusals.missingToken', 'Ce poste n’a pas le code d’accès de ce médecin.'),
  not_my_address: text(
    'refusals.notMyAddress',
    'Le serveur ne répond pas sous cette adresse. Utilisez celle qu’il affiche.',
  ),
  target_doctor_not_on_server: text(
    'refusals.targetDoctorNotOnServer',
    'Les données de ce médecin ne sont pas sur ce serveur.',
  ),
  target_doctor_unauthorized: text(
    'refusals.targetDoctorUnauthorized',
    'Vous n’avez pas accès aux données de ce médecin.',
  ),
  not_found: text('refusals.notFound', 'Cet élément est introuvable.'),
  too_large: text('refusals.tooLarge', 'C’est trop volumineux pour être enregistré.'),
  unknown_operation: text(
    'refusals.unknownOperation',
    'Cette fonction n’existe pas dans cette version. Mettez tous les postes à jour.',
  ),
};

/**
 * Until the features' texts are set, only the common codes have a wording, and a feature's code
 * ends in the general sentence of `errorText`. The wide type lets a code that is known only at run
 * time be looked up.
 */
let allTexts: Record<string, Text> = commonRefusals;

/** Called once at start-up with the refusal texts of the features' manifests. */
export function setRefusalTexts(featureTexts: Record<string, Text>): void {
  // The later spread wins: a feature that brings its own `not_found` replaces the common wording
  // for the whole program, not just for its own screens. The merge starts from `commonRefusals`
  // and not from `allTexts`, so a second call would drop the features of the first instead of
  // adding to them. The common table itself stays unchanged.
  allTexts = { ...commonRefusals, ...featureTexts };
}

/** Returns the text of a refusal code, if it has one. */
export function refusalText(code: string, detail: Refusal['detail'] = {}): string | undefined {
  // Codes are matched exactly, spaces and capitals included. A plain index would also find what
  // every object inherits: for the code `constructor` it would give a function instead of
  // undefined, and the next line would take that for a wording.
  const wording = Object.hasOwn(allTexts, code) ? allTexts[code] : undefined;
  // The French wording is the default that i18next uses when the language has no entry for the
  // key. The detail fills the placeholders by name: `service_refused` with `{ status: 503 }` ends
  // in "(503)", so renaming a field of the detail means changing the wording and its translations
  // too. i18next also reads its own options from this object, such as `count` or `context`. Codes
  // may share a key, as the two for an invalid doctor code do; their French must then stay the
  // same.
  return wording && i18next.t(wording.key, wording.french, detail);
}

/** A failure that a screen has put into the user's words itself. */
export class ExplainedError extends Error {}

/** Returns a message for the user for any error. */
export function errorText(error: unknown): string {
  // The message is shown as it stands, without translation, so whoever throws this error must have
  // translated it already.
  if (error instanceof ExplainedError) return error.message;
  // False if this is no refusal, and undefined if its code has no wording. Both go on to the cases
  // below.
  const refusal = error instanceof Refusal && refusalText(error.code, error.detail);
  if (refusal) return refusal;
  // Recognised by its class, since this text belongs to no code in the table.
  if (error instanceof ConnectionLostError)
    return i18next.t('refusals.connection', 'Vuzo ne répond pas pour le moment.');
  // Reached by a refusal without a wording, by an ordinary `Error` and by thrown values that are
  // no errors at all. The technical message is left out, so it is lost unless the caller logs it.
  // `notifyFailure` tells notices apart by their message: two different faults that both end here
  // replace each other on screen.
  return i18next.t('refusals.fault', 'Une erreur inattendue est survenue.');
}

/** Whether a stored secret must be entered again, as after a restore on another computer. */
export const isSealedElsewhere = (error: unknown): boolean =>
  error instanceof Refusal && error.code === 'sealed_elsewhere';
