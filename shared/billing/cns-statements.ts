import type { Cents } from '../money.ts';

/** The two kinds of statement for the CNS, each with the payers whose invoices it lists. */
export const statementPayerKinds = {
  tp: { name: 'Tiers payant', payerIds: [1, 2] },
  tp_ad: { name: 'Tiers payant action directe', payerIds: [3, 4] },
};
export type StatementKind = keyof typeof statementPayerKinds;

/** One invoice of a statement. A payer without invoices in the period has one row without an invoice. */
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
  /** 1: it joined the period after the statement was made, so it must be claimed anew. */
  invoice_joined_later: number;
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
  invoices: CnsStatementLine[];
  total: Cents;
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
    const statement = statements.get(id) ?? { id, kind, from, to, invoices: [], total: 0 };
    statements.set(id, statement);
    if (line.invoice_id) statement.invoices.push(line);
    statement.total += line.invoice_total_amount ?? 0;
  }
  return [...statements.values()].sort((a, b) => b.to.localeCompare(a.to) || a.id - b.id);
}
