/*
 * Turns the accounts of a patient export into persons. Each account becomes a node with its name,
 * birth date, number and contacts. Namesakes are joined first, then accounts with one birth date
 * and names that differ. The sets of joined nodes refuse to bring two different checked numbers
 * together. Once the joins are done, each group is sorted with its latest account first, and the
 * choice of name, address and dates relies on that order. Mailboxes of many people are taken away
 * in a separate step, from finished persons.
 */
import {
  areOfTwoPeople,
  birthDateFromMatricule,
  completeMatricule,
  isCheckedRealMatricule,
  isPlaceholder,
} from '../../patients/matricule.ts';
import { stripLuxPhonePrefix } from '../../phones.ts';
import { countryOf } from '../card.ts';
import { emptyPerson, type ListPerson } from '../lists/person.ts';
import { bookedBirthDatesOf, type DoctenaAppointmentIndex, wasSeen } from './appointments.ts';
import { birthDatesLikelySame, toIsoBirthDate } from './dates.ts';
import { canonicalEmail, dedupeEmails, type EmailFix, makeEmailDomainCorrector } from './emails.ts';
import { type NameTokens, nameIncluded, namesSimilar, personNameKey, personNameTokens } from './names.ts';

/** An account of the patient export. */
export type DoctenaAccount = Readonly<
  Record<
    | 'id'
    | 'firstName'
    | 'lastName'
    | 'ssn'
    | 'email'
    | 'mobile'
    | 'street'
    | 'houseNumber'
    | 'city'
    | 'zip'
    | 'country'
    | 'birthDate'
    | 'gender'
    | 'dateCreated'
    | 'lastSeen',
    string
  >
>;

/** One human being, of whom the export may have several accounts. */
export interface DoctenaPerson extends ListPerson {
  /**
   * As typed in the accounts, without repeats, that of the latest account first.
   */
  birthDates: readonly string[];
  /** Those that were given at a booking only. */
  bookedBirthDates: readonly string[];
  /** For whom his accounts booked. */
  bookedFor: readonly string[];
  /** Others who share a telephone or a mailbox with him. */
  companions: readonly string[];
  emailFixes: readonly EmailFix[];
  foreignEmails: readonly { email: string; reason: 'desk' | 'stranger' | 'shared' }[];
  /**
   * How many accounts were joined into him.
   */
  rowCount: number;
  doctenaIds: readonly string[];
  nameVariants: readonly string[];
  /**
   * The smallest creation date of his accounts, so not a visit.
   */
  firstSeen: string;
  lastSeen: string;
  /** The practice has really seen him, not only got a booking. */
  seen: boolean;
}

interface Node {
  row: DoctenaAccount;
  key: string;
  tokens: NameTokens;
  /**
   * In ISO form, or null if the account gives none that can be read.
   */
  birthDate: string | null;
  /** Without one, those under which his name was booked. They may be his child's. */
  dates: readonly string[];
  /**
   * Thirteen digits that contain a birth date and aren't a placeholder. Whether it is also a
   * checked one matters only in Sets and for the choice of the matricule.
   */
  number: string | null;
  /** His number, telephone and mailbox, as far as they aren't those of many people. */
  contacts: readonly string[];
}

/** A date that stands for "unknown" is shared by hundreds of strangers. */
const MOST_PER_BIRTH_DATE = 200;
/** So many persons with one address, or one telephone, have it from a secretariat. */
const SHARED_CONTACT_MIN_PERSONS = 5;

/**
 * Joins the accounts of one human being: by name, and by a birth date that is the same, or that was mistyped by somebody
 * with the same telephone or mailbox. Two valid numbers are always two people's.
 */
