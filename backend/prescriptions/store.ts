import { z } from 'zod';
import { localMoment } from '#shared/dates.ts';
import {
  type PatientAppCopy,
  type PrescriptionColumns,
  particulars,
  readMeta,
} from '#shared/prescriptions/prescription.ts';
import { prescriptionDraftTypes } from '#shared/records/consultations.ts';
import * as field from '../core/calls/fields.ts';
import { runHooks } from '../core/data/hooks.ts';
import { type Database, type DoctorData, type Sql, sql } from '../core/database.ts';
import type { Call } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { lastNumber } from '../db/numbers.ts';
import {
  filedLines,
  localTime,
  mergeIntoDraft,
  noteFiled,
  patientStore,
  requireOwnDocument,
} from '../record/record.ts';

/** The input fields that every kind of prescription has. */
export const headInput = {
  created_at: localTime.nullish(),
  valid_until: localTime.nullish(),
  incident_date: field.day.nullish(),
  incident_number: field.shortText.nullish(),
  particularites: z.array(z.enum(particulars)).optional(),
  remarques: z.string().optional(),
};
export type HeadBody = z.output<z.ZodObject<typeof headInput>> & Origin;
export interface Origin {
  /** It is from earlier, and no news for the patient. */
  isImport?: boolean;
  /** The import that brings it. */
  batchId?: number;
}

/** The answer to every save: a copy in the patient app is confirmed later, if at all. */
export const notUploaded: PatientAppCopy = { uploaded_at: null, backend_prescription_id: null };

/** The drafts that a new prescription was made of, by type. */
export const draftsInput = { drafts: z.record(z.string(), z.string()).optional() };

/**
 * Stores a new prescription once, and deletes its drafts in the same transaction: it must not stand in a composer any
 * more, or it would be issued again. What somebody else has written since stays. Refuses if somebody else has issued the
 * same drafts since the print step opened.
 */
export const issue = (
  call: Call,
  { patientId, drafts = {} }: { patientId: number; drafts?: Record<string, string> },
  insert: () => number,
) =>
  call.once(() => {
    const written = Object.entries(drafts).map(([typeId, text]) => ({ typeId: Number(typeId), text }));
    const isIssued = ({ typeId, text }: { typeId: number; text: string }) =>
      filedLines(call.db, patientId, 'prescription_type_id', typeId, text).length > 0;
    if (written.some(isIssued)) refuse('prescription_issued');
    const id = insert();
    for (const { typeId, text } of written) {
      mergeIntoDraft(call, patientId, 'prescription_type_id', typeId, { base: text, text: '' });
      if (typeId !== prescriptionDraftTypes.textKind)
        noteFiled(call.db, patientId, 'prescription_type_id', typeId, text);
    }
    return { id, ...notUploaded };
  });

export type PrescriptionTable = 'texts' | 'medications_list' | 'analyses_list';

export interface PrescriptionRow extends PrescriptionColumns, PatientAppCopy {
  id: number;
  patient_id: number;
}

/** What a kind writes besides the head. */
interface Own {
  columns?: Record<string, string | number | null | Sql>;
  /** An undefined value keeps the stored one. */
  meta?: object;
  /** Runs in the write's transaction. */
  writeLines?(id: number): void;
}

/** The store of one table of prescriptions. Each write is one transaction, with the lines and the hooks. */
export function prescriptionStore<Columns = object>(table: PrescriptionTable) {
  type Row = PrescriptionRow & Columns;
  const rows = patientStore<Row>(table);
  const get = (db: Database, id: number) =>
    db.get<Row>`SELECT * FROM ${sql.named(table)} WHERE id = ${id} AND deleted_at IS NULL`;

  const tell = (
    { db, doctor }: DoctorData,
    id: number,
    patientId: number,
    { before, isImport }: { before?: Row } & Origin = {},
  ) =>
    runHooks('prescription-changed', db, {
      doctor,
      table,
      id,
      patientId,
      staleCopyId: before?.backend_prescription_id ?? null,
      isImport,
    });

  return {
    get,
    list: rows.list,
    nextId: (db: Database): number => lastNumber(db, table) + 1,
    /** Returns the new row's id. */
    insert: (here: DoctorData, patientId: number, head: HeadBody, own: Own = {}): number =>
      here.db.transaction(() => {
        const id = rows.insert(here, patientId, valuesOf(head, own));
        own.writeLines?.(id);
        tell(here, id, patientId, { isImport: head.isImport });
        return id;
      }),
    /** Returns the row as it was. Refuses if it is gone, since the edit would be lost. */
    update: (here: DoctorData, id: number, head: HeadBody, own: Own = {}): Row =>
      here.db.transaction(() => {
        const before = get(here.db, id) ?? refuse('prescription_missing');
        requireOwnDocument(here.db, table, before);
        rows.update(here, id, { ...valuesOf(head, own, before), ...notUploaded });
        own.writeLines?.(id);
        tell(here, id, before.patient_id, { before });
        return before;
      }),
    remove: (here: DoctorData, id: number) =>
      here.db.transaction(() => {
        const before = get(here.db, id);
        const outcome = rows.remove(here, id);
        if (before) tell(here, id, before.patient_id, { before });
        return outcome;
      }),
  };
}

function valuesOf(head: HeadBody, own: Own, before?: PrescriptionRow) {
  const { valid_until = null, particularites, remarques } = head;
  const created_at = head.created_at ?? before?.created_at ?? localMoment();
  const given = Object.entries({ valid_until, particularites, remarques, ...own.meta }).filter(
    ([, value]) => value !== undefined,
  );
  const meta = { ...readMeta(before?.meta), ...Object.fromEntries(given) };
  // An import had no date for it; whoever changes the day knows it.
  if (before && created_at.slice(0, 10) !== before.created_at?.slice(0, 10)) delete meta.date_unknown;
  return {
    ...own.columns,
    created_at,
    incident_date: head.incident_date ?? null,
    incident_number: head.incident_number || null,
    meta: JSON.stringify(meta),
  };
}
