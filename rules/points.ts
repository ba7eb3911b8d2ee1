import { type Act, actUnits, carries, distinctCodes, isAnaesthesia, isAssistance, isOwnAct } from './acts.ts';
import { codes } from './codes.ts';
import type { Finding, RuleContext, RuleRow, Severity } from './types.ts';
import { fillMessage, type Named } from './wording.ts';

/**
 * The points that rules are made of: which rows, when, and what is said of them.
 * Rows are named by their codes ("GPD13 GPD14 2M01-2M15"), by a kind of act, or by a choice among either.
 */

export interface Point {
  /** Codes without which the point reports nothing; null when that depends on the acts themselves. */
  needs: string[] | null;
  find: Check;
}

/** Some rules take a function of their own in place of points. */
export type Check = (acts: Act[], context: RuleContext) => PointFinding[];
export type PointFinding = Omit<Finding, 'ruleId'> & { ruleId?: string };

export type Rows = string | Test | Choice;
type Test = (act: Act, context: RuleContext) => boolean;
interface Choice {
  codes: string[] | null;
  of: (acts: Act[], context: RuleContext) => Act[];
}

interface How {
  /** An error unless said otherwise. */
  sev?: Severity;
  /** The finding cancels its own row, that and the rows it stands beside, or every row that the point reports. */
  voids?: 'row' | 'both' | 'all';
}
interface Counting extends How {
  /** Units unless said otherwise. */
  count?: 'rows';
}

// Which rows

export function choose(rows: Rows): Choice {
  if (typeof rows === 'object') return rows;
  if (typeof rows === 'function') {
    return { codes: null, of: (acts, context) => acts.filter((act) => rows(act, context)) };
  }
  const listed = codes(rows);
  const set = new Set(listed);
  return { codes: listed, of: (acts) => acts.filter((act) => set.has(act.code)) };
}

export function where(rows: Rows, test: Test): Choice {
  const base = choose(rows);
  return {
    codes: base.codes,
    of: (acts, context) => base.of(acts, context).filter((act) => test(act, context)),
  };
}

export function except(rows: Rows, list: string): Choice {
  const left = new Set(codes(list));
  const rest = where(rows, (act) => !left.has(act.code));
  return { ...rest, codes: rest.codes?.filter((code) => !left.has(code)) ?? null };
}

export function theFirst(count: number, rows: Rows): Choice {
  const { codes, of } = choose(rows);
  return { codes, of: (acts, context) => of(acts, context).slice(0, count) };
}

/** For `where`: some other row, whatever its code, is such a one. */
export const besideAnother =
  (test: (row: RuleRow) => boolean): Test =>
  ({ index }, { rows }) =>
    rows.some((row, at) => at !== index && test(row));

export const anyAct = () => true;
export const carrying = (letters: string, rows: Rows = anyAct) => where(rows, (act) => carries(act, letters));
export const withoutAssistance = (rows: Rows) => where(rows, (act) => !isAssistance(act));

// What is said of them

/** Each of the rows, whatever stands beside it. */
export function flag(rows: Rows, message: string, how?: How): Point {
  const { codes: needs, of } = choose(rows);
  return { needs, find: (acts, context) => tell(of(acts, context), message, context, how) };
}

/** Each of the rows whose label holds certain words, which the message quotes as {wording}. */
export function quoting(
  rows: Rows,
  wordingOf: (act: Act) => string | null,
  message: string,
  how?: How,
): Point {
  const { codes: needs, of } = choose(rows);
  return {
    needs,
    find: (acts, context) =>
      of(acts, context).flatMap((act) => {
        const wording = wordingOf(act);
        return wording ? tell([act], message, context, how, { wording }) : [];
      }),
  };
}

/** A condition that the act rows cannot show. */
export const remind = (rows: Rows, message: string) => flag(rows, message, { sev: 'info' });

/** The rows hold two or more different codes: each of them. */
export function among(rows: Rows, message: string, how?: How): Point {
  const { codes: needs, of } = choose(rows);
  const group = needs?.join('/');
  return {
    needs,
    find(acts, context) {
      const found = of(acts, context);
      return distinctCodes(found).length > 1 ? tell(found, message, context, how, { group }) : [];
    },
  };
}

/** Rows of both sides are there: each row of either. */
export function between(first: Rows, second: Rows, message: string, how?: How): Point {
  const [left, right] = [choose(first), choose(second)];
  return {
    needs: left.codes ?? right.codes,
    find(acts, context) {
      const sides = [left.of(acts, context), right.of(acts, context)];
      if (sides.some((side) => !side.length)) return [];
      const found = acts.filter((act) => sides.some((side) => side.includes(act)));
      return tell(found, message, context, how);
    },
  };
}

/** Each row that stands beside one of `others` with another code than its own. */
export function beside(rows: Rows, others: Rows, message: string, how?: How): Point {
  const [chosen, company] = [choose(rows), choose(others)];
  return {
    needs: company.codes ?? chosen.codes,
    find(acts, context) {
      const present = company.of(acts, context);
      const against = (act: Act) => present.filter(({ code }) => code !== act.code);
      const found = chosen.of(acts, context).filter((act) => against(act).length);
      return tell(found, message, context, how, (act) => ({ others: against(act) }));
    },
  };
}

/** Each of the rows, when none of the companions is there. */
export function without(rows: Rows, companions: Rows, message: string, how?: How): Point {
  const [chosen, company] = [choose(rows), choose(companions)];
  const group = company.codes?.join('/');
  return {
    needs: chosen.codes,
    find: (acts, context) =>
      company.of(acts, context).length
        ? []
        : tell(chosen.of(acts, context), message, context, how, { group }),
  };
}

