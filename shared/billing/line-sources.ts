import type { CnsCodeLine } from './act-line.ts';

/** What act lines were made from, such as a pre-invoice. */
export interface LineSource {
  kind: string;
  id: number;
  /** Tells it from a later one to which its id was given again. Null where no id is. */
  created_at: string | null;
  /** For what may be billed several times: the newest invoice made from it when its lines were opened, 0 for none. */
  latestInvoiceId?: number;
}

/**
 * The lines of a source that is being opened for an invoice. Those of a pre-invoice keep what they were made from, so
 * that both are settled together.
 */
export const linesFrom = (source: LineSource, lines: readonly CnsCodeLine[]): CnsCodeLine[] =>
  lines.map((line) => ({
    ...line,
    sources: [source, ...((source.kind === 'preview' && line.sources) || [])],
  }));

/** All that the lines of an invoice were made from. */
export function sourcesOf(lines: readonly CnsCodeLine[]): LineSource[] {
  const sources = lines.flatMap((line) => line.sources ?? []);
  return [...new Map(sources.map((source) => [nameOf(source), source])).values()];
}

export const nameOf = ({ kind, id }: Pick<LineSource, 'kind' | 'id'>): string => `${kind} ${id}`;
