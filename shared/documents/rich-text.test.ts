/*
 * Pins down the exact markup `richText` returns for formatted, plain, hostile, malformed and
 * missing input.
 */
import { expect, test } from 'vitest';
import { richText } from './rich-text.ts';

// Each row holds the end of the test's name, the input and the expected markup. The plain text
// shows that `\r\n` makes one break, not two, and that its special characters are escaped.
test.each([
  [
    'keeps what the field writes',
    '<p style="text-align: center"><strong>CCPL</strong><br>LU00&nbsp;1</p>',
    '<p style="text-align:center"><strong>CCPL</strong><br>LU00\u00a01</p>',
  ],
  ['keeps the lines of a plain text', 'A & B\r\nLU00 < 1', 'A &amp; B<br>LU00 &lt; 1'],
  [
    'drops scripts, handlers and foreign elements',
    '<p onclick="x()" style="position:fixed;text-align:right">a<script>alert(1)</script><img src=x onerror=alert(1)><a href="javascript:x">b</a></p>',
    '<p style="text-align:right">ab</p>',
  ],
  ['disarms a script that hides in a comment', '<scr<!-- -->ipt>a</script>', 'ipt&gt;a'],
  ['drops a broken element', '<p>a <b onclick="x</p>', '<p>a </p>'],
  ['closes what was left open and nothing else', '</div><p><b>a</p></b><i>b', '<p><b>a</b></p><i>b</i>'],
  ['is empty without a text', null, ''],
])('a rich text %s', (_what, text, printed) => {
  // `richText` returns `Html`, so it is turned into text before the comparison.
  expect(String(richText(text))).toBe(printed);
});
