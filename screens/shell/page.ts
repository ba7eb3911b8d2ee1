import type { Icon } from '@tabler/icons-react';
import type { ComponentType, PropsWithChildren } from 'react';
import type { ExtensionPoint } from '#shared/extension-point.ts';
import { decidePermission, type Permission } from '#shared/permissions.ts';
import type { AnswerOf } from '../data/operations.ts';
import type { Text } from '../data/text.ts';

export type Installation = AnswerOf<'get-installation'>;

/**
 * A page of a feature's manifest. Router, rail, hubs and breadcrumbs are drawn from it, so a
 * page that no manifest lists has no link anywhere.
 */
export interface Page {
  path: string;
  title: Text;
  /** `async () => (await import('./patients/search.tsx')).PatientSearchPage`: loaded when first opened. */
  load: () => Promise<ComponentType>;
  /**
   * Loaded ahead of its first use, like the pages of the rail, with all that was added to these extension points. Only
   * for a page that is opened all day.
   */
  preload?: readonly ExtensionPoint<never>[];
  icon?: Icon;
  /** In the settings: the heading above its entry (one of `hubGroups`), and the sentence on its tile. */
  group?: Text;
  about?: Text;
  /** A place on the rail. */
  rail?: RailEntry;
  /** The path of the parent page, for the breadcrumbs. Pages under "/misc" are listed in the settings. */
  under?: string;
  /** Only lists the pages under it. They get the side list; a hub above lists them in its place. */
  isHub?: true;
  /** Without this right the page only says that it isn't open to this person. */
  needs?: Permission;
  /** Who gets a link to the page; everybody by default. */
  shownTo?: (installation: Installation) => boolean;
  /** A hook: false takes the page out of the settings list, for what only some doctors need. */
  useIsListed?: () => boolean;
  /** The page fills a window of its own, without the rail, the header and what lies over other pages. */
  isWindow?: true;
  /** A wrapper that can hold the page back, such as agreements to be signed first. */
  gate?: () => Promise<ComponentType<PropsWithChildren>>;
  /**
   * The page opens before a doctor is chosen. With an `offer`, the choice of a doctor links to it with that sentence.
   */
  atStart?: {
    offer?: Text;
    /** It shows the doctors' data, so it asks for a password first while nobody is signed in. */
    hasData?: true;
    /** It sets something for all doctors, so that any one's database will do. */
    isShared?: true;
    onlyWithoutDoctor?: boolean;
    /** Stands where the first questions do, with no rail that leads away from it. "wide" takes more of the window. */
    isAlone?: true | 'wide';
  };
}

export interface RailEntry {
  /** The word under the icon, when not the title. */
  label?: Text;
  /** The element id, by which help and support point at the entry. */
  id?: string;
  end?: 'bottom';
  /** The key that leads here: "F2". A button of the open page takes it over by its `aria-keyshortcuts`. */
  hotkey?: string;
  /** For a page of the whole practice, which opens while no doctor's account is. */
  onlyAtStart?: true;
  /** A hook: the number of the red badge. */
  useCount?: () => number;
  /** A hook: false hides the entry. Its hotkey still works. */
  useIsShown?: () => boolean;
  /** A hook: where the entry leads, when not always to its page. */
  useTarget?: () => string;
  /** A hook: what the entry opens over the current page, when it doesn't lead to its own. */
  useDialog?: () => (() => void) | undefined;
  /** A hook: true marks the entry as the current one on another page, too. */
  useIsHere?: () => boolean;
}

/** The doctor whose account the window has open. */
export const openDoctorOf = ({ doctor, doctors }: Installation) =>
  doctors.find(({ codePrestataire }) => codePrestataire === doctor);

export function isOffered(page: Page, installation: Installation): boolean {
  return page.shownTo?.(installation) ?? true;
}

/** Whether the practice's data are on this computer. Its server may run as a service, beside the window. */
export const holdsData = ({ isClient, isServiceClient }: Installation): boolean =>
  !isClient || isServiceClient;

/** A practice that keeps one database doesn't guard its settings. */
export function canAccess(page: Pick<Page, 'needs'>, { isMulti, user }: Installation): boolean {
  return (page.needs === 'settings.access' && !isMulti) || decidePermission(page.needs, user);
}

/** The pages above a page, then itself. */
export function breadcrumbsOf(page: Page, pages: readonly Page[]): Page[] {
  const above = pages.find(({ path }) => path === page.under);
  return above ? [...breadcrumbsOf(above, pages), page] : [page];
}
