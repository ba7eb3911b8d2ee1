/*
 * Checks how lab reports are read, sorted by person, laid out, printed and summarized. Most tests
 * build a small XML document from lists of fields, read it with `readLabReport` and compare its
 * sections, or pass the report on to the layout, the print or the summary. The tests of sorting
 * and of alarm codes need no XML and call their functions directly. The tests share only the
 * helpers below, which hold no state.
 */
import { expect, test } from 'vitest';
import { classifyLabAlarm } from './alarms.ts';
import { labCards, layOutSections } from './layout.ts';
import { recordsByPerson } from './person.ts';
import { printableLabReport } from './print.ts';
import { type LabReport, readLabReport } from './report.ts';
import { summarizeLabResult } from './summary.ts';

type Line = Record<string, string>;
/**
 * Texts aren't escaped here, so a test that wants a "<" in its data must write it as an entity.
 */
const tags = (fields: Line) =>
  Object.entries(fields)
    .map(([name, text]) => `<${name}>${text}</${name}>`)
    .join('');
const xmlOf = (lines: Line[], body = '') =>
  `<File><Record><Body>${body}</Body>${lines.map((line) => `<Result>${tags(line)}</Result>`).join('')}</Record></File>`;
/**
 * Has no `Type`, like the lines of laboratories that don't mark them. `more` comes last and can
 * replace the value.
 */
const analysis = (name: string, more: Line = {}) => ({
  DescriptionInternal: name,
  ResultValue: '1',
  ...more,
});
const typed = (name: string, more: Line = {}) => analysis(name, { Type: 'Result', ...more });
/**
 * Level 1 starts a new outline. A typed title without a level is added below the titles before it.
 */
const top = (Title: string) => ({ Type: 'Title', Title, TitleLevel: '1' });

// Each case gives the lines and the expected sections, written as "groups|title|subtitle: rows".
// With typed titles, all of them end up among the groups and the title stays empty. With titles
// told by capitals, the last one becomes the section's title: "A" and "Rein" give "A|Rein|". In
// the last case, the blank description continues the value of Hb, and both notes after it join its
// comment.
test.each<[string, Line[], string[]]>([
  [
    'typed titles',
    [
      top('HEMATO'),
      { Type: 'Title', Title: 'Formule' },
      typed('Hb'),
      typed('GB'),
      top('Chimie'),
      typed('Na'),
    ],
    ['HEMATO>Formule||: Hb=1, GB=1', 'Chimie||: Na=1'],
  ],
  [
    'titles told by their capitals',
    [{ Title: 'A' }, { Title: 'Rein' }, analysis('Urée'), { Title: 'B' }, analysis('TSH')],
    ['A|Rein|: Urée=1', '|B|: TSH=1'],
  ],
  [
    'a title on the first analysis',
    [{ Title: 'A' }, analysis('Hb', { Title: 'Sang' }), analysis('GB'), analysis('pH', { Title: 'Urine' })],
    ['A>Sang||: Hb=1, GB=1', 'Urine||: pH=1'],
  ],
  ['no titles', [analysis('Hb'), analysis('GB')], ['|Résultats|: Hb=1, GB=1']],
  [
    'subtitles',
    [
      top('A'),
      typed('Hb', { SubTitle: 'x' }),
      typed('GB', { SubTitle: 'x' }),
      typed('Na', { SubTitle: 'y' }),
    ],
    ['A||x: Hb=1, GB=1', 'A||y: Na=1'],
  ],
  [
    'continued values and notes',
    [
      { ResultComments: 'avant' },
      top('A'),
      typed('Hb'),
      analysis(' '),
      { ResultComments: 'a' },
      { SubTitle: 'b' },
    ],
    ['|Résultats|: =(avant)', 'A||: Hb=1\n1(a\nb)'],
  ],
])('groups lines with %s', (_, lines, expected) => {
  const outline = readLabReport(xmlOf(lines))!.sections.map(
    ({ titleHierarchy, title, subTitle = '', results }) => {
      const rows = results.map(
        ({ description, value = '', comments }) =>
          `${description}=${value}${comments ? `(${comments})` : ''}`,
      );
      return `${titleHierarchy.join('>')}|${title}|${subTitle}: ${rows.join(', ')}`;
    },
  );
  expect(outline).toEqual(expected);
});

// Covers several fallbacks at once: the lower-case `phone` wins over `Phone`, the 30th of February
// yields no line, and a block whose only culture is empty yields no section.
test('reads the head and the cultures of a Latin-1 report', () => {
  const body = `<Sender><Organisation>${tags({ OrganisationName: 'Labo Été', Phone: '1', phone: '2' })}</Organisation></Sender>
    <SpecimenDate><Date year="2026" month="03" day="05" hour="07" minute="30"/></SpecimenDate>
    <ExaminationDate><Date year="2026" month="02" day="30"/></ExaminationDate>
    <Bacteriology><Culture/></Bacteriology>
    <Bacteriology><Title>Urines</Title><Culture>${tags({ CultureName: 'E. coli' })}</Culture></Bacteriology>`;
  // In Latin-1 the accented letters are single bytes that aren't valid UTF-8, so the name only
  // comes out right if the bytes are decoded as what they are.
  const report = readLabReport(Buffer.from(xmlOf([], body), 'latin1'))!;
  expect(labCards(report)).toMatchObject({
    laboratory: { name: 'Labo Été', lines: ['Tél: 2'] },
    examination: { lines: ['Prélèvement: 05/03/2026 07:30'] },
  });
  expect(report.sections).toMatchObject([{ title: 'Urines', results: [{ description: 'E. coli' }] }]);
});

