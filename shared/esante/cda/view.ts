import { escapeHtml } from '../../documents/html.ts';
import type { CdaSectionView } from './read.ts';

const POLICY = "default-src 'none'; style-src 'unsafe-inline'; form-action 'none'; base-uri 'none'";

/** Documents are written for white paper, whatever the application's theme. */
const STYLE = `
html { color-scheme: light; background: #fff; color: #1a1b1e; }
body { margin: 16px; font: 14px/1.5 system-ui, sans-serif; overflow-wrap: break-word; }
h2 { margin: 20px 0 8px; font-size: 16px; }
h2:first-child { margin-top: 0; }
.narrative { overflow-x: auto; font-size: 13px; }
table { width: 100%; border-collapse: collapse; font-size: inherit; }
th, td { border: 1px solid #ced4da; padding: 4px 8px; vertical-align: top; text-align: left; }
th { background: #f1f3f5; }
.empty { color: #5c636a; }`;

/** The sections as one page, for a frame that runs nothing and loads nothing. */
export function buildCdaPage(sections: readonly CdaSectionView[], nothing: string): string {
  const empty = `<p class="empty">${escapeHtml(nothing)}</p>`;
  const body = sections.map(
    ({ title, html }) =>
      `${title ? `<h2>${escapeHtml(title)}</h2>` : ''}<div class="narrative">${html ?? empty}</div>`,
  );
  return `<!doctype html><html><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${POLICY}">
<style>${STYLE}</style></head><body>${body.join('') || empty}</body></html>`;
}
