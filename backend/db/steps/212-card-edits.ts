import { addColumns, inOrder, script } from './makers.ts';

/** When somebody last typed in a card. Its version also moves with an import, a merge or an app account. */
export const step = inOrder(
  ...['patients', 'deleted_patients'].map((table) =>
    inOrder(
      addColumns(table, { edited_at: 'TEXT DEFAULT NULL' }),
      script(`UPDATE ${table} SET edited_at = updated_at WHERE updated_at IS NOT imported_at`),
    ),
  ),
);
