import ICAL from 'ical.js';
import { localDay } from '#shared/dates.ts';

export interface IcsEvent {
  uid: string | null;
  summary: string;
  start: Date;
  end: Date | null;
}

/** A rule is followed this far, so that one that repeats every second can't hold the worker. */
const MOST_OCCURRENCES = 20_000;

/**
 * Returns the events of a feed that start in a period, by start. Recurring ones are expanded with their exceptions.
 * Cancelled and unreadable ones are left out; a text that can't be parsed at all throws.
 */
export function parseIcsEvents(text: string, from: Date, to: Date): IcsEvent[] {
  // A feed may hold several calendars. Each is read by itself, because it defines its own time zones.
  const events = repairFeed(text)
    .split(/^(?=BEGIN:VCALENDAR)/m)
    .flatMap((calendar) => new ICAL.Component(ICAL.parse(untilEnd(calendar))).getAllSubcomponents('vevent'));
  const replaced = new Set(
    events.flatMap((event) =>
      orNone(() => instantsOf(event, 'recurrence-id').map((start) => `${uidOf(event)} ${start}`)),
    ),
  );
  return events
    .filter((event) => String(event.getFirstPropertyValue('status')).trim().toUpperCase() !== 'CANCELLED')
    .flatMap((event) =>
      orNone(() => {
        const uid = uidOf(event);
        const isException = event.hasProperty('recurrence-id');
        const starts = startsOf(event, +to).filter(
          (start) => start >= +from && start < +to && (isException || !replaced.has(`${uid} ${start}`)),
        );
        return starts.map((start) => {
          const length = lengthOf(event);
          const summary = String(event.getFirstPropertyValue('summary') ?? '');
          return {
            uid,
            summary: summary.replace(/\s+/g, ' ').trim(),
            start: new Date(start),
            end: length === null ? null : new Date(start + length),
          };
        });
      }),
    )
    .sort((one, other) => +one.start - +other.start);
}

/** Drops the lines that the parser rejects, because a single one would cost the whole feed. */
function repairFeed(text: string): string {
  return text
    .slice(text.search(/BEGIN:VCALENDAR/i))
    .replace(/\r?\n[ \t]/g, '')
    .split(/\r?\n/)
    .flatMap((line) =>
      orNone(() => {
        const repaired = repairLine(line);
        if (!/^(BEGIN|END):/.test(repaired)) ICAL.parse.property(repaired);
        return [repaired];
      }),
    )
    .join('\r\n');
}

/** The parser refuses a calendar with a line after its end. */
const untilEnd = (calendar: string): string => calendar.replace(/^END:VCALENDAR$.*/ms, 'END:VCALENDAR');

/** Repairs what agendas often write: parameters without a value, small letters, and dates that don't say that they are. */
function repairLine(line: string): string {
  const [, name, written, value] = line.match(/^([\w-]+)((?:;(?:"[^"]*"|[^";:])*)*):(.*)$/s) ?? [];
  if (!name) throw new Error('Not a content line');
  const parameters = written!.match(/;(?:"[^"]*"|[^";])*/g)?.filter((each) => /^;[\w-]+=/.test(each)) ?? [];
  const head = name.toUpperCase() + parameters.join('');
  if (!/^(BEGIN|END|DTSTART|DTEND|EXDATE|RDATE|RECURRENCE-ID)$/i.test(name)) return `${head}:${value}`;
  const plain = value!
    .toUpperCase()
    .split(',')
    .flatMap((each) => each.trim() || [])
    .join();
  if (!plain) throw new Error('A date without a value');
  return /^\d{8}(,\d{8})*$/.test(plain) ? `${name};VALUE=DATE:${plain}` : `${head}:${plain}`;
}

function orNone<Item>(read: () => Item[]): Item[] {
  try {
    return read();
  } catch {
    return [];
  }
}

const uidOf = (event: ICAL.Component) => String(event.getFirstPropertyValue('uid') ?? '').trim() || null;

/** The starts of an event's occurrences, at least those before `until`. */
function startsOf(event: ICAL.Component, until: number): number[] {
  const first = event.getFirstProperty('dtstart');
  if (!first) return [];
  const starts = new Set([...instantsOf(event, 'dtstart'), ...instantsOf(event, 'rdate')]);
  for (const property of event.getAllProperties('rrule')) {
    // The end of a rule is an instant, which the iterator would compare with wall-clock times.
    const rule = (property.getFirstValue() as ICAL.Recur).clone();
    const last = rule.until ? instantOf(rule.until, first) + (rule.until.isDate ? DAY_MS - 1 : 0) : until;
    rule.until = null;
    const times = rule.iterator(first.getFirstValue() as ICAL.Time);
    for (let count = 0, time = times.next(); time && count < MOST_OCCURRENCES; count++, time = times.next()) {
      const start = instantOf(time, first);
      if (start > Math.min(last, until)) break;
      starts.add(start);
    }
  }
  for (const excluded of instantsOf(event, 'exdate')) starts.delete(excluded);
  const daysOff = event
    .getAllProperties('exdate')
    .flatMap((property) => (property.type === 'date' ? property.getValues().map(String) : []));
  return [...starts].filter((start) => !daysOff.length || !daysOff.includes(localDay(new Date(start))));
}

const DAY_MS = 86_400_000;

function lengthOf(event: ICAL.Component): number | null {
  const [end] = orNone(() => instantsOf(event, 'dtend'));
  if (end !== undefined) return end - instantsOf(event, 'dtstart')[0]!;
  const [duration] = orNone(() => [event.getFirstPropertyValue('duration') as ICAL.Duration | null]);
  if (duration) return duration.toSeconds() * 1000;
  return (event.getFirstPropertyValue('dtstart') as ICAL.Time).isDate ? DAY_MS : null;
}

const instantsOf = (event: ICAL.Component, name: string): number[] =>
  event
    .getAllProperties(name)
    .flatMap((property) =>
      property
        .getValues()
        .map((value) => instantOf(value instanceof ICAL.Period ? value.start : value, property)),
    );

/** Many feeds name a time zone without defining it. The system's rules then apply, or else this computer's zone. */
function instantOf(time: ICAL.Time, property: ICAL.Property): number {
  const isFloating = !time.isDate && time.zone === ICAL.Timezone.localTimezone;
  const clock = isFloating && clockOf(String(property.getParameter('tzid') ?? '').replace(/^\/+/, ''));
  if (!clock) return +time.toJSDate();
  const wall = Date.UTC(time.year, time.month - 1, time.day, time.hour, time.minute, time.second);
  const offsetAt = (instant: number) => Date.parse(`${clock.format(instant).replace(' ', 'T')}Z`) - instant;
  return wall - offsetAt(wall - offsetAt(wall));
}

const clocks = new Map<string, Intl.DateTimeFormat | undefined>();

/** Formats an instant as "2026-03-29 09:00:00" in a zone. Undefined for an unknown zone. */
function clockOf(timeZone: string): Intl.DateTimeFormat | undefined {
  if (!clocks.has(timeZone)) {
    const options = { timeZone, dateStyle: 'short', timeStyle: 'medium' } as const;
    clocks.set(timeZone, orNone(() => [new Intl.DateTimeFormat('sv', options)])[0]);
  }
  return clocks.get(timeZone);
}
