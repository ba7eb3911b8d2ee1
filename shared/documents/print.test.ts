/*
 * Checks that `joinPages` gives pictures new numbers across pages that were each numbered on their
 * own.
 */
import { expect, test } from 'vitest';
import { html } from './html.ts';
import { joinPages, printable } from './print.ts';

test('joined pages keep the pictures of each, and embed one that all share once', () => {
  const [signature, stamp] = ['AAAA', 'BBBB'].map((data) => `data:image/png;base64,${data}`);
  const page = (title: string, ...images: (string | undefined)[]) =>
    printable({ title, sheets: images.map((image) => html`<img src="${image}" alt="${title}">`) });
  // Page b alone already has the signature as image 0; joined, it must become 1, because the stamp
  // of page a comes first.
  const joined = joinPages([
    page('a', stamp),
    page('b', signature, signature),
    page('c', stamp, stamp, signature),
  ]);
  expect(joined.match(/url\(".*?"\)/g)).toEqual([`url("${stamp}")`, `url("${signature}")`]);
  // Each pair is the picture's number and its page's title.
  expect(joined.match(/<img class="image-\d" alt="\w"/g)).toEqual(
    ['0a', '1b', '1b', '0c', '0c', '1c'].map(([at, alt]) => `<img class="image-${at}" alt="${alt}"`),
  );
});
