import { distinctCodes, MAJORATION_SUFFIXES } from './acts.ts';
import { establishmentLabel, specialtyLabel } from './practice.ts';
import type { Act, RuleContext } from './types.ts';

/** "a, b et c" */
export function joinFrench(texts: string[]): string {
  return texts.length < 2 ? texts.join('') : `${texts.slice(0, -1).join(', ')} et ${texts.at(-1)}`;
}

/** "12 jours", "18 mois", "3,5 ans" */
export function formatAge(years: number | null | undefined): string {
  if (!isAge(years)) return '';
  if (years >= 2) return `${String(Math.round(years * 10) / 10).replace('.', ',')} ans`;
  const days = Math.round(years * 365);
  return days < 60 ? `${days} jour${days > 1 ? 's' : ''}` : `${Math.round(years * 12)} mois`;
}

export function isAge(years: number | null | undefined): years is number {
  return typeof years === 'number' && !Number.isNaN(years);
}

/** What a message may name between braces. */
export interface Named {
  /** Units or rows counted. */
  n?: number;
  /** The codes that a point speaks of, as "A/B/C". */
  group?: string;
  /** The acts that a row stands beside: {other} names the first, {others} all their codes. */
  others?: Act[];
  /** Words of the act's label. */
  wording?: string;
  tooth?: string;
  teeth?: string;
}

export function fillMessage(template: string, act: Act, context: RuleContext, named: Named): string {
  const values: Record<string, () => string | number | undefined> = {
    code: () => act.code,
    suffixes: () => act.suffixes.join(''),
    majorations: () => act.suffixes.filter((letter) => MAJORATION_SUFFIXES.includes(letter)).join(', '),
    age: () => formatAge(context.age),
    specialty: () => specialtyLabel(context.specialty),
    establishment: () => establishmentLabel(context.establishment),
    n: () => named.n,
    group: () => named.group,
    other: () => named.others?.[0]?.code,
    others: () => named.others && distinctCodes(named.others).join(', '),
    wording: () => named.wording,
    tooth: () => named.tooth,
    teeth: () => named.teeth,
  };
  return template.replace(/\{(\w+)\}/g, (place, name: string) => {
    const value = values[name]?.();
    if (value === undefined) throw new Error(`Nothing to put at ${place} in: ${template}`);
    return String(value);
  });
}
