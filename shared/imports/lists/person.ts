/** A person as a list of patients describes him, whatever program wrote it. What the list doesn't say is empty. */
export interface ListPerson {
  matricule: string;
  surname: string;
  maidenName: string;
  name: string;
  title: string;
  sex: string;
  /** "YYYY-MM-DD" */
  birthDate: string | null;
  address: string;
  houseNumber: string;
  postalCode: string;
  city: string;
  country: string;
  phones: readonly string[];
  additionalPhone: string;
  emails: readonly string[];
  /** Misspelt addresses that were corrected. */
  emailFixes?: readonly { from: string; to: string }[];
  insurance: string;
  /** What the list doesn't say of him, and a new card gets all the same. */
  defaults?: Partial<Pick<ListPerson, 'country' | 'insurance'>>;
}

/** The person as a new card describes him. */
export const withDefaults = ({ defaults, ...person }: ListPerson): ListPerson => ({
  ...person,
  country: person.country || (defaults?.country ?? ''),
  insurance: person.insurance || (defaults?.insurance ?? ''),
});

export const emptyPerson: ListPerson = {
  matricule: '',
  surname: '',
  maidenName: '',
  name: '',
  title: '',
  sex: '',
  birthDate: null,
  address: '',
  houseNumber: '',
  postalCode: '',
  city: '',
  country: '',
  phones: [],
  additionalPhone: '',
  emails: [],
  insurance: '',
};

/** What a list may change on the cards of known patients, each as a whole. */
export const listFieldGroups = ['address', 'phone', 'additionalPhone', 'email', 'insurance'] as const;
export type ListFieldGroup = (typeof listFieldGroups)[number];

/** What becomes of the patients who are here already. An empty value never replaces anything. */
export interface ListRules {
  /**
   * "update" replaces the chosen groups. "complete" fills what a card lacks, and adds telephones and e-mail addresses;
   * "contacts" does so without the title, sex and matricule, and "emails" only adds addresses.
   */
  known: 'replace' | 'skip' | 'update' | 'complete' | 'contacts' | 'emails';
  groups: ListFieldGroup[];
  /** Whoever has no card yet gets one. */
  creates: boolean;
}

/** What the import does with a person about whom the user has said nothing. */
export function proposalFor(
  { status, person, suggested = 'skip' }: ListRow,
  { creates }: ListRules,
): ListChoice {
  if (status === 'conflict') return suggested;
  // A card without any name helps nobody.
  const isNew = status === 'unmatched' && creates && (person.surname || person.name);
  return status === 'update' || isNew ? 'take' : 'skip';
}

/** What the import does with a person. Where no patients are created, nobody becomes one. */
export function choiceFor(
  row: ListRow,
  { rules, choices }: Pick<ListAnswers, 'rules' | 'choices'>,
): ListChoice {
  const choice = choices[row.index] ?? proposalFor(row, rules);
  const isNew = choice === 'create' || row.status === 'unmatched';
  return isNew && !rules.creates ? 'skip' : choice;
}

export interface FieldChange {
  field: string;
  from: string;
  to: string;
}

/** A card as the review shows it. */
export interface ListedCard {
  id: number;
  name: string;
  matricule: string;
  birthDate: string | null;
  address: string;
  phone: string;
  email: string;
}

export interface ListCandidate extends ListedCard {
  /** Why he may be the person. */
  matchedBy: string;
  /** Those of the person's addresses that may go to this card, if not all. */
  emails?: readonly string[];
}

/** What the import would do with one person of the list. */
export interface ListRow {
  index: number;
  person: ListPerson;
  /**
   * "update" and "unchanged" have found his card. "conflict" asks who he is, "unmatched" has no card yet, and "removed" was
   * deleted here.
   */
  status: 'update' | 'unchanged' | 'conflict' | 'unmatched' | 'removed';
  patient?: ListedCard;
  changes?: readonly FieldChange[];
  candidates?: readonly ListCandidate[];
  /** What is proposed for a conflict, if anything. */
  suggested?: ListChoice;
}

/** What the user decided about a row, where it isn't what the review proposes. */
export type ListChoice = 'take' | 'create' | 'skip' | 'all' | `patient:${number}`;
export type ListChoices = Readonly<Record<number, ListChoice>>;

/** What the user says about a list before it is imported. */
export interface ListAnswers {
  rules: ListRules;
  /** Where they differ from the proposals, by the index of the row. */
  choices: ListChoices;
  /** E-mail addresses as the user has corrected them. */
  emails: Readonly<Record<number, string>>;
}

/** The kinds of lists, each with a reader of its own. */
export const personListKinds = [
  'spreadsheet',
  'perfactive',
  'euro2002',
  'gestomed',
  'praxis',
  'doctena',
  'gecamed',
] as const;
export type PersonListKind = (typeof personListKinds)[number];
/** Where a list came from: a file, or another program's database. */
export type ListOrigin = PersonListKind | 'provisu';

/** The source of a list's runs. The whole export of the same program is another one. */
export const sourceOfList = (kind: string): string => `list:${kind}`;
export const isSourceOfList = (source: string): boolean => source.startsWith(sourceOfList(''));

/** Perfactive and the like know little of a card: they only fill in what is missing. */
export const rulesOf = (kind: ListOrigin): ListRules => ({
  known: kind === 'doctena' ? 'complete' : kind === 'perfactive' ? 'contacts' : 'replace',
  groups: [...listFieldGroups],
  creates: true,
});
