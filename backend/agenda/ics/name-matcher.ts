/*
 * Indexes the cards once by the words of their names, so that the returned function compares a
 * title only with cards that share a word with it.
 */
import { foldName } from '#shared/patients/names.ts';

export interface NamedCard {
  id: number;
  surname: string | null;
  name: string | null;
  maiden_name: string | null;
}

const MOST_MATCHES = 5;
const collator = new Intl.Collator('fr');
/**
 * Words are runs of at least two letters, so initials and digits never count. A null name joins as
 * an empty text, and a text without words gives an empty set.
 */
const tokensOf = (...texts: (string | null)[]) => new Set(foldName(texts.join(' ')).match(/\p{L}{2,}/gu));
const isWithin = (part: Set<string>, whole: Set<string>) => [...part].every((token) => whole.has(token));

/** A card matches a title that holds its surname and first name, or that holds nothing but names of the card. */
export function buildIcsNameMatcher(cards: readonly NamedCard[]): (title: string) => NamedCard[] {
  const index = new Map<string, NamedCard[]>();
  for (const card of cards) {
    if (!card.surname && !card.name) continue;
    for (const token of tokensOf(card.surname, card.name, card.maiden_name)) {
      if (!index.has(token)) index.set(token, []);
      index.get(token)!.push(card);
    }
  }
  return (title) => {
    const words = tokensOf(title);
    return [...new Set([...words].flatMap((word) => index.get(word) ?? []))]
      .filter(({ surname, name, maiden_name }) => {
        // The size check below is needed because an empty set is within any other: a card whose
        // names are single letters would match.
        const own = tokensOf(surname, name);
        return (
          own.size > 0 && (isWithin(own, words) || isWithin(words, tokensOf(surname, name, maiden_name)))
        );
      })
      .sort(
        (one, other) =>
          collator.compare(one.surname ?? '', other.surname ?? '') ||
          collator.compare(one.name ?? '', other.name ?? '') ||
          one.id - other.id,
      )
      .slice(0, MOST_MATCHES);
  };
}
