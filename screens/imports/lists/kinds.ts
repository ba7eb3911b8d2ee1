/*
 * Describes each kind of patient list as data: the address of its page, its texts, the files it
 * takes and its options. The record is typed over PersonListKind, so a kind without an entry
 * doesn't compile. Routes and links are both derived from it, which keeps them in step and in the
 * same order. What a kind doesn't need is simply absent.
 */
import type { PersonListKind } from '#shared/imports/lists/person.ts';
import { type Text, text } from '../../data/text.ts';

/**
 * isFolder and hasCodePage are either true or absent, so a test for truth is enough. The ending
 * may name several, separated by commas. A folder kind needs a single one, though: FolderField
 * compares with endsWith, where '.xml,.db' would match no file.
 */
interface ListKind {
  /**
   * Used as the route in listPages and as the link target in ListsSection, where it is also the
   * React key. It therefore has to differ between kinds.
   */
  path: string;
  title: Text;
  /** What the file must be. */
  file: Text;
  /** All files of a folder, one for each patient. */
  isFolder?: true;
  /** A second file that the list needs. */
  secondFile?: Text;
  /** The endings of its files. */
  ending: string;
  /** Its texts may come out with wrong accents. */
  hasCodePage?: true;
  /**
   * Options by name, with the text that explains each to the user. A name may be used elsewhere:
   * the link in LeftOut passes withAdults as state to the euro2002 page, so renaming it here means
   * renaming it there.
   */
  flags?: Readonly<Record<string, Text>>;
}

/** The kinds of patient lists, in the order of the page. They all lead to one review. */
export const listKinds: Record<PersonListKind, ListKind> = {
  spreadsheet: {
    path: '/settings/patients-xls-import',
    title: text('patientsXLSImport.title', 'Patients d’un tableur'),
    file: text('patientsXLSImport.dropzoneTitle', 'Tableau avec une ligne de titres (.xlsx, .xls ou .csv)'),
    ending: '.xlsx,.xls,.csv',
    flags: {
      zipFormat1: text(
        'patientsXLSImport.zipFormat',
        'La colonne du code postal contient aussi la localité (« L-1234 Wiltz »)',
      ),
      nameFormat: text(
        'patientsXLSImport.nameFormat',
        'La colonne du prénom contient le nom en capitales, puis les prénoms (« MULLER Anna »)',
      ),
      nameFormat2: text(
        'patientsXLSImport.nameFormat2',
        'La colonne du prénom contient le nom comme premier mot (« Muller Anna »)',
      ),
      defaultCNSInsurance: text('patientsXLSImport.defaultCNSInsurance', 'Sans caisse indiquée : CNS'),
    },
  },
  perfactive: {
    path: '/settings/patients-perfactive-import',
    title: text('patientsPerfactiveImport.title', 'Patients de Perfactive'),
    file: text('patientsPerfactiveImport.dropzoneTitle', 'Liste des patients exportée de Perfactive (.csv)'),
    ending: '.csv',
  },
  euro2002: {
    path: '/settings/patients-euro2002-import',
    title: text('patientsEuro2002Import.title', 'Patients d’Euro2002'),
    file: text('patientsEuro2002Import.dropText', 'Table des patients d’Euro2002 (.dbf)'),
    ending: '.dbf',
    hasCodePage: true,
    flags: {
      withAdults: text(
        'patientsEuro2002Import.withAdults',
        'Reprendre aussi les adultes, pas seulement les enfants',
      ),
    },
  },
  gestomed: {
    path: '/settings/patients-gestomed-import',
    title: text('patientsGestomedImport.title', 'Patients de Gestomed'),
    file: text('patientsGestomedImport.dropText', 'Table « clients » de Gestomed (.dbf)'),
    ending: '.dbf',
    hasCodePage: true,
  },
  praxis: {
    path: '/settings/patients-praxis-import',
    title: text('patientsPraxisImport.title', 'Patients de Praxis'),
    file: text(
      'patientsPraxisImport.dropText',
      'Liste exportée de Praxis (.xml), ou sa table des patients (.db)',
    ),
    ending: '.xml,.db',
    hasCodePage: true,
  },
  doctena: {
    path: '/settings/patients-doctena-import',
    title: text('patientsDoctenaImport.title', 'Patients de Doctena'),
    file: text('patientsDoctenaImport.patientsFile', 'Export des patients (.csv ou .xlsx)'),
    secondFile: text('patientsDoctenaImport.appointmentsFile', 'Export des rendez-vous (.csv ou .xlsx)'),
    ending: '.csv,.xlsx,.xls',
  },
  gecamed: {
    path: '/settings/patients-gecamed-import',
    title: text('patientsGecamedImport.title', 'Patients de Gecamed'),
    file: text('patientsGecamedImport.selectFolder', 'Dossier de l’export XML, avec un fichier par patient'),
    ending: '.xml',
    isFolder: true,
  },
};

/**
 * Stands apart from listKinds because it belongs to no single kind. Inside the record it would
 * also turn up among the links to the lists. listPages registers the review page under it, and
 * ListsSection links to it to resume a review.
 */
export const reviewPath = '/settings/patients-import-preview';
