import { dayOfMoment, printedShortDay } from '../../dates.ts';
import type { Cents } from '../../money.ts';
import { isGeneratedMatricule } from '../../patients/matricule.ts';
import { foldName, spellingsOf } from '../../patients/names.ts';
import { fold } from '../../text.ts';
import type { PaymentPart } from '../payments.ts';
import type { BankPayment } from './statement.ts';
import { divided } from './transaction-text.ts';

/** A part of an invoice, with what is or was owed of it. */
export interface InvoiceDebt {
  invoiceId: number;
  part: PaymentPart;
  amountCents: Cents;
}

export interface PayerNames {
  surname: string;
  maidenName: string;
  firstName: string;
}

/** What a transfer may pay, or has paid. */
export interface ReconciliationCandidate extends InvoiceDebt, PayerNames {
  patientId: number;
  /** Who gets its paper in the patient's place: his guardian, or an organisation by its name. */
  addressee?: PayerNames | string;
  isPid: boolean;
  /** Open invoices that are collected with this one, such as a reminder's fee. */
  linked: InvoiceDebt[];
  paidAt: string | null;
  /** It was paid by transfer, or on an account, so that a transfer stands behind it. */
  isPaidByBank?: boolean;
  createdAt: string;
  /** As it is printed. */
  number: string;
  /** Only for the CNS's part of a direct payment. */
  memoireId: string | null;
  matricule: string;
}

/** What a transfer of this amount pays: the invoice, together with the linked ones if that is the sum. */
export function debtsPaidBy(amountCents: Cents, invoice: ReconciliationCandidate): InvoiceDebt[] {
  const together = [invoice, ...invoice.linked];
  const sum = together.reduce((total, debt) => total + debt.amountCents, 0);
  return sum === amountCents ? together : [invoice];
}

/** Whether the transfer is exactly what the invoice, or the invoice with its linked ones, asks for. */
export const paysExactly = (amountCents: Cents, invoice: ReconciliationCandidate): boolean =>
  invoice.amountCents === amountCents || debtsPaidBy(amountCents, invoice).length > 1;

type Candidate = ReconciliationCandidate;
type Transfer = Pick<BankPayment, 'message' | 'payerName' | 'amountCents'> & {
  /** The booking day. */
  day?: string | null;
};

export interface ReconciliationMatch {
  matchType: 'reference' | 'matricule' | 'name' | 'none';
  invoice: Candidate | null;
  /** The transfer quotes an invoice that is paid. */
  alreadyPaid: Candidate | null;
  /** The transfer quotes this invoice, and nothing else could be meant. */
  isCertain: boolean;
  /** Another transfer of the statement pays the same invoice. */
  isDuplicate: boolean;
}

/** Proposes an invoice for each transfer of a statement. The candidates are indexed once. */
export function matchBankPayments(
  transfers: readonly Transfer[],
  candidates: readonly Candidate[],
): ReconciliationMatch[] {
  const open = indexed(candidates.filter(({ paidAt }) => !paidAt));
  const paid = indexed(candidates.filter(({ paidAt }) => paidAt));
  const explained = new Set<Candidate>();
  const proposals = transfers.map((transfer) => proposalFor(transfer, open, paid, explained));
  const matches: ReconciliationMatch[] = [];
  const taken = new Set<Candidate>();
  // The surest proposals choose first, so that a guess by name never takes a quoted invoice.
  const doubt = ({ isCertain, matchType, found }: Proposal, { amountCents }: Transfer) =>
    Number(!isCertain) * 4 +
    Number(matchType !== 'reference') * 2 +
    Number(!found[0] || !paysExactly(amountCents, found[0]));
  const turns = proposals.map((proposal, at) => ({
    ...proposal,
    at,
    doubt: doubt(proposal, transfers[at]!),
  }));
  for (const { matchType, found, alreadyPaid = null, isCertain = false, at } of turns.sort(
    (a, b) => a.doubt - b.doubt,
  )) {
    const invoice = found.find((candidate) => !taken.has(candidate)) ?? found[0] ?? null;
    const isDuplicate = !!invoice && taken.has(invoice);
    matches[at] = { matchType, invoice, alreadyPaid, isCertain, isDuplicate };
    if (invoice) taken.add(invoice);
  }
  return matches;
}

