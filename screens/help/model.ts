import type { Text } from '#shared/screen-text.ts';

/** A group of articles. */
export interface HelpSection {
  slug: string;
  title: Text;
  /** The pages that it serves, its own first; none means every page. */
  scopes: readonly string[];
  excludeScopes?: readonly string[];
  subsections: readonly HelpSubsection[];
}

/** An article. */
export interface HelpSubsection {
  slug: string;
  title: Text;
  /** Everyday words by which people look for it. They are searched, but never shown. */
  words: Text;
  /** A text may link to other articles: "[add a patient](patient-search/add-new)". */
  lead?: Text;
  /** The article under which it is listed. */
  parent?: string;
  /** Only for workstations of a practice server, or only for all other computers. */
  mode?: 'client' | 'server';
  excludeScopes?: readonly string[];
  steps: readonly HelpStep[];
}

/** A picture of the demo practice, taken by `npm run help`, with arrows to what the text speaks of. */
export interface HelpStep {
  page: string;
  /** The place of the demo doctor whose account is open, when not the first. */
  account?: number;
  /** What is done on the page before the picture. */
  actions: readonly HelpAction[];
  arrows: readonly { to: string; label: Text }[];
}

/**
 * Something to type, a key, or a selector to click, wait for or scroll to. A selector may name a text of the screens by
 * its key, so that it works in every language: `button::-p-text({mail.newMessage})`.
 */
export type HelpAction =
  { type: string } | { press: string } | { click: string } | { wait: string } | { scroll: string };

/** A link to an article within a text of the help: what is read, and the article. */
export const articleLinks = /\[([^\]]+)\]\(([\w/-]+)\)/g;

/** One step of one article. */
export interface HelpArticleRef {
  sectionSlug: string;
  subsectionSlug: string;
  stepIndex: number;
}
