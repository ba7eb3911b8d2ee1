import { sections } from './articles/sections.ts';
import type { HelpArticleRef, HelpSection, HelpSubsection } from './model.ts';

/** What the help holds, and which of it serves a page. A page's scope names it; "all" is everything. */
export const findHelpSection = (slug: string): HelpSection | undefined =>
  sections.find((section) => section.slug === slug);

export const findHelpSubsection = (sectionSlug: string, subsectionSlug: string): HelpSubsection | undefined =>
  findHelpSection(sectionSlug)?.subsections.find(({ slug }) => slug === subsectionSlug);

/** `isClient` is null while the computer's role isn't chosen. */
export const fitsMode = ({ mode }: HelpSubsection, isClient: boolean | null): boolean =>
  !mode || isClient === null || isClient === (mode === 'client');

const serves = ({ excludeScopes = [] }: { excludeScopes?: readonly string[] }, scope: string): boolean =>
  scope === 'all' || !excludeScopes.includes(scope);

export const visibleHelpSections = (scope: string, isClient: boolean | null): HelpSection[] =>
  sections
    .filter(
      (section) =>
        scope === 'all' ||
        (serves(section, scope) && (!section.scopes.length || section.scopes.includes(scope))),
    )
    .map((section) => ({
      ...section,
      subsections: section.subsections.filter((each) => fitsMode(each, isClient) && serves(each, scope)),
    }))
    .filter(({ subsections }) => subsections.length);

/** Where the help begins for a page. */
export function defaultHelpArticle(scope: string): HelpArticleRef | null {
  const section = sections.find(({ scopes, subsections }) => scopes.includes(scope) && subsections.length);
  return section
    ? { sectionSlug: section.slug, subsectionSlug: section.subsections[0]!.slug, stepIndex: 0 }
    : null;
}

/** The section's own scope, under which its last step is remembered. */
export const scopeOfHelpSection = (slug: string): string | undefined => findHelpSection(slug)?.scopes[0];