interface Proposal extends Pick<ReconciliationMatch, 'matchType'> {
  /** Equally likely candidates. */
  found: Candidate[];
  alreadyPaid?: Candidate;
  isCertain?: boolean;
}

/** `explained` collects the recorded payments that stand for a transfer: each stands for one only. */
function proposalFor(transfer: Transfer, open: Index, paid: Index, explained: Set<Candidate>): Proposal {
  const clues = cluesOf(transfer);
  const hasAmount = (candidate: Candidate) => paysExactly(transfer.amountCents, candidate);
  const isNumbered = (candidate: Candidate) => clues.numbers.has(quotedId(candidate));
  const best = (found: Candidate[]) => narrowed(narrowed(found, hasAmount), isNumbered);
  const isWritten = (name: string) => keysOfName(name).some((key) => clues.names.has(key));
  const isFirstNamed = ({ firstName }: PayerNames) =>
    spelled(firstName).some(([first = '']) => clues.names.has(first));
  const hasFamilyName = ({ surname, maidenName }: PayerNames) => isWritten(surname) || isWritten(maidenName);
  const isInFull = (person: PayerNames) => hasFamilyName(person) && isFirstNamed(person);
  const isAddressed = ({ addressee }: Candidate) =>
    typeof addressee === 'string' ? isWritten(addressee) : !!addressee && isInFull(addressee);

  // Who pays for several people may have mistaken the number: it must be the only one of them that owes this sum.
  const isFromAddressee = (candidate: Candidate) =>
    isAddressed(candidate) &&
    !lookUp(open.byPayer, [...clues.names]).some(
      (other) =>
        other.patientId !== candidate.patientId &&
        hasAmount(other) &&
        (isAddressed(other) || isInFull(other)),
    );
  const isNamed = (candidate: Candidate) =>
    clues.runs.some((run) => !!candidate.matricule && run.startsWith(candidate.matricule)) ||
    hasFamilyName(candidate) ||
    isFromAddressee(candidate);

  // The payer's name doesn't count: the bank may write his address with it, and "50 rue Haute" is no invoice.
  const isOnlyNamed = ({ surname, maidenName, firstName }: Candidate) => {
    const names = spelled([surname, maidenName, firstName].join(' ')).flat();
    return clues.besideNumber.every((word) => names.includes(word));
  };

  const newborns = narrowed(
    clues.runs.flatMap((run) => ofNewbornAndDay([open, paid], run)),
    isNamed,
  );
  const areTwins = new Set(newborns.map(({ matricule }) => matricule)).size > 1;

  // Consecutive numbers differ by one digit: a slip leads to somebody else's invoice, often of the same amount.
  const isSurelyMeant = (candidate: Candidate) =>
    newborns.includes(candidate)
      ? isNamed(candidate) && !areTwins
      : candidate.part === 'cns' || /[a-z]/i.test(candidate.number) || isNamed(candidate);

  // A short number may be a house number, an age or a part of a date: the patient must be named as well.
  const quotedIn = (index: Index) => {
    const texts = clues.runs.flatMap((run) => {
      const ofRun = index.byText.get(run) ?? ofMatriculeAndDay(index, run);
      return run.length < LONG_REFERENCE ? ofRun.filter(isNamed) : ofRun;
    });
    texts.push(...newborns.filter(({ paidAt }) => (paidAt ? paid : open) === index));
    const numbered = lookUp(index.byNumber, clues.announced);
    // A number alone may also be a year, a day or an amount.
    const alone = lookUp(index.byNumber, clues.alone).filter(isOnlyNamed);
    numbered.push(...alone.filter(hasAmount));
    return best(texts.length ? texts : numbered.filter(isNamed));
  };

  const quoted = quotedIn(open);
  const [alreadyPaid] = quotedIn(paid);
  // Of an invoice with one part paid and one open, the amount tells which is meant.
  const isPaidPart = alreadyPaid && hasAmount(alreadyPaid) && quoted[0]?.invoiceId === alreadyPaid.invoiceId;
  if (quoted.length && (quoted.some(hasAmount) || !isPaidPart))
    return { matchType: 'reference', found: quoted, isCertain: quoted.every(isSurelyMeant) };
  if (alreadyPaid) return { matchType: 'none', found: [], alreadyPaid };

  // Bank exports overlap, so a transfer may have been recorded already.
  const recorded = [
    ...lookUp(paid.byMatricule, clues.runs),
    ...lookUp(paid.bySurname, [...clues.names]).filter(isFirstNamed),
  ].find(
    (payment) =>
      payment.isPaidByBank &&
      payment.amountCents === transfer.amountCents &&
      dayOfMoment(payment.paidAt) === transfer.day &&
      !explained.has(payment),
  );
  if (recorded) {
    explained.add(recorded);
    return { matchType: 'none', found: [], alreadyPaid: recorded };
  }

  const ofMatricule = lookUp(open.byMatricule, clues.runs);
  if (ofMatricule.length) return { matchType: 'matricule', found: best(ofMatricule) };
  const announced = lookUp(open.byNumber, clues.announced);
  if (announced.some(hasAmount)) return { matchType: 'reference', found: best(announced) };
  const ofName = lookUp(open.bySurname, [...clues.names]).filter(
    (candidate) => !(candidate.isPid && candidate.part === 'cns') && isFirstNamed(candidate),
  );
  if (ofName.length) return { matchType: 'name', found: best(ofName) };
  const announcedPaid = lookUp(paid.byNumber, clues.announced).find(hasAmount);
  if (announcedPaid) return { matchType: 'none', found: [], alreadyPaid: announcedPaid };
  const found = announced.length ? announced : lookUp(open.byNumber, [...clues.numbers]).filter(hasAmount);
  return { matchType: found.length ? 'reference' : 'none', found: best(found) };
}

