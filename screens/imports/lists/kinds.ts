import type { PersonListKind } from '#shared/imports/lists/person.ts';
import { type Text, text } from '../../data/text.ts';

interface ListKind {
  path: string;
  title: Text;
  /** What the file must be, and where to get it. */
  file: Text;
  /** The endings of its files. */
  ending: string;
  /** The user says which column holds what. */
  hasColumns?: true;
}

/** The kinds of patient lists, in the order of the page. They all lead to one review. */
export const listKinds: Record<PersonListKind, ListKind> = {
  spreadsheet: {
    path: '/settings/patients-xls-import',
    title: text('patientsXLSImport.title', 'Patients d’un tableur'),
    file: text('patientsXLSImport.dropzoneTitle', 'Tableau avec une ligne de titres (.xlsx, .xls ou .csv)'),
    ending: '.xlsx,.xls,.csv',
    hasColumns: true,
  },
};

export const reviewPath = '/settings/patients-import-preview';
