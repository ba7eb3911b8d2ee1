/*
 * Checks that moving an action keeps it in one zone at most, and how colours are added, removed
 * and reset.
 */
import { expect, test } from 'vitest';
import { moveHistoryAction, resetHistoryActions, withIconColor } from './history-action-changes.ts';
import { defaultHistoryActions, type HistoryActionsConfig } from './history-actions.ts';

/**
 * 'letter' stands before the tab 'text' on purpose: each move rewrites `showInPanel` with the tabs
 * first.
 */
const config: HistoryActionsConfig = {
  version: 2,
  showInMenu: ['x', 'y', 'z'],
  showInPanel: ['letter', 'text'],
};

// Without `before`, the action goes to the zone's end. 'hidden' starts in neither list, and 'off'
// matches neither, so 'letter' is only removed.
test.each([
  ['y', 'menu', undefined, 'x z y', 'text letter'],
  ['y', 'menu', 'z', 'x y z', 'text letter'],
  ['hidden', 'menu', 'x', 'hidden x y z', 'text letter'],
  ['x', 'icon', 'letter', 'y z', 'text x letter'],
  ['letter', 'off', undefined, 'x y z', 'text'],
] as const)('moves %s to the zone %s before %s', (key, zone, before, menu, panel) => {
  const { showInMenu, showInPanel } = moveHistoryAction(config, key, zone, before);
  expect([showInMenu.join(' '), showInPanel.join(' ')]).toEqual([menu, panel]);
});

test('a reset drops the colours and keeps the options, and the last colour takes its map along', () => {
  const coloured = withIconColor(config, 'x', '#ef4444');
  expect(resetHistoryActions({ ...coloured, composerRows: 4 })).toStrictEqual({
    ...defaultHistoryActions,
    composerRows: 4,
  });
  expect(withIconColor(coloured, 'x', undefined)).toStrictEqual(config);
});
