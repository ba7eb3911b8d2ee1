/*
 * Reports where the share paid for a suffix falls below its minimum. Each check gathers the rows
 * billed with its letter, P, A or L, and applies a percentage to their coefficients. For P and A
 * the sum is compared with one threshold. For the dentist's L, acts are first judged one by one,
 * and with several of them the message gives the outcome for one injection and for one per act.
 * The findings are informational.
 */
import { actUnits, isDental, isSupplementCode, isTechnicalAct } from '../acts.ts';
import { type Check, type PointFinding, tell } from '../points.ts';
import type { Act, RuleContext, RuleRow } from '../types.ts';

/** Assistance and anaesthesia are paid as a share of the coefficients, with a minimum. */

const billed = (acts: Act[], letter: string) =>
  acts.filter((act) => act.suffixes.includes(letter) && act.info?.c != null);
const named = (acts: Act[], letter: string) => acts.map(({ code }) => code + letter).join(', ');
/**
 * The assertions hold for rows that come from billed, which drops those without a coefficient. A
 * coefficient of 0 stays in.
 */
const sumOf = (acts: Act[]) => acts.reduce((sum, act) => sum + act.info!.c!, 0);

export const assistanceMinimum: Check = (acts, context) => {
  const assisted = billed(acts, 'P');
  // A single act that isn't dental brings the minimum to 7.75. With no assisted act every is true
  // and the share is 0, but the slice below is then empty, so nothing is reported.
  const minimum = assisted.every(isDental) ? 7.85 : 7.75;
  // Coefficients 10 and 12 give 22 × 0.3 = 6.60, below 7.75, and the finding goes on the first
  // assisted row alone.
  const share = sumOf(assisted) * 0.3;
  const message = `Assistance opératoire (${named(assisted, 'P')}) : coef effectif ${share.toFixed(2)} < ${minimum} → tarif global calculé au minimum (Art. 11, somme des coef).`;
  return tell(share < minimum ? assisted.slice(0, 1) : [], message, context, { sev: 'info' });
};

export const anaesthesiaMinimum: Check = (acts, context) => {
  const anaesthetised = billed(acts, 'A');
  // A sum of 40 gives 18.00 and a finding; a sum of 50 gives 22.50 and none.
  const share = sumOf(anaesthetised) * 0.45;
  const message = `Anesthésie (${named(anaesthetised, 'A')}) : coef effectif ${share.toFixed(2)} < 21,65 → tarif global calculé au minimum (Art. 12, somme des coef).`;
  return tell(share < 21.65 ? anaesthetised.slice(0, 1) : [], message, context, { sev: 'info' });
};

/** Coefficients of DS20 and DS21, below which the dentist's local and regional anaesthesia is not paid. */
const [LOCAL_MINIMUM, REGIONAL_MINIMUM] = [2.18, 3.64];

export function dentalAnaesthesiaMinimum(acts: Act[], context: RuleContext): PointFinding[] {
  // DS20 and DS21 are left out because their own coefficients are the minimums compared with
  // below.
  const concerned = billed(acts, 'L').filter(
    (act) =>
      isDental(act) && isTechnicalAct(act) && !isSupplementCode(act) && !['DS20', 'DS21'].includes(act.code),
  );
  const majoration = (row: RuleRow) => row.info!.c! * 0.15;
  const low = concerned.filter((act) => majoration(act) < LOCAL_MINIMUM);
  // Contains every act of low, as its threshold is higher, so equal lengths further down mean the
  // same acts. A coefficient of 14 gives 2.10 and is in both lists, 20 gives 3.00 and is in this
  // one alone, 25 gives 3.75 and is in neither.
  const regionalLow = concerned.filter((act) => majoration(act) < REGIONAL_MINIMUM);
  // Acts that fall short of the regional minimum alone cause no finding.
  if (!low.length) return [];
  // With a single unit, one injection or one per act comes to the same, so the short message is
  // enough.
  if (actUnits(concerned) === 1) {
    const message = `{code}L : majoration 15% = ${majoration(low[0]!).toFixed(2)} < coef DS20 (2,18) — tarif L calculé au minimum DS20 (Art. 12 médecin-dentiste). Si anesthésie régionale par injection, minimum DS21 (3,64).`;
    return tell(low, message, context, { sev: 'info' });
  }
  // Weighted by units: coefficient 10 counted twice and 5 once give 25 × 0.15 = 3.75.
  const total = concerned.reduce((sum, act) => sum + act.info!.c! * actUnits([act]), 0) * 0.15;
  const perAct =
    regionalLow.length === low.length
      ? `minimum DS20, DS21 en anesthésie régionale, pour ${named(low, 'L')}`
      : `minimum DS20 pour ${named(low, 'L')} ; en anesthésie régionale, DS21 pour ${named(regionalLow, 'L')}`;
  const message = `Anesthésie locale ou régionale (${named(concerned, 'L')}) : la majoration de 15% ne peut être inférieure à DS20 (2,18), ou à DS21 (3,64) en anesthésie régionale, et ce minimum vaut pour chaque anesthésie, pas pour chaque acte (Art. 12 médecin-dentiste). Une seule injection pour ces actes : 15% de la somme des coefficients = ${total.toFixed(2)}${besideMinimums(total)}. Une injection par acte : ${perAct}.`;
  // One finding for the whole group, on the first act concerned, which need not be a low one.
  return tell(concerned.slice(0, 1), message, context, { sev: 'info' });
}

function besideMinimums(total: number): string {
  // The lower threshold must be tested first. A total of 2.10 takes this branch, 3.00 the next,
  // and exactly 3.64 is already above both.
  if (total < LOCAL_MINIMUM) return ' — minimum DS20 (2,18), DS21 (3,64) en anesthésie régionale';
  if (total < REGIONAL_MINIMUM)
    return ' — pas de minimum en anesthésie locale, DS21 (3,64) en anesthésie régionale';
  return ', au-dessus des deux minima';
}