export function groupDoctenaRowsIntoPersons(
  rows: readonly DoctenaAccount[],
  appointments: DoctenaAppointmentIndex,
): DoctenaPerson[] {
  const correct = makeEmailDomainCorrector(rows.map(({ email }) => email));
  const nodes = nodesOf(rows, appointments, correct);
  const sets = new Sets(nodes);
  // Accounts whose names yield no tokens share the empty key. They are passed over here, or all
  // the nameless would count as namesakes.
  for (const namesakes of Map.groupBy(nodes, ({ key }) => key).values())
    if (namesakes[0]!.key) joinNamesakes(sets, namesakes);
  for (const [date, peers] of Map.groupBy(nodes, ({ birthDate }) => birthDate)) {
    // Each account is compared with each other one of its date, so the work grows with the square:
    // 200 accounts make 19,900 pairs and are still compared, 201 are not.
    if (!date || peers.length > MOST_PER_BIRTH_DATE) continue;
    for (const [index, one] of peers.entries())
      for (const other of peers.slice(index + 1)) {
        // Namesakes have been dealt with above. Joining them here by the date alone would undo a
        // decision to keep them apart.
        if (one.key === other.key) continue;
        // If one name is included in the other, the common birth date is enough, and only the sets
        // can still refuse. Names that are merely similar also need numbers that don't belong to
        // two people.
        const isPart = nameIncluded(one.tokens, other.tokens) || nameIncluded(other.tokens, one.tokens);
        if (isPart || (rowsCompatible(one, other) && namesSimilar(one.tokens, other.tokens)))
          sets.join(one, other);
      }
  }
  // Has to follow the last join. Both the count of tokens and the making of a person take the
  // first account of a group as the present one.
  const groups = sets.groups().map((group) => group.sort(byLastSeen));
  const uses = countTokens(groups);
  return groups.map((group) => personOfGroup(group, { appointments, uses, correct }));
}

function nodesOf(
  rows: readonly DoctenaAccount[],
  appointments: DoctenaAppointmentIndex,
  correct: Knowledge['correct'],
): Node[] {
  // Counts names, not accounts: somebody with six accounts under one name is a single holder of
  // his telephone.
  const holders = new Map<string, Set<string>>();
  const nodes = rows.map((row): Node => {
    const tokens = personNameTokens(row.lastName, row.firstName);
    const key = tokens.join(' ');
    const number = realMatricule(row.ssn);
    // The corrector gives null where it has nothing to correct, and then the address counts as
    // typed. Thus a misspelt and a right address of one mailbox can meet.
    const mailbox = canonicalEmail(correct(row.email) ?? row.email);
    const contacts = [number, stripLuxPhonePrefix(row.mobile), mailbox].flatMap((contact) => contact || []);
    for (const contact of contacts) holders.set(contact, (holders.get(contact) ?? new Set()).add(key));
    const birthDate = toIsoBirthDate(row.birthDate);
    const dates = birthDate ? [birthDate] : bookedBirthDatesOf(appointments, row);
    return { row, tokens, key, birthDate, dates, number, contacts };
  });
  // Can be asked only after all rows have been read, hence the second pass. A contact with four
  // names stays, one with five is dropped from every node.
  const isOwn = (contact: string) => holders.get(contact)!.size < SHARED_CONTACT_MIN_PERSONS;
  return nodes.map((node) => ({ ...node, contacts: node.contacts.filter(isOwn) }));
}

const haveCommonContact = (one: Node, other: Node): boolean =>
  one.contacts.some((contact) => other.contacts.includes(contact));

/** The latest account first: its address and telephone are the present ones. */
const byLastSeen = (one: Node, other: Node): number => other.row.lastSeen.localeCompare(one.row.lastSeen);

/** Nothing that they say contradicts that they are one person. */
function rowsCompatible(one: Node, other: Node): boolean {
  // An equal number settles it, even if the birth dates differ. Numbers that differ without
  // clearly being two people's, such as a mistyped one, leave the decision to the dates, and a
  // missing date contradicts nothing.
  if (one.number && other.number) {
    if (one.number === other.number) return true;
    if (areOfTwoPeople(one.number, other.number)) return false;
  }
  return !one.birthDate || !other.birthDate || birthDatesLikelySame(one.birthDate, other.birthDate);
}

const realMatricule = (written: string): string | null => {
  const digits = completeMatricule(written.replace(/\D/g, ''));
  return digits.length === 13 && birthDateFromMatricule(digits) && !isPlaceholder(digits) ? digits : null;
};

/**
 * Goes from the surest accounts to the vaguest: those with a birth date, then those with only
 * booked dates, then those with neither. Each stage builds on the sets that the earlier ones have
 * left, so the order can't be changed.
 */
