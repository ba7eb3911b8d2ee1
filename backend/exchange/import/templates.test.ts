/*
 * Checks safeTemplate on one hostile page: of two styles the one with url() goes, an embedded
 * picture stays while linked ones go, and a paragraph keeps its color but loses its handler and
 * background.
 */
import { expect, test } from 'vitest';
import { safeTemplate } from './templates.ts';

test('a template keeps its looks and its logo, and nothing that runs or loads anything', () => {
  const logo = '<img src="data:image/png;base64,AAAA" width="90" />';
  expect(
    safeTemplate(`<!doctype html><html><head><style>p { color: red; }</style><style>p { background: url(//a) }</style>
      </head><body>${logo}<img src="https://a/b.png"><img src="b.png" onerror="a()"><script>a()</script>
      <p onclick="a()" style="color:red;background:url(//a)">{patientName}</p></body></html>`).replace(
      />\s+</g,
      '><',
    ),
  ).toBe(`<!doctype html><style>p { color: red; }</style>${logo}<p style="color:red">{patientName}</p>`);
});
