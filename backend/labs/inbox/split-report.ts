import { recordsByPerson } from '#shared/labs/person.ts';
import type { LabReport } from '#shared/labs/report.ts';

/**
 * An element with what it holds. One that holds another record isn't found, so that the count tells. Each search ends at
 * the next record's start, or a file of countless unclosed ones would take a minute.
 */
const RECORD = /<((?:[\w.-]+:)?Record)(?:\s[^<>]*)?>(?:(?!<(?:[\w.-]+:)?Record[\s>])[\s\S])*?<\/\1\s*>/g;

/** Each person's XML repeats what surrounds the records. */
const MOST_REPEATED_BYTES = 100e6;

/**
 * Makes one XML for each person whom a laboratory's file names. Returns the whole file if it names one, if nobody can
 * tell whose each record is, or if so much surrounds the records that the copies would take too long.
 */
export function splitByPerson(xml: Uint8Array, report: LabReport | null): Uint8Array[] {
  const people = report && recordsByPerson(report);
  if (!people || people.length < 2) return [xml];
  // Each byte is one character, whatever the file's encoding is.
  const text = Buffer.from(xml).toString('latin1');
  const records = [...text.matchAll(RECORD)];
  if (records.length !== report.records!.length) return [xml];
  const [first, last] = [records[0]!, records.at(-1)!];
  const head = text.slice(0, first.index);
  const tail = text.slice(last.index + last[0].length);
  if ((head.length + tail.length) * people.length > MOST_REPEATED_BYTES) return [xml];
  return people.map((places) =>
    Buffer.from([head, ...places.map((place) => records[place]![0]), tail].join(''), 'latin1'),
  );
}
