import { dayOfMoment } from '../../dates.ts';
import { type Cents, cents, dividedBy, times } from '../../money.ts';

/** A line of an invoice to an organisation. Unlike elsewhere, the stored amounts are euros. */
export interface CustomInvoiceItem {
  date: string;
  quantity: number;
  unitPrice: number;
  amount: number;
}

export interface CustomInvoice {
  id: number;
  recipient_id: number;
  bank_account_id: number | null;
  invoice_number: number;
  issue_date: string;
  intro_text: string;
  quantity_header: string;
  unit_price_header: string;
  /** `CustomInvoiceItem`s as JSON. */
  items: string;
  total_amount: number;
  paid_at: string | null;
  created_at: string;
  recipient_name: string;
  recipient_address: string;
}

export const customInvoiceDefaults = {
  intro_text: "Pour la garde d'astreinte je vous charge le montant d'indemnisation ci-dessous.",
  quantity_header: 'Quantité',
  unit_price_header: 'Prix unitaire en Euro',
};

/** The sum of quantity times price, rounded once: it may differ by a cent from the sum of the printed lines. */
export const customTotal = (items: readonly Pick<CustomInvoiceItem, 'quantity' | 'unitPrice'>[]): Cents =>
  dividedBy(
    items.reduce((sum, { quantity, unitPrice }) => sum + times(cents(unitPrice), quantity, 100), 0),
    100,
  );

/** How many of them were paid within these days, and their sum. */
export function customPaidWithin(
  invoices: readonly Pick<CustomInvoice, 'paid_at' | 'total_amount'>[],
  from: string,
  to: string,
): { count: number; sum: Cents } {
  const paid = invoices.filter(({ paid_at }) => {
    const day = paid_at && dayOfMoment(paid_at);
    return day && from <= day && day <= to;
  });
  return { count: paid.length, sum: paid.reduce((sum, { total_amount }) => sum + cents(total_amount), 0) };
}

export const customNumber = ({ invoice_number }: CustomInvoice): string => `PRO-${invoice_number}`;

/** An account's short name and details on one line; empty for an account that was never filled in. */
export const bankAccountLabel = ({
  short,
  details,
}: {
  short?: string | null;
  details?: string | null;
}): string =>
  [short ?? '', ...(details ?? '').split('\n')]
    .map((part) => part.trim())
    .filter(Boolean)
    .join(' — ');
