/*
 * Runs the CDA writer, reader and page builder against each other and against small pieces of XML.
 * A structured document is written and parsed again, so a change to one side alone shows up here.
 * The other tests hand XML straight to the parser and check the resulting HTML, error or time. The
 * values at the top serve the round trip only.
 */
import { expect, test } from 'vitest';
import { buildDspSubmission } from '../submission.ts';
import { CdaError, parseCdaDocument, parseHl7Timestamp } from './read.ts';
import { buildCdaPage } from './view.ts';
import { buildCdaStructured } from './write.ts';

const author = {
  ehealthId: '1',
  authorLastname: 'Weber',
  authorFirstname: 'Anna',
  organizationName: 'Dr Weber & Co',
  applicationOid: '1.2',
};
/**
 * The name holds characters that XML must escape. The id has trailing parts, and the round trip
 * expects just "99" back; the writer doesn't cut it, so the submission must.
 */
const patient = {
  dspId: '99^^^&1.2&ISO',
  matricule: '1962110754321',
  lastname: 'D’<Thill>',
  firstname: 'Jos',
  birthDate: '19621107',
  gender: 'M',
};
/**
 * The blank title comes back as "Document". The writer's own fallback is another one, so the
 * submission has already filled it in.
 */
const submission = buildDspSubmission(patient, { documentTitle: ' ' }, '1.2.3');
/**
 * A whole second, because the written form has no milliseconds and the moment must come back
 * equal.
 */
const time = new Date('2026-12-27T13:00:00Z');

test('what is written is read back', () => {
  const entry = {
    code: '8480-6',
    codeSystem: '2.16',
    displayName: 'Systolique',
    value: '128',
    unit: 'mm[Hg]',
    valueType: 'PQ' as const,
  };
  // The blank line between the two texts must not become a paragraph.
  const section = { level: '3' as const, sectionTitle: 'Synthèse', sectionText: 'a\n\nb', entries: [entry] };
  expect(parseCdaDocument(buildCdaStructured(author, submission, time, section))).toMatchObject({
    title: 'Document',
    level: '3',
    effectiveTime: time,
    confidentiality: 'Normal (N)',
    patient: { dspId: '99', matricule: patient.matricule, fullName: 'Jos D’<Thill>', gender: 'Masculin' },
    organizationName: author.organizationName,
    sections: [{ title: 'Synthèse', html: '<p>a</p><p>b</p>' }],
    entries: [{ code: '8480-6', value: '128', unit: 'mm[Hg]', valueType: 'PQ' }],
  });
});

/**
 * Puts the text into the smallest document that has a section, and returns that section's HTML.
 */
const narrative = (text: string) =>
  parseCdaDocument(`<ClinicalDocument><component><structuredBody><component><section><text>${text}</text></section>
    </component></structuredBody></component></ClinicalDocument>`).sections[0]!.html;

test.each([
  ['<paragraph>a &lt;script&gt;</paragraph>', '<p>a &#60;script&#62;</p>'],
  [
    '<list listType="ordered"><item>x</item><caption>c</caption></list>',
    '<ol><li>x</li><li><caption>c</caption></li></ol>',
  ],
  [
    '<table onclick="x" id="t"><tr><th/><td colspan="2" rowspan="x">1</td></tr></table>',
    '<table id="t"><tr><th></th><td colspan="2">1</td></tr></table>',
  ],
  ['<LinkHtml href="javascript:alert(1)">go</LinkHtml>', '<span>go</span>'],
  [
    '<linkHtml href="https://a.example/?b&amp;c">go</linkHtml>',
    '<a href="https://a.example/?b&#38;c" target="_blank" rel="noreferrer noopener">go</a>',
  ],
  ['<footnote ID="f">note</footnote>', '<div><b>footnote</b> (ID=&#34;f&#34;): note</div>'],
])('a text with %s is shown safely', (text, html) => expect(narrative(text)).toBe(html));

test('a text without sections is one part', () => {
  // Without child elements, the line break is what separates the two paragraphs.
  const text = '<text mediaType="text/plain">Genou gauche.\nRepos 3 semaines.</text>';
  const body = `<component><nonXMLBody>${text}</nonXMLBody></component>`;
  expect(parseCdaDocument(`<ClinicalDocument>${body}</ClinicalDocument>`).sections).toEqual([
    { title: undefined, html: '<p>Genou gauche.</p><p>Repos 3 semaines.</p>' },
  ]);
});

test.each([
  ['', 'empty'],
  ['<a><b></a>', 'unreadable'],
  ['<Document/>', 'other'],
])('%j can’t be shown as a document', (xml, problem) => {
  // CdaError hands its problem on as the message, which tells the three cases apart.
  expect(() => parseCdaDocument(xml)).toThrow(new CdaError(problem as never));
});

// A date alone starts at midnight UTC; 05:00 at -0800 is 13:00 UTC; a fraction of a second is
// dropped.
test.each([
  ['20130801', '2013-08-01T00:00:00.000Z'],
  ['201308010500-0800', '2013-08-01T13:00:00.000Z'],
  ['20130801050000.123+0100', '2013-08-01T04:00:00.000Z'],
])('the time %s', (text, expected) => expect(parseHl7Timestamp(text)?.toISOString()).toBe(expected));

test('a page of sections loads and runs nothing', () => {
  const page = buildCdaPage([{ title: '<img src=x>', html: undefined }], 'vide');
  expect(page).toContain("default-src 'none'");
  expect(page).not.toContain('<img');
});
