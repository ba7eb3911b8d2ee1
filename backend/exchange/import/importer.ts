/*
 * Merges the records of an extracted package into the local SQLite database and reports counts,
 * warnings and the file bytes still to be copied. importRecords builds the shared run, with its
 * row lookup, version history and collectors, and an Importer takes the tables in catalogue order.
 * A record is turned into local values, matched to a local row, then inserted, or weighed against
 * that row. References resolve against rows already known, so a parent has to be taken before its
 * children. JSON references, claims, templates, settings and accounts are settled once the tables
 * are in.
 */
import { randomUUID } from 'node:crypto';
import { type ExchangeCategory, exchangeCategories } from '#shared/exchange.ts';
import { normalizeExtension } from '#shared/files/file-types.ts';
import { asArray, asObject, parseJson } from '#shared/json.ts';
import { paidOnlyIn } from '../../billing/billing.ts';
import { normalizeUuidHex } from '../../core/data/uuid.ts';
import { sql } from '../../core/database.ts';
import type { PrescriptionTable } from '../../prescriptions/prescriptions.ts';
import { isAuthor, noteAuthor } from '../authors.ts';
import { type ExchangeTableSpec, stampOf } from '../catalogue.ts';
import { contentHash, decodeValue, withoutMember } from '../content.ts';
import { findSameType, isIdentity, type LocalRow, readInstallId } from '../identities.ts';
import { fileEntry, SETTINGS } from '../manifest.ts';
import { importedVersion } from '../received-rows.ts';
import { type ExchangeRecord, plainColumns } from '../records.ts';
import { isAsSent } from '../sent-rows.ts';
import { takeSettings } from '../settings.ts';
import { AppAccounts, accountColumns } from './app-accounts.ts';
import type { ColleagueFixedData } from './colleague-fixed-data.ts';
import { DocumentLines } from './document-lines.ts';
import { entryLines, tableRecords } from './entry-lines.ts';
import type { Counts, ImportRun, Outcome, Warning, WarningCode } from './import-run.ts';
import { finishJsonFields, type OpenReference, remapJson } from './json-references.ts';
import { areSame, LocalRows, type Values } from './local-rows.ts';
import { Medicines } from './medicines.ts';
import { type LeftPerson, People } from './people.ts';
import { PrintedNumbers } from './printed-numbers.ts';
import { RowVersions } from './row-versions.ts';
import { StatementClaims } from './statement-claims.ts';
import { takeTemplates } from './templates.ts';

export interface ImportResult {
  categoryStats: (Counts & { category: ExchangeCategory })[];
  totals: Counts;
  mergedPatients: People['merged'];
  /** Those who stay out, and of whom somebody may say who they are. */
  leftPeople: LeftPerson[];
  fixedDataConflicts: ColleagueFixedData['conflicts'];
  warnings: Warning[];
  filesToCopy: FileToCopy[];
  /**
   * Counts file records whose bytes have no entry in the package. It stays 0 if the manifest says
   * that files weren't included.
   */
  filesMissingInPackage: number;
  /** The cards that were written. */
  changedPatients: number[];
  /** Those that were here already, and that the patient may have in the app. */
  changedPrescriptions: { table: PrescriptionTable; id: number }[];
}

/** A document's bytes that aren't here yet. */
export interface FileToCopy {
  uuid: string;
  type: string;
  size: number;
}

interface ImporterOptions {
  /** Of the database's own doctor. */
  doctorId: number;
  /**
   * Compared with the manifest's doctor code to tell the doctor's own package from a colleague's.
   * Invoices, printed numbers, turns, settings and author notes depend on the answer.
   */
  providerCode: string | null;
  /**
   * Keyed by the entry name that fileEntry builds. A name that isn't in the map means that the
   * package lacks those bytes.
   */
  entrySizes: ReadonlyMap<string, number>;
  hasFile(file: FileToCopy): boolean;
  progress(part: number): unknown;
}

const ROWS_BETWEEN_PROGRESS = 2000;

/**
 * Takes an extracted package into a doctor's database. What is the same thing stays one: a row is found by its identity,
 * else by what it says, and replaced only by a later version of itself. Runs in the caller's transaction.
 */
