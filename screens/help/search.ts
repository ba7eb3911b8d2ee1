/*
 * Ranks the help's articles for a typed query. At the first search in a language an index is
 * built, with an entry per article that holds its texts in folded form, each with a weight. The
 * query is folded in the same way and cut into terms, and `rank` scores the entries against them,
 * first with `scoreExact` and, failing that, with `scoreFuzzy`. A term that none of an article's
 * texts holds drops the article; otherwise the best points of the terms add up.
 */
import { allowedMistakes, countMistakes } from '#shared/spelling/near-words.ts';
import { fold } from '#shared/text.ts';
import type { Text } from '../data/text.ts';
import { sections } from './articles/sections.ts';
import { articleLinks, type HelpSection, type HelpSubsection } from './model.ts';

/**
 * What a result names as its place: a section's title counts as `title` too, and an article's
 * everyday words as `lead`.
 */
export type HelpField = 'title' | 'lead' | 'body';

export interface HelpSearchResult {
  section: HelpSection;
  subsection: HelpSubsection;
  matchedField: HelpField;
  /** The label of the arrow that was found, or "". */
  bodySnippet: string;
  stepIndex: number;
  score: number;
}

interface Searched {
  field: HelpField;
  weight: number;
  /** What a match counts more that stands at the start. */
  startBonus: number;
  /** A later match counts no less than one at this position. */
  positionCap: number;
  raw: string;
  folded: string;
  words: string[];
  stepIndex: number;
}

interface Entry {
  section: HelpSection;
  subsection: HelpSubsection;
  searched: Searched[];
}

/**
 * Null means not found. Points may be zero or negative and still be a match: an arrow's label with
 * the term at position 60 gives 50 - 60 = -10. So compare with null, not for truth.
 */
type Score = (searched: Searched, term: string) => number | null;

const SHORTEST_FUZZY_TERM = 4;
const POINTS_PER_MISTAKE = 100;
const SNIPPET_LENGTH = 140;

/** What only makes a question of a search, in all four languages: "wo ist der Drucker" asks for the printer. */
const questionWords = new Set(
  `comment ou que quoi quel quelle quels quelles qui pourquoi quand est ce cela ca sont le la les un une des de du
  je j on il elle nous vous mon ma mes notre nos votre vos peut peux puis pouvons dois doit faut faire fait veux
  voudrais trouve voir d l n s c m t qu a ai as avons avez ont au aux en dans pour avec par sur et y ne pas plus
  se me si
  wie wo was wer wann warum wieso welche welcher welches ist sind der die das den dem ein eine einen einem einer
  ich man wir kann konnen muss soll mochte habe haben hat tun mein meine meinen meiner unser unsere zu zum zur im
  in am an auf fur mit von vom und es nicht mehr
  how do does did have has i we you to the an where what when why which who is are can should want need my our
  your of with and it not
  wei wou wat wien firwat wann ass sinn d e eng engem enger dei dat dem ech mir kennen hunn huet mai mein meng eis
  fir mat vun vum um op net mei`.split(/\s+/),
);

/**
 * Kept as long as the module is loaded, so `translate` is called only for a language's first
 * search.
 */
const indexes = new Map<string, Entry[]>();

/**
 * Finds the articles that hold every word that was asked for, the best first. Only if there is none, typing mistakes
 * are forgiven.
 */
export function searchHelp(
  query: string,
  translate: (text: Text) => string,
  language: string,
): HelpSearchResult[] {
  const terms = termsOf(query);
  if (!terms.length) return [];
  const entries = indexes.get(language) ?? buildIndex(translate);
  indexes.set(language, entries);
  const found = rank(entries, terms, scoreExact);
  // One term under four letters rules out the forgiving pass for the whole query.
  if (found.length || terms.some((term) => term.length < SHORTEST_FUZZY_TERM)) return found;
  return rank(entries, terms, scoreFuzzy);
}

function termsOf(query: string): string[] {
  const words = wordsOf(fold(query));
  const asked = words.filter((word) => !questionWords.has(word));
  // A query of nothing but question words keeps them, so "comment" is still searched for.
  // Otherwise they go: "ajouter un rendez-vous" becomes "ajouter" and "rendez".
  return asked.length ? asked : words;
}

const wordsOf = (folded: string): string[] => folded.match(/[\p{L}\p{N}]+/gu) ?? [];

