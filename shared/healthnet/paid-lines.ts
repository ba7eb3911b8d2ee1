import { type Cents, cents, dividedBy, times } from '../money.ts';
import { inEuros } from './amounts.ts';
import type { HealthNetAnomaly, HealthNetMemoLine } from './records.ts';

/** What a billing reply says of one memo. */
export interface InvoiceResult {
  /** "result": the answer to the memo's billing file. "added" and "reversed" correct what was paid before. */
  kind: 'result' | 'added' | 'reversed';
  paidNet: number;
  lines: { reference: string; paid: number; anomalies: HealthNetAnomaly[] }[];
  anomalies: HealthNetAnomaly[];
}

/** A stored reply, reduced to one memo. */
export interface MemoReply {
  /** The billing file that it answers. */
  fileReference: string;
  sentDate: string | null;
  name: string;
  /** A later reply to the same file says the same things anew. */
  isReplaced?: boolean;
  results: readonly InvoiceResult[];
}

export const reversal: HealthNetAnomaly = { type: 'storno', motif: 'Paiement repris par la CNS' };

type PaidLine = Pick<HealthNetMemoLine, 'id' | 'reference' | 'net'>;
export type Paid = Pick<HealthNetMemoLine, 'paid' | 'anomalies'>;

/**
 * What the CNS has paid on each line billed to it, by the line's id, from all its replies in any order. A later answer
 * to the same billing file replaces the earlier one on the lines that it names; answers to two files, as after a
 * rejection, add up.
 */
export function paidLines(lines: readonly PaidLine[], replies: readonly MemoReply[]): Map<number, Paid> {
  const inOrder = replies.toSorted(
    (a, b) => (a.sentDate ?? '').localeCompare(b.sentDate ?? '') || a.name.localeCompare(b.name),
  );
  const paid = lines.map(unanswered);
  for (const { line, amount, anomalies } of latestAnswers(lines, inOrder)) {
    const tally = paid.find((each) => each.line === line)!;
    tally.amount = (tally.amount ?? 0) + (amount ?? 0);
    tally.anomalies = merged(tally.anomalies, anomalies);
  }
  for (const { results, isReplaced } of inOrder) {
    if (isReplaced) continue;
    for (const result of results) if (result.kind === 'reversed') correct(paid, result, -1);
    for (const result of results) if (result.kind === 'added') correct(paid, result, 1);
  }
  return new Map(
    paid.map(({ line, amount, anomalies }) => [
      line.id,
      { paid: amount === null ? null : inEuros(amount), anomalies },
    ]),
  );
}

interface Tally {
  line: PaidLine;
  amount: Cents | null;
  anomalies: HealthNetAnomaly[];
}

const unanswered = (line: PaidLine): Tally => ({ line, amount: null, anomalies: [] });

/** What the last reply to each billing file that names a line says of it. */
function latestAnswers(lines: readonly PaidLine[], inOrder: readonly MemoReply[]): Iterable<Tally> {
  const latest = new Map<string, Tally>();
  for (const { fileReference, results } of inOrder) {
    const answered = lines.map(unanswered);
    for (const result of results) if (result.kind === 'result') addAnswer(answered, result);
    for (const tally of answered) {
      if (tally.amount !== null) latest.set(`${fileReference} ${tally.line.id}`, tally);
    }
  }
  return latest.values();
}

function addAnswer(paid: Tally[], { paidNet, lines, anomalies }: InvoiceResult): void {
  const asked = paid.reduce((sum, { line }) => sum + cents(line.net), 0);
  const total = Math.max(0, Math.min(cents(paidNet), asked));
  for (const tally of paid) {
    const answers = lines.filter(({ reference }) => reference === tally.line.reference);
    if (lines.length && !answers.length) continue;
    const amount = lines.length
      ? answers.reduce((sum, answer) => sum + cents(answer.paid), 0)
      : asked && dividedBy(times(total, cents(tally.line.net)), asked);
    tally.amount = (tally.amount ?? 0) + amount;
    tally.anomalies = merged(tally.anomalies, ...answers.map((answer) => answer.anomalies), anomalies);
  }
}

/** Applies a correction to its lines, or spreads it: what is taken back from the last line on, the rest from the first. */
function correct(paid: Tally[], { paidNet, lines, anomalies }: InvoiceResult, sign: 1 | -1): void {
  const change = (tally: Tally, amount: Cents, own: HealthNetAnomaly[]) => {
    tally.amount = Math.max(0, (tally.amount ?? 0) + sign * amount);
    tally.anomalies = merged(tally.anomalies, sign < 0 ? [reversal] : [], anomalies, own);
  };
  const named = paid.flatMap((tally) => {
    const answers = lines.filter(({ reference }) => reference === tally.line.reference);
    return answers.length ? [{ tally, answers }] : [];
  });
  for (const { tally, answers } of named) {
    const amount = answers.reduce((sum, answer) => sum + Math.abs(cents(answer.paid)), 0);
    change(
      tally,
      amount,
      answers.flatMap((answer) => answer.anomalies),
    );
  }
  if (named.length) return;
  let left = Math.abs(cents(paidNet));
  for (const tally of sign < 0 ? paid.toReversed() : paid) {
    const room = sign < 0 ? (tally.amount ?? 0) : cents(tally.line.net) - (tally.amount ?? 0);
    const amount = Math.min(room, left);
    if (amount <= 0) continue;
    change(tally, amount, []);
    left -= amount;
  }
}

/** Each anomaly once, in the order in which they came. */
function merged(...lists: readonly HealthNetAnomaly[][]): HealthNetAnomaly[] {
  const nameOf = ({ type, code, motif }: HealthNetAnomaly) => JSON.stringify([type, code, motif]);
  return [...new Map(lists.flat().map((anomaly) => [nameOf(anomaly), anomaly])).values()];
}
