import { printedNumber } from '#shared/billing/invoices/invoice-number.ts';
import { findInvoiceByNumber, invoiceNumbers } from '../../billing/billing.ts';
import { lastNumber, NUMBERS_ELSEWHERE, raiseLastNumber } from '../../db/numbers.ts';
import type { ExchangeTableSpec } from '../catalogue.ts';
import type { ExchangeManifest } from '../manifest.ts';
import { isOnPapers } from '../numbering.ts';
import type { ExchangeRecord } from '../records.ts';
import type { ImportRun } from './import-run.ts';
import type { Values } from './local-rows.ts';

type Numbered = Partial<Pick<ExchangeRecord, 'number'>>;

/** Lets papers that somebody holds keep their numbers in this database, which gives none of these numbers again. */
export class PrintedNumbers {
  /** The last number that each series had given here before. */
  readonly #before: ReadonlyMap<string, number>;
  readonly #numberHere: ReturnType<typeof invoiceNumbers>;

  /** Invoices come only from another database of the same doctor. */
  constructor(
    readonly run: ImportRun,
    readonly numbering: ExchangeManifest['numbering'],
  ) {
    const { db, catalog } = run;
    const series = catalog.flatMap(({ printedIds }) => printedIds ?? []);
    this.#before = new Map(series.map((name) => [name, lastNumber(db, name)]));
    this.#numberHere = invoiceNumbers(db);
    for (const [name, last] of Object.entries(numbering?.last ?? {}))
      if (isOnPapers(name)) raiseLastNumber(db, name, last);
    if (numbering?.last.invoices) raiseLastNumber(db, NUMBERS_ELSEWHERE, numbering.last.invoices);
  }

  /** The id of a new row: the sender's, unless this database may have given it to another one. */
  newId({ printedIds }: ExchangeTableSpec, { number = 0 }: Numbered): number | undefined {
    if (!printedIds) return undefined;
    const { db } = this.run;
    const id = number > this.#before.get(printedIds)! ? number : lastNumber(db, printedIds) + 1;
    raiseLastNumber(db, printedIds, id);
    return id;
  }

  /** An invoice as it stands here: where its id would print another number, the paper's is the custom one. */
  ofInvoice(values: Values, { number }: Numbered, id: number): Values {
    const { numbering } = this;
    if (!numbering || !number) return values;
    const invoice_number_format = String(values.invoice_number_format || numbering.format);
    const invoice = {
      invoice_id: number,
      invoice_custom_number: values.custom_invoice_number as string | null,
      invoice_number_format,
      invoice_created_at: String(values.created_at),
      invoice_v2: values.v2 as number | null,
    };
    const onPaper = printedNumber(invoice, null, { letters_key: numbering.healthId });
    const here = this.#numberHere({ ...invoice, invoice_id: id, invoice_custom_number: null });
    return { ...values, invoice_number_format, custom_invoice_number: onPaper === here ? null : onPaper };
  }

  /** Whether an invoice here bears this number already. */
  isTaken(number: string): boolean {
    return !!findInvoiceByNumber(this.run.db, number, this.#numberHere);
  }
}
