import { carries, isAssistance } from './acts.ts';
import { codes } from './codes.ts';
import type { Act, RuleContext, RuleRow } from './types.ts';

/** The rows that a rule applies to: by code ("GPD13 2M01-2M15"), by kind of act, or a selection from either. */
export type Rows = string | Test | Choice;

type Test = (act: Act, context: RuleContext) => boolean;
interface Choice {
  /** The codes among which it chooses; null when any code may qualify. */
  codes: string[] | null;
  of: (acts: Act[], context: RuleContext) => Act[];
}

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

/** For `where`: true if some other row, of any code, passes the test. */
export const besideAnother =
  (test: (row: RuleRow) => boolean): Test =>
  ({ index }, { rows }) =>
    rows.some((row, at) => at !== index && test(row));

export const anyAct = () => true;
export const carrying = (letters: string, rows: Rows = anyAct) => where(rows, (act) => carries(act, letters));
export const withoutAssistance = (rows: Rows) => where(rows, (act) => !isAssistance(act));
