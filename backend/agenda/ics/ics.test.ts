/*
 * Checks the other agenda at three depths: calendar text parsed into events, titles matched with
 * patient cards, and the whole queue asked through the practice's operations. The first two call
 * their functions directly with tables of cases. The last one downloads from a server that it
 * starts itself, and its steps build on each other: what one call has cached is what the next must
 * return.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { calendarFeed } from '../../../stand-ins/calendar-feed.ts';
import { serverCertificate } from '../../../stand-ins/cns/certificates.ts';
import { startStandIn } from '../../../stand-ins/harness.ts';
import { testPractice } from '../../app/testing.ts';
import { setDesktop } from '../../core/processes/desktop.ts';
import { testMigrationContext } from '../../db/testing.ts';
import { parseIcsEvents } from './events.ts';
import { buildIcsNameMatcher } from './name-matcher.ts';

const zoned = (name: string, time: string) => `${name};TZID=Europe/Luxembourg:2025${time}00`;
/**
 * The rule comes last, so that a case can lengthen it by appending `;COUNT=2`. 31 March is the
 * third occurrence, one day after the clocks went forward, so 09:00 is 07:00 in UTC and no longer
 * 08:00.
 */
const weekly = `UID:a|${zoned('DTSTART', '0317T0900')}|DURATION:PT30M|RRULE:FREQ=WEEKLY`;
/**
 * Closes the weekly event and opens a second one with the same UID, which replaces the occurrence
 * of 31 March. It stays open: the case adds the new start, and the test closes it.
 */
const moved = `END:VEVENT|BEGIN:VEVENT|UID:a|${zoned('RECURRENCE-ID', '0331T0900')}`;
const ownZone =
  'BEGIN:VTIMEZONE|TZID:Own|BEGIN:STANDARD|DTSTART:19700101T000000|TZOFFSETFROM:+0500|TZOFFSETTO:+0500|END:STANDARD|END:VTIMEZONE';

// The expected starts are in UTC: 09:00 is 13:00 for New York in summer time, and 04:00 for the
// feed's own zone, five hours ahead. With `COUNT=2`, the series ends on 24 March.
test.each([
  ['a weekly event keeps its hour when the clocks change', weekly, ['07:00']],
  ['its last occurrence counts', `${weekly};UNTIL=20250331T070000Z`, ['07:00']],
  ['it ends', `${weekly};COUNT=2`, []],
  ['an excluded day', `${weekly}|${zoned('EXDATE', '0331T0900')}`, []],
  ['a moved occurrence', `${weekly}|${moved}|${zoned('DTSTART', '0331T1400')}`, ['12:00']],
  ['one moved to another day', `${weekly}|${moved}|${zoned('DTSTART', '0402T1400')}`, []],
  ['a cancelled occurrence', `${weekly}|${moved}|${zoned('DTSTART', '0331T0900')}|STATUS:CANCELLED`, []],
  ['another zone', 'DTSTART;TZID=America/New_York:20250331T090000', ['13:00']],
  [
    'an unreadable neighbour',
    'DTSTART:soon|stray|END:VEVENT|BEGIN:VEVENT|DTSTART:20250331T100000Z',
    ['10:00'],
  ],
  [
    'a zone that the feed defines',
    `DTSTART;TZID=Own:20250331T090000|END:VEVENT|${ownZone}|BEGIN:VEVENT`,
    ['04:00'],
  ],
  ['a whole excluded day', `${weekly}|EXDATE;VALUE=DATE:20250331`, []],
  ['a neighbour with an unreadable rule', `RRULE:FREQ=OFTEN|END:VEVENT|BEGIN:VEVENT|${weekly}`, ['07:00']],
  ['a quote that is never closed', `${weekly}|ATTENDEE;CN="Zoé:mailto:zoe@example.org`, ['07:00']],
  ['a parameter without a value', 'DTSTART;ODD:20250331T100000Z', ['10:00']],
  ['small letters and blanks', 'dtstart: 20250331t100000z ', ['10:00']],
  ['an unreadable duration', 'DTSTART:20250331T100000Z|DURATION:long', ['10:00']],
  ['exceptions without a date', `${weekly}|EXDATE:|EXDATE;TZID=Europe/Luxembourg:`, ['07:00']],
  ['one exception without a date', `${weekly}|${zoned('EXDATE', '0331T0900')},`, []],
  ['a line after the end', `${weekly}|END:VEVENT|END:VCALENDAR|X-SENT:today`, ['07:00']],
  ['a second calendar', `END:VEVENT|END:VCALENDAR|BEGIN:VCALENDAR|BEGIN:VEVENT|${weekly}`, ['07:00']],
])('%s', (_, lines, starts) => {
  const text = `BEGIN:VCALENDAR|BEGIN:VEVENT|${lines}|END:VEVENT|END:VCALENDAR`.replaceAll('|', '\r\n');
  // The window is 31 March in UTC. An occurrence that moved to 2 April falls outside it, though
  // its original day lies within.
  const events = parseIcsEvents(text, new Date('2025-03-31T00:00Z'), new Date('2025-04-01T00:00Z'));
  expect(events.map(({ start }) => start.toISOString().slice(11, 16))).toEqual(starts);
});

