/*
 * Offers the practice's document types as labels for files. The list is read from the file_labels
 * table of the doctor's database, while adding, changing and deleting go through
 * changeTaskSettings: no operation here writes the table itself.
 */
import { z } from 'zod';
import type { FileLabel } from '#shared/files/labels.ts';
import { rowId } from '../core/calls/fields.ts';
import { onHook } from '../core/data/hooks.ts';
import type { Database } from '../core/database.ts';
import { operation } from '../core/operation.ts';
import { changeTaskSettings, findTaskSettings } from './task-settings.ts';

/**
 * The icon may be empty, but the name must have a character left after trimming. An update takes
 * the same rules with each field optional.
 */
const fields = z.object({
  name: z.string().trim().min(1).max(100),
  icon: z.string().regex(/^(Icon[A-Za-z\d]{1,60})?$/),
  color: z.string().regex(/^#[\da-f]{6}$/i),
  sort_order: z.number().int().min(0).max(1_000_000),
});
const needs = 'settings.access';
const refusals = { invalid_input: [400, { error: 'fileType' }] } as const;

/** The labels are document types of the practice's settings, so that an id means the same at every doctor. */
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
    run: ({ sort_order: sortOrder, ...label }, call) =>
      call.once(() => {
        const { created } = changeTaskSettings(
          call,
          { kind: 'file-type-add', ...label, sortOrder },
          'fileType',
        );
        return { id: Number(created) };
      }),
  }),

  'update-file-label': operation('PUT file-labels/:id', {
    needs,
    refusals,
    input: { id: rowId, ...fields.partial().shape },
    run({ id: fileTypeId, sort_order: sortOrder, ...label }, call) {
      // An absent sort_order is left out, not passed on as undefined. The test is against
      // undefined because 0 is a valid position.
      const changes = { ...label, ...(sortOrder !== undefined && { sortOrder }) };
      changeTaskSettings(call, { kind: 'file-type-update', fileTypeId, ...changes }, 'fileType');
    },
  }),

  'delete-file-label': operation('DELETE file-labels/:id', {
    needs,
    input: { id: rowId },
    run({ id: fileTypeId }, call) {
      changeTaskSettings(call, { kind: 'file-type-delete', fileTypeId }, 'fileType');
    },
  }),
};

/**
 * Deleted types still have a row, so they are filtered out here. The id decides between equal sort
 * orders, which keeps the list stable.
 */
export const listFileLabels = (db: Database): FileLabel[] =>
  db.all`SELECT id, name, icon, color, sort_order FROM file_labels WHERE deleted_at IS NULL ORDER BY sort_order, id`;

/**
 * The result isn't used: the call is made for its effect on the new doctor's database.
 */
export const copySettingsToNewDoctor = onHook('doctor-created', (db, { doctor }) => {
  findTaskSettings({ doctor, db });
});
