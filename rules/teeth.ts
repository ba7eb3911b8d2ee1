import { actUnits } from './acts.ts';
import { type Point, tell } from './points.ts';
import { choose, type Rows, where } from './rows.ts';
import type { Act, RuleContext, RuleRow } from './types.ts';

/** Points about acts on one and the same tooth. Numbers are two digits: quadrant, then tooth. */

function toothNumbers({ dent = '' }: RuleRow): string[] {
  return dent.toUpperCase().match(/[0-9A-Z]+/g) ?? [];
}

/** Rows of a template carry no tooth: what cannot be checked is said instead. */
export const onTemplate = (_: Act, { toothKnown }: RuleContext) => toothKnown === false;
export const onInvoice = (_: Act, { toothKnown }: RuleContext) => toothKnown !== false;
export const withoutTooth = (rows: Rows) => where(rows, (act) => !toothNumbers(act).length);

/** One tooth has more than `max` units (or rows) of the code: each row on it. {n} is the number of those rows. */
export function perTooth(max: number, code: string, message: string, count?: 'rows'): Point {
  return {
    needs: [code],
    find(acts, context) {
      const rows = choose(code).of(acts, context);
      const teeth = [...new Set(rows.flatMap(toothNumbers))].sort((a, b) => Number(a) - Number(b));
      return teeth.flatMap((tooth) => {
        const onTooth = rows.filter((act) => toothNumbers(act).includes(tooth));
        const billed = count === 'rows' ? onTooth.length : actUnits(onTooth);
        return billed > max ? tell(onTooth, message, context, {}, { n: onTooth.length, tooth }) : [];
      });
    },
  };
}

/** Each row of the code: an error naming its teeth of the wrong kind, or else the reminder. */
export function barredTeeth(code: string, wrong: RegExp, message: string, reminder: string): Point {
  return {
    needs: [code],
    find: (acts, context) =>
      choose(code)
        .of(acts, context)
        .flatMap((act) => {
          const teeth = toothNumbers(act).filter((tooth) => wrong.test(tooth));
          return teeth.length
            ? tell([act], message, context, {}, { teeth: teeth.join(', ') })
            : tell([act], reminder, context, { sev: 'info' });
        }),
  };
}

/** Acts of the two kinds may not fall on one tooth. */
export function notOnSameTooth(first: Rows, second: Rows, text: string, ref: string): Point {
  const [left, right] = [choose(first), choose(second)];
  return {
    needs: left.codes ?? right.codes,
    find(acts, context) {
      const [ones, others] = [left.of(acts, context), right.of(acts, context)];
      const pairs = ones.flatMap((one) =>
        others.filter((other) => other !== one).map((other) => [one, other]),
      );
      if (!pairs.length) return [];
      if (context.toothKnown === false) {
        return tell(
          [...new Set([...ones, ...others])],
          `{code} : ${text} sur une même dent (${ref}) — le template ne précise pas la dent, à respecter à la facturation.`,
          context,
          { sev: 'warning' },
        );
      }
      const toothless = new Set(pairs.flat().filter((act) => !toothNumbers(act).length));
      const sharing = new Set(pairs.filter(([one, other]) => shareTooth(one!, other!)).flat());
      return [
        ...tell(
          [...toothless],
          `Champ imprimable manquant (Dent) : {code} — nécessaire pour contrôler ${text} (${ref}).`,
          context,
        ),
        ...tell([...sharing], `{code} : ${text} sur la même dent (${ref}).`, context),
      ];
    },
  };
}

function shareTooth(one: RuleRow, other: RuleRow): boolean {
  const teeth = toothNumbers(other);
  return toothNumbers(one).some((tooth) => teeth.includes(tooth));
}
