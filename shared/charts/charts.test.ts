/*
 * Checks the path from lab report XML and consultation records to chart series, along with axis
 * ticks and growth sheets. The lab tests start from single texts and build up to whole reports,
 * which small helpers assemble as XML and send through the real reader and sample extraction. The
 * measure tests build histories whose data is JSON nested in JSON.
 */
import { expect, test } from 'vitest';
import { readLabReport } from '../labs/report.ts';
import { valueAxis } from './axes.ts';
import { readPercentileSheet } from './growth.ts';
import { findLabAnalyte } from './lab-analytes.ts';
import { extractLabSamples } from './lab-samples.ts';
import { buildLabTrendSeries } from './lab-series.ts';
import { parseLabNumber, parseLabReferenceRange } from './lab-values.ts';
import { buildHealthMeasureSeries, latestMeasuresIn } from './measure-series.ts';

// A single comma is a decimal sign, so `1,234` is 1.234, while repeated dots group thousands. Text
// without a number gives no result at all, hence undefined rather than null.
test.each([
  ['< 0,5', 0.5, 'lt'],
  ['≥ 90', 90, 'gt'],
  ['1 234,5', 1234.5, null],
  ['1.234.567', 1234567, null],
  ['1,234', 1.234, null],
  ['12,5 *', 12.5, null],
  ['5.2 H', 5.2, null],
  ['voir commentaire', undefined, undefined],
])('the value %s is read', (text, value, censored) => {
  const parsed = parseLabNumber(text);
  expect([parsed?.value, parsed?.censored]).toEqual([value, censored]);
});

// A one-sided range leaves the other bound null; a reversed one gives no range, so both are
// undefined.
test.each([
  ['(3,5 - 5,0)', 3.5, 5],
  ['VN: 10 à 20', 10, 20],
  ['< 5', null, 5],
  ['sup. à 60', 60, null],
  ['5 - 3', undefined, undefined],
])('the range %s is read', (text, low, high) => {
  const range = parseLabReferenceRange(text);
  expect([range?.low, range?.high]).toEqual([low, high]);
});

// Words in brackets are dropped from the name but still count as context: `(T0)` rules glucose
// out, and `(A1c)` turns hemoglobin into hba1c. The sections are written in comparison form
// already, as `findLabAnalyte` doesn't convert them.
test.each([
  ['Glycémie à jeun', '', 'glucose'],
  ['Glycémie (T0)', '', undefined],
  ['Glycémie (120 min)', '', undefined],
  ['Glycémie', 'hgpo 75 g', undefined],
  ['Créatinine', 'urines de 24 h', undefined],
  ['Hämoglobin', '', 'hemoglobin'],
  ['Hémoglobine (A1c)', '', 'hba1c'],
  ['DFG (CKD-EPI) non africain', '', 'egfr'],
  ['DFG (CKD-EPI) africain', '', undefined],
  ['Rapport LDL/HDL', '', undefined],
  ['PSA (libre)', '', undefined],
])('%s under "%s" is %s', (description, section, key) => {
  expect(findLabAnalyte(description, undefined, { nearest: section, all: section })?.analyte.key).toBe(key);
});

test('only the nearest heading makes a result one of urine', () => {
  const value = (text: string) =>
    `<Result><DescriptionInternal>Créatinine</DescriptionInternal><ResultValue>${text}</ResultValue></Result>`;
  const title = (text: string, more = '') =>
    `<Result><Type>Title</Type><Title>${text}</Title>${more}</Result>`;
  // Result 2 counts because a new title replaces `Urines`, and 3 is dropped because its subtitle
  // is nearer than `Chimie`. Result 4 stays since its heading names blood as well as urine.
  const lines = [
    title('Urines') + value('1'),
    title('Chimie') + value('2'),
    title('Chimie', '<SubTitle>Urines</SubTitle>') +
      value('3').replace('<Result>', '<Result><Type>Result</Type>'),
    title('Sang et urines') + value('4'),
  ];
  const report = readLabReport(`<Record>${lines.join('')}</Record>`)!;
  expect(extractLabSamples(report).map(({ reported }) => reported)).toEqual(['2', '4']);
});

const date = (name: string, day: number, time = '') =>
  `<${name}><Date year="2026" month="3" day="${day}" ${time}/></${name}>`;
const result = (value: string, unit: string, more = '') =>
  `<Result><DescriptionInternal>HbA1c</DescriptionInternal><ResultValue>${value}</ResultValue><Unit>${unit}</Unit>
    <ReferenceValue>20 - 42</ReferenceValue>${more}</Result>`;
const record = (when: string, ...results: string[]) =>
  `<Record><Body>${when}${results.join('')}</Body></Record>`;
/**
 * Both dates are null, so the XML is the only source of dates.
 */
const source = (fileId: number, ...records: string[]) => ({
  fileId,
  fallbackDate: null,
  receivedAt: null,
  samples: extractLabSamples(readLabReport(`<Records>${records.join('')}</Records>`)!),
});

