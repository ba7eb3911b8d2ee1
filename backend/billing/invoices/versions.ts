import { paymentColumns } from '#shared/billing/payments.ts';
import { asArray, asObject, parseJson } from '#shared/json.ts';

type Row = Record<string, string | number | Buffer | null>;

/** Where these differ, a payment of one version may be none of the other's. */
const debt = ['is_pid', 'total_amount', 'cns_amount', 'other_payer_id'];

/**
 * Two databases of a doctor have each changed an invoice. Returns the payments that the later version lacks of the
 * earlier one, unless they were taken back since. Null if a payment contradicts the later version.
 */
export function paidOnlyIn(earlier: Row, later: Row): Row | null {
  const added: Row = {};
  const take = (columns: readonly string[]) => {
    for (const column of columns) if (column in later) added[column] = earlier[column] ?? null;
  };
  const [before, since] = [changesOf(earlier), changesOf(later)];
  const onlyBefore = before.filter((change) => !since.includes(change));
  const onlySince = since.filter((change) => !before.includes(change));
  const isSameDebt = debt.every((column) => earlier[column] === later[column]);
  for (const [part, { amount, paidAt, method, account }] of Object.entries(paymentColumns)) {
    const own = [paidAt, account, ...(method ? [amount, method] : [])];
    const [there, here] = [earlier[paidAt], later[paidAt]];
    const takenBack = (changes: string[]) => changes.flatMap((change) => returnOf(change, part) ?? []);
    if (!there) {
      if (here && takenBack(onlyBefore).includes(String(here))) take(own);
    } else if (here) {
      if (earlier[amount] !== later[amount]) return null;
    } else if (!takenBack(onlySince).length) {
      const isRest = part === 'second';
      const paid = Number(earlier[amount]) + Number(added.patient_amount ?? later.patient_amount);
      if (!isSameDebt || (isRest && paid > Number(later.total_amount))) return null;
      take(own);
    }
  }
  if (onlyBefore.length && 'changes_history' in later) {
    const timeOf = (change: string) => String(asObject(parseJson(change)).changed_at);
    const all = [...since, ...onlyBefore].sort((one, other) => timeOf(one).localeCompare(timeOf(other)));
    added.changes_history = `[${all.join()}]`;
  }
  return added;
}

const changesOf = ({ changes_history }: Row): string[] =>
  asArray(parseJson(changes_history as string | null)).map((change) => JSON.stringify(change));

/** When the payment was made that a change took back, if it is one of this kind. */
function returnOf(change: string, part: string): string | undefined {
  const { field, new_value, old_value } = asObject(parseJson(change));
  const isOfPart = field === (part === 'cns' ? 'paid_by_cns' : 'paid_by_patient');
  return isOfPart && new_value === null ? String(asObject(old_value).paid_at) : undefined;
}
