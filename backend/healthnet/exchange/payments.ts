import { groupBy } from '#shared/group-by.ts';
import { inEuros, netAgain } from '#shared/healthnet/amounts.ts';
import { cnsLines, contestedLines } from '#shared/healthnet/memo-state.ts';
import { type InvoiceResult, type MemoReply, paidLines } from '#shared/healthnet/paid-lines.ts';
import type { ExtraKind, HealthNetExtras, HealthNetMemoLine } from '#shared/healthnet/records.ts';
import { type Cents, cents } from '#shared/money.ts';
import { type Database, type DoctorData, type Sql, sql, update } from '../../core/database.ts';
import { announce } from '../../core/events.ts';
import { editMemo } from '../memos/edit-memo.ts';
import { deleteMemo, requireMemo } from '../memos/memos.ts';
import { queryCnsMemos } from '../records/memos.ts';
import { providerCode } from '../records/people.ts';
import { hasLeft, isResult } from './file-memos.ts';

/** Brings what the CNS has paid for these memos in line with all its stored replies. */
export function settlePayments({ db, doctor }: DoctorData, numbers: readonly number[]): void {
  const memos = queryCnsMemos(db, sql`number IN ${sql.list(numbers)}`);
  if (!memos.length) return;
  const replies = repliesTo(db, numbers);
  const changed = memos.flatMap((memo) => {
    const paid = paidLines(cnsLines(memo), replies.get(memo.number) ?? []);
    return cnsLines(memo).flatMap((line) => {
      const now = paid.get(line.id)!;
      const anomalies = JSON.stringify(now.anomalies);
      const isSame = now.paid === line.paid && anomalies === JSON.stringify(line.anomalies);
      return isSame ? [] : [[line.id, now.paid, anomalies]];
    });
  });
  db.run`
    UPDATE cns_memo_lines SET paid = now.value ->> 1, anomalies = now.value ->> 2
    FROM json_each(${JSON.stringify(changed)}) AS now WHERE cns_memo_lines.id = now.value ->> 0`;
  db.run`
    UPDATE cns_memos SET updated_at = datetime('now') WHERE id IN ${sql.list(memos.map(({ id }) => id))}`;
  announce('invoices', doctor);
  for (const patientId of new Set(memos.map((memo) => memo.patientId))) {
    announce('healthnet', doctor, { patientId });
  }
  dropNeedlessRebills({ db, doctor }, numbers);
}

/**
 * The CNS may pay for some days of a memo after all, or a part, while the one that asks for them again hasn't left yet.
 * It would refuse them there as billed twice.
 */
function dropNeedlessRebills(here: DoctorData, numbers: readonly number[]): void {
  const { db } = here;
  const first = new Map(
    queryCnsMemos(db, sql`number IN ${sql.list(numbers)} AND rebilled = 1`).map((memo) => [memo.id, memo]),
  );
  for (const { id, rebillOf, lines } of queryCnsMemos(
    db,
    sql`mode = 'TP' AND rebill_of IN ${sql.list([...first.keys()])}`,
  )) {
    if (!requireMemo(db, id).now.isEditable) continue;
    const memo = first.get(rebillOf!)!;
    const unpaid = contestedLines(memo);
    const paidDays = cnsLines(memo).flatMap((line) => (unpaid.includes(line) ? [] : line.date));
    const restOf = ({ date, ...line }: HealthNetMemoLine): Cents => {
      const before = unpaid.find((each) => each.date === date);
      const [brut, part] = [cents(line.brut), cents(line.part)];
      return before ? netAgain({ brut, part, net: brut - part }, before) : cents(line.net);
    };
    const needed = unpaid.length
      ? lines.filter((line) => !paidDays.includes(line.date) && restOf(line) > 0)
      : [];
    if (!needed.length) {
      deleteMemo(here, id);
      continue;
    }
    for (const line of needed) update(db, 'cns_memo_lines', line.id, { net: inEuros(restOf(line)) });
    const keepLineIds = needed.map((line) => line.id);
    editMemo(here, id, keepLineIds, []);
  }
}

/**
 * An answer counts only for the memos that its billing file carried; corrections, for those of any file. What the
 * association got for another member's file names his memos, which may have the same numbers.
 */
