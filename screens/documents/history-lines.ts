/*
 * Condenses a stored document into history lines: at most one visible line, followed by hidden
 * ones for the search. The row is first flattened into pairs of path and value. The paths that the
 * kind's summary names become phrases of the visible line, and the remaining texts become the
 * hidden ones. A row that can't be read gives a single visible line that says so.
 */
import type { TFunction } from 'i18next';
import type { DocumentKind } from '#shared/documents/kinds/kinds.ts';
import { type Summary, summaries } from '#shared/documents/kinds/summaries.ts';
import { dateText } from '#shared/documents/pages/values.ts';
import type { DocumentRow } from '#shared/records/aggregate.ts';
import { recordKinds } from '#shared/records/kinds.ts';
import type { Text } from '../data/text.ts';
import type { HistoryLine } from '../record/history/history-kind.ts';

type Leaf = { path: string; value: unknown };

/** One line that sums a document up, then its other texts for the search. */
export function linesOf(kind: DocumentKind, row: DocumentRow, t: TFunction): HistoryLine[] {
  // Without this check an empty `data` would merely yield no leaves, and nothing would tell that
  // the content can't be read.
  const leaves = recordKinds[kind].storage === 'json' && !row.data ? null : leavesOrNull(row);
  if (!leaves) return [{ text: t('documentEdit.unreadable', 'Le contenu de ce document est illisible.') }];
  const summary = summaries[kind] ?? {};
  const phrases = Object.entries(summary).flatMap(([path, shown]) =>
    leaves.filter((leaf) => leaf.path === path).map(({ value }) => phraseOf(shown, value, t)),
  );
  const text = phrases.filter(Boolean).join(' · ');
  const searched = leaves.filter(({ path, value }) => !summary[path] && isWords(value));
  return [
    ...(text ? [{ text }] : []),
    ...searched.map(({ value }) => ({ text: String(value), isHidden: true })),
  ];
}

/**
 * Bare answers and dates stay out of the search: `oui` and `2024-03-05` are dropped, `non fumeur`
 * is kept.
 */
const isWords = (value: unknown) => typeof value === 'string' && !/^(oui|non|\d{4}-\d\d-\d\d.*)$/.test(value);

const bookkeeping =
  /^(id|patient_id|protocole|form_type|\w+_at|cns_\w+|identifiant_externe_document|replaced_by_id)$/;
/** The columns that hold JSON as text. */
const packed = new Set(['data', 'actes', 'information', 'body_parts']);

/** Returns null if the row's JSON can't be read. What `data` holds counts as the row's own. */
function leavesOrNull(row: DocumentRow): Leaf[] | null {
  try {
    return Object.entries(row).flatMap(([column, stored]) => {
      if (bookkeeping.test(column)) return [];
      // `JSON.parse` would throw on an empty string, so that one reads as an object without
      // values.
      const value = packed.has(column) && typeof stored === 'string' ? JSON.parse(stored || '{}') : stored;
      return leavesOf(value, column === 'data' ? '' : column);
    });
  } catch {
    return null;
  }
}

/** The values that aren't empty. The items of a list share its path. */
function leavesOf(value: unknown, path: string): Leaf[] {
  if (Array.isArray(value)) return value.flatMap((item) => leavesOf(item, path));
  // Drops 0 and false too, so a box that isn't ticked gets no phrase. It must precede the `typeof`
  // test: null is an object there, and `Object.entries` would throw on it.
  if (!value) return [];
  if (typeof value !== 'object') return [{ path, value }];
  return Object.entries(value).flatMap(([key, each]) => leavesOf(each, path ? `${path}.${key}` : key));
}

function phraseOf(shown: Summary[string], value: unknown, t: TFunction): string {
  const say = (label?: Text) => (label ? t(label.key, label.french).replace(/ \(.*\)$/, '') : '');
  const text = dateText(String(value)) || String(value);
  if (shown === true) return text;
  // Without a `french` text of its own, `shown` maps values to labels. A value that it lacks gives
  // an empty phrase, which `linesOf` filters out.
  if (typeof shown.french !== 'string') return say((shown as Record<string, Text>)[String(value)]);
  return value === true || value === 1 ? say(shown as Text) : `${say(shown as Text)} ${text}`;
}
