/*
 * Pairs the codes of refusals about files with the French messages that a user reads.
 */
import { text } from '../data/text.ts';

/**
 * Each `text` takes a translation key and the French default. The codes differ in style, from
 * whole sentences to dotted names and snake case, so keep their exact spelling: tidying one would
 * break a lookup by that name. Some translation keys are worded for other screens, such as
 * `chat.fileDownloadError`, and changing such a translation can affect those too. Two messages
 * contain a placeholder, `{{folder}}` for the unavailable disk and `{{type}}` for a file type that
 * isn't opened, and need that value along with the code.
 */
export const fileRefusals = {
  FILES_DISK_UNAVAILABLE: text(
    'filesStorage.deleteUnavailable',
    'Le disque du dossier des documents {{folder}} n’est pas disponible : Vuzo n’y supprime aucun document tant que ce disque n’est pas revenu.',
  ),
  'File not found': text('files.refusal.notFound', 'Ce document n’existe plus.'),
  'Stored file is not available': text(
    'files.refusal.bytesMissing',
    'Le fichier de ce document est introuvable sur le disque.',
  ),
  'cnsOriginals.deleteRefused': text(
    'cnsOriginals.deleteRefused',
    'Les documents originaux retournés par la CNS ne peuvent pas être supprimés.',
  ),
  fileType: text(
    'fileLabels.errors.missing',
    'Ce type de document n’existe plus ou ne peut pas être supprimé.',
  ),
  documents_disk_fixed: text(
    'files.refusal.diskFixed',
    'Ce médecin a déjà des documents : ils restent sur leur disque.',
  ),
  file_empty: text('files.refusal.empty', 'Ce fichier est vide. Il n’a pas été enregistré.'),
  file_moved_meanwhile: text(
    'files.refusal.movedMeanwhile',
    'Quelqu’un vient de classer ce document chez un autre patient. Vérifiez, puis recommencez.',
  ),
  file_not_opened: text('chat.fileDownloadError', 'Impossible d’ouvrir le fichier.'),
  file_type_not_opened: text(
    'files.refusal.typeNotOpened',
    'Par sécurité, Vuzo n’ouvre pas les fichiers « .{{type}} ». Téléchargez-le si vous savez d’où il vient.',
  ),
  edited_copy_busy: text(
    'files.refusal.editedCopyBusy',
    'L’autre programme utilise encore ce fichier. Fermez-le, puis recommencez.',
  ),
  patient_file_blocked: text(
    'historyColumn.patientFileBlocked',
    'Par sécurité, les fichiers de ce type envoyés par un patient ne sont pas ouverts. Demandez-lui plutôt un PDF ou une image.',
  ),
  write_failed: text(
    'files.refusal.writeFailed',
    'Le fichier n’a pas pu être écrit. Choisissez un autre dossier.',
  ),
};
