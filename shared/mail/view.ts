import type { RenderedContent } from './mail.ts';

export interface MailViewHeader {
  subject: string;
  lines: readonly string[];
}

/**
 * The document of the mail view, for the `srcdoc` of a frame that is sandboxed without "allow-scripts". Its policy
 * loads nothing. Links lead nowhere: the page listens for clicks and asks `linkTarget`.
 */
export function buildMailViewDocument(
  { body, css, links }: Pick<RenderedContent, 'body' | 'css' | 'links'>,
  header?: MailViewHeader | null,
): string {
  const linked = body.replace(/ href="zuvmail-link:(\d+)"/g, (link, index) => (links[index] ? link : ''));
  return `<!doctype html><html><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
<style>${STYLE}</style>${css.includes('<') ? '' : `<style>${css}</style>`}</head>
<body>${header ? headerBlock(header) : ''}<div class="mail"><div class="mail-body">${linked}</div></div></body></html>`;
}

/** Returns the address that the `href` of a link in the view stands for. */
export function linkTarget(href: string | null, links: readonly string[]): string | null {
  const index = /^zuvmail-link:(\d+)$/.exec(href ?? '')?.[1];
  return (index && links[Number(index)]) || null;
}

const POLICY = "default-src 'none'; style-src 'unsafe-inline'; form-action 'none'; base-uri 'none'";

/** Messages are written for white paper, whatever the application's theme. */
const STYLE = `
html { color-scheme: light; background: #fff; color: #1a1b1e; }
body { margin: 16px; font: 14px/1.5 system-ui, sans-serif; overflow-wrap: break-word; }
body > header h1 { margin: 0 0 8px; font-size: 18px; }
.mail { contain: paint; overflow-x: auto; }
.mail-plain { white-space: pre-wrap; }
.mail-picture { display: inline-block; padding: 0 6px; border: 1px dashed #adb5bd; color: #495057; }
blockquote { margin: 0; padding-left: 12px; border-left: 2px solid #ced4da; color: #495057; }`;

const escaped = (text: string) => text.replace(/[&<>"]/g, (char) => `&#${char.charCodeAt(0)};`);

function headerBlock({ subject, lines }: MailViewHeader): string {
  const blocks = lines.slice(0, 20).map((line) => `<div>${escaped(line.slice(0, 4000))}</div>`);
  return `<header><h1>${escaped(subject.slice(0, 1000))}</h1>${blocks.join('')}<hr></header>`;
}
