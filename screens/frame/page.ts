import type { Icon } from '@tabler/icons-react';
import type { ComponentType, PropsWithChildren } from 'react';
import type { Permission } from '#shared/permissions.ts';
import type { AnswerOf } from '../ui/data.ts';
import type { Text } from '../ui/text.ts';

export type Installation = AnswerOf<'get-installation'>;

/**
 * A row of the list of pages (screens/pages.ts). Router, rail, hubs and breadcrumbs are drawn from it, so a
 * page without a row has no link anywhere.
 */
export interface Page {
  path: string;
  title: Text;
  /** `async () => (await import('./patients/search.tsx')).PatientSearchPage`: loaded when first opened. */
  load: () => Promise<ComponentType>;
  icon?: Icon;
  /** A place on the rail, in the order of the list. */
  rail?: RailEntry;
  /** The path of the hub that shows a tile for this page. */
  hub?: string;
  /** Without this right the page has no link, and tells so when opened by its address. */
  needs?: Permission;
  /** For whom the page has a link; for everybody when not said. */
  shownTo?: (installation: Installation) => boolean;
  /** What stands around the page and may hold it back, such as agreements to be signed first. */
  gate?: () => Promise<ComponentType<PropsWithChildren>>;
  /** Opens before a doctor is chosen. With a sentence, the choice of a doctor leads to it by that. */
  atStart?: { offer?: Text; onlyWithoutDoctor?: boolean };
}

export interface RailEntry {
  /** A shorter word than the title, under the icon. */
  label?: Text;
  end?: 'bottom';
  /** A hook: the number of the red badge. */
  useCount?: () => number;
  /** A hook: where the entry leads, when not always to its page. */
  useTarget?: () => string;
}

export function isOffered(page: Page, installation: Installation): boolean {
  return page.shownTo?.(installation) ?? true;
}
