import { z } from 'zod';
import { editInput, mergeEdit } from '../core/calls/edit.ts';
import { filled } from '../core/calls/fields.ts';
import { sql } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { type HttpRoute, operation } from '../core/operation.ts';

/** Renames fixed-data types or consultation data types, by their ids. */
export const renameTypes = (route: HttpRoute, table: 'fixed_data_types' | 'consultation_data_types') =>
  operation(route, {
    needs: 'settings.access',
    input: { names: z.record(z.string(), filled), ...editInput },
    run: (edit, { db, doctor }) =>
      db.transaction(() => {
        const types = db.all<{ id: number; name: string }>`SELECT id, name FROM ${sql.named(table)}`;
        const stored = { names: Object.fromEntries(types.map(({ id, name }) => [id, name])) };
        for (const [id, name] of Object.entries(mergeEdit(stored, edit).names ?? {}))
          db.run`UPDATE ${sql.named(table)} SET name = ${name} WHERE id = ${Number(id)}`;
        announce('recordTypes', doctor);
      }),
  });
