import { type ReactNode, use, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Navigate, Outlet, useLocation, useMatches } from 'react-router';
import { valuesOf } from '#shared/extension-point.ts';
import type { Language } from '#shared/languages.ts';
import { dateInWords } from '../data/date-words.ts';
import { hideWarnings, notifyError } from '../data/notifications.ts';
import { useAnswer, WindowDoctor } from '../data/operations.ts';
import { setLanguage } from '../data/text.ts';
import { useUnsavedGuard } from '../ui/pages/leave-page.ts';
import { Failed } from '../ui/pages/states.tsx';
import { AppShell } from './app-shell.tsx';
import { AppShellNavbar } from './app-shell-navbar.tsx';
import { InstallationContext, usePages } from './context.ts';
import { accountOverlays, headerItems, readsAhead, startScreen, windowOverlays } from './extension-points.ts';
import { ExtensionsContext, isLazy, loadSlot, Slots } from './extensions.tsx';
import { isKeptForAnother, keepForDatabase } from './kept-for-database.ts';
import { useNotePerson } from './leave.ts';
import { type Installation, openDoctorOf, type Page } from './page.ts';
import { StartFrame } from './start-frame.tsx';

/** The root of a window: the start-up steps, then the pages in their frame. */
export function App() {
  const installation = useAnswer('get-installation', {}, { placeholderData: (before) => before });
  const isLanguageLoaded = useLanguage(installation.data?.lang);
  const page = (useMatches().at(-1)?.handle as readonly Page[] | undefined)?.at(-1);
  const ownPage = page?.isWindow && page;
  const isOthersPage = useIsOthersPage(ownerOf(installation.data), page);
  useWindowTitle(installation.data, ownPage);
  useWarningsOfAccount(installation.data?.doctor);
  useNotePerson(installation.data?.person);
  usePreload(Boolean(installation.data) && isLanguageLoaded && !ownPage, installation.data?.doctor);
  useUnsavedGuard();
  const isAnotherDatabase = useIsAnotherDatabase(installation.data);

  if (installation.error && !installation.data) {
    return (
      <StartFrame>
        <Failed error={installation.error} retry={installation.refetch} />
      </StartFrame>
    );
  }
  if (!installation.data || !isLanguageLoaded || isAnotherDatabase) return <div data-startup-loading />;
  const { doctor } = installation.data;
  if (ownPage) {
    return (
      <InstallationContext value={installation.data}>
        <WindowDoctor value={doctor ?? undefined}>
          <Outlet />
        </WindowDoctor>
      </InstallationContext>
    );
  }
  return (
    <InstallationContext value={installation.data}>
      <Slots point={windowOverlays} props={{}} />
      {doctor ? (
        <WindowDoctor key={doctor} value={doctor}>
          {isOthersPage ? startPage : account}
        </WindowDoctor>
      ) : (
        <>
          <Slots point={startScreen} props={{}} />
          <Slots point={accountOverlays} props={{}} />
        </>
      )}
    </InstallationContext>
  );
}

const framed = (page: ReactNode) => (
  <>
    <AppShell navbar={<AppShellNavbar />} head={<Slots point={headerItems} props={{}} />}>
      {page}
    </AppShell>
    <Slots point={accountOverlays} props={{}} />
  </>
);
/** Always the same elements, so that a change of page draws only the page anew, and what shows the address. */
const account = framed(<Outlet />);
const startPage = framed(<Navigate to="/" replace />);

/**
 * The open account in its database, since a doctor has another one after a change of server, and who works in it. Before
 * the first password nobody is known, and that is how the owner of each later page begins.
 */
const ownerOf = (installation?: Installation): string | null | undefined => {
  if (!installation?.doctor) return installation && null;
  const { doctor, database, user } = installation;
  return `${doctor} ${database ?? ''} ${user ? `${user.userId};` : ''}`;
};

