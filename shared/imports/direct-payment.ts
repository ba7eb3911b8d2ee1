import type { CnsCodeLine } from '../billing/act-line.ts';
import { writeDirectPaymentData } from '../billing/invoices/invoice-data.ts';
import { directPaymentShares, type InvoiceShares } from '../billing/payments.ts';
import { type Cents, euros } from '../money.ts';

/** An act with what the CNS and the patient pay of it. */
export interface SharedLine extends CnsCodeLine {
  cents: Cents;
  cnsCents: Cents;
  patientCents: Cents;
}

/** The patient pays the first acts, as far as his share goes. */
export function shareActs(
  acts: readonly (CnsCodeLine & { cents: Cents })[],
  patientShare: Cents,
): SharedLine[] {
  let open = patientShare;
  return acts.map((act) => {
    const patientCents = Math.max(0, Math.min(act.cents, open));
    open -= patientCents;
    return { ...act, patientCents, cnsCents: act.cents - patientCents };
  });
}

/** The stored form of a direct payment of another program. Without totals, they are those of its acts. */
export function importedDirectPayment(
  lines: readonly SharedLine[],
  {
    day,
    simulation = '',
    memoire = '',
    ...totals
  }: {
    day: string;
    /** The identifiers of the CNS's answer and of the fee note. */
    simulation?: string | undefined;
    memoire?: string | undefined;
    cnsCents?: Cents;
    patientCents?: Cents;
  },
): { data: string; shares: InvoiceShares } {
  const sumOf = (key: 'cnsCents' | 'patientCents') =>
    totals[key] ?? lines.reduce((total, line) => total + line[key], 0);
  const total = {
    ...{ identifiantReponseSimulation: simulation, matricule: '', anomalies: [] },
    idMemoireHonoraire: memoire,
    totalPartStatutaire: euros(sumOf('cnsCents'), '.'),
    totalParticipationPersonelle: euros(sumOf('patientCents'), '.'),
    dateEtablissementMemoireHonoraire: day,
  };
  const answers = lines.map((line) => ({
    identifiantPrestation: line.uuid,
    nombreActeRembourse: line.number,
    partStatutaire: euros(line.cnsCents, '.'),
    participationPersonelle: euros(line.patientCents, '.'),
    montantOpposable: euros(line.cents, '.'),
    anomalies: [],
  }));
  return {
    data: writeDirectPaymentData(lines, { total, lines: answers }),
    shares: directPaymentShares(total),
  };
}
