import { recordsByPerson } from '#shared/labs/person.ts';
import type { LabReport } from '#shared/labs/report.ts';

/** An element with what it holds. One that holds another of its kind isn't found, so that the count tells. */
const RECORD = /<((?:[\w.-]+:)?Record)(?:\s[^>]*)?>(?:(?!<\1[\s>])[\s\S])*?<\/\1\s*>/g;

/**
 * Makes one XML for each person whom a laboratory's file names. Returns the whole file if it names one, or if nobody can
 * tell whose each record is.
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
  return people.map((places) =>
    Buffer.from([head, ...places.map((place) => records[place]![0]), tail].join(''), 'latin1'),
  );
}
