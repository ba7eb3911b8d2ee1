/*
 * Builds small laboratory files from record strings, splits them by person, and checks how many
 * files come back and that their records add up to those put in. The last test bounds the time
 * spent on files that are costly to search or to copy.
 */
import { expect, test } from 'vitest';
import { readLabReport } from '#shared/labs/report.ts';
import { splitByPerson } from './split-report.ts';

const record = (person: number, prefix = '', attributes = '') =>
  `<${prefix}Record${attributes}><Header><SSNPatient>${person}</SSNPatient></Header>
    <Body><RecordComments>é</RecordComments></Body></${prefix}Record>`;
const [anna, jos] = [1985031512345, 1962110754321];
const patients = Array.from({ length: 200 }, (_, index) => record(anna + index));

const split = (records: string[], head = '', tail = '') => {
  const file = `<File xmlns:l="l" xmlns:m="m">${head}<Records>${records.join('\n')}</Records>${tail}</File>`;
  // In latin1 the é is the single byte E9, so these files are neither plain ASCII nor valid UTF-8.
  const xml = Buffer.from(file, 'latin1');
  return splitByPerson(xml, readLabReport(xml));
};

test.each<[string, records: string[], files: number]>([
  ['one person', [record(anna), record(anna)], 1],
  ['mixed order', [record(anna), record(jos), record(anna), record(jos)], 2],
  ['a prefix', [record(anna, 'l:'), record(jos, 'l:')], 2],
  ['two prefixes', [record(anna, 'l:'), record(jos, 'm:')], 2],
  ['attributes over two lines', [record(anna, '', '\n a="1"\n b="2"'), record(jos)], 2],
  ['many people', patients, patients.length],
])('splits a file with %s', (_, records, files) => {
  const found = split(records, `<!-- ${' '.repeat(20_000)} -->`);
  expect(found).toHaveLength(files);
  // A report without a record list counts as one record, so the sum still matches the input.
  const countOf = (xml: Uint8Array) => readLabReport(xml)!.records?.length ?? 1;
  expect(found.reduce((sum, xml) => sum + countOf(xml), 0)).toBe(records.length);
});

// Each took a minute, while everybody waited.
test('a hostile file stops nobody', { timeout: 10_000 }, () => {
  const starts = Array.from({ length: 60_000 }, (_, index) => `<a${index}:Record>`).join('');
  // The unclosed starts lie in CDATA after the last record: the pattern has to try each one, but
  // the reader doesn't count them as records.
  expect(split([record(anna), record(jos)], '', `<![CDATA[${starts}]]>`)).toHaveLength(2);
  // 2 million characters around the records, times 200 people, exceed the limit of 100 million, so
  // the whole file comes back. The 20,000 above make only about 4 million.
  expect(split(patients, `<!-- ${' '.repeat(2e6)} -->`)).toHaveLength(1);
});
