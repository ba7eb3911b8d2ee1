/*
 * Takes one person's records from the source in pieces and writes them into the doctor's database.
 * For each piece, prepare draws items, passes over the known ones and stores the documents' bytes;
 * write puts the rest into the tables without waiting for anything, as it runs inside a
 * transaction; settle then clears the piece. Before the first write, begin has to name the patient
 * and his known records. Counts and notes gather in the details given to the constructor, texts
 * for colleagues in a list of their own.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { isSettledElsewhere } from '../../billing/billing.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import type { PreparedDocument } from '../../files/files.ts';
import type { FixedDataHome } from '../../record/record.ts';
import { bankAccountOf, categoriesOf } from '../categories.ts';
import type { RowChange } from '../journal/changes.ts';
import type { ImportInvoice, ImportRecord, LeftOut, SourcePerson } from '../source.ts';
import type { PersonDetails } from './books.ts';
import { EarlierRows } from './earlier-rows.ts';
import { digestOfRecord, KnownRecords, removeUntouched } from './known-records.ts';
import type { Job } from './person.ts';
import { recordWriters, storeBytes, type Writing } from './records.ts';
import { reasonToStop } from './trouble.ts';

interface Prepared {
  item: ImportRecord | ImportInvoice;
  digest: string;
  /**
   * Missing for records without a document, and for an unreadable file that is written with its
   * fallback text.
   */
  stored?: PreparedDocument<unknown>;
}

export interface TextElsewhere {
  home: FixedDataHome;
  typeId: number;
  text: string;
}

/** The records of one person: first read with their documents, then written, so many at a time. */
export class PersonRecords {
  /** Fixed texts whose home is at a colleague's. */
  readonly elsewhere: TextElsewhere[] = [];
  readonly #job: Job;
  readonly #here: DoctorData;
  readonly #details: PersonDetails;
  /**
   * Shared by all pieces: each prepare goes on where the last one stopped.
   */
  readonly #items: Iterator<ImportRecord | ImportInvoice | LeftOut>;
  #prepared: Prepared[] = [];
  #known: KnownRecords | undefined;
  #earlier: EarlierRows | undefined;
  #patientId: number | undefined;

  constructor(job: Job, here: DoctorData, person: SourcePerson, details: PersonDetails) {
    this.#job = job;
    this.#here = here;
    this.#details = details;
    this.#items = itemsOf(job, person);
  }

  get hasBegun(): boolean {
    return this.#patientId !== undefined;
  }

  /** Lets records that are here already be passed over before their documents are read. */
  useKnown(identityId: number | undefined): void {
    if (identityId !== undefined) this.#known = new KnownRecords(this.#here.db, identityId);
  }

  begin(patientId: number, known: KnownRecords, mayHaveEarlierRows: boolean): void {
    this.#patientId = patientId;
    this.#known = known;
    if (mayHaveEarlierRows) this.#earlier = new EarlierRows(this.#here.db, patientId);
  }

