import { fold } from '#shared/text.ts';
import {
  fillImportedInvoiceTeeth,
  findInvoiceByCnsId,
  importContext,
  insertImportedInvoice,
  replaceImportedInvoice,
  slotOfImportedAccount,
} from '../../billing/billing.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import type { RowChange } from '../journal/changes.ts';
import { findStaying } from '../journal/staying.ts';
import type { ImportInvoice } from '../source.ts';
import type { RunNote } from './books.ts';

/** Writes the invoices of a run under ids that lie apart from those of the practice, if there is room. */
export class InvoiceWriter {
  readonly #context: ReturnType<typeof importContext>;
  #nextId: number | undefined;

  constructor(db: Database, ids: readonly [first: number, last: number] | undefined) {
    this.#context = importContext(db);
    // After a crash, some of them are used.
    this.#nextId =
      ids &&
      db.value<number>`SELECT coalesce(max(id) + 1, ${ids[0]}) FROM invoices WHERE id BETWEEN ${ids[0]} AND ${ids[1]}`;
  }

  add(here: DoctorData, patientId: number, item: ImportInvoice, notes: RunNote[]): void {
    insertImportedInvoice(here, this.#rowOf(here, patientId, item, notes), this.#context, this.#nextId);
    if (this.#nextId !== undefined) this.#nextId++;
  }

  /** The id of an imported invoice that somebody has changed or used here: it stays, and gets only its teeth. */
  editedId = (db: Database, row: RowChange): number | undefined =>
    findStaying(db, [row]).size ? Number(row.key) : undefined;

  /** An invoice that was billed here too, while both programs were in use. */
  billedHereId = (db: Database, patientId: number, { cnsIds = [] }: ImportInvoice): number | undefined =>
    cnsIds.length ? findInvoiceByCnsId(db, patientId, cnsIds) : undefined;

  /** Takes over what has changed in the other program. */
  change(here: DoctorData, patientId: number, item: ImportInvoice, id: number, notes: RunNote[]): boolean {
    return replaceImportedInvoice(here, id, this.#rowOf(here, patientId, item, notes), this.#context);
  }

  fillTeeth = (here: DoctorData, id: number, { invoice }: ImportInvoice): boolean =>
    fillImportedInvoiceTeeth(here, id, invoice.data) > 0;

  #rowOf(
    here: DoctorData,
    patientId: number,
    { invoice, number, bankAccount, payer }: ImportInvoice,
    notes: RunNote[],
  ) {
    const bankAccountId = bankAccount ? slotOfImportedAccount(here, bankAccount) : invoice.bankAccountId;
    if (bankAccount && bankAccountId === null)
      notes.push({ because: 'no-bank-slot', what: `${bankAccount.name} ${bankAccount.iban}`.trim() });
    const customInvoiceNumber = number || invoice.customInvoiceNumber;
    const otherPayerId = payer ? payerId(here.db, payer) : invoice.otherPayerId;
    return { ...invoice, patientId, bankAccountId, customInvoiceNumber, otherPayerId, v2: invoice.v2 ?? 1 };
  }
}

const payerId = (db: Database, name: string): number | null =>
  db.all<{ id: number; name: string }>`SELECT id, short_name AS name FROM other_payers ORDER BY id`.find(
    (payer) => fold(payer.name) === fold(name),
  )?.id ?? null;