/** The rows bill more than `max` units: each of them. */
export function moreThan(max: number, rows: Rows, message: string, how?: Counting): Point {
  const { codes: needs, of } = choose(rows);
  const group = needs?.join('/');
  return {
    needs,
    find(acts, context) {
      const found = of(acts, context);
      const n = how?.count === 'rows' ? found.length : actUnits(found);
      return n > max ? tell(found, message, context, how, { n, group }) : [];
    },
  };
}

/** The rows bill more than `max` units: those past the maximum. */
export function pastThe(max: number, rows: Rows, message: string, how?: Counting): Point {
  const { codes: needs, of } = choose(rows);
  return {
    needs,
    find(acts, context) {
      const found = of(acts, context);
      return how?.count === 'rows'
        ? tell(found.slice(max), message, context, how, { n: found.length })
        : tell(surplus(found, max), message, context, how, { n: actUnits(found) });
    },
  };
}

/** The rows bill more than `max` units: one finding on the first past it, cancelling all past it. */
export function unitCap(max: number, rows: Rows, message: string, how?: How): Point {
  const { codes: needs, of } = choose(rows);
  return {
    needs,
    find(acts, context) {
      const found = of(acts, context);
      const past = surplus(found, max);
      const [finding] = tell(past.slice(0, 1), message, context, how, { n: actUnits(found) });
      if (!finding) return [];
      return [finding.sev === 'error' ? { ...finding, voids: past.map((act) => act.index) } : finding];
    },
  };
}

/** The unit cap of one code for each of those who bill it: operator, assistants, anaesthetist. */
export function unitCapByRole(max: number, code: string, text: string, how?: How): Point {
  const message = `{code} : ${text} — {n} unités mises en compte, ${max} au plus.`;
  return all(
    unitCap(max, where(code, isOwnAct), message, how),
    unitCap(max, where(code, isAssistance), message, how),
    unitCap(max, where(code, isAnaesthesia), message, how),
  );
}

/** More than `max` units are an error on each row; otherwise each row gets the reminder. */
export const limited = (max: number, rows: Rows, message: string, reminder: string) =>
  firstOf(moreThan(max, rows, message), remind(rows, reminder));

/** Once per patient, child or invitation: a reminder on each row, and an error on a code billed twice. */
export function onlyOnce(list: string, reminder: string, duplicate: string): Point {
  return all(
    remind(list, reminder),
    asFound(list, (code) => moreThan(1, code, duplicate)),
  );
}

/** Operative assistance is admitted for some codes of a group only. */
export const assistanceOnly = (rows: Rows, admitted: string, message: string) =>
  flag(carrying('P', except(rows, admitted)), message);

// How points combine

/** Points one after the other. */
export function all(...points: Point[]): Point {
  return {
    needs: points.some((point) => !point.needs) ? null : points.flatMap((point) => point.needs!),
    find: (acts, context) => points.flatMap((point) => point.find(acts, context)),
  };
}

/** Points whose findings come row by row. */
export function rowByRow(...points: Point[]): Point {
  const { needs, find } = all(...points);
  return { needs, find: (acts, context) => find(acts, context).sort((a, b) => a.codeIdx! - b.codeIdx!) };
}

/** The first of the points that has something to report; the others stay silent. */
export function firstOf(...points: Point[]): Point {
  return {
    needs: all(...points).needs,
    find: (acts, context) =>
      points.map((point) => point.find(acts, context)).find((found) => found.length) ?? [],
  };
}

/** The same point for each code, in the order listed. */
export const eachCode = (list: string, make: (code: string) => Point) => all(...codes(list).map(make));

/** The same point for each code, in the order in which the codes appear among the rows. */
export function asFound(list: string, make: (code: string) => Point): Point {
  const points = new Map(codes(list).map((code) => [code, make(code)]));
  return {
    needs: [...points.keys()],
    find: (acts, context) =>
      distinctCodes(acts).flatMap((code) => points.get(code)?.find(acts, context) ?? []),
  };
}

/** Only when one of these rows is there. */
export function when(rows: Rows, check: Point | Check): Point {
  const { codes: needs, of } = choose(rows);
  const point = typeof check === 'function' ? { needs: null, find: check } : check;
  return {
    needs: needs ?? point.needs,
    find: (acts, context) => (of(acts, context).length ? point.find(acts, context) : []),
  };
}

/** Only when none of these rows is there. */
export function unless(rows: Rows, { needs, find }: Point): Point {
  const { of } = choose(rows);
  return { needs, find: (acts, context) => (of(acts, context).length ? [] : find(acts, context)) };
}

// How findings are written

export function tell(
  acts: Act[],
  message: string,
  context: RuleContext,
  { sev = 'error', voids }: How = {},
  naming: Named | ((act: Act) => Named) = {},
): PointFinding[] {
  return acts.map((act) => {
    const named = typeof naming === 'function' ? naming(act) : naming;
    const cancelled = { row: [act], both: [act, ...(named.others ?? [])], all: acts };
    return {
      sev,
      codeIdx: act.index,
      msg: fillMessage(message, act, context, named),
      ...(voids && { voids: cancelled[voids].map(({ index }) => index) }),
    };
  });
}

/** The rows at which the units, added up row by row, pass the maximum. */
function surplus(acts: Act[], max: number): Act[] {
  let units = 0;
  return acts.filter((act) => {
    units += actUnits([act]);
    return units > max;
  });
}
