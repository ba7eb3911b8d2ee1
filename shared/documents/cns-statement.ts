/*
 * Lays out a CNS statement for printing, either as a cover sheet with the count and the sum or as
 * a table with one row per fee note. Both hand their columns and rows to the same list layout and
 * return a document of one sheet. The totals are taken from the statement and not added up here,
 * so they are right only if the statement's total matches its invoices.
 */
import { type CnsStatement, statementPayerKinds } from '../billing/cns-statements.ts';
import { localDay, printedDay } from '../dates.ts';
import { euros } from '../money.ts';
import { shownMatricule } from '../patients/matricule.ts';
import { html, lines } from './html.ts';
import { listSheet } from './list-sheet.ts';
import { type PrintedDoctor, patientNameOf } from './people.ts';
import type { PrintedDocument } from './print.ts';

/** The cover sheet of a statement: how many fee notes, their sum, and the account to pay to. */
export function statementSummary(
  statement: CnsStatement,
  doctor: PrintedDoctor,
  account: string | null | undefined,
): PrintedDocument {
  const title = `Relevé — ${statementPayerKinds[statement.kind].name}`;
  // A missing or blank account prints as a row of dots, leaving room to write it in by hand. The
  // date beside the signature is the day of printing, not one of the statement's.
  const sheet = listSheet({
    ...{ doctor, title, subtitle: periodOf(statement) },
    columns: [{ title: 'Nombre de mémoires d’honoraires' }, { title: 'Montant total (€)', isAmount: true }],
    rows: [[statement.invoices.length, euros(statement.total)]],
    closing: html`<p>À virer sur le compte : ${account?.trim() ? lines(account) : '…'.repeat(30)}</p>
<div class="closing"><div>Le ${printedDay(localDay())}</div><div>Signature et cachet du médecin</div></div>`,
  });
  return { title, sheets: [sheet] };
}

/**
 * Lists the fee notes in the order in which the statement holds them, numbered from 1.
 */
export function statementDetails(statement: CnsStatement, doctor: PrintedDoctor): PrintedDocument {
  const title = `Relevé détaillé — ${statementPayerKinds[statement.kind].name}`;
  // A note shows its custom number if it has one, else its id, and an amount of null prints as
  // zero. The last column stays empty for the fund to fill in. The total row gives two values, the
  // sum and a blank, for the last two columns, so a column added at the end needs another value
  // there.
  const sheet = listSheet({
    ...{ doctor, title, subtitle: periodOf(statement) },
    columns: [
      { title: 'N° ordre', width: 17 },
      { title: 'Note N°', width: 22 },
      { title: 'Nom et Prénom' },
      { title: 'Matricule', width: 31 },
      { title: 'Montant', width: 22, isAmount: true },
      { title: 'Réservé à la Caisse', width: 34 },
    ],
    rows: [
      ...statement.invoices.map((line, index) => [
        index + 1,
        line.invoice_custom_number || line.invoice_id,
        patientNameOf(line),
        shownMatricule(line.patient_matricule),
        euros(line.invoice_total_amount ?? 0),
        '',
      ]),
      { total: 'Total:', values: [euros(statement.total), ''] },
    ],
  });
  return { title, sheets: [sheet] };
}

/**
 * Statement 12 for January 2026 reads "CNS · Relevé n° 12 · du 01/01/2026 au 31/01/2026". A bound
 * that isn't a valid day prints as nothing.
 */
const periodOf = ({ id, from, to }: CnsStatement) =>
  `CNS · Relevé n° ${id} · du ${printedDay(from)} au ${printedDay(to)}`;
