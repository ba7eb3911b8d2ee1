import { z } from 'zod';
import type { RepeatRule } from './task.ts';

/** What a user can choose; the back end adds the rest of the rule. */
export const repeatInput = z.object({
  n: z.number().int().min(1).max(99),
  unit: z.enum(['day', 'week', 'month', 'year']),
  /** Of the rule that a task had before. */
  day: z.number().int().min(1).max(31).optional(),
});

/**
 * Moves a time on by whole steps of a rule, in local time: nine o'clock stays nine o'clock when the clocks change, and
 * the 31st becomes the last day of a shorter month.
 */
export function moveByRule(at: string, rule: RepeatRule, steps = 1): string {
  const from = new Date(at);
  const by = rule.n * steps;
  if (rule.unit === 'day' || rule.unit === 'week') {
    from.setDate(from.getDate() + by * (rule.unit === 'week' ? 7 : 1));
    return from.toISOString();
  }
  const day = rule.day ?? from.getDate();
  from.setDate(1);
  from.setMonth(from.getMonth() + by * (rule.unit === 'year' ? 12 : 1));
  const lastDay = new Date(from.getFullYear(), from.getMonth() + 1, 0).getDate();
  from.setDate(Math.min(day, lastDay));
  return from.toISOString();
}

/** Anchors a rule on a time. On the last day of February, a rule for the 31st stays one. */
export function withDay({ n, unit, day = 0 }: RepeatRule, showAt: string): RepeatRule {
  const at = new Date(showAt);
  const shown = at.getDate();
  const isLast = new Date(at.getFullYear(), at.getMonth(), shown + 1).getDate() === 1;
  return { n, unit, day: isLast ? Math.max(day, shown) : shown };
}
