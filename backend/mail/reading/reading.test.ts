/*
 * Runs crafted messages, encodings, file names and headers through the reading code and compares
 * the outcome with exact values. The HTML cases go through `renderMessageContent`, where the body,
 * style sheet, links and quoted text are separate results that can go wrong separately. Tables of
 * cases share one assertion, so a new case there is one more row. Some tests use very large input
 * to bound the work or the size of the result.
 */
import { expect, test } from 'vitest';
import { buildMailViewDocument } from '#shared/mail/view.ts';
import { segmentOf } from '../mailboxes/mailbox.ts';
import { attachmentName, classifyAttachment, cleanAttachmentName } from './attachments.ts';
import { decodeTextPart, decodeTransfer, previewOf } from './decode.ts';
import { renderMessageContent } from './display.ts';
import { isSenderVerified } from './sender-trust.ts';

const render = (html: string) => renderMessageContent([segmentOf(html, true)]);

test('nothing that runs, loads, submits or covers is left of a message', async () => {
  // In this template literal `\\72` becomes the CSS escape `\72`, the letter r, so the paragraph's
  // style also asks for a `url(`.
  const content =
    await render(`<base href="//evil"><meta http-equiv="refresh" content="0;//evil"><link href="//evil">
    <style>@import "//evil"; p { color: red; background: url(//evil); position: fixed } body ~ * { color: red }</style>
    <script>evil()</script><img src="//evil"><svg><script>evil()</script></svg><iframe src="//evil"></iframe>
    <form action="//evil"><input name="evil"></form><table background="//evil"></table>
    <p onclick="evil()" style="background:u\\72l(//evil);position:fixed">Bonjour</p>
    <a href="javascript:evil()">a</a><a href="zuvmail-link:0">b</a><a ping="//evil" href="https://ok.lu/?a=1&amp;b">c</a>`);
  const view = buildMailViewDocument(content, { subject: '<img src=x>', lines: [] });
  expect(view).not.toMatch(/evil|fixed|<img|<form|ok\.lu/);
  // `javascript:` and a ready-made `zuvmail-link:` are not accepted protocols, so those anchors
  // lose their `href`. The third anchor's address is the first one pushed to `links` and gets
  // index 0.
  expect(view.match(/href="[^"]*"/g)).toEqual(['href="zuvmail-link:0"']);
  // The rule for `body ~ *` falls away because `~` is not among the characters allowed in a
  // selector. Of the rule for `p`, only `color` is kept.
  expect(content).toMatchObject({ links: ['https://ok.lu/?a=1&b'], css: '.mail-body p{color:red}' });
});

test('a letter keeps the line spacing that its program hid in a comment', async () => {
  const sheet = '<!--\n/* Styles */\np.MsoNormal, li.MsoNormal\n\t{margin:0cm;\n\tmso-x:EN-US;}\n-->';
  const { css } = await render(`<style>${sheet}</style><p class="MsoNormal">Bonjour</p>`);
  expect(css).toBe('.mail-body p.MsoNormal,.mail-body li.MsoNormal{margin:0cm}');
});

test('a message made of pictures shows what they say', async () => {
  const content = await render(
    '<p><img alt="Fermé le 3 &lt;mai&gt;" src="cid:a"><img width="1" alt="x"></p>',
  );
  // Entities are decoded after the tags are taken out, or `<mai>` would be removed as a tag. The
  // second picture, one pixel wide, goes together with its `alt`.
  expect(content).toMatchObject({ text: 'Fermé le 3 <mai>', hasPictures: true });
  expect((await render('Bonjour<img height="1" src="//count">')).hasPictures).toBe(false);
});

// `Amoxicilline105` is a single word, so that plain form lacks the figures 10 and 5 and the HTML
// is quoted. The list's plain form has the figure 1 and three of the four words, enough to be
// quoted while the body stays HTML.
test.each([
  ['Votre programme ne montre pas ce message.', '<p>Amoxicilline 1 g</p>', false, 'Amoxicilline 1 g'],
  [' \n', '<p>Amoxicilline 1 g</p>', false, 'Amoxicilline 1 g'],
  ['* Amoxicilline 1 g', '<li>Amoxicilline 1 g</li><p>Labo</p>', false, '* Amoxicilline 1 g'],
  [
    '',
    'Dose : 10<div>5 <b>jours</b></div><tr><td>Hb</td><td><p>12</p></td></tr>',
    false,
    'Dose : 10\n5 jours\nHb 12',
  ],
  [
    'Ordonnance du docteur Weber. Amoxicilline105 jours',
    'Ordonnance du docteur Weber. <table><tr><td>Amoxicilline</td><td>10</td><td>5 jours</td></tr></table>',
    false,
    'Ordonnance du docteur Weber.\nAmoxicilline 10 5 jours',
  ],
  // Programs name the pictures of a signature.
  ['Labo, le 3', '<p>Labo, le 3</p><img alt="image 12">', false, 'Labo, le 3'],
  ['', 'Dose : 10<hr>5 jours<dl><dt>Hb</dt><dd>12</dd></dl>', false, 'Dose : 10\n5 jours\nHb\n12'],
  ['', '5 x 10<sup>9</sup>/L, 3 g.L<sup>-1</sup>', false, '5 x 10⁹/L, 3 g.L⁻¹'],
  [
    'Amlodipine 10 mg Ramipril 5 mg',
    '<s>Amlo</s>\0<del><s><b>dipine</b><br>10<sup>2</sup> mg</s></del> <p style="text-decoration: line-through">Aspirine</p><span style="text-decoration-line: line-through">Digoxine</span> Ramipril 5 mg',
    false,
    '~~Amlodipine~~\n~~10² mg~~\n~~Aspirine~~\n~~Digoxine~~ Ramipril 5 mg',
  ],
  // Nothing is struck out here.
  ['Labo\n~~~~~~\nle 3', '<p>Labo<s>&nbsp;</s></p>~~~~~~<p>le 3</p>', false, 'Labo\n~~~~~~\nle 3'],
  ['Amoxicilline 1 g', '<br>\u200c\u034f&nbsp;', true, 'Amoxicilline 1 g'],
])(
  'of the forms %j and %j, the plain one is shown: %s, and %j is quoted',
  async (plain, html, isPlain, text) => {
    const content = await renderMessageContent([{ ...segmentOf(html, true), ...segmentOf(plain, false) }]);
    expect([content.body.includes('mail-plain'), content.text]).toEqual([isPlain, text]);
  },
);

test('the addresses in a plain text are links', async () => {
  const text = 'Voir https://a.lu/x, ou anne.m@b-c.lu. '.padEnd(1_000_000, 'a.');
  const { links } = await renderMessageContent([segmentOf(text, false)]);
  expect(links).toEqual(['https://a.lu/x', 'mailto:anne.m@b-c.lu']);
});

test('10,000 nested elements are shown as their text', async () => {
  expect((await render(`${'<div>'.repeat(10_000)}Bonjour`)).body).toBe(
    '<div class="mail-plain">Bonjour</div>',
  );
});

test('many parts, selectors or links add up to no page that would hold up the window', async () => {
  // The first copy has 20,000 elements; a second would pass the limit of 30,000, so it is shown as
  // text. The 5001 selectors, each prefixed, make some 10,000 steps. Times 20,000 elements that is
  // 200 million tries, over the limit of 2 million, and the style sheet is left out.
  const part = segmentOf(`<style>${'i,'.repeat(5000)}b{color:red}</style>${'<i>a</i>'.repeat(20_000)}`, true);
  const links = segmentOf('http://a.lu '.repeat(20_000), false);
  const { body, css } = await renderMessageContent([part, part, links]);
  expect([body.match(/<i>/g)?.length, body.match(/<a\b/g)?.length, css]).toEqual([20_000, 2000, '']);
  // Each quote is escaped to the six characters of `&quot;`, so 700,000 of them make 4.2 million,
  // over the 4 million allowed for a body.
  await expect(renderMessageContent([segmentOf('"'.repeat(700_000), false)])).rejects.toThrow('mail_display');
});

// Base64 padding ends only its own group, and `ZG` and `Vm` join across the line break. In
// quoted-printable, `=4` is no full escape and stays. In the uuencoded lines, `&` and `!` stand
// for lengths of 6 and 1 bytes.
test.each([
  ['base64', 'YQ==\r\nYmM=\r\nZG\r\nVm', 'abcdef'],
  ['quoted-printable', 'a=3d=3Db= \r\nc=\nd = e=4', 'a==bcd = e=4'],
  ['x-uuencode', 'begin 644 a.txt\r\n&86)C9&5F\r\n!9P``\r\n`\r\nend\r\n', 'abcdefg'],
])('%s is decoded leniently, and a crafted file stalls nothing', (encoding, sent, expected) => {
  expect(String(decodeTransfer(Buffer.from(sent), encoding))).toBe(expected);
  // CPU time, unlike elapsed time, leaves out the waiting on a busy machine. `user` counts
  // microseconds, so the bound is three seconds.
  const start = process.cpuUsage();
  decodeTransfer(Buffer.alloc(24_000_000, 'a=\n'), encoding);
  expect(process.cpuUsage(start).user).toBeLessThan(3_000_000);
});

// 9999999 lies beyond the last Unicode code point and yields nothing. The last case is cut between
// the two bytes of `à`: the half letter is dropped, and `É` is still read as UTF-8.
test.each([
  ['&#128512;&#x1F600; &oelig;uvre&nbsp;d&eacute;j&agrave; &#9999999;!', true, '😀😀 œuvre déjà !'],
  [Buffer.from('Voilà', 'latin1'), false, 'Voilà'],
  [Buffer.from('Élise à').subarray(0, -1), false, 'Élise'],
])('the preview of %s', (text, html, expected) => {
  expect(previewOf({ bytes: Buffer.from(text), html })).toBe(expected);
});

test.each([
  ['Résultat : 5 µg', 'utf8', 'iso-8859-1'],
  ['Résultat : 5 µg', 'latin1', 'windows-1252'],
  ['Voilà', 'latin1', 'us-ascii'],
  ['Voilà', 'utf8', 'x-none'],
] as const)('%j in %s that is labelled as %s', (text, encoding, charset) => {
  expect(decodeTextPart({ bytes: Buffer.from(text, encoding), html: false, charset })).toBe(text);
});

test('flowed lines are joined, but not the signature’s separator', () => {
  // A space before the line break marks a line that goes on, so the second `> ` is dropped in
  // joining. The separator `-- ` ends in a space too, but must keep its own line.
  const bytes = Buffer.from('> one \r\n> two\r\n-- \r\nAnna');
  expect(decodeTextPart({ bytes, html: false, flowed: true })).toBe('> one two\n-- \nAnna');
});

const compound = '\xd0\xcf\x11\xe0\xa1\xb1\x1a\xe1';
/**
 * A zero byte after each letter gives the UTF-16LE form, 32 bytes for the 16 letters.
 */
const encrypted = [...'EncryptedPackage'].map((letter) => `${letter}\0`).join('');

test.each([
  ['bilan.PDF', '%PDF-1.4', 'preview'],
  ['fax.tif', 'II*\0', 'preview'],
  ['liste.xlsx', 'PK\x03\x04', 'save'],
  ['bilan.pdf', '<html>', 'blocked'],
  ['bilan.pdf', 'MZ %PDF-', 'blocked'],
  ['liste.xlsx', 'text', 'blocked'],
  ['photo\u202Egpj.exe', 'text', 'blocked'],
  ['script.js. ', 'text', 'blocked'],
  [`bilan.pdf${' '.repeat(200)}.bat`, '%PDF-', 'blocked'],
  ['photo.jpg', '\0\0\0 ftypheic', 'preview'],
  ['scan.jpg', '%PDF-1.4', 'save'],
  ['lettre.doc', 'PK\x03\x04', 'save'],
  ['lettre.docx', `${compound}${encrypted}`, 'preview'],
  ['liste.xlsx', `${compound}${encrypted}`, 'save'],
  ['installer.docx', compound, 'blocked'],
  ['installer.pdf', `${compound}${encrypted}`, 'blocked'],
])('the attachment %j that starts with %j: %s', (name, content, kind) => {
  expect(classifyAttachment(cleanAttachmentName(name), Buffer.from(content, 'latin1')).kind).toBe(kind);
});

test.each([
  ['Compte rendu Dr. Weber', 'application/pdf', 'Compte rendu Dr. Weber.pdf'],
  ['Analyse 12.03.2026', 'application/pdf', 'Analyse 12.03.2026.pdf'],
  ['attachment', 'application/pdf', 'attachment.pdf'],
  ['scan.JPG', 'application/pdf', 'scan.JPG'],
  ['bilan.exe', 'application/pdf', 'bilan.exe'],
  ['LABO.001', 'text/plain', 'LABO.001'],
  ['mesures.dat', 'application/octet-stream', 'mesures.dat'],
])('the attachment %j of the type %s is called %j', (name, contentType, expected) => {
  expect(attachmentName({ name, contentType })).toBe(expected);
});

// The second case passes because `mail.labo.lu` has the same owner as `labo.lu`. A failed `dmarc`
// is not outweighed by a passing `dkim`, a repeated `header.from` or a stray bracket voids the
// whole header, and a result within quotes is only part of the `spf` clause.
test.each([
  ['mx.host.lu; dmarc=pass (p=reject; a) header.from=labo.lu', true],
  ['mx.host.lu; dkim=pass header.i=@mail.labo.lu', true],
  ['mx.evil.lu; dmarc=pass header.from=labo.lu', false],
  ['mx.host.lu; dmarc=pass header.from=evil.lu', false],
  ['mx.host.lu; dmarc=fail header.from=labo.lu; dkim=pass header.d=labo.lu', false],
  ['mx.host.lu; dmarc=pass header.from=evil.lu header.from=labo.lu', false],
  ['mx.host.lu; dmarc=pass header.from=labo.lu )', false],
  ['mx.host.lu; spf=pass smtp.mailfrom="a; dmarc=pass header.from=labo.lu"', false],
  ['mx.host.lu; dkim=pass header.d=notlabo.lu', false],
])('%s verifies a sender of labo.lu: %s', (header, isVerified) => {
  const account = { provider: 'imap', email: 'a@cabinet.lu', imap_host: 'imap.host.lu' } as const;
  expect(isSenderVerified(account, 'info@labo.lu', [header])).toBe(isVerified);
});
