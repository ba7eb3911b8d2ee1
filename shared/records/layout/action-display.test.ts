/*
 * Checks how the display settings of a form resolve to a mode and a width, and that the `with…`
 * helpers write what `displayOf` reads back.
 */
import { expect, test } from 'vitest';
import { displayOf, withMode, withPanelWidth } from './action-display.ts';

const form = { displayKey: 'kinesitherapie', defaultWidth: 400 };

// In the fifth row, 900 is clamped to 550. In the last, 7 counts as an entry other than 'modal'
// and 'wide' is no width, so the panel opens at the form's 400.
test.each([
  [{}, 'panel', 400],
  [{ kinesitherapie: 'modal' }, 'modal', 400],
  [{ kinesitherapie: { mode: 'modal' } }, 'modal', 400],
  [{ kinesitherapie: { mode: 'panel', width: 500 } }, 'panel', 400],
  [{ panelWidths: { kinesitherapie: 900 } }, 'panel', 550],
  [{ kinesitherapie: 7, panelWidths: { kinesitherapie: 'wide' } }, 'panel', 400],
])('%j opens as a %s of %i px', (config, mode, width) => {
  expect(displayOf(config, form)).toEqual({ mode, width });
});

test('a form that is a dialog by default can be made a panel', () => {
  const chart = { displayKey: 'perioChart', defaultMode: 'modal' } as const;
  expect(displayOf({}, chart).mode).toBe('modal');
  expect(displayOf(withMode({}, chart, 'panel'), chart).mode).toBe('panel');
});

// The widths sit under `kinesitherapie:a` and `kinesitherapie:b`, so null deletes only the first.
test('each type of a form has its own width, and a reset keeps the other settings', () => {
  const config = withPanelWidth(withPanelWidth({ esanteZoom: 80 }, form, 'a', 500), form, 'b', 450);
  const reset = withPanelWidth(config, form, 'a', null);
  expect(['a', 'b'].map((type) => displayOf(reset, form, type).width)).toEqual([400, 450]);
  expect(reset.esanteZoom).toBe(80);
});
