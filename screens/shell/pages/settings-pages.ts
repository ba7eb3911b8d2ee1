import type { Text } from '../../data/text.ts';
import { useBreadcrumbs } from '../../ui/pages/breadcrumbs.ts';
import { useInstallation, usePages } from '../context.ts';
import { canAccess, isOffered, type Page } from '../page.ts';

export interface PageGroup {
  title?: Text;
  pages: Page[];
}

/** The pages under a hub that this user may open, by group. The pages of a nested hub are listed in its place. */
export function usePageGroups(hub: string | undefined): PageGroup[] {
  const installation = useInstallation();
  // The pages never change, so neither does the order of these hooks.
  const pages = usePages().map((page) => ({ page, isListed: useIsListed(page) }));
  const allowed = pages
    .filter(
      ({ page, isListed }) =>
        isListed &&
        isOffered(page, installation) &&
        canAccess(page, installation) &&
        (installation.doctor || page.atStart),
    )
    .map(({ page }) => page);
  const under = (path: string): Page[] =>
    allowed.filter((page) => page.under === path).flatMap((page) => (page.isHub ? under(page.path) : page));
  const listed = hub ? under(hub) : [];
  return [...new Set(listed.map(({ group }) => group))].map((title) => ({
    title,
    pages: listed.filter(({ group }) => group === title),
  }));
}

/** The topmost hub above the open page, if it is a settings page. */
export function useSettingsHub(): string | undefined {
  const [top] = useBreadcrumbs();
  return top?.isHub && top.path;
}

const useIsListed = (page: Page): boolean => page.useIsListed?.() ?? true;
