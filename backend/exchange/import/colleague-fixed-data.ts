import { utcMoment } from '#shared/dates.ts';
import { fixedTextsEquivalent } from '#shared/records/fixed-data.ts';
import { mergeFixedDataTexts } from '#shared/records/text-conflict.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { type Database, insert } from '../../core/database.ts';
import { type FixedDataHome, findFixedDataHome, typesKeptHere } from '../../record/record.ts';
import type { ExchangeTableSpec } from '../catalogue.ts';
import { contentHash } from '../content.ts';
import { findByIdentity } from '../identities.ts';
import { importedVersion, type RowOrigin, recordIdentity } from '../received-rows.ts';
import type { ExchangeRecord } from '../records.ts';
import { isAsSent } from '../sent-rows.ts';
import type { ImportRun } from './import-run.ts';
import type { Values } from './local-rows.ts';

/** A doctor in whose database a patient's fixed data may be. */
export interface Colleague {
  doctor: DoctorCode;
  name: string | null;
  /** Whether the user may write there. */
  isWritable: boolean;
}

export interface ColleagueFixedDataConflict {
  rid: string;
  patientName: string;
  matricule: string | null;
  fixedDataTypeName: string;
  doctorCode: DoctorCode;
  doctorName: string | null;
  colleagueText: string | null;
  packageText: string | null;
}

type Identified = Partial<ExchangeRecord> & { rid: string };

/** What is to be written to one field of a colleague's card. */
export interface ColleagueField {
  doctor: DoctorCode;
  patientId: number;
  typeId: number;
  /** The text that was there when this was decided. */
  before: string | null;
  /** The new text, if it changes. */
  text?: string | null;
  rids: { rid: string; hash: string | null; origin: RowOrigin }[];
  versions: { rid: string; text: string | null; changed_at: string | null; id: number | null }[];
}

/**
 * Takes in the fixed data that a package has otherwise than the practice, where the user may have to choose. Those of
 * patients whose home is a colleague's database are written there, after the doctor's own rows.
 */
export class ColleagueFixedData {
  readonly conflicts: ColleagueFixedDataConflict[] = [];
  readonly #fields = new Map<string, ColleagueField>();
  /** By the identity of a text, the field to which its history belongs. */
  readonly #fieldOf = new Map<string, ColleagueField>();
  readonly #homes = new Map<number, FixedDataHome>();

  constructor(
    readonly run: ImportRun,
    /** With the doctor himself. */
    readonly colleagues: readonly Colleague[],
    readonly open: (colleague: DoctorCode) => Database,
  ) {}

  /** What is to be written to colleagues. */
  get fields(): ColleagueField[] {
    return this.#changed.filter(({ doctor }) => doctor !== this.run.doctor);
  }

  /** After all rows of the package were read. */
  writeOwn(): void {
    const { db, doctor } = this.run;
    writeColleagueFixedData(
      db,
      this.#changed.filter((field) => field.doctor === doctor),
    );
  }