  /**
   * Returns true once there are no more. A lab result ends its piece: the next one is compared with the stored ones, as
   * twins' results often bear the same number.
   */
  async prepare(most: number, longestTurn: number): Promise<boolean> {
    let turnStarted = performance.now();
    // Known and left-out items don't fill the piece, so one call may pass over very many of them.
    // That is why the loop also watches the time.
    while (this.#prepared.length < most) {
      const { done, value: item } = this.#items.next();
      // Items may still be waiting at this point, so the last piece has to be written and settled
      // too.
      if (done) return true;
      if (item.kind === 'left-out') this.#details.notes.push({ because: item.because, what: item.what });
      else await this.#prepareOne(item);
      if (this.#prepared.at(-1)?.item.kind === 'lab-result') return false;
      if (performance.now() - turnStarted < longestTurn) continue;
      // Lets other calls have their turn in between.
      await nextTurn();
      turnStarted = performance.now();
    }
    return false;
  }

  async #prepareOne(item: ImportRecord | ImportInvoice): Promise<void> {
    const digest = digestOfRecord(item);
    // Without an earlier identity nothing is known yet, and everything is prepared.
    if (this.#known?.stateOf(item.reference, digest) === 'known') {
      this.#details.known++;
      return;
    }
    if (item.kind !== 'file' && item.kind !== 'lab-result') {
      this.#prepared.push({ item, digest });
      return;
    }
    try {
      this.#prepared.push({ item, digest, stored: await storeBytes(this.#here, item, this.#job.run.id) });
    } catch (error) {
      const { plan, doctor } = this.#job;
      const reason = await reasonToStop(error, [
        plan.staged.found.path,
        plan.choices(doctor).documentsFolder,
      ]);
      // Such an error ends the work. Any other costs only this document, which is noted.
      if (reason) throw reason;
      this.#details.notes.push({
        because: 'unreadable',
        what: item.kind === 'file' ? item.file.name : item.name,
      });
      // The text stands in for the bytes. A fallback of blanks alone doesn't count.
      if (item.kind === 'file' && item.fallback?.trim()) this.#prepared.push({ item, digest });
    }
  }

  /** Belongs inside the transaction. */
  write(): void {
    const details = this.#details;
    for (const prepared of this.#prepared) {
      // Whatever wasn't written counts as known, also when it was refused or has been changed
      // here.
      if (!this.#writeOne(prepared)) {
        details.known++;
        continue;
      }
      for (const category of categoriesOf(prepared.item))
        details.counts[category] = (details.counts[category] ?? 0) + 1;
      const account = bankAccountOf(prepared.item);
      if (account) details.bankAccounts = [...new Set(details.bankAccounts).add(account)];
    }
  }

  /** Removes the documents that no row names. */
  async settle(): Promise<void> {
    await Promise.all(this.#prepared.map(({ stored }) => stored?.settle()));
    // Otherwise the next write would write these again.
    this.#prepared = [];
  }

  #writeOne({ item, digest, stored }: Prepared): boolean {
    const { db } = this.#here;
    const [known, patientId] = [this.#known!, this.#patientId!];
    const { invoices, lookups, mayWriteAt, run } = this.#job;
    const { notes } = this.#details;
    const isChanged = known.stateOf(item.reference, digest) === 'changed';
    const earlierId = this.#earlier?.find(item, lookups);
    let isWritten = true;
    if (item.kind === 'invoice') {
      const row =
        isChanged && known.rowsOf(db, item.reference).find(({ table }) => table.name === 'invoices');
      // An invoice that an import wrote is his own only if it was edited or used since. A changed
      // one without such a row is looked for among the earlier rows, a new one there and among
      // those billed here.
      const hisOwn = row
        ? invoices!.editedId(db, row)
        : isChanged
          ? new EarlierRows(db, patientId).find(item, lookups)
          : (earlierId ?? invoices!.billedHereId(db, patientId, item));
      // Its teeth don't make it the import's: the next run must still see that somebody has worked on it.
      const note = (write: () => void) => known.note(db, item.reference, digest, write);
      if (hisOwn !== undefined) {
        // Keeps the reference without any rows. With the journal at entry 40, it notes 41 to 40,
        // an empty range, so that a later change finds no row of the import's and looks for his
        // own again.
        if (!isChanged) note(() => {});
        if (isSettledElsewhere(db, hisOwn, item.invoice))
          notes.push({ because: 'changed-here', category: 'invoices', day: item.at.slice(0, 10) });
        return invoices!.fillTeeth(this.#here, hisOwn, item);
      }
      // No invoice is found for it any more, and it isn't added a second time.
      if (isChanged && !row) return false;
      note(() => {
        if (row) isWritten = invoices!.change(this.#here, patientId, item, Number(row.key), notes);
        else invoices!.add(this.#here, patientId, item, notes);
      });
      if (isWritten) notes.push(...(item.notes ?? []));
      return isWritten;
    }
    if (isChanged && item.kind === 'lab-result' && !item.pdf) {
      const parts = storedParts(db, known.rowsOf(db, item.reference));
      // The folder with the documents is away this time: the PDF that came with the result stays.
      if (parts.some(({ type }) => type !== 'xml')) {
        // A lab result is only prepared once its bytes are stored, so they are there. With the
        // same XML as before, nothing is reported; otherwise labo.xml is noted as a missing
        // labo.pdf.
        const isSame = parts.some(({ sha256 }) => sha256 === stored!.parts[0]!.sha256);
        if (!isSame) notes.push({ because: 'file-missing', what: item.name.replace(/xml$/, 'pdf') });
        return false;
      }
    }
    // Fixed texts and memos are merged with what is here.
    const isReplaced = isChanged && item.kind !== 'fixed-text' && item.kind !== 'memo';
    // Where the old rows have to stay, the old digest stays too, and the next import finds the
    // record changed again.
    if (isReplaced && !removeUntouched(this.#here, known.rowsOf(db, item.reference))) {
      notes.push({ because: 'changed-here', category: categoriesOf(item)[0], day: item.at.slice(0, 10) });
      return false;
    }
    let isRefused = false;
    const writing: Writing = {
      here: this.#here,
      patientId,
      batchId: run.id,
      lookups,
      // Only collects the text: it belongs in another database, outside this transaction.
      writeAt: (home, typeId, text) => {
        isRefused = !mayWriteAt(home.doctor);
        if (isRefused) notes.push({ because: 'no-right-at-home', what: text.slice(0, 80) });
        else this.elsewhere.push({ home, typeId, text });
      },
    };
    known.note(db, item.reference, digest, () => {
      // A row from before stands for this record. Nothing is written, but the reference is noted,
      // so that the next import knows it.
      if (earlierId !== undefined) isWritten = false;
      else isWritten = writeRecord(writing, item, stored) !== false;
    });
    // It comes with the next import by somebody who has the right.
    if (isRefused) known.forget(db, item.reference);
    return isWritten && !isRefused;
  }
}

const storedParts = (db: Database, rows: readonly RowChange[]) =>
  db.all<{ type: string; sha256: string | null }>`SELECT type, regibox_sha256 AS sha256 FROM files
    WHERE id IN ${sql.list(rows.filter(({ table }) => table.name === 'files').map(({ key }) => Number(key)))}`;

/**
 * Only false means that nothing was written; a writer that returns nothing has written.
 */
const writeRecord = (writing: Writing, record: ImportRecord, stored?: PreparedDocument<unknown>): unknown =>
  (recordWriters[record.kind] as (...given: unknown[]) => unknown)(writing, record, stored);

/**
 * Nothing is read before the first item is asked for. Invoices come last, and only if the job has
 * a writer for them, so whoever meets an invoice can count on that writer. A source may have no
 * invoices at all.
 */
function* itemsOf({ plan, doctor, invoices }: Job, person: SourcePerson) {
  const choices = plan.choices(doctor);
  yield* plan.source.records(plan.staged, person, choices);
  if (invoices) yield* plan.source.invoices?.(plan.staged, person, choices) ?? [];
}
