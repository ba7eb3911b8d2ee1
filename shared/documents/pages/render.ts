import { type RecordKind, recordKinds } from '../../records/kinds.ts';
import { type Html, html } from '../html.ts';
import { protocolTitleOf } from '../kinds/demandesProtocolesCns/titles.ts';
import { type DocumentKind, documentKinds, typeOf } from '../kinds/kinds.ts';
import type { PrintedDocument } from '../print.ts';
import type { Page, PageContext } from './context.ts';
import type { RowOf, Transmission } from './row-of.ts';

/** Renders a stored row, or the `rowOf` a form. Throws rather than return a blank or unnumbered document. */
export async function renderRecord<Kind extends DocumentKind>(
  kind: Kind,
  record: RowOf<Kind>,
  context: PageContext,
): Promise<PrintedDocument> {
  const prefix = numberPrefixOf(kind);
  const id = context.originalId ?? (record as { id?: number }).id;
  if (prefix && !id && !context.isPreview) throw new Error(`${kind}: not stored, so it has no number`);
  const number = prefix && id ? `${prefix}${id}` : '';
  const sheets = (await loadPage(kind)).render(record, { ...context, number });
  if (!sheets.length) throw new Error(`${kind}: nothing to print`);
  const title = documentTitle(kind, record);
  return { title, sheets: isRevoked(record) ? sheets.map(markCancelled) : sheets };
}

/** The CNS has cancelled it, so it must not pass for a valid one. */
export const isRevoked = (row: object): boolean => !!(row as Partial<Transmission>).revoked_at;

export const markCancelled = (sheet: Html): Html => html`${sheet}<div class="cancelled">ANNULÉ</div>`;

export const numberPrefixOf = (kind: DocumentKind) => (recordKinds[kind] as RecordKind).numberPrefix;

/** Loads a kind's page on first use. */
export async function loadPage<Kind extends DocumentKind>(kind: Kind): Promise<Page<RowOf<Kind>>> {
  return (await documentKinds[kind].page()) as Page<RowOf<Kind>>;
}

/** A protocol request bears its protocol's title. */
export function documentTitle(kind: DocumentKind, row: object): string {
  if (kind === 'demandesProtocolesCns') return protocolTitleOf(typeOf(kind, row)!);
  return recordKinds[kind].title + (isRevoked(row) ? ' (annulé)' : '');
}
