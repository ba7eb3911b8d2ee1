import { printedShortDay } from '../../dates.ts';
import type { Cents } from '../../money.ts';
import { foldName } from '../../patients/names.ts';
import type { PaymentPart } from '../payments.ts';
import type { BankPayment } from './statement.ts';

/** A part of an invoice that a transfer may pay, or has paid. */
export interface ReconciliationCandidate {
  invoiceId: number;
  part: PaymentPart;
  isPid: boolean;
  amountCents: Cents;
  paidAt: string | null;
  createdAt: string;
  customNumber: string | null;
  /** Only for the CNS's part of a direct payment. */
  memoireId: string | null;
  surname: string;
  firstName: string;
  matricule: string;
}

type Candidate = ReconciliationCandidate;
type Transfer = Pick<BankPayment, 'message' | 'payerName' | 'amountCents'>;

export interface ReconciliationMatch {
  matchType: 'reference' | 'matricule' | 'name' | 'none';
  invoice: Candidate | null;
  /** The transfer quotes an invoice that is paid. */
  alreadyPaid: Candidate | null;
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
  const proposals = transfers.map((transfer) => proposalFor(transfer, open, paid));
  const matches: ReconciliationMatch[] = [];
  const taken = new Set<Candidate>();
  // The surest proposals choose first, so that a guess by name never takes a quoted invoice.
  const doubt = ({ matchType, found }: Proposal, { amountCents }: Transfer) =>
    Number(matchType !== 'reference') * 2 + Number(found[0]?.amountCents !== amountCents);
  const turns = proposals.map((proposal, at) => ({
    ...proposal,
    at,
    doubt: doubt(proposal, transfers[at]!),
  }));
  for (const { matchType, found, alreadyPaid = null, at } of turns.sort((a, b) => a.doubt - b.doubt)) {
    const invoice = found.find((candidate) => !taken.has(candidate)) ?? found[0] ?? null;
    matches[at] = { matchType, invoice, alreadyPaid, isDuplicate: !!invoice && taken.has(invoice) };
    if (invoice) taken.add(invoice);
  }
  return matches;
}

interface Proposal extends Pick<ReconciliationMatch, 'matchType'> {
  /** Equally likely candidates. */
  found: Candidate[];
  alreadyPaid?: Candidate;
}

function proposalFor(transfer: Transfer, open: Index, paid: Index): Proposal {
  const clues = cluesOf(transfer);
  const hasAmount = ({ amountCents }: Candidate) => amountCents === transfer.amountCents;
  const best = (found: Candidate[]) => (found.some(hasAmount) ? found.filter(hasAmount) : found);
  const byReference = (index: Index) => {
    const quoted = clues.runs.flatMap(
      (run) =>
        index.byText.get(run) ??
        (run.length === 19 ? lookUp(index.byMatricule, [run.slice(0, 13)]) : []).filter(
          ({ createdAt }) => printedShortDay(createdAt).replaceAll('/', '') === run.slice(13),
        ),
    );
    if (quoted.length) return best(quoted);
    // A number that isn't announced as an invoice's may be a house number, so the amount must confirm it.
    const announced = lookUp(index.byNumber, clues.announced);
    return best(announced.length ? announced : lookUp(index.byNumber, clues.numbers).filter(hasAmount));
  };

  const quoted = byReference(open);
  const [alreadyPaid] = byReference(paid);
  // Of an invoice with one part paid and one open, the amount tells which is meant.
  const isPaidPart = alreadyPaid && hasAmount(alreadyPaid) && quoted[0]?.invoiceId === alreadyPaid.invoiceId;
  if (quoted.length && (quoted.some(hasAmount) || !isPaidPart))
    return { matchType: 'reference', found: quoted };
  if (alreadyPaid) return { matchType: 'none', found: [], alreadyPaid };

  const ofMatricule = lookUp(open.byMatricule, clues.runs);
  if (ofMatricule.length) return { matchType: 'matricule', found: best(ofMatricule) };
  const ofNumber = lookUp(
    open.byNumber,
    clues.numbers.filter((number) => number.length >= 3),
  );
  if (ofNumber.length) return { matchType: 'reference', found: best(ofNumber) };
  const ofName = lookUp(open.bySurname, [...clues.names]).filter(
    ({ firstName, part, isPid }) =>
      !(isPid && part === 'cns') && clues.names.has(wordsOf(firstName)[0] ?? ''),
  );
  return { matchType: ofName.length ? 'name' : 'none', found: best(ofName) };
}

type Lookup = Map<string, Candidate[]>;
type Index = Record<'byText' | 'byNumber' | 'byMatricule' | 'bySurname', Lookup>;

const lookUp = (lookup: Lookup, keys: readonly string[]) => keys.flatMap((key) => lookup.get(key) ?? []);

function indexed(candidates: readonly Candidate[]): Index {
  const index: Index = {
    byText: new Map(),
    byNumber: new Map(),
    byMatricule: new Map(),
    bySurname: new Map(),
  };
  for (const candidate of candidates) {
    const add = (lookup: Lookup, key: string) => {
      if (key && !lookup.get(key)?.push(candidate)) lookup.set(key, [candidate]);
    };
    const { invoiceId, customNumber, memoireId, matricule, surname, paidAt } = candidate;
    add(index.byNumber, String(invoiceId));
    for (const reference of [customNumber, memoireId]) {
      const key = reference ? wordsOf(reference).join('') : '';
      add(/^\d{1,8}$/.test(key) ? index.byNumber : index.byText, key);
    }
    if (matricule.length === 13) add(index.byMatricule, matricule);
    if (!paidAt) add(index.bySurname, wordsOf(surname).join(''));
  }
  return index;
}

const wordsOf = (text: string): string[] => foldName(text).match(/[a-z0-9]+/g) ?? [];

/** Each word alone and joined with the next five, because people and banks put blanks and dashes anywhere. */
const runsOf = (words: string[]): string[] =>
  words.flatMap((_, from) =>
    words.slice(from, from + 6).map((_, more) => words.slice(from, from + more + 1).join('')),
  );

const datesAndAmounts = /\b\d{1,2}[./-]\d{1,2}[./-]\d{2,4}\b|\b\d{4}-\d\d-\d\d\b|\b\d+[.,]\d\d\b/g;
const announcement = /\b(?:fact\w*?|memoire|honoraires?|note|rechnung|invoice|ref\w*?|n[or]?) ?0*(\d+)\b/g;

function cluesOf({ message, payerName }: Transfer) {
  const plain = wordsOf(message.replace(datesAndAmounts, ' ')).join(' ');
  const runs = runsOf(wordsOf(message));
  return {
    runs,
    announced: /^\d+$/.test(plain) ? [plain] : [...plain.matchAll(announcement)].map((found) => found[1]!),
    numbers: plain.match(/\b\d+\b/g) ?? [],
    names: new Set([...runsOf(wordsOf(payerName)), ...runs]),
  };
}
