import { utcMoment } from '#shared/dates.ts';
import { asObject } from '#shared/json.ts';
import { type HtmlRules, sanitize } from '#shared/sanitize.ts';
import { insert } from '../../core/database.ts';
import { TEMPLATES } from '../manifest.ts';
import { entryLines } from './entry-lines.ts';
import type { ImportRun } from './import-run.ts';

/** Adds the package's print templates as new versions of those of the same name. */
export function takeTemplates(run: ImportRun): void {
  const { db, folder, manifest, options } = run;
  if (!manifest.categories.includes('settings')) return;
  for (const line of entryLines(folder, TEMPLATES)) {
    const { name, html, updated_at } = asObject(line);
    const count = (outcome: Parameters<ImportRun['count']>[1]) => run.count('template_history', outcome);
    if (typeof name !== 'string' || typeof html !== 'string') {
      count('skipped');
      continue;
    }
    if (
      !db.value`SELECT 1 FROM templates WHERE name = ${name}
        UNION SELECT 1 FROM template_history WHERE template_name = ${name}`
    ) {
      run.warn('unknownTemplate', name);
      count('skipped');
      continue;
    }
    const safe = safeTemplate(html);
    const updatedAt = typeof updated_at === 'string' ? updated_at : null;
    const local = db.get<{ html: string; updated_at: string }>`
      SELECT html, updated_at FROM template_history WHERE template_name = ${name} ORDER BY id DESC LIMIT 1`;
    const isKept =
      local &&
      (options.neverOverwrite || [html, safe].includes(local.html) || (updatedAt ?? '') <= local.updated_at);
    if (!isKept)
      insert(db, 'template_history', {
        template_name: name,
        html: safe,
        updated_at: updatedAt ?? utcMoment(),
      });
    count(isKept ? 'unchanged' : local ? 'updated' : 'inserted');
  }
}

const rules = {
  elements:
    'title p div span br hr h1 h2 h3 h4 strong b em i u s small sub sup ul ol li table thead tbody tfoot tr th td colgroup col'.split(
      ' ',
    ),
  attributes: { '*': ['class', 'lang'], td: ['colspan', 'rowspan'], th: ['colspan', 'rowspan'] },
  styles: /./,
  ownPictures: true,
} satisfies HtmlRules;

/** A template is foreign HTML: nothing in it may run, or load anything. */
export function safeTemplate(html: string): string {
  const styles = [...html.matchAll(/<style[^>]*>([^<]*)<\/style>/gi)].flatMap(([, css]) =>
    /url\(|image-set|@import|expression|\\/i.test(css!) ? [] : `<style>${css}</style>`,
  );
  return ['<!doctype html>', ...styles, sanitize(html, rules).trim()].join('\n');
}
