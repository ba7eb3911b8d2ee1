/*
 * Joins the sections of a CDA into one page body and hands it to framedPage with the styles.
 * Titles and the notice are escaped here, but a section's HTML goes in as it is and must therefore
 * come from the narrative renderer.
 */
import { escapeHtml } from '../../documents/html.ts';
import { framedPage } from '../../framed-page.ts';
import type { CdaSectionView } from './read.ts';

const STYLE = `
h2 { margin: 20px 0 8px; font-size: 16px; }
h2:first-child { margin-top: 0; }
.narrative { overflow-x: auto; font-size: 13px; }
table { width: 100%; border-collapse: collapse; font-size: inherit; }
th, td { border: 1px solid #ced4da; padding: 4px 8px; vertical-align: top; text-align: left; }
th { background: #f1f3f5; }
.empty { color: #5c636a; }`;

/** The sections as one page, for a sandboxed frame. */
export function buildCdaPage(sections: readonly CdaSectionView[], nothing: string): string {
  // Stands in each section without HTML, and alone if there are no sections.
  const empty = `<p class="empty">${escapeHtml(nothing)}</p>`;
  const body = sections.map(
    ({ title, html }) =>
      `${title ? `<h2>${escapeHtml(title)}</h2>` : ''}<div class="narrative">${html ?? empty}</div>`,
  );
  return framedPage([STYLE], body.join('') || empty);
}
