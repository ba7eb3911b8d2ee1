/*
 * Checks how stored layouts and history actions are read, including older shapes and unusable
 * values, and how dragging a border redistributes sizes. The reading tests pass raw objects
 * through the normalizers and compare the whole result. The resizing tests compare only the
 * resulting numbers.
 */
import { describe, expect, test } from 'vitest';
import { normalizeHistoryActions } from './history-actions.ts';
import { normalizePatientLayout } from './layout.ts';
import { moveBorder, resizeColumnBlocks } from './resize.ts';
import { classicTemplate, dietitianTemplate, layoutTemplates } from './templates.ts';

describe('a stored layout', () => {
  const size = { height: 20, unit: '%' };
  // Wraps one item in a minimal layout. The item is spread last, so it can override the height of
  // 20, and the result is undefined when the item is dropped.
  const readItem = (item: object) =>
    normalizePatientLayout({ columns: [{ width: 30, items: [{ height: 20, ...item }] }] })?.columns[0]
      ?.items[0];

  // The trip through JSON imitates storage, so a template may hold nothing that JSON would lose or
  // that the normalizer would change.
  test.each([...layoutTemplates, dietitianTemplate])(
    'reads the template $id back unchanged',
    ({ layout }) => {
      expect(normalizePatientLayout(JSON.parse(JSON.stringify(layout)))).toEqual(layout);
    },
  );

  test.each([
    [{ type: 'historyList', id: 4 }, { component: 'historyList' }],
    [
      { component: 'fromALaterVersion', option: 1 },
      { component: 'fromALaterVersion', option: 1 },
    ],
    [
      { component: 'invoices', height: null, minHeight: '120' },
      { component: 'invoices', height: 120, unit: 'px' },
    ],
    [
      { component: 'fixedData', match: { strategy: 'type', value: '3' } },
      { component: 'fixedData', type: 3 },
    ],
    [
      {
        component: 'consultationData',
        match: { strategy: 'flag', value: 'health_parameters' },
        measurementKeys: ['x'],
      },
      { component: 'consultationData', type: 'health_parameters' },
    ],
    [
      { component: 'bloodPressureChart', showPulse: false },
      { component: 'healthCharts', parameters: ['bloodPressure'] },
    ],
    [
      { component: 'patientInfo', fields: ['x'] },
      { component: 'patientInfo', fields: ['address', 'phone', 'email'] },
    ],
  ])('reads %j', (stored, item) => {
    // The strict comparison also proves that old properties such as `id`, `match` and `showPulse`
    // are gone. `item` comes last so that the 120 px case replaces the default size.
    expect(readItem(stored)).toStrictEqual({ ...size, ...item });
  });

  test.each([
    { component: 'growthCharts', charts: ['x'] },
    { component: 'consultationData' },
    { component: 'invoices', height: 0 },
  ])('drops %j, and with it the column that it leaves empty', (stored) => {
    expect(
      normalizePatientLayout({ columns: [{ width: 30, items: [{ height: 20, ...stored }] }] }),
    ).toBeNull();
  });

  // A `minWidth` in pixels wins over the share of 40. Shares keep their fraction, whereas 99.6 px
  // is rounded to 100. A blank width makes the column unusable, hence undefined.
  test.each([
    [{ width: 40, unit: '%', minWidth: '250' }, [250, 'px']],
    [{ width: '33.5' }, [33.5, '%']],
    [{ width: 99.6, widthUnit: 'px' }, [100, 'px']],
    [{ width: ' ' }, undefined],
  ])('reads the width %j', (width, expected) => {
    const column = normalizePatientLayout({
      columns: [{ ...width, items: [{ component: 'invoices', ...size }] }],
    })?.columns[0];
    expect(column && [column.width, column.unit]).toEqual(expected);
  });
});

// The stored object has no version, so it is read as version 1 and the action is inserted right
// after 'addPrescriptionTemplate'. The unknown 'x' and the colour 'red' disappear.
test('history actions of version 1 gain the chronic treatment, which stays hidden in version 2', () => {
  const stored = {
    showInMenu: ['addPrescriptionTemplate', 'letter', 'x'],
    composerRows: '35',
    iconColors: { letter: 'red' },
  };
  expect(normalizeHistoryActions(stored)).toEqual({
    version: 2,
    showInMenu: ['addPrescriptionTemplate', 'saveAsChronicTreatment', 'letter'],
    showInPanel: [],
    composerRows: 20,
  });
  expect(normalizeHistoryActions({ ...stored, version: 2 })?.showInMenu).toEqual([
    'addPrescriptionTemplate',
    'letter',
  ]);
});

describe('a dragged border', () => {
  const share = (value: number, pixels: number) => ({ pixels, size: { value, unit: '%' } }) as const;
  const fixed = (pixels: number) => ({ pixels, size: { value: pixels, unit: 'px' } }) as const;

  // Here 10 px equal one per cent and the minimum is 80 px. Dragging by 55 px moves 5.5 points
  // from 40 to 30. Dragging by 900 stops when the neighbour reaches 8, which leaves 62 of the 70.
  // In the last case the neighbour alone pays the 100 px, falling from 20 to 10.
  test.each([
    ['keeps the sum of two shares', [share(30, 300), share(40, 400)], 55, [35.5, 34.5]],
    ['stops at the minimum', [share(30, 300), share(40, 400)], 900, [62, 8]],
    ['does not shrink a block that is below the minimum', [fixed(60), fixed(200)], -30, [60, 200]],
    [
      'leaves the other shares their pixels',
      [fixed(100), share(20, 200), share(20, 200)],
      100,
      [200, 10, 20],
    ],
  ])('%s', (_, all, distance, sizes) => {
    expect([...moveBorder(all, 0, distance, 80).values()].map(({ value }) => value)).toEqual(sizes);
  });

  // The group's 60 is divided by the blocks' existing heights, here one to three, so the parts 15
  // and 45 add up to 60 again.
  test('splits a share among a group in proportion', () => {
    const { columns } = resizeColumnBlocks(classicTemplate.layout, 0, [
      { items: [0, 1], size: { value: 60, unit: '%' } },
    ]);
    expect(columns[0]?.items.map(({ height }) => height)).toEqual([15, 45]);
  });
});

// The old key must be renamed in both `categories` and `defaultCategory`, or the default would
// name a category outside the list. The second item shows that an unlimited history gains no
// limit.
test('a history that was limited to periodontal exams stays so under their present name', () => {
  const item = { component: 'historyList', height: 10, unit: '%' };
  const limited = { ...item, categories: ['perioExams', 'Consultations'], defaultCategory: 'perioExams' };
  const layout = normalizePatientLayout({ columns: [{ width: 30, unit: '%', items: [limited, item] }] });
  expect(layout?.columns[0]?.items).toEqual([
    { ...item, categories: ['PerioExams', 'Consultations'], defaultCategory: 'PerioExams' },
    item,
  ]);
});
