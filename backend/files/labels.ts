import { z } from 'zod';
import { utcMoment } from '#shared/dates.ts';
import { type FileLabel, isBuiltInLabel } from '#shared/files/labels.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { rowId } from '../core/fields.ts';
import { onHook } from '../core/hooks.ts';
import { operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { otherDoctors } from '../db/doctor-databases.ts';

type LabelRow = FileLabel & { deleted_at: string | null };

const fields = z.object({
  name: z.string().trim().min(1).max(100),
  icon: z.string().regex(/^(Icon[A-Za-z\d]{1,60})?$/),
  color: z.string().regex(/^#[\da-f]{6}$/i),
  sort_order: z.number().int().min(0).max(1_000_000),
});
const needs = 'settings.access';
const refusals = { invalid_input: [400, { error: 'fileType' }] } as const;

export const labelOperations = {
  'get-file-labels': operation('GET file-labels', {
    needs: 'user',
    reads: 'file-labels',
    run: (_, { db }) => listFileLabels(db),
  }),

  'create-file-label': operation('POST file-labels', {
    needs,
    once: true,
    refusals,
    input: fields.shape,
    run: (label, call) =>
      call.once(() => {
        const practice = [call, ...otherDoctors(call.doctor)];
        const id = Math.max(3, ...practice.flatMap(({ db }) => allRows(db).map((row) => row.id))) + 1;
        writeEverywhere(call, { ...label, id, deleted_at: null });
        return { id };
      }),
  }),

  'update-file-label': operation('PUT file-labels/:id', {
    needs,
    refusals,
    input: { id: rowId, ...fields.partial().shape },
    run: ({ id, ...changes }, call) => writeEverywhere(call, { ...requireLabel(call.db, id), ...changes }),
  }),

  'delete-file-label': operation('DELETE file-labels/:id', {
    needs,
    input: { id: rowId },
    run({ id }, call) {
      if (isBuiltInLabel(id)) refuse('fileType');
      writeEverywhere(call, { ...requireLabel(call.db, id), deleted_at: utcMoment() });
    },
  }),
};

export const listFileLabels = (db: Database): FileLabel[] =>
  db.all`SELECT id, name, icon, color, sort_order FROM file_labels WHERE deleted_at IS NULL ORDER BY sort_order, id`;

export const copyLabelsToNewDoctor = onHook('doctor-created', (db, { doctor }) => {
  const [colleague] = otherDoctors(doctor);
  for (const row of colleague ? allRows(colleague.db) : []) writeRow(db, row);
});

const allRows = (db: Database): LabelRow[] => db.all`SELECT * FROM file_labels`;

const requireLabel = (db: Database, id: number): LabelRow =>
  db.get<LabelRow>`SELECT * FROM file_labels WHERE id = ${id} AND deleted_at IS NULL` ?? refuse('fileType');

/** An id means the same label at every doctor. A database that missed a new label gets it with the next change. */
function writeEverywhere(own: DoctorData, changed: LabelRow): void {
  const rows = allRows(own.db);
  for (const { db, doctor } of [own, ...otherDoctors(own.doctor)]) {
    const known = new Set(allRows(db).map(({ id }) => id));
    db.transaction(() => {
      for (const row of [...rows.filter(({ id }) => !known.has(id)), changed]) writeRow(db, row);
      announce('file-labels', doctor);
    });
  }
}

const writeRow = (db: Database, { id, name, icon, color, sort_order, deleted_at }: LabelRow) =>
  db.run`INSERT OR REPLACE INTO file_labels (id, name, icon, color, sort_order, deleted_at)
    VALUES (${id}, ${name}, ${icon}, ${color}, ${sort_order}, ${deleted_at})`;
