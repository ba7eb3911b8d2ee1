/*
 * Gives each kind of list its reader; the Record type makes a kind without a reader an error when
 * types are checked.
 */
import type { PersonListKind } from '#shared/imports/lists/person.ts';
import { euro2002, gestomed } from './dbase-lists.ts';
import { doctena } from './doctena.ts';
import { gecamed } from './gecamed.ts';
import { perfactive } from './perfactive.ts';
import type { PersonList } from './person-list.ts';
import { praxis } from './praxis.ts';
import { spreadsheet } from './spreadsheet.ts';

export const personLists: Record<PersonListKind, PersonList> = {
  spreadsheet,
  perfactive,
  euro2002,
  gestomed,
  praxis,
  doctena,
  gecamed,
};
