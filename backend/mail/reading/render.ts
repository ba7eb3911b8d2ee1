import { parse } from 'postcss';
import type { RenderedContent } from '#shared/mail/mail.ts';
import { filterDeclarations, type HtmlRules, sanitize } from '#shared/sanitize.ts';
import type { Segment } from '../mailboxes/mailbox.ts';
import { decodeTextPart } from './decode.ts';

/** Nothing here can position an element, lay it over another or load a file. */
const styles =
  /^(color|background(-color)?|font(-\w+)?|line-height|letter-spacing|text-(align|decoration|transform)|vertical-align|white-space|(max-|min-)?width|height|padding(-\w+)?|margin(-\w+)?|border(-(?!image)[\w-]+)?|list-style-type|display)$/;

const rules: HtmlRules = {
  elements:
    `a abbr address b big blockquote br caption center cite code dd del div dl dt em font h1 h2 h3 h4 h5 h6 hr
    i ins li ol p pre q s small span strike strong sub sup table tbody td tfoot th thead tr tt u ul`.split(
      /\s+/,
    ),
  attributes: {
    '*': 'class align valign dir width bgcolor color colspan rowspan border cellpadding cellspacing'.split(
      ' ',
    ),
    a: ['href'],
  },
  styles,
};

/** Beyond these, laying the message out would hold up the window. It is then shown as text. */
const MOST_DEPTH = 150;
const MOST_ELEMENTS = 30_000;
const MOST_LINKS = 2000;
const MOST_RULES = 2000;

/** Runs in the display process only. */
export function renderSegments(segments: Segment[]): RenderedContent {
  const links: string[] = [];
  const link = (address: string) => {
    const url = URL.canParse(address) ? new URL(address) : null;
    const isKept = url && /^(https?|mailto):$/.test(url.protocol) && links.length < MOST_LINKS;
    return isKept ? `<a href="zuvmail-link:${links.push(url.href) - 1}">` : '<a>';
  };

  const parts = segments.map((segment) => {
    const html = segment.html ? decodeTextPart(segment.html) : '';
    const safe = sanitize(html, rules);
    const text = segment.text ? decodeTextPart(segment.text).replace(/\r\n?/g, '\n') : textOf(safe);
    if (!safe.trim() || isTooComplex(safe)) return { body: plainBody(text, link), css: '', text };
    const body = safe.replace(/<a\b[^>]*>/g, (tag) => {
      const style = / style="[^"]*"/.exec(tag)?.[0] ?? '';
      return `${link(unescaped(/ href="([^"]*)"/.exec(tag)?.[1] ?? '')).slice(0, -1)}${style}>`;
    });
    return { body, css: cssOf(html), text };
  });
  return {
    body: parts.map(({ body }) => body).join('<hr>'),
    css: parts.map(({ css }) => css).join(''),
    links,
    text: parts.map(({ text }) => text).join('\n\n'),
  };
}

function isTooComplex(safe: string): boolean {
  let depth = 0;
  let count = 0;
  for (const [tag] of safe.matchAll(/<[^>]*>/g)) {
    if (tag.startsWith('</')) depth--;
    else if (++count > MOST_ELEMENTS || (!tag.endsWith('/>') && ++depth > MOST_DEPTH)) return true;
  }
  return false;
}

const entities = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
const escaped = (text: string) => text.replace(/[&<>"]/g, (char) => entities[char as '&']);
const unescaped = (html: string) =>
  html.replace(/&\w+;/g, (found) => Object.entries(entities).find(([, one]) => one === found)?.[0] ?? found);

function plainBody(text: string, link: (address: string) => string): string {
  const pieces = text.split(/(https?:\/\/[^\s<>"]*[^\s<>".,;:!?)])/);
  const html = pieces.map((piece, index) =>
    index % 2 ? `${link(piece)}${escaped(piece)}</a>` : escaped(piece),
  );
  return `<div class="mail-plain">${html.join('')}</div>`;
}

const textOf = (safe: string) =>
  unescaped(
    safe
      .replace(/\s+/g, ' ')
      .replace(/<br[^>]*>|<\/(p|div|tr|li|h\d|blockquote|pre)>/g, '\n')
      .replace(/<\/t[dh]>/g, ' ')
      .replace(/<[^>]*>/g, ''),
  )
    .split('\n')
    .map((line) => line.trim())
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();

/** Keeps the plain rules of the style sheets, confined to the message's own block. */
function cssOf(html: string): string {
  const sheets = [...html.matchAll(/<style\b[^<>]*>([^<]*)/gi)].map(([, sheet]) => sheet).join('\n');
  try {
    return parse(sheets, { map: false })
      .nodes.slice(0, MOST_RULES)
      .flatMap((rule) => {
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
