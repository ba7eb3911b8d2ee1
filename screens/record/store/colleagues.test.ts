/*
 * Checks whose earlier data `withSilent` carries over into a newer answer. Every case starts from
 * both colleagues being known and varies the new answer, then compares the names in order.
 */
import { expect, test } from 'vitest';
import { withSilent } from './colleagues.ts';

const jos = { doctorCode: '1', doctorName: 'Dr Jos', fixedData: [], chronicTreatmentLists: [] };
const lea = { ...jos, doctorCode: '2', doctorName: 'Dr Léa' };
const found = (colleagues: object[], failed: object[] = [], matricule = '1985031512345') =>
  ({ matricule, colleagues, failed, isRestricted: false }) as unknown as Parameters<typeof withSilent>[1];
/**
 * The code matters: a failure with another one wouldn't keep the colleague.
 */
const silent = { ...jos, code: 'server_unreachable' };

test.each([
  ['whose computer sleeps stays', found([lea], [silent]), ['Dr Jos', 'Dr Léa']],
  ['who refuses goes', found([lea]), ['Dr Léa']],
  ['goes if the patient has another number', found([lea], [silent], '1990010112345'), ['Dr Léa']],
])('what was known of a colleague %s', (_, now, names) => {
  const shown = withSilent(found([jos, lea]), now);
  expect(shown.colleagues.map(({ doctorName }) => doctorName)).toEqual(names);
});
