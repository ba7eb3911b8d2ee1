import { sanitize } from '../sanitize.ts';
import { type Box, fit } from './fit.ts';
import { type Html, html, raw } from './html.ts';

const rules = {
  elements: 'p div span br hr h1 h2 h3 h4 strong b em i u s mark code blockquote ul ol li sub sup'.split(' '),
  styles: /^text-align$/,
};

/**
 * A text of the rich-text field, such as the bank details. Only known elements pass, with at most their alignment.
 * A text without elements is a plain one and keeps its line breaks.
 */
export function richText(text: string | null | undefined): Html {
  const clean = sanitize((text ?? '').trim(), rules).replace(/<([bh]r) \/>/g, '<$1>');
  return raw(clean.includes('<') ? clean : clean.replace(/\r\n?|\n/g, '<br>'));
}

/** Such a text in a field of fixed size: smaller where it has many lines. */
export function fittedRichText(text: string, room: Box & { height: number }): Html {
  const markup = richText(text);
  const { size } = fit(plainLines(markup), room);
  return html`<div class="doctor-details" style="max-height:${room.height}mm;font-size:${size}pt">${markup}</div>`;
}

/** Returns the text lines of such markup. */
export function plainLines(markup: Html): string {
  return String(markup)
    .replace(/\n/g, ' ')
    .replace(/(?:\s*<\/?(?:p|div|h\d|ul|ol|li|blockquote)\b[^>]*>\s*)+|<[bh]r>/g, '\n')
    .replace(/<[^>]*>/g, '')
    .replace(/&(?:#(x?[\da-f]+)|(\w+));/gi, characterOf)
    .trim();
}

const entities = new Map(
  Object.entries({ amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: '\u00a0' }),
);

/** The editor writes no other named references than these. */
function characterOf(reference: string, number?: string, name = ''): string {
  const code = Number(`0${number}`);
  return code <= 0x10ffff ? String.fromCodePoint(code) : (entities.get(name) ?? reference);
}
