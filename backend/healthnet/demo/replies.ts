/*
 * Makes up the reply that fits a demo course's status. The status picks a reason, and whether
 * there is one decides everything else: with a reason nothing is authorised and there is no title,
 * without one all acts are granted in full.
 */
import { addDays } from '#shared/dates.ts';
import type { PrescribedAct } from '#shared/healthnet/config.ts';
import type { CourseStatus, HealthNetAnomaly, HealthNetReply } from '#shared/healthnet/records.ts';

/**
 * A status without an entry here counts as accepted, unless decisionOn returns null for it first.
 */
const reasons: Partial<Record<CourseStatus, HealthNetAnomaly>> = {
  sus: { type: 'suspension', code: 'CDA7', motif: 'Exemple : en attente d’un avis médical' },
  ko: { type: 'refus', code: 'CDA1', motif: 'Exemple : pathologie non prise en charge' },
};

/** What the CNS has answered to a request that is in this state today. */
export function decisionOn(
  acts: readonly PrescribedAct[],
  status: CourseStatus,
  date: string,
  id: number,
): HealthNetReply | null {
  if (status === 'draft' || status === 'sent') return null;
  // A closed course is a refused one that was put away, so it shares the reason of 'ko'.
  const reason = reasons[status === 'closed' ? 'ko' : status];
  const day = addDays(date, 1);
  // For 2030-03-05 and id 7 the title is DIE203003051007.
  return {
    decision: reason ? (status === 'sus' ? 'SUS' : 'REF') : 'ACC',
    titre: reason ? '' : `DIE${date.replaceAll('-', '')}${1000 + id}`,
    entryDate: day,
    sentDate: day,
    decisionDate: day,
    validFrom: reason ? null : date,
    validTo: reason ? null : addDays(date, 365),
    taux: reason ? 0 : 88,
    anomalies: reason ? [reason] : [],
    lines: acts.map(({ code, count }, index) => ({
      reference: String(index + 1),
      code,
      requested: count,
      authorized: reason ? 0 : count,
      taux: reason ? 0 : 88,
      accident: false,
      anomalies: [],
    })),
    reference: `D${id}-1`,
  };
}
