import { asObject } from '../json.ts';
import type { CnsCodeLine } from './act-line.ts';

/**
 * What the CNS takes of a memoire's line. An empty field is valid, because the memoire has a default for it. The entry
 * and the deposit apply the same rules, so that nothing is found wrong after the invoice is written.
 */
const rules = {
  dent: { names: ['dent'], admits: /^.{0,3}$/s, single: true },
  face: { names: ['face'], admits: /^.{0,6}$/s },
  suffix: { names: ['suffixes', 'suffix'], admits: /^.{0,3}$/s },
  prefix: { names: ['prefixes', 'prefix'], admits: /^.{0,3}$/s },
  numeroSeance: { names: ['numeroSeance'], admits: /^.$/ },
  number: { names: ['number'], admits: /^0*[1-9]\d?$/ },
  executant: { names: ['identifiantExecutant', 'codeExecutant'], admits: /^\d{8}$/ },
  lieuExecution: { names: ['lieuExecution'], admits: /^(0[125-9]|[1-5]\d|60)$/ },
  code: { names: ['code'], admits: /^.{0,10}$/s },
  libelle: { names: ['libelle', 'description', 'desc'], admits: /^.{0,1600}$/s },
} satisfies Record<string, { names: string[]; admits: RegExp; single?: boolean }>;

export type LineRule = keyof typeof rules;

/** The values of a line that the CNS would refuse, by the rule that they break. */
export const checkMemoireLine = (line: CnsCodeLine): { rule: LineRule; value: string }[] =>
  (Object.keys(rules) as LineRule[]).flatMap((rule) =>
    valuesBreaking(rule, line).map((value) => ({ rule, value })),
  );

export const breaksRule = (rule: LineRule, line: CnsCodeLine): boolean =>
  valuesBreaking(rule, line).length > 0;

function valuesBreaking(rule: LineRule, line: CnsCodeLine): string[] {
  const { names, admits, single }: { names: string[]; admits: RegExp; single?: boolean } = rules[rule];
  const values = valuesOf(line, ...names);
  return (single && values.length ? [values.join(', ')] : values).filter((value) => !admits.test(value));
}

/** The values of a line's field under the first of these names that has any. Older lines have more fields, and lists. */
export function valuesOf(line: CnsCodeLine, ...names: string[]): string[] {
  const lists = names.map((name) =>
    [asObject(line)[name]].flat().flatMap((value) => String(value ?? '').trim() || []),
  );
  return lists.find((values) => values.length) ?? [];
}

const PRINTED_LINE_LENGTH = 150;

/** The CNS prints one line of medical text and cuts the rest. A capital is about a third wider. */
export const fitsPrintedLine = (text: string): boolean =>
  text.length + (text.match(/\p{Lu}/gu)?.length ?? 0) / 3 <= PRINTED_LINE_LENGTH;