const narrowed = (found: Candidate[], isLikely: (candidate: Candidate) => boolean): Candidate[] =>
  found.some(isLikely) ? found.filter(isLikely) : found;

/** "1985031512345-140326", without its dash: the patient's invoices of that day. */
const ofMatriculeAndDay = ({ byMatricule }: Index, run: string): Candidate[] =>
  run.length === 19 ? lookUp(byMatricule, [run.slice(0, 13)]).filter(isOfDay(run.slice(13))) : [];

const isOfDay =
  (day: string) =>
  ({ createdAt }: Candidate): boolean =>
    printedShortDay(createdAt).replaceAll('/', '') === day;

/**
 * A newborn is billed under a made-up number, which his own replaces later, and which another one may get then. If it
 * leads to no invoice of that day, this returns those of everybody who was born on the same day and has a real number.
 */
function ofNewbornAndDay(indexes: Index[], run: string): Candidate[] {
  const quoted = run.slice(0, 13);
  if (run.length !== 19 || !isGeneratedMatricule(quoted)) return [];
  if (indexes.some((index) => ofMatriculeAndDay(index, run).length)) return [];
  return indexes
    .flatMap(({ byMatricule }) => [...byMatricule])
    .filter(([matricule]) => matricule.startsWith(quoted.slice(0, 8)) && !isGeneratedMatricule(matricule))
    .flatMap(([, candidates]) => candidates.filter(isOfDay(run.slice(13))));
}

/** Fee notes have negative ids, which nobody ever sees. */
const quotedId = ({ invoiceId, number }: Candidate): string => (invoiceId < 0 ? number : String(invoiceId));

type Lookup = Map<string, Candidate[]>;
/** `byPayer` has the open invoices only, by the family names and organisations that may pay them. */
type Index = Record<'byText' | 'byNumber' | 'byMatricule' | 'bySurname' | 'byPayer', Lookup>;

const lookUp = (lookup: Lookup, keys: readonly string[]): Candidate[] =>
  keys.flatMap((key) => lookup.get(key) ?? []);

