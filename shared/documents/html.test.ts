/*
 * Pins down how `html`, `lines` and `fill` treat values: typed text is escaped, markup made by
 * `html` or `raw` passes through, and empty values print nothing.
 */
import { expect, test } from 'vitest';
import { fill } from './fill.ts';
import { html, lines, raw } from './html.ts';

test('text that people typed never becomes markup', () => {
  const name = `O'Neil <script>alert("1")</script> & fils`;
  const page = html`<p title="${name}">${name}</p>`;
  expect(String(page)).not.toMatch(/<script|"1"/);
  expect(String(page)).toContain('O&#39;Neil &#60;script&#62;');
  // A Windows line end must give one break and not two, and a lone `\r` counts as a break too.
  expect(String(html`${lines(' a <b>\r\nc\rd\n')}`)).toBe('a &#60;b&#62;<br>c<br>d');
});

test('templates nest, lists print in a row, and what is missing prints as nothing', () => {
  // The 0 must be printed, unlike null, undefined and false.
  const rows = ['a<', 0].map((cell) => html`<td>${cell}</td>`);
  expect(String(html`<tr>${rows}${null}${undefined}${false}${[['x', raw('<br>')]]}</tr>`)).toBe(
    '<tr><td>a&#60;</td><td>0</td>x<br></tr>',
  );
});

test('a template is filled in one pass', () => {
  const values = { name: '{total} $& <b>', total: '12,50', nothing: null };
  const template = '{name}|{total}|{total}|{nothing}|{unknown}|{constructor}|{ name }';
  // The inserted `{total}` isn't filled in turn, and `$&` stays literal instead of acting as a
  // replacement pattern.
  expect(fill(template, values)).toBe('{total} $& <b>|12,50|12,50||{unknown}|{constructor}|{ name }');
  // In a template that is markup, plain values are escaped.
  expect(String(fill(raw(`<p>${template}</p>`), { ...values, total: html`<i>12</i>` }))).toBe(
    '<p>{total} $&#38; &#60;b&#62;|<i>12</i>|<i>12</i>||{unknown}|{constructor}|{ name }</p>',
  );
});
