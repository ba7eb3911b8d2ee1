/*
 * Gives the refusals around backups and restores their French texts, each under a translation key.
 * The feature definition hands the table to the shell.
 */
import { text } from '../data/text.ts';

/**
 * The keys are the refusal codes themselves, two of them whole English sentences, so they must
 * match to the letter. The files restore panel asks for 'backup_not_writable' and asserts that a
 * text exists, so that key can't be renamed here alone. Three texts, for a damaged backup, another
 * doctor's backup and a cut transfer, promise that nothing was changed; those codes are right only
 * where that holds. The {{owner}} placeholder needs a value when its text is shown.
 */
export const refusals = {
  'Database restore in progress': text(
    'backup.refusal.inProgress',
    'Une restauration est déjà en cours. Redémarrez Vuzo pour la terminer.',
  ),
  'Database restore requires the computer that holds the database': text(
    'restoreFromSeed.serverOnly',
    'À restaurer sur le poste serveur',
  ),
  backup_damaged: text(
    'backup.refusal.damaged',
    'Cette sauvegarde est endommagée ou incomplète. Rien n’a été modifié : choisissez-en une autre.',
  ),
  backup_drive_missing: text('backup.refusal.noDrive', 'Le disque de sauvegarde n’est pas branché.'),
  backup_missing: text('backup.refusal.missing', 'Cette sauvegarde est introuvable.'),
  backup_not_writable: text(
    'backup.refusal.notWritable',
    'Le disque refuse la lecture ou l’écriture. Vérifiez-le, ou prenez-en un autre.',
  ),
  backup_of_other_doctor: text(
    'backup.refusal.otherDoctor',
    'Cette sauvegarde est celle du code prestataire {{owner}}. Rien n’a été modifié.',
  ),
  backup_password_missing: text(
    'backup.refusal.noPassword',
    'Le mot de passe de sauvegarde manque. Ouvrez sa page pour en créer un.',
  ),
  backup_transfer_cut: text('backup.refusal.cut', 'Le transfert a été interrompu. Rien n’a été modifié.'),
  backups_list_invalid: text(
    'backup.refusal.badList',
    'Le service de sauvegarde a donné une réponse illisible.',
  ),
  dpa_not_accepted: text('backup.refusal.noDpa', 'Acceptez d’abord le DPA de la sauvegarde à distance.'),
  files_restore_in_progress: text(
    'filesRestore.inProgressMessage',
    'Les documents de ce médecin sont déjà en cours de restauration.',
  ),
  recovery_phrase_invalid: text(
    'backup.refusal.badPhrase',
    'Cette phrase de récupération n’est pas valable. Vérifiez chaque mot et leur ordre.',
  ),
  restore_needs_several_doctors: text(
    'backup.refusal.single',
    'Permettez d’abord plusieurs médecins sur cette installation, dans les alertes.',
  ),
  server_outdated: text(
    'backup.refusal.outdated',
    'Le service de sauvegarde doit être mis à jour. Contactez l’assistance.',
  ),
};
