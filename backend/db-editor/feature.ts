/*
 * Joins the editor's operations, its kind of change and its log table's exchange extension into
 * one feature, and adds that kind and its refusal codes to the core's types by declaration
 * merging.
 */
import { defineFeature } from '../core/feature.ts';
import { leaveOut } from '../db/exchange-tables.ts';
import { dbEditorOperations } from './operations.ts';

export const dbEditor = defineFeature({
  operations: dbEditorOperations,
  changes: ['db-editor'],
  extensions: [...leaveOut('practice', 'db_editor_logs')],
});

declare module '../core/events.ts' {
  interface Changes {
    /** Any table, by the editor itself. */
    'db-editor': undefined;
  }
}

declare module '../core/refusal.ts' {
  interface Refusals {
    'db-editor':
      | 'row_not_unique'
      | 'sql_change_too_slow'
      | 'sql_failed'
      | 'sql_several_statements'
      | 'sql_too_slow';
  }
}