  get #changed(): ColleagueField[] {
    return [...this.#fields.values()].filter(
      ({ text, rids, versions }) =>
        text !== undefined || rids.some(({ hash }) => hash) || versions.some(({ id }) => id === null),
    );
  }

  /** Returns false for a record that belongs to this doctor's own database, and contradicts nothing there. */
  takes(table: string, record: Partial<ExchangeRecord>, values: Values): boolean {
    const { rid, refs } = record;
    if (table === 'fixed_data') return this.#takeText({ ...record, rid: rid! }, values);
    const field = table === 'fixed_data_history' && this.#fieldOf.get(String(refs?.fixed_data_id));
    if (field) this.#takeVersion(field, rid!, values);
    return !!field;
  }

  /** Whether an identity is that of a text at a colleague's, which has no row here. */
  has = (rid: unknown): boolean => this.#fieldOf.has(String(rid));

  #takeText(record: Identified, values: Values): boolean {
    const { rid } = record;
    const patientId = values.patient_id as number;
    const typeId = values.fixed_data_type_id as number;
    const { run } = this;
    const own = { doctor: run.doctor, db: run.db, patientId };
    const shared = this.#homes.get(patientId) ?? findFixedDataHome(own, patientId, this.open);
    this.#homes.set(patientId, shared);
    const isOwn = shared.doctor === run.doctor || typesKeptHere(own, shared).includes(typeId);
    const home = isOwn ? own : shared;
    const row = home.db.get<{ id: number; text: string | null }>`SELECT id, text FROM fixed_data
      WHERE patient_id = ${home.patientId} AND fixed_data_type_id = ${typeId} ORDER BY id LIMIT 1`;
    const text = values.text as string | null;
    if (isOwn && (!row || fixedTextsEquivalent(row.text, text))) return false;
    const key = `${home.doctor} ${home.patientId} ${typeId}`;
    const field = this.#fields.get(key) ?? {
      ...{ doctor: home.doctor, patientId: home.patientId, typeId, before: row?.text ?? null },
      ...{ rids: [], versions: [] },
    };
    this.#fields.set(key, field);
    this.#fieldOf.set(rid, field);
    const decision = this.#decide(record, home, own.patientId, typeId, row, text);
    const isWritten = typeof decision === 'object';
    if (isWritten) field.text = decision.write;
    run.count('fixed_data', !isWritten ? 'unchanged' : row ? 'updated' : 'inserted');
    field.rids.push({
      rid,
      hash: decision === 'keep' ? null : hashOf(home, typeId, text),
      origin: run.versions.originOf(record),
    });
    return true;
  }

  /** "confirmed" means that the package's version needs no further question. */
  #decide(
    record: Identified,
    home: FixedDataHome,
    ownPatientId: number,
    typeId: number,
    row: { id: number; text: string | null } | undefined,
    text: string | null,
  ): 'keep' | 'confirmed' | { write: string | null } {
    const { run } = this;
    const { rid } = record;
    const colleague = this.colleagues.find(({ doctor }) => doctor === home.doctor);
    if (row && fixedTextsEquivalent(row.text, text)) return 'confirmed';
    const known = importedVersion(home.db, 'fixed_data', rid);
    if (row && known?.hash === hashOf(home, typeId, text)) return 'confirmed';
    const isAsImported = row && known?.hash === hashOf(home, typeId, row.text);
    if (row && (run.versions.isOld(record, known) || (!isAsImported && this.#isReturned(record, home))))
      return 'keep';
    if (!colleague?.isWritable) {
      run.warn('colleagueNotWritable', colleague?.name ?? home.doctor);
      return 'keep';
    }
    if (!row) return { write: text };
    if (run.options.neverOverwrite) return 'keep';
    if (isAsImported && run.versions.hadSeen(known!)) return { write: text };
    if (
      home.doctor === run.doctor &&
      isAsSent(run.db, run.catalog, this.#spec, row.id, run.versions.lastExportThere)
    )
      return { write: text };

    this.conflicts.push(this.#describe(rid, ownPatientId, typeId, colleague, row.text, text));
    const answer = run.options.fixedDataChoices[rid];
    if (!answer) {
      run.warn('colleagueFixedDataUndecided');
      return 'keep';
    }
    if (answer.colleagueText !== row.text) {
      run.warn('colleagueFixedDataChanged');
      return 'keep';
    }
    const chosen = {
      colleague: row.text,
      package: text,
      both: mergeFixedDataTexts(row.text ?? '', text ?? ''),
    }[answer.choice];
    return fixedTextsEquivalent(chosen, row.text) ? 'confirmed' : { write: chosen };
  }

  /** The text comes back as somebody else got it. */
  #isReturned({ rid, received }: Identified, home: FixedDataHome): boolean {
    return !!received && !this.run.versions.isBehind && !!findByIdentity(home.db, this.#spec, rid);
  }

  get #spec(): ExchangeTableSpec {
    return this.run.catalog.find(({ name }) => name === 'fixed_data')!;
  }

  #takeVersion(field: ColleagueField, rid: string, { text, changed_at }: Values): void {
    const version = { text: text as string | null, changed_at: changed_at as string | null };
    const isKnown = field.versions.some((each) => each.text === text && each.changed_at === changed_at);
    const id = this.open(field.doctor).value<number>`
      SELECT entry.id FROM fixed_data_history AS entry JOIN fixed_data AS field ON field.id = fixed_data_id
      WHERE patient_id = ${field.patientId} AND fixed_data_type_id = ${field.typeId}
        AND entry.text IS ${text} AND changed_at IS ${changed_at}`;
    const colleague = this.colleagues.find(({ doctor }) => doctor === field.doctor);
    if (!isKnown && (id || colleague?.isWritable)) field.versions.push({ rid, ...version, id: id ?? null });
    this.run.count('fixed_data_history', isKnown || id || !colleague?.isWritable ? 'unchanged' : 'inserted');
  }

  #describe(
    rid: string,
    patientId: number,
    typeId: number,
    { doctor, name }: Colleague,
    colleagueText: string | null,
    packageText: string | null,
  ): ColleagueFixedDataConflict {
    const { db } = this.run;
    const patient = db.get<{ surname: string; name: string; matricule: number | string }>`
      SELECT surname, name, matricule FROM patients WHERE id = ${patientId}`;
    const type = db.value<string>`SELECT name FROM fixed_data_types WHERE id = ${typeId}`;
    return {
      rid,
      patientName: [patient?.surname.trim(), patient?.name.trim()].filter(Boolean).join(' '),
      matricule: patient?.matricule ? String(patient.matricule) : null,
      fixedDataTypeName: type ?? `#${typeId}`,
      ...{ doctorCode: doctor, doctorName: name, colleagueText, packageText },
    };
  }
}

const hashOf = ({ patientId }: { patientId: number }, typeId: number, text: string | null): string =>
  contentHash({ patient_id: patientId, fixed_data_type_id: typeId, text });

/** Returns the number of fields that the colleague has changed meanwhile, which stay as they are. */
export function writeColleagueFixedData(db: Database, fields: readonly ColleagueField[]): number {
  const now = utcMoment();
  const statement = db.connection.prepare(recordIdentity);
  const record = (table: string, rid: string, id: number, hash: string | null, origin?: RowOrigin) =>
    statement.run(
      ...[table, rid, id, hash, now],
      ...(hash && origin ? [origin.doctorCode, origin.exportedAt] : [null, null]),
    );
  return db.transaction(() => {
    let changed = 0;
    for (const { patientId, typeId, before, text, rids, versions } of fields) {
      const row = db.get<{ id: number; text: string | null }>`SELECT id, text FROM fixed_data
        WHERE patient_id = ${patientId} AND fixed_data_type_id = ${typeId} ORDER BY id LIMIT 1`;
      if ((row?.text ?? null) !== before || !db.value`SELECT 1 FROM patients WHERE id = ${patientId}`) {
        changed++;
        continue;
      }
      const id =
        row?.id ??
        insert(db, 'fixed_data', { patient_id: patientId, fixed_data_type_id: typeId, text: text ?? null });
      if (row && text !== undefined && text !== row.text) {
        insert(db, 'fixed_data_history', { fixed_data_id: id, text: row.text });
        db.run`UPDATE fixed_data SET text = ${text} WHERE id = ${id}`;
      }
      for (const { rid, hash, origin } of rids) record('fixed_data', rid, id, hash, origin);
      for (const { rid, id: known, ...version } of versions) {
        const values = { fixed_data_id: id, ...version };
        record(
          'fixed_data_history',
          rid,
          known ?? insert(db, 'fixed_data_history', values),
          contentHash(values),
        );
      }
    }
    return changed;
  });
}
