/*
 * Checks the warnings about a new prescription against the patient's other courses, mostly on the
 * last day that passes and the day after it. `course` builds the records, and each case compares
 * the kinds of warnings in their order.
 */
import { expect, test } from 'vitest';
import sample from '../../resources/healthnet/DIE.json' with { type: 'json' };
import type { HealthNetConfig } from './config.ts';
import type { HealthNetSession, OrdonnanceRecord } from './records.ts';
import { titleConsistencyWarnings } from './title-warnings.ts';

const config = sample as HealthNetConfig;

/**
 * The id is made from the date, 2024-05-10 giving 20240510. Two courses of one case need different
 * dates, or they would pass for the same prescription. `other` is spread last and can replace any
 * default.
 */
function course(
  type: 'TI' | 'TP',
  date: string,
  { acts = {}, ...other }: Partial<OrdonnanceRecord> & { acts?: Record<string, string[]> } = {},
): OrdonnanceRecord {
  const sessions = Object.entries(acts).flatMap(([acte, days]) =>
    days.map((date) => ({ acte, date, isIndemnity: false }) as HealthNetSession),
  );
  const reply = { decision: 'ACC', titre: 'T', lines: [{ code: 'ZD11', authorized: 1 }] };
  const record = {
    id: Number(date.replace(/\D/g, '')),
    type,
    date,
    sessions,
    pathologies: ['EX1'],
    status: 'done',
  };
  return { ...record, reply, actes: [], ...other } as unknown as OrdonnanceRecord;
}
/**
 * Three fixed days and the given one, since the time limit runs from the fourth session.
 */
const fourth = (act: string, day: string) => ({ [act]: ['2024-01-01', '2024-01-02', '2024-01-03', day] });
/**
 * Six months after 2024-03-10 end on 2024-09-10. The 18 months from the prescription end on
 * 2024-07-10, and two acts are missing, so the September cases depend on the fourth session alone.
 */
const initial = course('TI', '2023-01-10', { acts: fourth('ZD13', '2024-03-10') });

// The columns are the prescription, the patient's other courses and the kinds of warnings
// expected.
test.each<[string, OrdonnanceRecord, OrdonnanceRecord[], string[]]>([
  ['36 months later', course('TI', '2024-05-10'), [course('TI', '2021-05-10')], []],
  ['a day sooner', course('TI', '2024-05-09'), [course('TI', '2021-05-10')], ['initialAlready']],
  [
    'of a treatment that was replaced',
    course('TI', '2022-01-01'),
    [course('TI', '2021-05-10', { invalidation: { mode: 'replaced' } })],
    [],
  ],
  ['six months after the fourth session', course('TP', '2024-09-10'), [initial], []],
  ['a day later', course('TP', '2024-09-11'), [initial], ['extensionLate']],
  ['without an initial treatment', course('TP', '2024-09-11'), [], ['extensionWithoutInitial']],
  [
    'after the only extension',
    course('TP', '2024-09-01'),
    [initial, course('TP', '2024-04-01')],
    ['extensionMax'],
  ],
  [
    'beside another treatment',
    course('TI', '2024-05-10'),
    [course('TI', '2024-04-01', { pathologies: ['EX2'], status: 'ok' })],
    ['treatmentRunning'],
  ],
])('a prescription %s', (_, ordonnance, others, expected) => {
  // The prescription under test has no reply yet, unlike the others, which need theirs to count as
  // titled.
  const warnings = titleConsistencyWarnings({ ...ordonnance, reply: null }, others, '2024-10-01', config);
  expect(warnings.map(({ kind }) => kind)).toEqual(expected);
});
