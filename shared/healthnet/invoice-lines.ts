import { blankCodeLine, type CnsCodeLine } from '../billing/act-line.ts';
import { type Cents, cents, euros, times } from '../money.ts';
import { type ActPrices, actAmountAtDate } from './amounts.ts';
import type { HealthNetConfig } from './config.ts';
import { sessionsOn } from './course-state.ts';
import type { HealthNetSession, OrdonnanceRecord } from './records.ts';

/** What a patient pays himself: a service of the practice's own, or an act. */
export interface PrivateService {
  code: string;
  desc: string;
  count: number;
  /** Of one, in euros as typed. */
  price: string;
}

/** A chosen service on a classic invoice. It settles the session of that act that was held on the day. */
export function lineOfService(
  { code, desc, count, price }: PrivateService,
  day: string,
  courses: readonly OrdonnanceRecord[],
): CnsCodeLine {
  const held = sessionsOn(courses, day).find(
    ({ acte, memoId, privateInvoiceId }) => acte === code && !memoId && !privateInvoiceId,
  );
  return lineOf(code, desc, day, cents(price), count, held);
}

/** A session that the CNS doesn't cover, at its whole price. */
export function lineOfSession(
  session: HealthNetSession,
  { labels }: HealthNetConfig,
  prices: ActPrices,
): CnsCodeLine {
  const { acte, date, isIndemnity, amount } = session;
  const price = isIndemnity ? cents(amount) : (actAmountAtDate(acte, date, prices) ?? 0);
  const desc = labels[isIndemnity ? 'indemnities' : 'acts'][acte] ?? acte;
  return lineOf(acte, desc, date, price, 1, session);
}

const lineOf = (
  code: string,
  desc: string,
  dateOfService: string,
  price: Cents,
  count: number,
  session: HealthNetSession | undefined,
): CnsCodeLine => ({
  ...blankCodeLine(String(count)),
  ...{ code, desc, dateOfService, baseTarif: price, tarif: euros(times(price, count)) },
  sources: session && [{ kind: 'healthnetSession', id: session.id, created_at: null }],
});
