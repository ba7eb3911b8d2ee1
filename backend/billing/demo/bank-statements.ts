/*
 * Writes a bank statement as CSV text for the demo. Open invoices and fee notes that fall to the
 * given bank each get a patient's way of filling in a transfer, two unrelated lines follow, and
 * the bank's layout turns each line into columns.
 */
import Papa from 'papaparse';
import { type Bank, banks } from '#shared/billing/bank/banks.ts';
import type { ReconciliationCandidate } from '#shared/billing/bank/matching.ts';
import { addDays, localDay, printedDay } from '#shared/dates.ts';
import { type Cents, euros } from '#shared/money.ts';
import { type Database, sql } from '../../core/database.ts';
import { noteDebts } from '../accounts/fee-notes.ts';
import { isCounted } from '../accounts/period.ts';
import { candidatesAmong } from '../bank/candidates.ts';

/** A statement in a bank's format that pays some of the demo's open invoices. Each bank pays other ones. */
export function sampleBankStatement(db: Database, bank: Bank): string {
  // The remainder of the id shares the invoices out, so no two banks pay the same one: with three
  // banks, id 100 goes to the bank at index 1.
  const ids = sql`(SELECT id FROM invoices AS item
    WHERE is_pid = 0 AND cns_amount = 0 AND paid_by_patient_at IS NULL AND mail_at < date('now', '-7 days')
      AND ${isCounted} AND id % ${banks.length} = ${banks.indexOf(bank)}
    ORDER BY id DESC LIMIT ${habits.length})`;
  // The minus makes the negative id of a fee note positive first, since -7 % 3 is -1 in JavaScript
  // and would match no bank.
  const notes = noteDebts(db, localDay()).filter(
    ({ invoiceId, paidAt }) => !paidAt && -invoiceId % banks.length === banks.indexOf(bank),
  );
  // Notes only fill the places that invoices leave. The cut also keeps habits[index] defined
  // below.
  const owed = [...candidatesAmong(db, ids), ...notes].slice(0, habits.length);
  // The habit is spread last, so its amount replaces the full one: of 6000 cents, the fourth payer
  // sends 5900.
  const credits = owed.map((invoice, index) => ({
    payer: `${invoice.surname.toUpperCase()} ${invoice.firstName}`,
    amount: invoice.amountCents,
    ...habits[index]!(invoice),
  }));
  const { delimiter, header, fieldsOf } = layouts[bank];
  // Dates run from yesterday to five days ago, then start again at yesterday.
  const rows = [...credits, ...otherLines].map((line, index) =>
    fieldsOf(line, printedDay(addDays(localDay(), -1 - (index % 5)))),
  );
  // Papa quotes a field that contains the delimiter, such as the message with a comma in the POST
  // layout.
  return Papa.unparse([header, ...rows], { delimiter });
}

interface Line {
  payer: string;
  message: string;
  amount: Cents;
}

/** How patients fill in a transfer: most quote the invoice, one pays too little, one says nothing useful. */
const habits: ((invoice: ReconciliationCandidate) => { message: string; amount?: Cents })[] = [
  (invoice) => ({ message: `Facture ${numberOf(invoice)}` }),
  (invoice) => ({ message: `Rechnung Nr. ${numberOf(invoice)}` }),
  (invoice) => ({ message: `Mémoire ${numberOf(invoice)}, avec nos remerciements` }),
  (invoice) => ({ message: `Facture ${numberOf(invoice)}`, amount: invoice.amountCents - 100 }),
  ({ matricule }) => ({ message: `Consultation ${matricule}` }),
  () => ({ message: 'Honoraires' }),
];

/** A fee note has a negative id, and a number of its own. */
const numberOf = ({ invoiceId, number }: ReconciliationCandidate) => (invoiceId < 0 ? number : invoiceId);

const otherLines: Line[] = [
  { payer: 'Papeterie du Parc', message: 'Remboursement', amount: 1890 },
  { payer: 'Immobilière du Parc', message: 'Loyer', amount: -185_000 },
];

/**
 * fieldsOf must return its fields in the order of the header.
 */
const layouts: Record<
  Bank,
  { delimiter: string; header: string[]; fieldsOf(line: Line, day: string): string[] }
> = {
  BGL: {
    delimiter: ';',
    header: ['Date comptable', 'Date valeur', 'Libellé', 'Montant', 'Devise'],
    fieldsOf: ({ payer, message, amount }, day) => [
      day,
      day,
      `Virement de ${payer} Communication : ${message}`,
      euros(amount),
      'EUR',
    ],
  },
  BIL: {
    delimiter: ';',
    header: ['Date', 'Value date', 'Type', 'Description', 'Amount'],
    fieldsOf: ({ payer, message, amount }, day) => [
      day,
      day,
      'Transfer',
      `Ordering party: ${payer} / Communication: ${message}`,
      euros(amount, '.'),
    ],
  },
  POST: {
    delimiter: ',',
    header: ['Date', 'Type', 'Montant', 'Devise', 'Valeur', 'Compte', 'Nom', 'Adresse', 'Communication'],
    fieldsOf: ({ payer, message, amount }, day) => [
      day,
      'Virement',
      euros(amount, '.'),
      'EUR',
      day,
      '',
      payer,
      '',
      message,
    ],
  },
};