function indexed(candidates: readonly Candidate[]): Index {
  const index: Index = {
    byText: new Map(),
    byNumber: new Map(),
    byMatricule: new Map(),
    bySurname: new Map(),
    byPayer: new Map(),
  };
  for (const candidate of candidates) {
    const add = (lookup: Lookup, key: string) => {
      if (key && !lookup.get(key)?.push(candidate)) lookup.set(key, [candidate]);
    };
    const { number, memoireId, matricule, surname, paidAt, isPaidByBank, addressee } = candidate;
    for (const reference of new Set([quotedId(candidate), number, memoireId])) {
      const key = reference ? wordsOf(reference).join('') : '';
      add(/^\d{1,8}$/.test(key) ? index.byNumber : index.byText, key);
    }
    if (matricule.length === 13) add(index.byMatricule, matricule);
    if (!paidAt || isPaidByBank) for (const words of spelled(surname)) add(index.bySurname, words.join(''));
    if (paidAt) continue;
    const payers = [candidate, addressee].flatMap((payer) =>
      typeof payer === 'object' ? [payer.surname, payer.maidenName] : (payer ?? []),
    );
    for (const key of new Set(payers.flatMap(keysOfName))) add(index.byPayer, key);
  }
  return index;
}

const wordsOf = (text: string): string[] => foldName(text).match(/[a-z0-9]+/g) ?? [];

/** The words of a name in each spelling: banks write "Schütz" as "SCHUETZ". */
const spelled = (name: string): string[][] => spellingsOf(name).map(wordsOf);

const MOST_JOINED = 6;

/** A name as `runsOf` joins its words, in each spelling. */
const keysOfName = (name: string): string[] =>
  spelled(name).map((words) => words.slice(0, MOST_JOINED).join(''));

/** Each word alone and joined with the next ones, because people and banks put blanks and dashes anywhere. */
const runsOf = (words: string[]): string[] =>
  words.flatMap((_, from) =>
    words.slice(from, from + MOST_JOINED).map((_, more) => words.slice(from, from + more + 1).join('')),
  );

/** References of fewer characters also occur in addresses and dates. */
const LONG_REFERENCE = 6;

const datesAndAmounts = /\b\d{1,2}[./-]\d{1,2}(?:[./-]\d{2,4})?\b|\b\d{4}-\d\d-\d\d\b|\b\d+[.,]\d\d\b/g;
const announcement =
  /(?:\b(?:fact\w*?|memoire|honoraires?|note|rechnung|invoice|ref\w*?)|^n[or]?|^num\w+) ?(?:n[or]?|num\w+)? ?0*(\d+)\b/g;

/** Built with the first statement: start-up must not pay for the names of the months, which take some 50 ms. */
let writtenDates: RegExp | undefined;

function patternOfWrittenDates(): RegExp {
  const monthNames = ['fr', 'de', 'en', 'lb'].flatMap((language) => {
    const format = new Intl.DateTimeFormat(language, { month: 'long' });
    return Array.from({ length: 12 }, (_, month) => foldName(format.format(new Date(2026, month))));
  });
  return new RegExp(`\\b\\d{1,2}(?:er|st|nd|rd|th|[.])? ?(?:${monthNames.join('|')})\\b(?: \\d{4}\\b)?`, 'g');
}

function withoutDates(text: string): string {
  writtenDates ??= patternOfWrittenDates();
  return wordsOf(fold(text).replace(writtenDates, ' date ').replace(datesAndAmounts, ' date ')).join(' ');
}

/** A text's only number, which may follow "N°", and the words around it. */
const onlyNumber = /^(\D*?)(?:\b(?:n[or]?|num[a-z]+) ?)?0*(\d+)(\D*)$/;

function cluesOf({ message, payerName }: Transfer) {
  const plain = withoutDates(message);
  const written = withoutDates(divided(message).remittanceInfo);
  const [, before = '', number, after = ''] = onlyNumber.exec(written) ?? [];
  const runs = runsOf(wordsOf(message));
  return {
    runs,
    announced: /^\d+$/.test(plain) ? [plain] : [...plain.matchAll(announcement)].map((found) => found[1]!),
    /** The number, if the payer wrote just one. Whose names the other words are, the invoice tells. */
    alone: number ? [number] : [],
    besideNumber: wordsOf(`${before} ${after}`),
    numbers: new Set(plain.match(/\b\d+\b/g)),
    names: new Set([payerName, message].flatMap(spelled).flatMap(runsOf)),
  };
}
