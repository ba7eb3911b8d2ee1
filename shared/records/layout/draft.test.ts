/*
 * Checks the round trip between a stored layout and its draft, and the gate that refuses an
 * unfinished draft.
 */
import { expect, test } from 'vitest';
import { layoutDraftFromStored, layoutDraftToStored, layoutProblems } from './draft.ts';
import { dietitianTemplate } from './templates.ts';

test('a draft is stored without its ids', () => {
  expect(layoutDraftToStored(layoutDraftFromStored(dietitianTemplate.layout))).toStrictEqual(
    dietitianTemplate.layout,
  );
});

test('an incomplete draft lists its problems in order, and is not stored', () => {
  const draft = layoutDraftFromStored(dietitianTemplate.layout);
  // The template has three columns, so these become 4 and 5. The equal ids do no harm, because
  // `layoutProblems` counts by position and never reads an id.
  draft.columns.push(
    { id: 0, unit: '%', items: [] },
    { id: 0, width: 30, unit: '%', items: [{ id: 0, component: 'fixedData', height: 0, unit: '%' }] },
  );
  expect(layoutProblems(draft)).toEqual([
    { kind: 'columnWidthMissing', column: 4 },
    { kind: 'emptyColumn', column: 4 },
    { kind: 'itemHeight', column: 5, item: 1 },
    { kind: 'fixedDataMatch', column: 5, item: 1 },
  ]);
  expect(layoutDraftToStored(draft)).toBeNull();
});
