import { isDeepStrictEqual } from 'node:util';
import { sql } from '../../core/database.ts';
import { type ExchangeTableSpec, isWholeLine } from '../catalogue.ts';
import { decodeValue } from '../content.ts';
import { type ExchangeRecord, readMedicationInstruction, readProductName } from '../records.ts';
import { tableRecords } from './entry-lines.ts';
import type { ImportRun } from './import-run.ts';
import { isSameValue, type Values } from './local-rows.ts';

/** The lines of a document, such as the medicines of a prescription, always travel and change as a whole. */
export class DocumentLines {
  /** By table, the documents that this import wrote. */
  readonly #written = new Map<string, Map<string, { id: number; isNew: boolean }>>();
  /** By table of lines, the lines of each document in the package. */
  readonly #incoming = new Map<string, Map<string, Partial<ExchangeRecord>[]>>();
  /** By table of lines, the documents that get those of the package. */
  readonly #replaced = new Map<string, ReadonlySet<string>>();

  readonly #documents: ReadonlySet<string>;

  constructor(readonly run: ImportRun) {
    this.#documents = new Set(run.catalog.flatMap(({ ownedBy }) => ownedBy?.table ?? []));
  }

  #linesOf({ name }: ExchangeTableSpec): ExchangeTableSpec[] {
    return this.run.catalog.filter(({ ownedBy }) => ownedBy?.table === name);
  }

  noteWritten({ name }: ExchangeTableSpec, rid: string, id: number, isNew: boolean): void {
    if (!this.#documents.has(name)) return;
    const written = this.#written.get(name) ?? new Map();
    this.#written.set(name, written.set(rid, { id, isNew }));
  }

  /** Whether the package has other lines for a document than it has here. */
  differ(spec: ExchangeTableSpec, rid: string, id: number): boolean {
    if (!this.#documents.has(spec.name)) return false;
    return this.#linesOf(spec).some((lines) => {
      if (!this.run.manifest.completeChildSets[lines.name]?.includes(rid)) return false;
      const incoming = this.#incomingOf(lines).get(rid) ?? [];
      const local = new Set(this.#localOf(lines, id));
      return (
        incoming.length !== local.size ||
        !incoming.every((record) => {
          const found = this.run.rows.find(lines, String(record.rid));
          return found && local.delete(found.id) && this.#isSameLine(lines, record, found.id);
        })
      );
    });
  }

  /** Whether no line was added here since the last import. */
  areAsImported(spec: ExchangeTableSpec, id: number): boolean {
    return this.#linesOf(spec).every((lines) =>
      this.#localOf(lines, id).every(
        (line) =>
          this.run.db
            .value`SELECT 1 FROM exchange_ids WHERE table_name = ${lines.name} AND local_id = ${line}`,
      ),
    );
  }

  /** Empties the documents whose lines the package replaces. */
  replace(spec: ExchangeTableSpec): void {
    if (!spec.ownedBy) return;
    const { db, manifest } = this.run;
    const written =
      this.#written.get(spec.ownedBy.table) ?? new Map<string, { id: number; isNew: boolean }>();
    const complete = manifest.completeChildSets[spec.name];
    if (!complete && [...written.values()].some(({ isNew }) => !isNew))
      throw new Error(`Package does not contain a complete document version: ${spec.name}`);
    const replaced = new Set((complete ?? [...written.keys()]).filter((rid) => written.has(rid)));
    this.#replaced.set(spec.name, replaced);
    for (const rid of replaced) {
      const { id, isNew } = written.get(rid)!;
      if (isNew) continue;
      const lines = sql`${sql.named(spec.name)} WHERE ${sql.named(spec.ownedBy.column)} = ${id}`;
      db.run`DELETE FROM exchange_ids WHERE table_name = ${spec.name} AND local_id IN (SELECT id FROM ${lines})`;
      db.run`DELETE FROM ${lines}`;
    }
  }

  /** Whether a line belongs to a document that gets those of the package. */
  isWanted(spec: ExchangeTableSpec, { refs }: Partial<ExchangeRecord>): boolean {
    return !spec.ownedBy || !!this.#replaced.get(spec.name)?.has(String(refs?.[spec.ownedBy.column]));
  }

  #incomingOf(spec: ExchangeTableSpec) {
    let byDocument = this.#incoming.get(spec.name);
    if (byDocument) return byDocument;
    byDocument = new Map<string, Partial<ExchangeRecord>[]>();
    this.#incoming.set(spec.name, byDocument);
    for (const record of tableRecords(this.run.folder, spec.name)) {
      const document = String(record.refs?.[spec.ownedBy!.column]);
      const lines = byDocument.get(document);
      if (lines) lines.push(record);
      else byDocument.set(document, [record]);
    }
    return byDocument;
  }

  #localOf(spec: ExchangeTableSpec, id: number): number[] {
    return this.run.db.all<{ id: number }>`
      SELECT id FROM ${sql.named(spec.name)}
      WHERE ${sql.named(spec.ownedBy!.column)} = ${id} AND ${isWholeLine(spec)}`.map((line) => line.id);
  }

  #isSameLine(spec: ExchangeTableSpec, record: Partial<ExchangeRecord>, id: number): boolean {
    const { instructionColumn: medicine } = spec;
    const known = Object.entries(record.columns ?? {}).filter(([column]) => spec.allColumns.includes(column));
    const values: Values = Object.fromEntries(
      known.map(([column, value]) => [column, decodeValue(value) ?? null]),
    );
    const local = this.run.rows.read(spec.name, id, { ...values, ...(medicine && { [medicine]: null }) });
    return (
      Object.keys(values).every((column) => isSameValue(values[column], local[column])) &&
      (!medicine || this.#isSameMedicine(record, local[medicine]))
    );
  }

  /** A product may be known by its number at one place, and by its name at the other. */
  #isSameMedicine({ instruction, product }: Partial<ExchangeRecord>, localId: unknown): boolean {
    const { db } = this.run;
    const local = readMedicationInstruction(db, localId);
    if (!local || !instruction) return !local && !instruction;
    const named = (one: typeof local, name: string | null | undefined) => ({
      ...{ ...one, esante_id: null, cns_id: null },
      extra_name: one.extra_name ?? name,
    });
    const localName = readProductName(db, local);
    return (
      (isDeepStrictEqual({ ...local }, { ...instruction }) && (!product || localName !== null)) ||
      isDeepStrictEqual(named(local, localName), named(instruction, product))
    );
  }
}