export function importRecords(
  run: Omit<ImportRun, 'rows' | 'versions' | 'warn' | 'count'>,
  colleaguesOf: (run: ImportRun) => ColleagueFixedData,
  options: ImporterOptions,
): ImportResult {
  // Keyed by code and detail, so a problem that a thousand rows of one table share is reported
  // once.
  const warnings = new Map<string, Warning>();
  const stats = new Map<string, Counts>();
  const whole: ImportRun = {
    ...run,
    rows: new LocalRows(run.db, run.catalog),
    versions: new RowVersions(run.db, run.manifest, options.providerCode),
    warn: (code, detail = null) => void warnings.set(`${code} ${detail}`, { code, detail }),
    count(table, outcome) {
      // Starts from a copy, because the increment below would otherwise change the shared zero
      // counts for the other tables too.
      const counts = stats.get(table) ?? { ...none };
      counts[outcome]++;
      stats.set(table, counts);
    },
  };
  // The colleague data comes as a function because it needs the finished run, whose rows, versions
  // and collectors exist only from here on.
  const importer = new Importer(whole, colleaguesOf(whole), options);
  importer.takeAll();
  // Settings are counted under a name that needn't be a catalogue table, hence the fallback.
  const categoryOf = (table: string) =>
    run.catalog.find(({ name }) => name === table)?.category ?? 'settings';
  const sum = (all: Counts[]): Counts =>
    all.reduce(
      (total, each) => {
        for (const outcome of Object.keys(none) as Outcome[]) total[outcome] += each[outcome];
        return total;
      },
      { ...none },
    );
  return {
    categoryStats: exchangeCategories.map((category) => ({
      category,
      ...sum([...stats].flatMap(([table, counts]) => (categoryOf(table) === category ? counts : []))),
    })),
    totals: sum([...stats.values()]),
    warnings: [...warnings.values()],
    ...importer.result,
  };
}

const none: Counts = { inserted: 0, updated: 0, unchanged: 0, skipped: 0 };

/**
 * The state of one import. takeAll has to finish before result is read, as the lists and counts
 * fill up while the tables are taken.
 */
class Importer {
  readonly #people: People;
  readonly #lines: DocumentLines;
  readonly #accounts: AppAccounts;
  readonly #medicines: Medicines;
  readonly #numbers: PrintedNumbers;
  readonly #claims: StatementClaims;
  /**
   * Gathered for rows that were written and worked off after the last table, when the rows they
   * point to have had their chance to arrive.
   */
  readonly #openReferences: OpenReference[] = [];
  readonly #filesToCopy: FileToCopy[] = [];
  readonly #changedPatients = new Set<number>();
  readonly #changedPrescriptions: ImportResult['changedPrescriptions'] = [];
  /**
   * Remembers the column list of a table, which is needed again for each of its records.
   */
  readonly #plain = new Map<ExchangeTableSpec, readonly string[]>();
  #filesMissing = 0;
  #done = 0;

  constructor(
    readonly run: ImportRun,
    readonly colleagues: ColleagueFixedData,
    readonly options: ImporterOptions,
  ) {
    this.#people = new People(run, run.catalog.find(({ name }) => name === 'patients')!);
    this.#lines = new DocumentLines(run);
    this.#accounts = new AppAccounts(run);
    this.#medicines = new Medicines(run);
    this.#claims = new StatementClaims(run.db);
    const { doctor, numbering } = run.manifest;
    // The sender's numbering counts only if the package is the doctor's own; a colleague's is
    // withheld.
    this.#numbers = new PrintedNumbers(run, doctor.code === options.providerCode ? numbering : undefined);
  }

