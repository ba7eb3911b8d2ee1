import { parse } from 'postcss';
import { raisedText } from '#shared/files/word-characters.ts';
import type { RenderedContent } from '#shared/mail/mail.ts';
import {
  filterDeclarations,
  type HtmlRules,
  markStruckOut,
  sanitize,
  writeStruckOut,
} from '#shared/sanitize.ts';
import type { Segment, TextPart } from '../mailboxes/mailbox.ts';
import { decodeTextPart } from './decode.ts';

/** Nothing here can position an element, lay it over another or load a file. */
const styles =
  /^(color|background(-color)?|font(-\w+)?|line-height|letter-spacing|text-(align|decoration(-line)?|transform)|vertical-align|white-space|(max-|min-)?width|height|padding(-\w+)?|margin(-\w+)?|border(-(?!image)[\w-]+)?|list-style-type|display)$/;

const rules: HtmlRules = {
  elements:
    `a abbr address b big blockquote br caption center cite code dd del div dl dt em font h1 h2 h3 h4 h5 h6 hr
    i img ins li ol p pre q s small span strike strong sub sup table tbody td tfoot th thead tr tt u ul`.split(
      /\s+/,
    ),
  attributes: {
    '*': 'class align valign dir width bgcolor color colspan rowspan border cellpadding cellspacing'.split(
      ' ',
    ),
    a: ['href'],
    img: ['alt', 'height'],
  },
  styles,
};

/** Beyond these, laying the message out would hold up the window. It is then shown as text. */
const MOST_DEPTH = 150;
const MOST_ELEMENTS = 30_000;
const MOST_LINKS = 2000;
/** Of a longer text, the end is left out. */
const MOST_TEXT_CHARACTERS = 2_000_000;
/** A longer body is not shown at all. */
const MOST_CHARACTERS = 4_000_000;
/** Each selector is tried on each element. Beyond this many tries, the style sheets are left out. */
const MOST_SELECTOR_TRIES = 2_000_000;

/** Runs in the display process only. */
export function renderSegments(segments: Segment[]): RenderedContent {
  const links: string[] = [];
  /** Returns the `href` attribute, or null if the address is not offered as a link. */
  const link = (address: string) => {
    const url = URL.canParse(address) ? new URL(address) : null;
    const isKept = url && /^(https?|mailto):$/.test(url.protocol) && links.length < MOST_LINKS;
    return isKept ? ` href="zuvmail-link:${links.push(url.href) - 1}"` : null;
  };

  let hasPictures = false;
  /** Pictures would have to be loaded. What they say stands in their place. */
  const describePictures = (safe: string) =>
    safe.replace(/<img\b[^>]*>/g, (tag) => {
      // One of a pixel or two only counts who reads the message.
      if (/ (width|height)="[0-2](px)?"/.test(tag)) return '';
      hasPictures = true;
      const alt = / alt="([^"]*)"/.exec(tag)?.[1]?.trim();
      return alt ? `<span class="mail-picture">${alt}</span>` : '';
    });

  let elements = 0;
  const parts = segments.map((segment) => {
    const html = (segment.html ?? []).map((part) =>
      part.html ? htmlWithoutPictures(part) : htmlOf(plainText(part)),
    );
    const written = html.map((one) => sanitize(one, rules)).join('<br />');
    const safe = describePictures(written);
    const marked = markStruckOut(safe);
    const shown = textOf(marked);
    const plain = (segment.text ?? []).map(plainText).join('\n\n');
    // The plain form may only say that the mail program can't show the message, or leave out a table with doses. It has
    // no way to strike out a medicine.
    const isPlainEnough = marked === safe && saysTheSame(plain, textOf(written));
    const text = isBlank(shown) || isPlainEnough ? plain : shown;
    const { count, depth } = measure(safe);
    if (isBlank(shown) || depth > MOST_DEPTH || elements + count > MOST_ELEMENTS)
      return { body: plainBody(text, link), css: '', text };
    elements += count;
    const body = safe.replace(/<a\b[^>]*>/g, (tag) => {
      const style = / style="[^"]*"/.exec(tag)?.[0] ?? '';
      return `<a${link(unescaped(/ href="([^"]*)"/.exec(tag)?.[1] ?? '')) ?? ''}${style}>`;
    });
    return { body, css: html.map(cssOf).join(''), text };
  });
  const body = parts.map((part) => part.body).join('<hr>');
  if (body.length > MOST_CHARACTERS) throw new Error('too large');
  const css = parts.map((part) => part.css).join('');
  const selectorSteps = css.replace(/\{[^}]*\}/g, ' ').split(/[\s,>]+/).length;
  return {
    body,
    css: selectorSteps * elements > MOST_SELECTOR_TRIES ? '' : css,
    links,
    hasPictures,
    text: parts.map(({ text }) => text).join('\n\n'),
  };
}

