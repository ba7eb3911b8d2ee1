/*
 * Holds the messages for imports and for the synchronisation of patients that were refused or
 * failed, each under its code. Every entry pairs a translation key with the French text, and
 * nothing is translated here. Many messages also name the next step, such as converting a file,
 * plugging in a disk or checking the import again.
 */
import { text } from '../data/text.ts';

/**
 * The code and the translation key are separate names: `import_disk_short` has its text under
 * `importFilesStorage.notEnoughSpaceOnDisk`, and the `sync_` codes have theirs under
 * `patientSync`. Changing one does not change the other. Names in double braces are filled from
 * the details that come with a code, so a translation must keep them as they are. With disk `D:`,
 * needed 12 and free 5, that message asks for 12 Go and says that 5 Go are free.
 * `import_custom_dump` uses `file` twice, and one value fills both places.
 */
export const refusals = {
  import_copy_too_long: text(
    'imports.copyTooLong',
    'C’est trop pour le presse-papiers. Choisissez moins de lignes.',
  ),
  import_custom_dump: text(
    'imports.customDump',
    '« {{file}} » est dans le format propre à PostgreSQL. Convertissez-le d’abord, avec « pg_restore -f gecamed.sql {{file}} », puis chargez gecamed.sql.',
  ),
  import_damaged: text(
    'imports.damaged',
    '« {{file}} » est incomplet ou endommagé. Refaites l’export, ou copiez-le encore une fois.',
  ),
  import_databases_disk_short: text(
    'importFilesStorage.notEnoughSpaceForDatabases',
    'Pas assez de place sur {{disk}} pour les bases de données de Vuzo : il faut {{needed}} Go, {{free}} Go sont libres.',
  ),
  import_disk_short: text(
    'importFilesStorage.notEnoughSpaceOnDisk',
    'Pas assez de place sur {{disk}} : il faut {{needed}} Go, {{free}} Go sont libres.',
  ),
  import_doctype: text(
    'imports.doctype',
    '« {{file}} » contient des définitions (DOCTYPE) qu’un export n’a pas. Vuzo ne le lit pas.',
  ),
  import_final: text('imports.final', 'Cet import ne peut plus être annulé.'),
  import_incomplete: text('imports.incomplete', 'Il manque des tables à cet export : {{missing}}.'),
  import_list_reviewed: text(
    'personLists.reviewed',
    'Une liste est encore en cours de vérification, peut-être chez un collègue. Si vous la remplacez, les choix déjà faits sont perdus.',
  ),
  import_memo_missing: text(
    'imports.memoMissing',
    'Les textes longs de « {{file}} » se trouvent dans « {{memo}} », qui manque. Copiez-le dans le même dossier.',
  ),
  import_not_loaded: text('imports.notLoaded', 'Aucun export n’est chargé. Choisissez-en un.'),
  import_not_recognised: text(
    'imports.notRecognised',
    'Ce n’est l’export d’aucun programme que Vuzo connaît. Choisissez le dossier qui contient ses tables.',
  ),
  import_not_reviewed: text(
    'imports.notReviewed',
    'Les choix ont changé. Vérifiez l’import encore une fois.',
  ),
  import_on_server: text(
    'imports.onServer',
    'L’import se fait sur le serveur du cabinet : l’ordinateur qui garde les données.',
  ),
  import_other_list: text(
    'imports.otherList',
    '« {{file}} » n’est pas la liste de patients de ce programme.',
  ),
  sync_not_set_up: text(
    'patientSync.notSetUp',
    'Indiquez d’abord l’autre logiciel et sa connexion dans les réglages.',
  ),
  sync_no_connection: text('patientSync.noConnection', 'L’autre logiciel ne répond pas : {{reason}}'),
  sync_no_table: text('patientSync.noTable', 'Il n’y a pas de liste de patients dans « {{folder}} ».'),
  sync_failed: text('patientSync.failed', 'La synchronisation a échoué. Rien n’a été repris.'),
  import_rounded_numbers: text(
    'imports.roundedNumbers',
    'Excel a arrondi les numéros de « {{file}} », par exemple {{number}}. Ouvrez le tableau d’origine, enregistrez-le au format .xlsx, puis choisissez ce fichier.',
  ),
  import_running: text('imports.running', 'Un import est déjà en cours sur cet ordinateur.'),
  import_source_gone: text(
    'imports.sourceGone',
    '« {{folder}} » n’est plus accessible. Rebranchez le disque, puis continuez l’import.',
  ),
  import_unreadable: text(
    'imports.unreadable',
    '« {{file}} » ne peut pas être lu. Vérifiez que le disque est branché, puis chargez l’export encore une fois.',
  ),
};
