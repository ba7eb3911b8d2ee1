import { actUnits, distinctCodes, isAnaesthesia, isAssistance, isOwnAct } from './acts.ts';
import { codes } from './codes.ts';
import { carrying, choose, except, type Rows, where } from './rows.ts';
import type { Act, Finding, RuleContext, Severity } from './types.ts';
import { fillMessage, type Named } from './wording.ts';

/** The building block of rules: which rows it applies to, under which condition, and with which message. */
export interface Point {
  /** Codes without which the point reports nothing; null when that depends on the acts themselves. */
  needs: string[] | null;
  find: Check;
}

/** Some rules take a function of their own in place of points. */
export type Check = (acts: Act[], context: RuleContext) => PointFinding[];
export type PointFinding = Omit<Finding, 'ruleId'> & { ruleId?: string };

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

function about(rows: Rows, report: (found: Act[], context: RuleContext) => PointFinding[]): Point {
  const { codes: needs, of } = choose(rows);
  return { needs, find: (acts, context) => report(of(acts, context), context) };
}

/** {group} in a message. */
const groupOf = (rows: Rows) => choose(rows).codes?.join('/');

/** Each of the rows, whatever stands beside it. */
export const flag = (rows: Rows, message: string, how?: How) =>
  about(rows, (found, context) => tell(found, message, context, how));

/** A condition that the act rows cannot show. */
export const remind = (rows: Rows, message: string) => flag(rows, message, { sev: 'info' });

/** Operative assistance is admitted for some codes of a group only. */
export const assistanceOnly = (rows: Rows, admitted: string, message: string) =>
  flag(carrying('P', except(rows, admitted)), message);

/** Each of the rows whose label holds certain words, which the message quotes as {wording}. */
export const quoting = (rows: Rows, wordingOf: (act: Act) => string | null, message: string, how?: How) =>
  about(rows, (found, context) =>
    found.flatMap((act) => {
      const wording = wordingOf(act);
      return wording ? tell([act], message, context, how, { wording }) : [];
    }),
  );

/** The rows hold two or more different codes: each of them. */
export function among(rows: Rows, message: string, how?: How): Point {
  const group = groupOf(rows);
  return about(rows, (found, context) =>
    distinctCodes(found).length > 1 ? tell(found, message, context, how, { group }) : [],
  );
}

/** The rows bill more than `max` units: each of them. */
export function moreThan(max: number, rows: Rows, message: string, how?: Counting): Point {
  const group = groupOf(rows);
  return about(rows, (found, context) => {
    const n = how?.count === 'rows' ? found.length : actUnits(found);
    return n > max ? tell(found, message, context, how, { n, group }) : [];
  });
}

/** The rows bill more than `max` units: those past the maximum. */
export const pastThe = (max: number, rows: Rows, message: string, how?: Counting) =>
  about(rows, (found, context) =>
    how?.count === 'rows'
      ? tell(found.slice(max), message, context, how, { n: found.length })
      : tell(surplus(found, max), message, context, how, { n: actUnits(found) }),
  );

/** The rows bill more than `max` units: one finding on the first past it; an error cancels all past it. */
export const unitCap = (max: number, rows: Rows, message: string, how?: How) =>
  about(rows, (found, context) => {
    const past = surplus(found, max);
    const voids = past.map(({ index }) => index);
    return tell(past.slice(0, 1), message, context, how, { n: actUnits(found) }).map((finding) =>
      finding.sev === 'error' ? { ...finding, voids } : finding,
    );
  });

/** The unit cap of one code for each of those who bill it: operator, assistants, anaesthetist. */
export function unitCapByRole(max: number, code: Rows, text: string, how?: How): Point {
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

/** Uses the first point that has findings, and skips the others. */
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
