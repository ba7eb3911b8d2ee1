import { type ExtensionPoint, valuesOf } from '#shared/extension-point.ts';
import type { Text } from '../data/text.ts';
import type { Extension } from './extensions.tsx';
import type { Installation, Page } from './page.ts';

/** A feature's manifest. It is loaded at start-up, so it imports its components lazily. */
export interface Feature<Code extends string = never> {
  pages?: readonly PageDefinition[];
  /** The text for each refusal code. */
  refusals?: Record<Code, Text>;
  /** What the feature adds to the extension points of the shell and of earlier features. */
  extensions?: readonly Extension[];
}

interface PageDefinition extends Omit<Page, 'shownTo'> {
  /** Who gets a link to the page; everybody by default. `hasPage` tells whether another page exists. */
  shownTo?: (installation: Installation, hasPage: (path: string) => boolean) => boolean;
  /** The position on the rail and on hubs, lowest first. Pages without one come last, in list order. */
  order?: number;
  /** The page exists only once a feature adds something to this extension point. */
  configures?: ExtensionPoint<unknown>;
}

/** Checks a manifest, and keeps the codes of its refusal texts in its type. */
export const defineFeature = <Code extends string = never>(feature: Feature<Code>): Feature<Code> => feature;

const LAST = Number.MAX_SAFE_INTEGER;

/** The pages of all features, in the order of the rail and the hubs. */
export function pagesOf(features: readonly Feature[]): Page[] {
  const extensions = features.flatMap((feature) => feature.extensions ?? []);
  const definitions = features
    .flatMap(({ pages = [] }) => pages)
    .filter(({ configures }) => !configures || valuesOf(configures, extensions).length > 0);
  const hasPage = (path: string) => definitions.some((page) => page.path === path);
  return definitions
    .sort((a, b) => (a.order ?? LAST) - (b.order ?? LAST))
    .map(({ shownTo, ...page }) => ({
      ...page,
      shownTo: (installation) => shownTo?.(installation, hasPage) ?? true,
    }));
}

export const refusalsOf = (features: readonly Feature[]): Record<string, Text> =>
  Object.assign({}, ...features.map(({ refusals }) => refusals));
