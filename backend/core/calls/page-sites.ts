import type { Site, SiteOptions } from '#desktop/desktop.ts';
import { announce } from '../events.ts';
import { callingWindow, desktop } from '../processes/desktop.ts';
import { refuse } from '../refusal.ts';

interface PageSite {
  site: Promise<Site>;
  /** The browser's reason, if the last page couldn't be loaded. */
  failure: string | null;
}

/** By window and name. */
const pageSites = new Map<string, PageSite>();
const keyOf = (window: string | null, name: string) => `${window} ${name}`;

/**
 * Opens a website that belongs to a page of this window, or brings it to the front. It closes with the page, which
 * shows `PageSite` with the same name, and with the window.
 */
export async function openPageSite(
  window: string | null,
  name: string,
  options: () => SiteOptions | Promise<SiteOptions>,
): Promise<Site> {
  const key = keyOf(window, name);
  const running = pageSites.get(key);
  if (running) {
    const site = await running.site;
    await site.show();
    return site;
  }
  if (!callingWindow({ window })) refuse('site_needs_window');
  const tell = () => announce('page-sites', null, { name });
  const opened: PageSite = { failure: null, site: open() };
  pageSites.set(key, opened);
  const forget = () => {
    if (pageSites.get(key) === opened) pageSites.delete(key);
    tell();
  };

  async function open(): Promise<Site> {
    const wanted = await options();
    return desktop().sites.open({
      ...wanted,
      onPage(site, address) {
        if (opened.failure) {
          opened.failure = null;
          tell();
        }
        return wanted.onPage?.(site, address);
      },
      onFailed(reason) {
        opened.failure = reason;
        tell();
        wanted.onFailed?.(reason);
      },
    });
  }
  try {
    const site = await opened.site;
    site.onClosed(forget);
    tell();
    return site;
  } catch (error) {
    forget();
    throw error;
  }
}

export const pageSite = async (window: string | null, name: string): Promise<Site | undefined> =>
  pageSites.get(keyOf(window, name))?.site;

export async function closePageSite(window: string | null, name: string): Promise<void> {
  const key = keyOf(window, name);
  const opened = pageSites.get(key);
  // The page may come back before the website's window has closed, and then opens another one.
  pageSites.delete(key);
  // One that couldn't be opened has nothing to close.
  await opened?.site.then((site) => site.close()).catch(() => {});
}

export function closePageSitesOf(window: string): void {
  for (const key of pageSites.keys()) {
    const [owner, name] = key.split(' ') as [string, string];
    if (owner === window) void closePageSite(window, name);
  }
}

export async function pageSiteState(window: string | null, name: string) {
  const opened = pageSites.get(keyOf(window, name));
  if (!opened) return { isOpen: false, failure: null };
  const isOpen = await opened.site.then(
    () => true,
    () => false,
  );
  return { isOpen, failure: opened.failure };
}