function repliesTo(db: Database, numbers: readonly number[]) {
  const isOurs = sql`(reply.state = 'replied' OR substr(reply.name, 2, 8) = ${providerCode(db)})`;
  const rows = db.all<Row>`
    SELECT named.number, named.results, reply.id, reply.name, reply.reference, ${sentDate(sql`reply`)} AS sentDate
    FROM cns_file_memos AS named JOIN cns_files AS reply ON reply.id = named.file_id
    WHERE reply.kind = 'RETFAC' AND reply.state <> 'error' AND ${isOurs} AND named.number IN ${sql.list(numbers)}`;
  const carried = groupBy(
    db.all<{ number: number; reference: string }>`
      SELECT number, reference FROM cns_file_memos JOIN cns_files AS fac ON fac.id = file_id
      WHERE kind = 'FAC' AND ${hasLeft} AND number IN ${sql.list(numbers)}`,
    ({ number }) => number,
  );
  const replaced = replacedReplies(
    db,
    rows.map(({ id }) => id),
  );
  return groupBy(
    rows.map((row): MemoReply & { number: number } => {
      const files = carried.get(row.number) ?? [];
      const isAnswered = files.some(({ reference }) => reference === row.reference);
      return {
        number: row.number,
        fileReference: row.reference,
        sentDate: row.sentDate,
        name: row.name,
        isReplaced: replaced.has(row.id),
        results: (JSON.parse(row.results) as InvoiceResult[]).filter(({ kind }) =>
          kind === 'result' ? isAnswered : files.length,
        ),
      };
    }),
    ({ number }) => number,
  );
}

/**
 * The replies that a later one to the same billing file states anew, with their corrections. One that answers only some
 * of the memos again leaves the others, and the corrections, as they were.
 */
function replacedReplies(db: Database, replyIds: readonly number[]): Set<number> {
  const states = (file: Sql) => sql`SELECT number FROM cns_file_memos AS named
    WHERE file_id = ${file}.id AND ${isResult(sql`named`)}`;
  const replaced = db.all<{ id: number }>`
    SELECT DISTINCT earlier.id FROM cns_files AS earlier JOIN cns_files AS later ON later.reference = earlier.reference
    WHERE earlier.id IN ${sql.list(replyIds)} AND later.kind = 'RETFAC' AND later.state <> 'error'
      AND (coalesce(${sentDate(sql`later`)}, ''), later.name) > (coalesce(${sentDate(sql`earlier`)}, ''), earlier.name)
      AND EXISTS (${states(sql`earlier`)}) AND NOT EXISTS (${states(sql`earlier`)} EXCEPT ${states(sql`later`)})`;
  return new Set(replaced.map(({ id }) => id));
}

/** What the replies to a billing file say together: the CNS may answer its memos one after the other. */
export function extrasOfReplies(db: Database, reference: string): HealthNetExtras {
  // The same content under another name is one reply.
  const replies = db.all<{ id: number; extras: string }>`
    SELECT min(id) AS id, extras FROM cns_files AS reply
    WHERE kind = 'RETFAC' AND state = 'replied' AND reference = ${reference}
    GROUP BY content ORDER BY ${sentDate(sql`reply`)}, name`;
  const ids = replies.map(({ id }) => id);
  const replaced = replacedReplies(db, ids);
  const standing = replies
    .filter(({ id }) => !replaced.has(id))
    .map(({ extras }) => JSON.parse(extras) as HealthNetExtras);
  const of = (kind: ExtraKind) => standing.flatMap((extras) => extras[kind]);
  const named = db.all<{ number: number; results: string }>`
    SELECT number, results FROM cns_file_memos JOIN cns_files AS reply ON reply.id = file_id
    WHERE file_id IN ${sql.list(ids)} ORDER BY ${sentDate(sql`reply`)}, name`;
  const paid = new Map<string, Cents>();
  for (const { number, results } of named) {
    const answers = (JSON.parse(results) as InvoiceResult[]).filter(({ kind }) => kind === 'result');
    const amounts = answers.flatMap(({ lines, paidNet }) =>
      lines.length ? lines : { reference: String(number), paid: paidNet },
    );
    for (const [line, ofLine] of groupBy(amounts, ({ reference }) => reference))
      paid.set(
        line,
        ofLine.reduce((sum, each) => sum + cents(each.paid), 0),
      );
  }
  return {
    ajouts: of('ajouts'),
    stornos: of('stornos'),
    acomptes: of('acomptes'),
    recouvrements: of('recouvrements'),
    sentDate: standing.at(-1)?.sentDate,
    paid: inEuros([...paid.values()].reduce((sum, amount) => sum + amount, 0)),
  };
}

/** The day on which the CNS sent a reply. */
const sentDate = (file: Sql) => sql`(${file}.extras ->> '$.sentDate')`;

interface Row {
  id: number;
  number: number;
  results: string;
  name: string;
  reference: string;
  sentDate: string | null;
}