function measure(safe: string): { count: number; depth: number } {
  const size = { count: 0, depth: 0 };
  let open = 0;
  for (const [tag] of safe.matchAll(/<[^>]*>/g)) {
    if (tag.startsWith('</')) open--;
    else {
      size.count++;
      if (!tag.endsWith('/>')) size.depth = Math.max(size.depth, ++open);
    }
  }
  return size;
}

const entities = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
const escaped = (text: string) => text.replace(/[&<>"]/g, (char) => entities[char as '&']);
const unescaped = (html: string) =>
  html.replace(/&\w+;/g, (found) => Object.entries(entities).find(([, one]) => one === found)?.[0] ?? found);

/** A web address, or that of a mailbox. The look-behind keeps a long word from being tried at each letter. */
const LINK = /(https?:\/\/[^\s<>"]*[^\s<>".,;:!?)]|(?<![\w.+-])[\w.+-]{1,64}@[\w-]{1,63}(?:\.[\w-]{1,63})+)/;

function plainBody(text: string, link: (address: string) => string | null): string {
  const html = text.split(LINK).map((piece, index) => {
    const href = index % 2 ? link(/^https?:/.test(piece) ? piece : `mailto:${piece}`) : null;
    return href ? `<a${href}>${escaped(piece)}</a>` : escaped(piece);
  });
  return `<div class="mail-plain">${html.join('')}</div>`;
}

const plainText = (part: TextPart) =>
  decodeTextPart(part).slice(0, MOST_TEXT_CHARACTERS).replace(/\r\n?/g, '\n');

/** Takes out the content of pictures, which may be longer than all the text. */
const htmlWithoutPictures = (part: TextPart) =>
  decodeTextPart(part)
    .replace(/(["'])data:image\/[^"']*\1|data:image\/[^"'\s<>)]*/gi, '$1data:$1')
    .slice(0, MOST_TEXT_CHARACTERS);

const htmlOf = (text: string) => escaped(text).replaceAll('\n', '<br />');

const textOf = (marked: string) =>
  writeStruckOut(
    unescaped(
      marked
        .replace(/\s+/g, ' ')
        .replace(
          /<sup\b[^>]*>(\0?)(-?\d+)\1<\/sup>/g,
          (_, mark: string, raised: string) => mark + raisedText(raised) + mark,
        )
        .replace(/<br[^>]*>|<\/(p|div|tr|li|d[dt]|h\d|blockquote|pre|address|center|caption)>/g, '\n')
        .replace(/<\/t[dh]>/g, '\t')
        .replace(/<(p|div|table|[uo]l|d[dlt]|h[\dr]|blockquote|pre|address|center)\b[^>]*>/g, '\v')
        .replace(/<[^>]*>/g, '')
        // A block ends the line before it, but one in a table stays in its row.
        .replace(/(\S) ?\v/g, '$1\n')
        .replaceAll('\v', '')
        .replaceAll('\t', ' '),
    ),
  )
    .split('\n')
    .map((line) => line.trim())
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();

/** Newsletters fill up their first line with characters that nobody sees. */
const isBlank = (text: string) => !/[^\s\p{Cf}\p{Mn}]/u.test(text);

/** Whether the plain form has most of the words, and all figures in their order: "10" and "5 jours" may read "105 jours". */
function saysTheSame(plain: string, shown: string): boolean {
  const wordsOf = (text: string) => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  const isFigure = (word: string) => /^\p{N}+$/u.test(word);
  const figures = wordsOf(shown).filter(isFigure);
  let found = 0;
  for (const word of wordsOf(plain)) if (word === figures[found]) found++;
  const known = new Set(wordsOf(plain));
  const wanted = [...new Set(wordsOf(shown))];
  return found === figures.length && wanted.filter((word) => known.has(word)).length > wanted.length / 2;
}

/** Keeps the plain rules of the style sheets, confined to the message's own block. */
function cssOf(html: string): string {
  const sheets = html
    .split(/<style\b[^<>]*>/i)
    .slice(1)
    .map((rest) => rest.split(/<\/style/i, 1)[0]!.replace(/<!--|-->/g, ''))
    .join('\n');
  try {
    return parse(sheets, { map: false })
      .nodes.flatMap((rule) => {
        if (rule.type !== 'rule' || !/^[\w\s.,>*-]+$/.test(rule.selector)) return [];
        const declarations = rule.nodes.flatMap((node) =>
          node.type === 'decl' ? `${node.prop}:${node.value}` : [],
        );
        const kept = filterDeclarations(declarations.join(';'), styles);
        return kept ? `${rule.selectors.map((selector) => `.mail-body ${selector}`).join()}{${kept}}` : [];
      })
      .join('');
  } catch {
    return '';
  }
}
