import { escapeHtml, type Html, raw } from './html.ts';

/**
 * A text of the rich-text field, such as the bank details. Only known elements pass, written anew with at most
 * their alignment, and closed in order, so that such a text can't reach out of its place on the page.
 * A text without elements is a plain one and keeps its line breaks.
 */
export function richText(text: string | null | undefined): Html {
  const open: string[] = [];
  let isPlain = true;
  const passToken = (token: string, slash: string, name = '', attributes = '') => {
    if (!name) return token.length > 1 ? token : escapeHtml(token);
    const element = name.toLowerCase();
    if (!allowed.has(element)) return '';
    isPlain = false;
    if (empty.has(element)) return `<${element}>`;
    if (slash) return open.includes(element) ? closeAll(open.splice(open.lastIndexOf(element))) : '';
    open.push(element);
    const alignment = /text-align:\s*(left|center|right|justify)/i.exec(attributes)?.[1];
    return alignment ? `<${element} style="text-align:${alignment}">` : `<${element}>`;
  };
  const clean = (text ?? '').trim().replace(hidden, '').replace(tokens, passToken) + closeAll(open);
  return raw(isPlain ? clean.replace(/\r\n?|\n/g, '<br>') : clean);
}

/** Returns the text lines of such markup, to estimate its height. */
export function plainLines(markup: Html): string {
  return String(markup)
    .replace(/\n/g, ' ')
    .replace(/(?:\s*<\/?(?:p|div|h\d|ul|ol|li|blockquote)\b[^>]*>\s*)+|<[bh]r>/g, '\n')
    .replace(/<[^>]*>/g, '')
    .replace(/&#?\w+;/g, 'n')
    .trim();
}

const allowed = new Set(
  'p div span br hr h1 h2 h3 h4 strong b em i u s mark code blockquote ul ol li sub sup'.split(' '),
);
const empty = new Set(['br', 'hr']);

/** What a browser doesn't show. */
const hidden = /<!--[\s\S]*?-->|<(script|style|title)\b[\s\S]*?<\/\1\s*>/gi;
/** Matches a tag, an entity such as "&nbsp;", or a stray character that would be read as markup. */
const tokens = /<(\/?)([a-z][a-z0-9]*)((?:[^<>"']|"[^"]*"|'[^']*')*)>|&(?:#?\w+);|[&<>"']/gi;

function closeAll(elements: readonly string[]): string {
  return elements
    .toReversed()
    .map((element) => `</${element}>`)
    .join('');
}
