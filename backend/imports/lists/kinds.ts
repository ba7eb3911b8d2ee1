import type { PersonListKind } from '#shared/imports/lists/person.ts';
import type { PersonList } from './person-list.ts';
import { spreadsheet } from './spreadsheet.ts';

export const personLists: Record<PersonListKind, PersonList> = { spreadsheet };