function joinNamesakes(sets: Sets, namesakes: readonly Node[]): void {
  const byDate = [...Map.groupBy(namesakes, ({ birthDate }) => birthDate)];
  const dated = byDate.filter(([date]) => date);
  const joinByContact = (some: readonly Node[], others: readonly Node[]) => {
    for (const one of some)
      for (const other of others) if (haveCommonContact(one, other)) sets.join(one, other);
  };
  for (const [index, [date, same]] of dated.entries()) {
    // Two people may have both in common. Then nobody knows whose an account without a number is.
    if (same.some(({ number }) => number && same.some((other) => areOfTwoPeople(number, other.number ?? ''))))
      joinByContact(same, same);
    else for (const node of same) sets.join(same[0]!, node);
    // Dates that are nearly the same may be a slip or two namesakes, so a common contact has to
    // decide. The slice takes each pair of dates once.
    for (const [otherDate, others] of dated.slice(index + 1))
      if (birthDatesLikelySame(date, otherDate)) joinByContact(same, others);
  }
  const clustersOf = (nodes: readonly Node[]) => [
    ...Map.groupBy(nodes, (node) => sets.rootOf(node)).values(),
  ];
  // Taken after all joins of dated accounts. The list isn't renewed while undated ones are added
  // below, so these don't influence what fits the next.
  const clusters = clustersOf(dated.flatMap(([, nodes]) => nodes));
  // With a single cluster there is nothing to choose, and it fits without a comparison. A conflict
  // of checked numbers is still stopped by the join.
  const fittingTo = (node: Node) =>
    clusters.length > 1
      ? clusters.filter((cluster) => cluster.some((each) => rowsCompatible(each, node)))
      : clusters;
  const undated = byDate.find(([date]) => !date)?.[1] ?? [];
  // Booked under other birth dates, he is another namesake.
  const aside = undated.filter((node) => {
    if (!node.dates.length) return false;
    // An account without a number or birth date is compatible with everybody. If there are two
    // dated clusters, both fit, so it goes aside even when a booked date agrees with one of them.
    const fitting = fittingTo(node);
    const isTheirs = fitting.length === 1 && fitting[0]!.some((each) => haveCommonDate(each, node));
    if (isTheirs) sets.join(fitting[0]![0]!, node);
    return !isTheirs;
  });
  // Joins are transitive: if the first shares a date with the second, and the second a telephone
  // with the third, all three become one person.
  for (const [index, one] of aside.entries())
    for (const other of aside.slice(index + 1)) if (haveCommonDate(one, other)) sets.join(one, other);
  const strangers = clustersOf(aside);
  // Several fitting dated clusters cancel each other out, and only those set aside remain
  // possible. A sole possible cluster takes the account as it is. Of two or more, exactly one must
  // have a contact in common with it.
  const undecided = undated.filter((node) => {
    if (node.dates.length) return false;
    const fitting = fittingTo(node);
    const possible = fitting.length === 1 ? [...fitting, ...strangers] : strangers;
    const close =
      possible.length > 1
        ? possible.filter((cluster) => cluster.some((each) => haveCommonContact(each, node)))
        : possible;
    if (close.length === 1) sets.join(close[0]![0]!, node);
    return close.length !== 1;
  });
  // What can't be assigned becomes one person of its own, rather than one for each account or a
  // wrong guess among the namesakes.
  for (const node of undecided) sets.join(undecided[0]!, node);
}

/** Or another sign that the two accounts are one person's. */
const haveCommonDate = (one: Node, other: Node): boolean =>
  one.dates.some((date) => other.dates.some((each) => birthDatesLikelySame(date, each))) ||
  haveCommonContact(one, other);

/**
 * A forest in which each node points towards the root of its set, and a root points to itself.
 * Nodes are compared as objects, so callers must pass the very ones given to the constructor, not
 * copies.
 */
class Sets {
  readonly #parents: Map<Node, Node>;
  /** The valid number in a set, by its root. */
  readonly #numbers = new Map<Node, string>();

  constructor(nodes: readonly Node[]) {
    this.#parents = new Map(nodes.map((node) => [node, node]));
    // A number that fails the check may be a typing error, so it isn't recorded and keeps no sets
    // apart.
    for (const node of nodes)
      if (node.number && isCheckedRealMatricule(node.number)) this.#numbers.set(node, node.number);
  }