// Empty input, plain text, unclosed tags and a DOCTYPE all give null instead of an exception.
test.each(['', 'text', '<File><Record>', '<!DOCTYPE File [<!ENTITY a "b">]><File>&a;</File>'])(
  'refuses %j',
  (xml) => expect(readLabReport(xml)).toBeNull(),
);

test('in a report of several persons, each value stands below its own person', () => {
  const record = (LastName: string, value: string) =>
    `<Record><Body><Patient><Person>${tags({ LastName })}</Person></Patient></Body>
      <Result>${tags(analysis('Hb', { ResultValue: value, Alarm: 'L' }))}</Result></Record>`;
  // The two family names differ and there are no numbers, so no single person is found and the
  // sections are taken from the records. The empty third record adds none.
  const report = readLabReport(`<File>${record('BECKER', '13.5')}${record('THILL', '7.1')}<Record/></File>`)!;
  expect(labCards(report).patient.lines).toEqual(['Voir les noms au-dessus des résultats']);
  expect(report.sections).toMatchObject([
    { titleHierarchy: ['BECKER'], results: [{ value: '13.5' }] },
    { titleHierarchy: ['THILL'], results: [{ value: '7.1' }] },
  ]);
  // The name stands before each analysis, as two values of "Hb" couldn't be told apart otherwise.
  expect(summarizeLabResult(report).first.map(({ name }) => name)).toEqual(['BECKER : Hb', 'THILL : Hb']);
});

test('a number is one, however its parts are set apart', () => {
  const record = (SSNPatient: string) =>
    `<Record><Header>${tags({ SSNPatient })}</Header><Body><Patient><Person>${tags({ LastName: 'BECKER' })}</Person></Patient></Body></Record>`;
  // The first two spellings shrink to the same digits and count once. The lone dash leaves nothing
  // and is dropped. The family name is still there because all three records pass as one person's:
  // otherwise `patient` would be empty.
  const report = readLabReport(
    `<File>${['1985.03.15.12345', '1985 0315-12345', '-'].map(record).join('')}</File>`,
  )!;
  expect([report.matricules, report.patient.lastName]).toEqual([['1985031512345'], 'BECKER']);
});

// Comparing each record with each takes a minute.
test('sorts a history of thousands of records in their order, but not a number of countless names', {
  timeout: 10_000,
}, () => {
  const recordOf = (matricule: string, firstName: string) =>
    ({ matricules: [matricule], patient: { lastName: 'Weber', firstName } }) as LabReport;
  const places = Array.from({ length: 2000 }, (_, place) => place);
  const [even, odd] = [0, 1].map((rest) => places.filter((place) => place % 2 === rest));
  // The last digit alternates between two numbers, and every third record has the longer first
  // name. That makes four different entries, which must end up as two persons, since "Anna" also
  // stands in "Anna Maria".
  const records = places.map((place) =>
    recordOf(`198503151234${place % 2}`, place % 3 ? 'Anna' : 'Anna Maria'),
  );
  expect(recordsByPerson({ records })).toEqual([even, odd]);
  const strangersUnder = (matricule: string) => places.map((place) => recordOf(matricule, `A${place}`));
  // 2000 names under one number exceed the limit of 50, so the answer is null before any names are
  // compared.
  expect(recordsByPerson({ records: strangersUnder('1') })).toBeNull();
  // Zeros don't count as a shared number, so only the names are compared. As they all differ, each
  // record is a person of its own.
  expect(recordsByPerson({ records: strangersUnder('0000000000000') })).toHaveLength(places.length);
});

test('an unknown alarm is abnormal', () => {
  // Lower case and doubled letters count like the single capital. "N" and an empty code have no
  // direction.
  const directions = ['H', 'll', '+', '*', 'N', ''].map((code) => classifyLabAlarm(code).rangeDirection);
  expect(directions).toEqual(['high', 'low', 'high', 'abnormal', undefined, undefined]);
});

test('shows a group title once, and prints data as text', () => {
  const lines = [
    top('A'),
    typed('&lt;b>', { Alarm: 'H' }),
    { Type: 'Title', Title: 'B' },
    typed('Na', { Unit: 'g' }),
  ];
  const report = readLabReport(xmlOf(lines))!;
  const sections = layOutSections(report.sections);
  // "B" has no level, so it stands below "A". As "A" was already shown above the first section,
  // only "B" is left to show. The unit adds the second column.
  expect(sections.map(({ hierarchyToShow, columns }) => [hierarchyToShow, columns.length])).toEqual([
    [['A'], 1],
    [['B'], 2],
  ]);
  // The entity is read as "<" and must be escaped again in the page. The arrow comes from the
  // alarm "H".
  expect(printableLabReport(report)).toMatch(
    /out-of-range">\s*<td>&#60;b&#62;<\/td>\s*<td class="value">1 <span class="arrow">↑/,
  );
});
