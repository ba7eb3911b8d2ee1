import { escapeHtml } from '../documents/html.ts';
import { framedPage } from '../framed-page.ts';
import type { RenderedContent } from './mail.ts';

export interface MailViewHeader {
  subject: string;
  lines: readonly string[];
}

/**
 * The document of the mail view, for a sandboxed frame. Links lead nowhere: the page listens for clicks and asks
 * `linkTarget`.
 */
export function buildMailViewDocument(
  { body, css, links }: Pick<RenderedContent, 'body' | 'css' | 'links'>,
  header?: MailViewHeader | null,
): string {
  const linked = body.replace(/ href="zuvmail-link:(\d+)"/g, (link, index) => (links[index] ? link : ''));
  return framedPage(
    css.includes('<') ? [STYLE] : [STYLE, css],
    `${header ? headerBlock(header) : ''}<div class="mail"><div class="mail-body">${linked}</div></div>`,
  );
}

/** Returns the address that the `href` of a link in the view stands for. */
export function linkTarget(href: string | null, links: readonly string[]): string | null {
  const index = /^zuvmail-link:(\d+)$/.exec(href ?? '')?.[1];
  return (index && links[Number(index)]) || null;
}

const STYLE = `
body > header h1 { margin: 0 0 8px; font-size: 18px; }
.mail { contain: paint; overflow-x: auto; }
.mail-plain { white-space: pre-wrap; }
.mail-picture { display: inline-block; padding: 0 6px; border: 1px dashed #adb5bd; color: #495057; }
blockquote { margin: 0; padding-left: 12px; border-left: 2px solid #ced4da; color: #495057; }`;

function headerBlock({ subject, lines }: MailViewHeader): string {
  const blocks = lines.slice(0, 20).map((line) => `<div>${escapeHtml(line.slice(0, 4000))}</div>`);
  return `<header><h1>${escapeHtml(subject.slice(0, 1000))}</h1>${blocks.join('')}<hr></header>`;
}
