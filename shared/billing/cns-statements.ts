import type { Cents } from '../money.ts';

/** The two kinds of statement for the CNS, each with the payers whose invoices it lists. */
export const statementPayerKinds = {
  tp: { name: 'Tiers payant', payerIds: [1, 2] },
  tp_ad: { name: 'Tiers payant action directe', payerIds: [3, 4] },
};
export type StatementKind = keyof typeof statementPayerKinds;

/** One invoice of a statement. A payer without invoices on it has one row without an invoice. */
export interface CnsStatementLine {
  cns_invoice_id: number;
  cns_other_payer_type: StatementKind;
  cns_invoice_from_at: string;
  cns_invoice_to_at: string;
  cns_other_payer_id: number;
  cns_short_name: string | null;
  invoice_id: number | null;
  invoice_custom_number: string | null;
  invoice_paid_by_cns_at: string | null;
  invoice_total_amount: Cents | null;
  invoice_payment_method: string | null;
  /**
   * What the CNS doesn't know from its paper: the invoice was deleted, paid directly or handed to another payer, or its acts
   * were corrected.
   */
  invoice_change: 'left' | 'corrected' | null;
  patient_matricule: number | null;
  patient_name: string | null;
  patient_maiden_name: string | null;
  patient_surname: string | null;
}

export interface CnsStatement {
  id: number;
  kind: StatementKind;
  from: string;
  to: string;
  /** What the statement claims. */
  invoices: CnsStatementLine[];
  total: Cents;
  /** What it claimed when the CNS got it. */
  left: CnsStatementLine[];
}

/** Groups the rows by statement, the latest period first. */
export function statementsOf(lines: readonly CnsStatementLine[]): CnsStatement[] {
  const statements = new Map<number, CnsStatement>();
  for (const line of lines) {
    const {
      cns_invoice_id: id,
      cns_other_payer_type: kind,
      cns_invoice_from_at: from,
      cns_invoice_to_at: to,
    } = line;
    const statement = statements.get(id) ?? { id, kind, from, to, invoices: [], total: 0, left: [] };
    statements.set(id, statement);
    if (!line.invoice_id) continue;
    if (line.invoice_change === 'left') {
      statement.left.push(line);
      continue;
    }
    statement.invoices.push(line);
    statement.total += line.invoice_total_amount ?? 0;
  }
  return [...statements.values()].sort((a, b) => b.to.localeCompare(a.to) || a.id - b.id);
}