function buildIndex(translate: (text: Text) => string): Entry[] {
  return sections.flatMap((section) =>
    section.subsections.map((subsection) => {
      // Gives a list of one or none, to be spread below, so a missing or empty text adds nothing
      // to the entry.
      const searched = (
        field: HelpField,
        weight: number,
        text: Text | undefined,
        rest: Partial<Searched> = {},
      ) => {
        const raw = text ? withoutLinks(translate(text)) : '';
        if (!raw) return [];
        const folded = fold(raw);
        const words = wordsOf(folded);
        const common = { startBonus: 0, positionCap: Infinity, stepIndex: 0 };
        return [{ field, weight, raw, folded, words, ...common, ...rest }];
      };
      return {
        section,
        subsection,
        searched: [
          ...searched('title', 1000, subsection.title, { startBonus: 600 }),
          ...searched('title', 400, section.title),
          ...searched('lead', 200, subsection.lead, { positionCap: 100 }),
          ...searched('lead', 150, subsection.words, { positionCap: 100 }),
          ...subsection.steps.flatMap(({ arrows }, stepIndex) =>
            arrows.flatMap(({ label }) => searched('body', 50, label, { positionCap: 100, stepIndex })),
          ),
        ],
      };
    }),
  );
}

function rank(entries: Entry[], terms: string[], score: Score): HelpSearchResult[] {
  // The empty list makes `flatMap` drop an article that came back as null. Equal scores keep the
  // order of the sections, as the sort is stable.
  return entries.flatMap((entry) => scoreEntry(entry, terms, score) ?? []).sort((a, b) => b.score - a.score);
}

/** Sums up the best score of each term. Null if a term is nowhere. */
function scoreEntry({ section, subsection, searched }: Entry, terms: string[], score: Score) {
  let total = 0;
  let heaviest: Searched | undefined;
  let bestBody: { of: Searched; score: number } | undefined;
  for (const term of terms) {
    let best: number | null = null;
    for (const each of searched) {
      const points = score(each, term);
      if (points === null) continue;
      best = Math.max(best ?? points, points);
      // The weightiest text that was hit names the field, whichever term hit it; on a tie the
      // earlier text stays.
      if (!heaviest || each.weight > heaviest.weight) heaviest = each;
      // The labels are followed apart from `best`, because the snippet and the step come from them
      // even if another text scores more for the term.
      if (each.field === 'body' && (!bestBody || points > bestBody.score))
        bestBody = { of: each, score: points };
    }
    if (best === null) return null;
    total += best;
  }
  // Set by now: there is at least one term, and one that is nowhere has already returned null.
  const matchedField = heaviest!.field;
  return {
    section,
    subsection,
    matchedField,
    bodySnippet: bestBody ? shorten(bestBody.of.raw) : '',
    stepIndex: matchedField === 'body' ? (bestBody?.of.stepIndex ?? 0) : 0,
    score: total,
  };
}

function scoreExact({ folded, weight, startBonus, positionCap }: Searched, term: string): number | null {
  // Also finds a term within a word, so an unfinished "imprim" matches "imprimante".
  const position = folded.indexOf(term);
  if (position < 0) return null;
  // For a lead of weight 200, position 30 gives 170 and position 500 gives 200 - 100 = 100.
  // Without the cap, a late match in a long text would go on losing points.
  return weight + (position === 0 ? startBonus : 0) - Math.min(position, positionCap);
}

/** The rest of the word may not be typed yet. */
function scoreFuzzy({ words, weight }: Searched, term: string): number | null {
  const allowed = allowedMistakes(term);
  // A word is tried whole, cut to the term's length, and cut to one letter more; the last catches
  // a letter left out, as in "ordonan" against "ordonnan".
  const mistakes = words.flatMap((word) =>
    [word.length, term.length, term.length + 1].map((end) =>
      countMistakes(term, word.slice(0, end), allowed),
    ),
  );
  const fewest = Math.min(...mistakes, Infinity);
  // One mistake in an article's title gives 1000 / 2 - 100 = 400, and in an arrow's label 50 / 2 -
  // 100 = -75, which is still a match.
  return fewest <= allowed ? weight / 2 - fewest * POINTS_PER_MISTAKE : null;
}

/** Keeps of "[add a patient](patient-search/add-new)" what is read. */
const withoutLinks = (text: string): string => text.replace(articleLinks, '$1');

/**
 * The ellipsis counts too: at most 139 characters and "…" make 140.
 */
const shorten = (text: string): string =>
  text.length > SNIPPET_LENGTH ? `${text.slice(0, SNIPPET_LENGTH - 1).trimEnd()}…` : text;