/**
 * Whether the page belongs to somebody else: to another doctor's account, where its ids mean other patients and invoices,
 * or to the person who worked here before. A page that stays open while its owner changes belongs to the new one from
 * then on.
 */
function useIsOthersPage(own: string | null | undefined, page: Page | undefined): boolean {
  const { key, state } = useLocation();
  const place = `owner-of-page ${key}`;
  /** The page that an account shows. */
  const shown = useRef<string | null>(null);
  const owner = sessionStorage.getItem(place);
  // Every address that was typed or linked from outside has the same key.
  const isOthers = !!own && !!owner && !own.startsWith(owner) && shown.current !== key && key !== 'default';
  // While no account is open, the practice's agenda is nobody's, unless it holds what somebody took along to it.
  const isNobodys = own === null && !!page?.atStart && !state;
  useLayoutEffect(() => {
    shown.current = own && !isOthers ? key : null;
    if (shown.current && own) sessionStorage.setItem(place, own);
    else if (isNobodys) sessionStorage.removeItem(place);
  }, [key, place, own, isOthers, isNobodys]);
  return isOthers;
}

/** Whether the window is about to load anew, because the account has come to another database. */
function useIsAnotherDatabase({ doctor, database }: Partial<Installation> = {}): boolean {
  useEffect(() => {
    if (doctor && database) keepForDatabase(doctor, database);
  }, [doctor, database]);
  return !!doctor && !!database && isKeptForAnother(doctor, database);
}

/** Once the window shows something, loads the most used pages in idle time, so that they open at once. */
function usePreload(isShown: boolean, doctor: string | null | undefined): void {
  const pages = usePages();
  const extensions = use(ExtensionsContext);
  useEffect(() => {
    if (!isShown) return;
    let isOpen = true;
    const parts = pages.flatMap(({ preload = [] }) =>
      preload.flatMap((point) => valuesOf(point, extensions)),
    );
    const rest = [
      ...pages.flatMap(({ rail, preload, load }) => (rail || preload ? [load] : [])),
      ...parts.filter(isLazy).map((part) => () => loadSlot(part)),
      ...(doctor ? valuesOf(readsAhead, extensions).map((read) => () => read(doctor)) : []),
    ].values();
    const loadNext = () => {
      const next = isOpen && rest.next();
      if (next && !next.done) next.value().then(loadWhenIdle, () => {});
    };
    const loadWhenIdle = () => requestIdleCallback(loadNext);
    // Otherwise the first page with a date waits some 30 ms for the browser to load its language data.
    requestIdleCallback(() => dateInWords(new Date(), {}));
    loadWhenIdle();
    return () => {
      isOpen = false;
    };
  }, [pages, extensions, isShown, doctor]);
}

/** The pages of an account may name a text even as they go, so its warnings are hidden once they have gone. */
function useWarningsOfAccount(doctor: string | null | undefined): void {
  useEffect(() => {
    if (doctor === null) hideWarnings();
  }, [doctor]);
}

/** The title names the open account, to tell several windows apart in the taskbar. While it starts, "Vuzo…" stays. */
function useWindowTitle(installation?: Installation, ownPage?: Page): void {
  const { t } = useTranslation();
  const open = installation && openDoctorOf(installation);
  const title = ownPage
    ? `Vuzo — ${t(ownPage.title.key, ownPage.title.french)}`
    : open
      ? `${open.name} · Vuzo`
      : installation && 'Vuzo';
  useEffect(() => {
    if (title) document.title = title;
  }, [title]);
}

/** False until the first language has loaded, so that no page visibly switches its texts. */
function useLanguage(lang: Language | null | undefined): boolean {
  const [isLanguageLoaded, setLanguageLoaded] = useState(false);
  useEffect(() => {
    if (!lang) return;
    // If the translations fail to load, the texts stay French.
    void setLanguage(lang)
      .catch(notifyError)
      .then(() => setLanguageLoaded(true));
  }, [lang]);
  return isLanguageLoaded || lang === null;
}