  rootOf(node: Node): Node {
    let root = node;
    while (this.#parents.get(root) !== root) root = this.#parents.get(root)!;
    // Shortens the path for the next search. Only the node that was asked for is moved.
    this.#parents.set(node, root);
    return root;
  }

  /** Sets with two people's numbers stay apart. */
  join(one: Node, other: Node): void {
    const [root, added] = [this.rootOf(one), this.rootOf(other)];
    const [number, otherNumber] = [this.#numbers.get(root), this.#numbers.get(added)];
    // The refusal is silent. Callers that need to know whether two nodes ended up together have to
    // compare their roots.
    if (number && otherNumber && number !== otherNumber) return;
    this.#parents.set(added, root);
    // The number must move to the new root, or the joined set would later accept somebody else's
    // number. The entry under the old root is no longer read.
    if (otherNumber) this.#numbers.set(root, otherNumber);
  }

  /** In the order of their first items. */
  groups(): Node[][] {
    // Setting a key that a Map already has keeps its place, so the joins haven't disturbed the
    // order of the export.
    return [...Map.groupBy(this.#parents.keys(), (node) => this.rootOf(node)).values()];
  }
}

interface TokenUses {
  first: Map<string, number>;
  last: Map<string, number>;
}

function countTokens(groups: readonly Node[][]): TokenUses {
  const uses: TokenUses = { first: new Map(), last: new Map() };
  const count = (counts: Map<string, number>, text: string) => {
    for (const token of personNameTokens(text)) counts.set(token, (counts.get(token) ?? 0) + 1);
  };
  // Only the latest account of a person counts, so that somebody with many accounts doesn't
  // outvote the others.
  for (const [{ row }] of groups as [Node][]) {
    count(uses.first, row.firstName);
    count(uses.last, row.lastName);
  }
  return uses;
}

/** Many people type their surname into the field of the first name. What most others write there tells. */
function orientedName(
  group: readonly Node[],
  { first, last }: TokenUses,
): Pick<ListPerson, 'name' | 'surname'> {
  const { firstName, lastName } = group[0]!.row;
  const [firsts, lasts] = [personNameTokens(firstName), personNameTokens(lastName)];
  const unchanged = { name: firstName.trim(), surname: lastName.trim() };
  const swapped = { name: unchanged.surname, surname: unchanged.name };
  if (!firsts.length || !lasts.length) return unchanged;
  // The person's own entry is taken off, or he would confirm his own mistake.
  const usesOf = (counts: Map<string, number>, token: string, own: readonly string[]) =>
    (counts.get(token) ?? 0) - (own.includes(token) ? 1 : 0);
  const asFirst = (token: string) => usesOf(first, token, firsts) - usesOf(last, token, lasts);
  const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0);
  // Positive if the names stand where others write them. If others use the typed first name 10
  // times as a first name and 0 times as a surname, and the typed surname 1 and 12 times, the
  // score is 10 - (1 - 12) = 21. With the fields exchanged it is -21.
  const score = sum(firsts.map(asFirst)) - sum(lasts.map(asFirst));
  if (Math.abs(score) >= 2) return score > 0 ? unchanged : swapped;
  // From -1 to 1 the others say too little, and his own accounts vote. The names are swapped only
  // if more of them have the reverse order; a tie changes nothing.
  const [firstKey, lastKey] = [firsts.join(' '), lasts.join(' ')];
  const count = (one: string, other: string) =>
    group.filter(({ row }) => personNameKey(row.firstName) === one && personNameKey(row.lastName) === other)
      .length;
  return count(lastKey, firstKey) > count(firstKey, lastKey) ? swapped : unchanged;
}

interface Knowledge {
  appointments: DoctenaAppointmentIndex;
  uses: TokenUses;
  correct(address: string): string | null;
}

/**
 * Keeps the first of equal items and their order, so the first item left comes from the latest
 * account that has one.
 */
const distinct = <Item>(items: readonly (Item | null | undefined | '')[]): Item[] =>
  [...new Set(items)].filter((item): item is Item => Boolean(item));

function personOfGroup(group: readonly Node[], { appointments, uses, correct }: Knowledge): DoctenaPerson {
  const rows = group.map(({ row }) => row);
  const birthDates = distinct(group.map(({ birthDate }) => birthDate));
  const booked = distinct(rows.flatMap((row) => bookedBirthDatesOf(appointments, row)));
  // A number counts only if its birth date is exactly one that an account gives. Without any typed
  // birth date the person gets no matricule, even if a booking has the date.
  const numbers = distinct(group.map(({ number }) => number)).filter((number) =>
    birthDates.includes(birthDateFromMatricule(number)!),
  );
  // She may have mistyped it once.
  const matricule = numbers.find(isCheckedRealMatricule) ?? numbers[0] ?? '';
  // Keyed by the typed address, so a mistake repeated in several accounts is listed once.
  const emailFixes = new Map<string, string>();
  const emails = rows.flatMap(({ email }) => {
    const typed = email.trim().toLowerCase();
    const corrected = typed && correct(typed);
    if (corrected) emailFixes.set(typed, corrected);
    return corrected || typed || [];
  });
  // Street, number, city and postal code come from one account, the latest with a street or a
  // city. Picking them singly could mix two homes.
  const home = rows.find(({ street, city }) => street.trim() || city.trim());
  const sex = distinct(rows.map(({ gender }) => sexOf(gender)))[0] ?? '';
  // Runs from the oldest account to the latest, so that of several spellings of one number the
  // latest overwrites the others.
  const phones = new Map(
    rows
      .toReversed()
      .flatMap(({ mobile }) =>
        stripLuxPhonePrefix(mobile) ? [[stripLuxPhonePrefix(mobile), mobile.trim()]] : [],
      ),
  );
  // The birth date in the matricule goes before a typed one, and that before one from a booking.
  return {
    ...emptyPerson,
    ...orientedName(group, uses),
    birthDate: birthDateFromMatricule(matricule) ?? birthDates[0] ?? booked[0] ?? null,
    birthDates,
    bookedBirthDates: booked.filter((date) => !birthDates.includes(date)),
    bookedFor: distinct(
      rows
        .flatMap(({ id }) => appointments.namesBookedByAccount.get(id) ?? [])
        .map((tokens) => tokens.join(' ')),
    ),
    companions: [],
    phones: [...phones.values()].toReversed(),
    emails: dedupeEmails(emails),
    emailFixes: [...emailFixes].map(([from, to]) => ({ from, to })),
    foreignEmails: [],
    matricule,
    address: home?.street.trim() ?? '',
    houseNumber: home?.houseNumber.trim() ?? '',
    city: home?.city.trim() ?? '',
    postalCode: home?.zip.trim() ?? '',
    country: countryOf(distinct(rows.map(({ country }) => country.trim()))[0]),
    sex,
    title: sex === 'female' ? 'Madame' : sex === 'male' ? 'Monsieur' : '',
    rowCount: rows.length,
    doctenaIds: rows.map(({ id }) => id),
    nameVariants: distinct(rows.map(({ firstName, lastName }) => `${lastName} ${firstName}`.trim())),
    firstSeen: rows.map(({ dateCreated }) => dateCreated).sort()[0] ?? '',
    lastSeen: rows[0]!.lastSeen,
    seen: rows.some((row) => wasSeen(appointments, row)),
  };
}

/**
 * The whole value must be one of these words. Anything else gives null, and the caller goes on to
 * the next account.
 */
function sexOf(gender: string): 'female' | 'male' | null {
  if (/^(f|female|femme|w|weiblich)$/i.test(gender.trim())) return 'female';
  return /^(m|male|homme|h|männlich)$/i.test(gender.trim()) ? 'male' : null;
}

/** Takes an address from everybody where too many have it. Returns the shared ones. */
export function dropSharedMailboxes(persons: readonly DoctenaPerson[]): {
  persons: DoctenaPerson[];
  /**
   * How many addresses were shared, not how many persons lost one.
   */
  shared: number;
} {
  // Counts persons: the set keeps two spellings of one mailbox with the same person from counting
  // twice.
  const uses = new Map<string | null, number>();
  for (const { emails } of persons)
    for (const key of new Set(emails.map((email) => canonicalEmail(email))))
      uses.set(key, (uses.get(key) ?? 0) + 1);
  const isShared = (email: string) => (uses.get(canonicalEmail(email)) ?? 0) >= SHARED_CONTACT_MIN_PERSONS;
  return {
    persons: persons.map((person) => ({
      ...person,
      emails: person.emails.filter((email) => !isShared(email)),
    })),
    shared: [...uses.values()].filter((count) => count >= SHARED_CONTACT_MIN_PERSONS).length,
  };
}