  get result() {
    return {
      mergedPatients: this.#people.merged,
      leftPeople: [...this.#people.left.values()],
      fixedDataConflicts: this.colleagues.conflicts,
      filesToCopy: this.#filesToCopy,
      filesMissingInPackage: this.#filesMissing,
      changedPatients: [...this.#changedPatients],
      changedPrescriptions: this.#changedPrescriptions,
    };
  }

  takeAll(): void {
    const { db, manifest, catalog, warn } = this.run;
    // Only a warning: a package from this same installation is still taken.
    if (manifest.installId === readInstallId(db)) warn('samePackageInstall');
    for (const name of manifest.tables)
      if (!catalog.some((spec) => spec.name === name)) warn('unknownTable', name);
    // Follows the catalogue's order and not the manifest's, since a record whose required parent
    // can't be resolved yet is dropped. Tables that the manifest doesn't list aren't touched.
    for (const spec of catalog) if (manifest.tables.includes(spec.name)) this.#takeTable(spec);
    finishJsonFields(this.run, this.#openReferences);
    this.#claims.settle();
    takeTemplates(this.run);
    this.#takeSettings();
    this.colleagues.writeOwn();
    this.#accounts.settle();
  }

  #takeSettings(): void {
    const { folder, manifest, options } = this.run;
    const stats = takeSettings(this.run, [...entryLines(folder, SETTINGS)], {
      neverOverwrite: options.neverOverwrite,
      isOwn: manifest.doctor.code === this.options.providerCode,
    });
    // takeSettings returns totals while count adds one at a time, so 3 updated settings become
    // three calls.
    for (const [outcome, count] of Object.entries(stats))
      for (let each = 0; each < count; each++) this.run.count('settings', outcome as Outcome);
  }

  #takeTable(spec: ExchangeTableSpec): void {
    const { manifest, folder } = this.run;
    // A colleague's invoices would become this doctor's income, and get his reminders.
    if (spec.category === 'invoices' && manifest.doctor.code !== this.options.providerCode) {
      // Warns only if the package really has rows in this table, so an empty invoice table passes
      // in silence.
      if (manifest.counts[spec.name]) this.run.warn('invoicesLeftOut');
      return;
    }
    this.#lines.replace(spec);
    let hasSkipped = false;
    for (const record of tableRecords(folder, spec.name)) {
      const outcome = this.#tryRecord(spec, record);
      if (outcome) this.run.count(spec.name, outcome);
      hasSkipped ||= outcome === 'skipped';
      // Counts across tables and whatever the outcome. With 5000 rows in the manifest it reports
      // 0.4 after 2000 and 0.8 after 4000. The cap holds if more records come than announced, and
      // a total of 0 is replaced by 1 to avoid dividing by it.
      if (++this.#done % ROWS_BETWEEN_PROGRESS === 0)
        this.options.progress(Math.min(this.#done / (manifest.totalRows || 1), 1));
    }
    // One skipped line would leave a document with part of its contents, so the import ends here
    // and the caller's transaction can be rolled back. Lines that aren't wanted count as unchanged
    // and don't lead here.
    if (spec.ownedBy && hasSkipped) throw new Error(`Incomplete document contents: ${spec.name}`);
  }

  /**
   * Turns a constraint error of SQLite into a skipped record, so that one clash doesn't end the
   * import. Other errors pass through. Object() lets the code be read even if null or undefined
   * was thrown.
   */
  #tryRecord(spec: ExchangeTableSpec, record: Partial<ExchangeRecord>): Outcome | undefined {
    try {
      return this.#takeRecord(spec, record);
    } catch (error) {
      // Two rows there became one here, such as somebody's relation to a second card of his own.
      if (!String(Object(error).code).startsWith('SQLITE_CONSTRAINT')) throw error;
      return this.#skip('badRecord', spec);
    }
  }

  /** Returns undefined if the record was counted elsewhere. */
  #takeRecord(spec: ExchangeTableSpec, record: Partial<ExchangeRecord>): Outcome | undefined {
    const { rid } = record;
    // Null and an empty string both mean not deleted; another value in any of the deletion columns
    // rules the record out.
    const isDeleted = spec.deletedColumns.some((column) => (record.columns?.[column] ?? '') !== '');
    if (!isIdentity(rid) || isDeleted) return this.#skip('badRecord', spec);
    // Must not be reported as skipped, because for a table owned by a document that would make
    // #takeTable throw.
    if (!this.#lines.isWanted(spec, record)) return 'unchanged';
    let values = this.#valuesOf(spec, record);
    if (!values) return 'skipped';
    if (this.colleagues.takes(spec.name, record, values)) return undefined;
    if (spec.name === 'patients') return this.#takePatient(spec, { ...record, rid }, values);

    const local = this.#find(spec, { ...record, rid }, values);
    // Can only be set after the search, as the state of the local row has a say in it.
    if (spec.turn) values[spec.turn.column] = this.#turnOf(spec.name, spec.turn, values, local);
    // The matched row may keep its number. If another row that isn't deleted holds it, the record
    // is skipped, not renumbered.
    if (spec.name === 'custom_invoices' && values.invoice_number !== null) {
      const holder = this.run.db.value<number>`SELECT id FROM custom_invoices
        WHERE invoice_number = ${values.invoice_number} AND id IS NOT ${local?.id} AND deleted_at IS NULL`;
      if (holder) return this.#skip('customInvoiceNumberConflict');
    }
    // The id is settled before the invoice's values, which are worked out with it. If newId gives
    // none, the insert goes without one and returns the id that the row got.
    const id = local?.id ?? this.#numbers.newId(spec, record);
    if (spec.name === 'invoices') values = this.#numbers.ofInvoice(values, record, id!);
    if (local) return this.#update(spec, { ...record, rid }, values, local);
    // Unlike a custom invoice, a new invoice with a taken number still goes in, with a warning.
    // Matched invoices have returned above.
    if (spec.name === 'invoices' && values.custom_invoice_number != null)
      if (this.#numbers.isTaken(String(values.custom_invoice_number)))
        this.run.warn('invoiceNumberDuplicate');
    return this.#insert(spec, { ...record, rid }, values, id === undefined ? {} : { id });
  }

  #skip(code: WarningCode, spec?: ExchangeTableSpec): 'skipped' {
    this.run.warn(code, spec?.name);
    return 'skipped';
  }

  #takePatient(spec: ExchangeTableSpec, record: Incoming, given: Values): Outcome {
    const { rows } = this.run;
    // Account columns are held back from the ordinary values, so a later card can't simply
    // overwrite them. They reach #accounts through the untouched given.
    const values = Object.fromEntries(Object.entries(given).filter(([column]) => !isAccountColumn(column)));
    const local = this.#people.find(record.rid, record.uuid, values);
    // Undefined means that the person stays out, while another empty result means that a new card
    // is needed. The two checks can't be joined.
    if (local === undefined) return 'skipped';
    if (!local) {
      const numbered = this.#people.numberForNew(record.rid, values);
      if (!numbered) return 'skipped';
      const account = this.#accounts.ofNewCard(given);
      const outcome = this.#insert(spec, record, numbered, account);
      // Noted after the insert, so that a card refused by a constraint leaves no account behind in
      // the notes.
      this.#accounts.note(account);
      return outcome;
    }
    const settled = this.#people.settleNumber(values, local.id);
    // Two cards that meet for the first time complete each other.
    const isFirst = local.matchedBy === 'matricule' || local.matchedBy === 'person';
    const current = rows.read('patients', local.id, settled);
    // On a first meeting an empty incoming value gives way to the local one: a blank phone number
    // there keeps the number here. On later meetings a blank is a change like any other and may
    // clear the column.
    const merged = Object.fromEntries(
      Object.entries(settled).map(([column, value]) => [
        column,
        isFirst && (value ?? '') === '' ? current[column]! : value,
      ]),
    );
    const outcome = this.#update(spec, record, merged, local);
    // The account may change even if the card itself stays as it was. The card then counts as
    // updated and is listed as changed.
    if (!this.#accounts.merge(local.id, given)) return outcome;
    this.#changedPatients.add(local.id);
    return 'updated';
  }

  /**
   * Leaves uuid out because #insert and #settleDocumentUuid set it by rules of their own.
   */
  #plainColumns(spec: ExchangeTableSpec): readonly string[] {
    const known = this.#plain.get(spec) ?? plainColumns(spec).filter((column) => column !== 'uuid');
    this.#plain.set(spec, known);
    return known;
  }

  /** Returns the row in this database's own terms, or undefined if it can't stand here. */
  #valuesOf(spec: ExchangeTableSpec, record: Partial<ExchangeRecord>): Values | undefined {
    const { rows } = this.run;
    const columns = asObject(record.columns);
    const values: Values = {};
    for (const column of this.#plainColumns(spec)) {
      // A column that the package lacks stays out of the values altogether, so an update doesn't
      // touch it. A column sent as null does get written.
      if (!(column in columns)) continue;
      const value = decodeValue(columns[column]);
      if (value === undefined) return void this.#skip('badRecord', spec);
      values[column] = value;
    }
    // The member that holds the reference is cut out here, and #noteWritten keeps the record's
    // jsonRefs for finishJsonFields. If there is no entry for the column, nothing can restore the
    // member, hence the warning.
    for (const { column, key } of spec.jsonRefFields ?? []) {
      const cut = withoutMember(values[column] ?? null, key);
      if (cut !== values[column] && !record.jsonRefs?.[column])
        this.run.warn('unresolvedMetadataRef', spec.name);
      values[column] = cut;
    }
    for (const { column, table } of spec.refs) {
      // An earlier version didn't have this column: what stands here stays.
      if (!(column in asObject(record.refs)) && !spec.required.includes(column)) continue;
      // No identity means no reference, stored as 0 in the columns listed in zeroRefs and as null
      // elsewhere.
      const identity = record.refs?.[column] ?? null;
      const nothing = spec.zeroRefs?.includes(column) ? 0 : null;
      const id = identity === null ? nothing : rows.resolve(table, identity);
      // An optional reference that can't be resolved is emptied and the row still comes in. A
      // named patient or owning document that can't be found drops the row, even if the column is
      // optional, as it would otherwise lose whom or what it belongs to.
      const isNeeded =
        spec.required.includes(column) ||
        (identity !== null && (table === 'patients' || column === spec.ownedBy?.column));
      if (id == null && isNeeded && !this.colleagues.has(identity)) {
        // The person is named already.
        if (!this.#people.left.has(String(identity))) this.run.warn('unresolvedParent', spec.name);
        return undefined;
      }
      values[column] = id ?? nothing;
    }
    for (const column of spec.doctorColumns) values[column] = this.options.doctorId;
    if (spec.instructionColumn) values[spec.instructionColumn] = this.#medicines.resolve(record);
    return Object.assign(values, remapJson(this.run, spec, record));
  }

  /**
   * Decides who goes on with work that has a state. A colleague's package leaves the local state,
   * or gives a new row ofOthers. In an own package, suppose startedThere maps "running" to
   * "queued": "running" there arrives as "queued", but a row that is "running" here stays so.
   */
  #turnOf(table: string, turn: Turn, { [turn.column]: there = null }: Values, local?: Found) {
    const { column, startedThere, ofOthers } = turn;
    const here = local && this.run.rows.read(table, local.id, { [column]: null })[column];
    if (this.run.manifest.doctor.code !== this.options.providerCode) return here ?? ofOthers;
    const waiting = startedThere[String(there)] ?? there;
    // What was started here goes on.
    return here && startedThere[String(here)] === waiting ? here : waiting;
  }

  /**
   * Looks by identity first, then by standard type or natural key. A match by the row's own number
   * counts only if its natural key still agrees; otherwise the search goes on.
   */
  #find(spec: ExchangeTableSpec, record: Incoming, values: Values): Found | undefined {
    const { rows, db } = this.run;
    const key = (spec.naturalKey ?? []).filter((column) => column in values);
    const natural = Object.fromEntries(key.map((column) => [column, values[column]!]));
    const known = rows.find(spec, record.rid);
    // A number that is given again names another row.
    if (known && (known.matchedBy !== 'own' || areSame(natural, rows.read(spec.name, known.id, natural))))
      return known;
    // At least one part of the key must be filled in, or two rows that are blank in all of it
    // would pass for the same thing.
    const id =
      spec.standardIds === undefined
        ? Object.values(natural).some((value) => (value ?? '') !== '')
          ? rows.findEqual(spec.name, natural)
          : undefined
        : findSameType(db, spec, { id: Number(record.number), name: String(values.name) });
    return id === undefined
      ? undefined
      : {
          id,
          stamp: db.value<
            string | null
          >`SELECT ${stampOf(spec)} FROM ${sql.named(spec.name)} WHERE id = ${id}`!,
        };
  }

