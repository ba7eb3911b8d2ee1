import { fold } from '../../text.ts';
import type { PersonListKind } from './person.ts';

/** What a column of a spreadsheet may hold, in the order of the page, each with the headings that programs give it. */
const spreadsheetFields = {
  surName: ['nom', 'nom de famille', 'surname', 'last name', 'nachname', 'name'],
  maidenName: ['nom de naissance', 'nom de jeune fille', 'maiden name', 'geburtsname'],
  firstName: ['prénom', 'prénoms', 'first name', 'vorname'],
  socialSecurityNumber: ['matricule', 'n° matricule', 'ssn', 'matrikel', 'matrikelnummer', 'cns'],
  title: ['titre', 'civilité', 'genre', 'sexe', 'title', 'anrede'],
  streetname: ['rue', 'adresse', 'street', 'address', 'strasse', 'straße'],
  streetNumber: ['numéro', 'n°', 'house number', 'hausnummer'],
  zip: ['code postal', 'cp', 'postal code', 'zip', 'plz'],
  locality: ['localité', 'ville', 'city', 'town', 'ort', 'stadt'],
  country: ['pays', 'country', 'land'],
  phoneNumber: ['téléphone', 'tél', 'gsm', 'mobile', 'portable', 'phone', 'telefon', 'handy'],
  insurance: ['caisse', 'caisse de maladie', 'assurance', 'insurance', 'kasse', 'krankenkasse'],
  email: ['e-mail', 'email', 'courriel', 'mail'],
} as const;

/** The same for a list that Perfactive exports. */
const perfactiveFields = {
  surname: ['nom', 'nom de famille', 'surname', 'last name'],
  name: ['prénom', 'first name'],
  genre: ['genre', 'sexe', 'civilité'],
  birthDate: ['date de naissance', 'né le', 'birth date', 'birthdate'],
  phone: ['téléphone', 'téléphone mobile', 'gsm', 'mobile', 'téléphone privé', 'tél'],
  phone2: ['téléphone professionnel', 'téléphone fixe', 'téléphone 2', 'téléphone bureau'],
  email: ['e-mail', 'email', 'courriel', 'mail'],
  email2: ['e-mail 2', 'email 2', 'e-mail professionnel'],
  address: ['adresse', 'rue', 'address'],
  postalCode: ['code postal', 'cp', 'postal code'],
  city: ['ville', 'localité', 'city'],
  country: ['pays', 'country'],
  comment: ['provenance commentaire', 'commentaire provenance', 'commentaire'],
} as const;

/** The accounts that Doctena exports. */
const doctenaFields = {
  id: ['id', 'patient id', 'practicepatient'],
  firstName: ['firstname', 'first name', 'prénom'],
  lastName: ['lastname', 'last name', 'nom'],
  birthDate: ['birthday', 'birthdate', 'date of birth', 'date de naissance'],
  ssn: ['ssn', 'social security number', 'matricule'],
  email: ['email', 'e-mail'],
  mobile: ['mobile', 'mobilephone', 'mobile phone', 'phone', 'gsm'],
  street: ['street', 'address', 'rue'],
  houseNumber: ['housenumber', 'house number', 'numéro'],
  zip: ['zip', 'zipcode', 'postal code', 'code postal'],
  city: ['city', 'ville', 'localité'],
  country: ['country', 'pays'],
  gender: ['gender', 'sex', 'sexe'],
  dateCreated: ['datecreated', 'date created', 'created'],
  lastSeen: ['lastseen', 'last seen', 'lastvisit'],
} as const;

/** The lists in which the user can say what each column holds, and what they can't do without. */
export const listColumns = {
  spreadsheet: { fields: spreadsheetFields, needed: ['socialSecurityNumber'] },
  perfactive: { fields: perfactiveFields, needed: ['surname', 'name'] },
  doctena: { fields: doctenaFields, needed: ['id', 'firstName', 'lastName'] },
} satisfies Partial<Record<PersonListKind, ListColumns>>;

interface ListColumns {
  fields: Readonly<Record<string, readonly string[]>>;
  needed: readonly string[];
}

export const columnsOfList = (kind: PersonListKind): ListColumns | undefined =>
  (listColumns as Partial<Record<PersonListKind, ListColumns>>)[kind];

/** For each field the column to read, counted from 0. Under the field followed by "Alt", the one for empty cells. */
export type ColumnMapping = Readonly<Record<string, number>>;

/** Finds the columns by their headings, whatever their order. Of two with one heading, the second fills gaps. */
export function guessColumns(
  fields: Readonly<Record<string, readonly string[]>>,
  headings: readonly string[],
): ColumnMapping {
  const plain = headings.map(wordsOf);
  const mapping: Record<string, number> = {};
  for (const [field, names] of Object.entries(fields)) {
    const wanted = names.map(wordsOf);
    const found = plain
      .flatMap((heading, column) =>
        wanted.includes(heading) ? [{ column, rank: wanted.indexOf(heading) }] : [],
      )
      .sort((one, other) => one.rank - other.rank);
    if (found[0]) mapping[field] = found[0].column;
    if (found[1]) mapping[`${field}Alt`] = found[1].column;
  }
  return mapping;
}

const wordsOf = (text: string): string =>
  fold(text)
    .match(/[\p{L}\d°]+/gu)
    ?.join(' ') ?? '';
