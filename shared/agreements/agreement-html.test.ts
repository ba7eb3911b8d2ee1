/*
 * Checks what the sanitizer and its style sheet filter let through, comparing exact output.
 */
import { expect, test } from 'vitest';
import { agreementHtmlToBasicHtml, filterAgreementCss, sanitizeAgreementHtml } from './agreement-html.ts';

test('an agreement keeps its text and links, and nothing that runs, loads or hides', () => {
  const html = sanitizeAgreementHtml(`<style>p { font-weight: 700 }</style><svg><script>a()</script></svg>
    <p onclick="b()" style="display:none;text-align:right"><x-clause>Un &lt;b&gt;</x-clause><img src=x></p>
    <a href="javascript:c()">un</a><a href="https://example.org" target="_top">deux</a>`);
  expect(html).toContain('.agreement p{font-weight:700}');
  expect(html).toContain('<p style="text-align:right">Un &lt;b&gt;</p>');
  expect(html).toContain('<a href="https://example.org" target="_blank" rel="noopener noreferrer">');
  // The calls a(), b() and c() stand for three ways to run code: a script element, an event
  // handler and a link.
  expect(html).not.toMatch(/[abc]\(\)|<img|display/);
  expect(agreementHtmlToBasicHtml('<p><b class="x">lu</b><script>a()</script></p>')).toBe('<b>lu</b>');
});

test.each([
  ['@media (prefers-color-scheme: dark) { p { font-weight: 700 } }', ''],
  ['@import "x.css"; @font-face { src: url(x) } :host { padding: 0 } body + p { padding: 0 }', ''],
  [
    '@media print { h1, body { padding: 0; background: url(x) } }',
    '@media print{.agreement h1,.agreement{padding:0}}',
  ],
  ['p { font-style: "</style>" }', '.agreement p{}'],
])('the style sheet %s is filtered', (css, filtered) => {
  expect(filterAgreementCss(css)).toBe(filtered);
});