  #update(spec: ExchangeTableSpec, record: Incoming, given: Values, local: Found): Outcome {
    const { rows, manifest, options, versions } = this.run;
    const { rid } = record;
    // Reads just the columns that the package brought, so columns it doesn't know can't make the
    // rows look different.
    const current = rows.read(spec.name, local.id, given);
    const values = { ...given, ...madeAtEither(spec, current, given) };
    // The incoming JSON has lost this member already. Left in here, it would make equal rows look
    // changed.
    for (const { column, key } of spec.jsonRefFields ?? [])
      current[column] = withoutMember(current[column]!, key);
    const isSame = areSame(values, current) && !this.#lines.differ(spec, rid, local.id);
    // Configuration rows may be replaced only if the package was made with the settings category;
    // otherwise they are still matched and recorded.
    const isFrozen =
      options.neverOverwrite || (spec.kind === 'config' && !manifest.categories.includes('settings'));
    const mayChange = !isSame && !isFrozen;
    const isLater = mayChange && this.#wins(spec, record, local, current);
    const added = mayChange ? this.#addedByOther(spec, record, local, current, values, isLater) : {};
    // Null from #addedByOther means a contradiction: even a later version then doesn't replace the
    // row, and nothing is added to it.
    const isReplaced = isLater && added !== null;
    const isAddedTo = Object.keys(added ?? {}).length > 0;
    if (isReplaced) {
      // What the losing version adds is spread last, so that it survives the winner's empty
      // columns.
      rows.update(spec.name, local.id, { ...values, ...this.#copiesOf(spec, values), ...added });
      if (spec.name === 'invoices') this.#claims.noteReplaced(local.id, current, values);
      this.#noteWritten(spec, record, local.id, false);
    } else if (isAddedTo) rows.update(spec.name, local.id, added!);
    if (spec.documentUuidColumn) this.#settleDocumentUuid(spec, local.id, record, isReplaced);
    // The values are recorded only if the incoming version stands here now; null says that the
    // local one stayed. Later imports compare the row with this record to see whether it was
    // changed here.
    rows.record(spec.name, rid, local.id, isReplaced || isSame ? values : null, versions.originOf(record));
    // Also runs for unchanged rows, since the row may be here while its bytes aren't.
    this.#scheduleFile(spec, record, values);
    return isReplaced || isAddedTo ? 'updated' : 'unchanged';
  }

  /**
   * What the version that doesn't win records all the same, such as a payment that was made only there. Null if the two
   * contradict each other: then both places keep theirs.
   */
  #addedByOther(
    spec: ExchangeTableSpec,
    record: Incoming,
    local: Found,
    current: Values,
    values: Values,
    isLater: boolean,
  ): Values | null {
    const { name, steps } = spec;
    // Without steps only the growing list can be added. If the incoming version wins, its values
    // contain the joined list already.
    if (!steps) {
      const made = madeAtEither(spec, current, values);
      return isLater || areSame(made, current) ? {} : made;
    }
    const known = importedVersion(this.run.db, name, record.rid);
    // Something can be lost only if both sides changed. If the incoming version wins, that means a
    // local change the sender hadn't seen. If it loses, it must be neither received nor old, and
    // differ from what was last imported.
    const haveBothChanged = isLater
      ? !this.#isUntouched(spec, record, local, current)
      : !record.received && !this.run.versions.isOld(record, known) && known?.hash !== contentHash(values);
    if (!haveBothChanged) return {};
    const [earlier, later] = isLater ? [current, values] : [values, current];
    const isOnlyEarlier = (column: string) => column in later && !later[column] && earlier[column];
    // A step that only the earlier version took is carried over: a date there against null in the
    // later one is kept. If both have a value, the later one stands.
    const taken = Object.fromEntries(steps.filter(isOnlyEarlier).map((column) => [column, earlier[column]!]));
    if (name !== 'invoices') return taken;
    // If the incoming version wins, #update reports the replacement itself, so only the other case
    // is reported here.
    if (!isLater) this.#claims.noteReplaced(local.id, earlier, later);
    const paid = paidOnlyIn(earlier, later);
    if (!paid) this.run.warn('localConflict', name);
    return paid && { ...taken, ...paid };
  }