test.each([
  ['Dupont', [2, 1]],
  ['Contrôle: ZOE DUPONT', [1]],
  ['Weis Zoé', [1]],
  ['Dupont Paul', []],
  ['', []],
])('the title "%s" matches the cards %j', (title, ids) => {
  // For the bare surname, Alain sorts before Zoé, hence 2, 1. "Weis Zoé" lacks the surname but
  // holds nothing but names of card 1, whereas Paul is on neither card.
  const match = buildIcsNameMatcher([
    { id: 1, surname: 'Dupont', name: 'Zoé', maiden_name: 'Weis' },
    { id: 2, surname: 'Dupont', name: 'Alain', maiden_name: null },
  ]);
  expect(match(title).map(({ id }) => id)).toEqual(ids);
});

test('a feed is cached, outlives a refusal, and its address is never logged', async () => {
  const { ca: _, ...identity } = serverCertificate();
  const events = [
    ['UID:u', 'DTSTART:20250331T100000Z', 'SUMMARY:Zoé\\, Dupont'],
    ['DTSTART:20250331', 'SUMMARY:Garde'],
  ];
  const feed = await startStandIn(calendarFeed('s3cret', events, 1), identity);
  vi.stubEnv('VUZO_ICS_CERTIFICATE', identity.cert);
  const logs = [vi.spyOn(console, 'log'), vi.spyOn(console, 'warn')];
  onTestFinished(() => feed.close());
  setDesktop({ secure: testMigrationContext.secure } as Desktop);
  const { ask, db } = testPractice();
  db.run`INSERT INTO patients (id, title, surname, name, matricule, address, postal_code, city, country)
    VALUES (7, '', 'Dupont', 'Zoé', 1985031512345, '', '', '', '')`;
  // Codes are added up regardless of case under their first spelling, so the first two invoices
  // give c1 twice. The act without a code is listed by its label.
  for (const act of [{ code: 'c1' }, { code: 'C1' }, { desc: 'Blanchiment' }]) {
    db.run`INSERT INTO invoices (doctor_id, patient_amount, cns_amount, patient_id, data, total_amount, created_at)
      VALUES (1, 100, 0, 7, ${JSON.stringify([act])}, 100, '2025-03-31 11:00:00')`;
  }
  const queue = (fresh = false) => ask('ics-queue', { day: '2025-03-31', fresh });
  const use = (path: string) => ask('save-calendar-ics-url', { value: `${feed.address}/${path}` });
  expect(await queue()).toMatchObject({ configured: false });
  await expect(ask('save-calendar-ics-url', { value: 'http://agenda.example/a.ics' })).rejects.toThrow();

  await use('s3cret');
  const [first] = await Promise.all([queue(), queue()]);
  expect(first).toMatchObject({
    error: null,
    entries: [
      { title: 'Garde', patients: [] },
      {
        title: 'Zoé, Dupont',
        end: null,
        patients: [
          {
            id: 7,
            invoicedCodes: [
              { code: 'c1', quantity: 2 },
              { code: 'Blanchiment', quantity: 1 },
            ],
          },
        ],
      },
    ],
  });
  expect(await queue()).toEqual(first);
  // `fresh` accepts no cached copy, so the feed is asked again and refuses. The entries stay
  // beside the error, and the next plain call repeats the same answer with the same retry time.
  const limited = await queue(true);
  expect(limited).toEqual({ ...first, error: 'rate-limited', retryAt: expect.any(String) });
  expect(await queue()).toEqual(limited);

  // Entries of the former address must not show under a new one that fails.
  for (const [path, error] of Object.entries({ login: 'not-ics', gone: 'rejected', plain: 'unreachable' })) {
    await use(path);
    expect(await queue()).toMatchObject({ error, entries: [] });
  }
  const logged = logs.flatMap(({ mock }) => mock.calls).join();
  // Shows that the spies did catch output. Without this, the absence of the secret path would
  // prove nothing.
  expect(logged).toContain('without HTTPS');
  expect(logged).not.toContain('s3cret');
});
