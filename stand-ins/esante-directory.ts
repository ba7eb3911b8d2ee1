/*
 * Builds a handler that filters a fixed list of people by the words of a query and returns the
 * hits as text.
 */
import type { Handler } from './harness.ts';

/** The name search of the eHealth portal. It answers with one line for each person found. */
export function esanteDirectory(people: readonly { n: string; s: string; healthId?: string }[]): Handler {
  return ({ url: { searchParams: query } }) => {
    const isSearch = query.get('component') === 'annuaire' && query.get('type') === 'personne_nom';
    if (!isSearch || query.get('action') !== 'search' || !query.get('timestamp'))
      return { status: 400, body: 'unknown request' };
    // Each word must occur somewhere in the name, in any order. A missing "limit" becomes 0 and so
    // yields no people.
    const words = (query.get('q') ?? '').toLowerCase().split(' ');
    const lines = people
      .filter(({ n, s }) => words.every((word) => `${n} ${s}`.toLowerCase().includes(word)))
      .slice(0, Number(query.get('limit')))
      .map(({ healthId, n, s }) => `${healthId}|${s} ${n}|LU`);
    // The empty last element ends the text with a line break; without hits, just the heading
    // "personnes" remains.
    return {
      headers: { 'content-type': 'text/plain; charset=utf-8' },
      body: ['personnes', ...lines, ''].join('\r\n'),
    };
  };
}