  /** Whether the incoming version replaces the one here. */
  #wins(spec: ExchangeTableSpec, record: Incoming, local: Found, current: Values): boolean {
    const { rows, db, versions, warn } = this.run;
    const { rid, stamp, columns, received } = record;
    if ('sent_at' in current) {
      // Being sent outweighs the stamp. A row sent here with stamp 10:00 stays against an unsent
      // one of 11:00, with a warning because the later edit is lost.
      const [isSentThere, isSentHere] = [!!columns?.sent_at, !!current.sent_at];
      if (isSentHere && !isSentThere && (stamp ?? '') > (local.stamp ?? '')) warn('localConflict', spec.name);
      if (isSentThere !== isSentHere) return isSentThere;
    }
    // Stamps are compared as text, so their format has to sort by time. Equal or absent stamps
    // leave the decision to the import and export history below.
    if (stamp && local.stamp && stamp !== local.stamp) return stamp > local.stamp;
    const imported = importedVersion(db, spec.name, rid);
    if (versions.isOld(record, imported)) return false;
    // The other side has nothing new to say, while this one may have.
    const isAsImported = this.#isAsImported(spec, record, local, current);
    if (received && !isAsImported && !versions.isBehind && rows.find(spec, rid)) return false;
    // With no stamp to decide, the incoming version wins only if it was made with knowledge of the
    // local one. Otherwise the local row stays and the conflict is reported.
    const isUntouched = this.#isUntouched(spec, record, local, current, isAsImported);
    if (!isUntouched) warn('localConflict', spec.name);
    return isUntouched;
  }

  /**
   * True if neither the row nor its lines have changed since the last import. A row that was never
   * imported has no hash to match.
   */
  #isAsImported(spec: ExchangeTableSpec, { rid }: Incoming, { id }: Found, current: Values): boolean {
    const imported = importedVersion(this.run.db, spec.name, rid);
    return imported?.hash === contentHash(current) && this.#lines.areAsImported(spec, id);
  }

  /** Whether the sender had seen the version here. */
  #isUntouched(
    spec: ExchangeTableSpec,
    record: Incoming,
    local: Found,
    current: Values,
    isAsImported = this.#isAsImported(spec, record, local, current),
  ): boolean {
    // Either the row still is what was imported and the sender knew that version, or it still is
    // what the sender got with the last export. The assertion holds because isAsImported requires
    // a recorded import.
    const { db, catalog, versions } = this.run;
    return (
      (isAsImported && versions.hadSeen(importedVersion(db, spec.name, record.rid)!)) ||
      isAsSent(db, catalog, spec, local.id, versions.lastExportThere)
    );
  }

  #insert(spec: ExchangeTableSpec, record: Incoming, values: Values, further: Values = {}): Outcome {
    const { rows } = this.run;
    const uuid = randomUUID();
    // Copies and further columns go into the row but not into the recorded values, which must
    // cover the same columns as the package for later comparisons.
    const row = { ...values, ...this.#copiesOf(spec, values), ...further };
    // This uuid is stored as 16 bytes, so the dashes go before decoding. A document's uuid, set
    // next, stays text. Both fall back to a random one.
    if (spec.uuidColumn)
      row.uuid = Buffer.from(normalizeUuidHex(record.uuid) ?? uuid.replaceAll('-', ''), 'hex');
    if (spec.documentUuidColumn) row.uuid = documentUuidOf(record) ?? uuid;
    const id = rows.insert(spec.name, row);
    rows.record(spec.name, record.rid, id, values, this.run.versions.originOf(record));
    if (spec.name === 'invoices') this.#claims.noteNew(id, values);
    this.#noteAuthor(spec, record, id);
    this.#noteWritten(spec, record, id, true);
    this.#scheduleFile(spec, record, values);
    return 'inserted';
  }

  #noteAuthor({ name }: ExchangeTableSpec, { author }: Incoming, id: number): void {
    const { db, manifest } = this.run;
    // A record without a usable author is put down to the package's doctor. Rows of the database's
    // own doctor get no note.
    const writer = isAuthor(author) ? author : manifest.doctor;
    if (isAuthor(writer) && writer.code !== this.options.providerCode) noteAuthor(db, name, id, writer);
  }

  /** What a row repeats of another one. */
  #copiesOf({ name }: ExchangeTableSpec, { patient_id }: Values): Values {
    if (name !== 'files') return {};
    // Looked up by the local patient_id, as a card that was matched to an existing one may have
    // another uuid here than at the sender.
    const uuid = this.run.db.value<Buffer | null>`SELECT uuid FROM patients WHERE id = ${patient_id}`;
    return { patient_uuid: uuid ?? null };
  }

  #noteWritten(spec: ExchangeTableSpec, { rid, jsonRefs }: Incoming, id: number, isNew: boolean): void {
    this.#lines.noteWritten(spec, rid, id, isNew);
    // Only written rows get here. A row that kept its local version also keeps its own references.
    if (spec.jsonRefFields && jsonRefs) this.#openReferences.push({ spec, id, jsonRefs });
    if (spec.name === 'patients') this.#changedPatients.add(id);
    if (!isNew && spec.category === 'prescriptions')
      this.#changedPrescriptions.push({ table: spec.name as PrescriptionTable, id });
  }

  #settleDocumentUuid({ name }: ExchangeTableSpec, id: number, record: Incoming, isReplaced: boolean): void {
    const uuid = documentUuidOf(record);
    // An empty uuid is always filled, at random if need be. An existing one changes only if the
    // row was replaced and the package names one: A here and B there gives B after a replacement,
    // else A.
    this.run.db.run`UPDATE ${sql.named(name)} SET uuid = ${uuid ?? randomUUID()}
      WHERE id = ${id} AND (uuid IS NULL OR ${isReplaced && uuid !== null})`;
  }

  #scheduleFile(spec: ExchangeTableSpec, { uuid }: Incoming, values: Values): void {
    if (spec.name !== 'files' || !uuid || !this.run.manifest.includeFiles) return;
    // The entry name and the list of files to copy both use the normalized type, so a different
    // spelling of the extension doesn't make the file look missing.
    const type = normalizeExtension(values.type as string | null);
    const size = this.options.entrySizes.get(fileEntry(uuid, type));
    if (size === undefined) this.#filesMissing++;
    else if (!this.options.hasFile({ uuid, type, size })) this.#filesToCopy.push({ uuid, type, size });
  }
}

type Incoming = Partial<ExchangeRecord> & { rid: string };
type Found = Pick<LocalRow, 'id' | 'stamp'>;
type Turn = NonNullable<ExchangeTableSpec['turn']>;

/** All that was made from a row, here or there. */
function madeAtEither({ jsonRefList }: ExchangeTableSpec, current: Values, values: Values): Values {
  if (!jsonRefList?.grows || !(jsonRefList.column in values)) return {};
  const { column } = jsonRefList;
  // Joins both lists with the local order first: [1,2] here and [2,3] there gives [1,2,3]. If
  // there is nothing new, the local text is returned as it stands, so that formatting alone
  // doesn't count as a change.
  const [here = [], there = []] = [current, values].map((row) => asArray(parseJson(row[column] as string)));
  const more = there.filter((id) => !here.includes(id));
  return { [column]: more.length ? JSON.stringify([...here, ...more]) : current[column]! };
}

/**
 * Reads the raw record, because uuid was left out of the converted values. Null if it is absent or
 * not text.
 */
const documentUuidOf = ({ columns }: Incoming): string | null =>
  typeof columns?.uuid === 'string' ? columns.uuid : null;

const isAccountColumn = (column: string) => (accountColumns as readonly string[]).includes(column);