test('one line holds one unit, and each result once', () => {
  // The second file repeats the first file's 48 of 1 March as a preceding value. That day must
  // still give one point, the measured one with its time.
  const quoted = `<PrecedingValue>48</PrecedingValue>${date('PrecedingDate', 1)}`;
  const [series] = buildLabTrendSeries([
    source(1, record(date('SpecimenDate', 1, 'hour="7" minute="30"'), result('48', 'mmol/mol'))),
    source(
      2,
      record(date('SpecimenDate', 2), result('53', 'mmol/mol', quoted), result('7,0', '%')),
      record(date('SpecimenDate', 3), result('7', 'g/L')),
    ),
  ]);
  // 48 mmol/mol becomes 48 × 0.09148 + 2.152 = 6.54304 %, and the converted point carries no upper
  // limit from the 20 - 42 range. On 2 March the % result is plotted and the mmol/mol one becomes
  // its sibling; g/L has no conversion for this analyte.
  expect(series!.points).toMatchObject([
    {
      date: '2026-03-01T07:30',
      value: expect.closeTo(6.54304),
      converted: true,
      preceding: false,
      high: null,
    },
    { date: '2026-03-02', value: 7, siblings: [{ reported: '53 mmol/mol' }] },
  ]);
  expect(series!.unplotted).toMatchObject([{ date: '2026-03-03', excluded: 'unit' }]);
});

test('a value axis has round ends', () => {
  // The margin of 0.128 gives 4.072 to 5.928. A sixth of that is about 0.31, so the step is 0.5
  // and the ends round outwards to 4 and 6. The wanted 7 ticks are a target, and 5 come out.
  expect(valueAxis([4.2, 5.8], 7, 'fr').ticks.map(({ label }) => label)).toEqual([
    '4,0',
    '4,5',
    '5,0',
    '5,5',
    '6,0',
  ]);
});

test('a measure has an age only with a birth date', () => {
  // The key 4 is the id of the data type marked as health parameters, and its value is a JSON
  // string of its own. The height goes in as 0,75 and comes out as 75.
  const visit = { created_at: '2021-01-01 09:00:00', data: JSON.stringify({ 4: '{"tai":"0,75"}' }) };
  const history = {
    consultations: [visit],
    consultationDataTypes: [{ id: 4, is_health_parameters: 1 }],
  } as never;
  expect(buildHealthMeasureSeries([history], null)).toMatchObject([{ age: null, values: { tai: 75 } }]);
  expect(buildHealthMeasureSeries([history], '2020-01-01')[0]!.age).toBeCloseTo(1);
});

test('the latest weight is the one of the newest visit that has one, whoever wrote it', () => {
  const history = (...visits: [moment: string | null, measures: object][]) =>
    ({
      consultations: visits.map(([created_at, measures]) => ({
        created_at,
        data: JSON.stringify({ 4: JSON.stringify(measures) }),
      })),
      consultationDataTypes: [{ id: 4, is_health_parameters: 1 }],
    }) as never;
  const latest = (...histories: never[]) => latestMeasuresIn(buildHealthMeasureSeries(histories, null));
  // As they are read: the highest id first.
  const own = history(
    ['2024-05-02 10:00:00', { poi: '23,5' }],
    ['2024-05-02 10:00:00', { poi: '25,3', tai: '1.2' }],
  );
  const colleague = history(['2026-12-16 09:00:00', { poi: '34' }]);
  const [height, weight] = [
    { value: 120, day: '2024-05-02' },
    { value: 23.5, day: '2024-05-02' },
  ];
  // Both visits have the same time, so the weight of the first listed wins; the height comes from
  // the second, the only one that has it.
  expect(latest(own)).toEqual({ tai: height, poi: weight });
  expect(latest(colleague, own)).toEqual({ tai: height, poi: { value: 34, day: '2026-12-16' } });
  // Thirty seconds are enough to make a visit newer, whereas a visit without a date doesn't
  // displace a dated one.
  expect(latest(own, history(['2024-05-02 10:00:30', { poi: '3.45' }])).poi!.value).toBe(3.45);
  expect(latest(own, history([null, { poi: '84' }])).poi).toEqual(weight);
});

test('a sheet by day gives the nearest row of each month, and a missing column is named', () => {
  // Month 1 falls on day 30, equally far from 29 and 31, and the earlier row wins. Day 70 is about
  // 2.3 months, so no month 3 is made.
  const days = [0, 29, 31, 61, 70].map((day) => [day, day, 2, '3,5', 4, 'n/a']);
  expect(readPercentileSheet([['Day', 'P3', 'P 25', 'P50', 'P75', 'P97'], ...days])).toMatchObject([
    { month: 0, p3: 0, p50: 3.5, p97: null },
    { month: 1, p3: 29 },
    { month: 2, p3: 61 },
  ]);
  // P75 and P97 are absent too, but only the first missing key is reported.
  expect(
    readPercentileSheet([
      ['Month', 'P3', 'P50'],
      [0, 1, 2],
    ]),
  ).toEqual({ problem: 'missingColumn', column: 'P25' });
});
