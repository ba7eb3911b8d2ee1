import { lazy, Suspense, useEffect, useState } from 'react';
import { Outlet, useLocation } from 'react-router';
import type { Language } from '#shared/languages.ts';
import { DemoBadge } from '../demo/demo-badge.tsx';
import { useAnswer, WindowDoctor } from '../ui/data.ts';
import { tellFailed } from '../ui/notice.ts';
import { Failed } from '../ui/states.tsx';
import { speak } from '../ui/text.ts';
import { useUnsavedGuard } from '../ui/unsaved.ts';
import { AppShell } from './app-shell.tsx';
import { AppShellNavbar } from './app-shell-navbar.tsx';
import { InstallationContext, useInstallation, usePages } from './context.ts';
import { DoctorSelectionPage } from './doctor-selection-page.tsx';
import { IsClientPage } from './is-client-page.tsx';
import { LanguageStartPage } from './language-start-page.tsx';
import { NavbarInit } from './navbar-init.tsx';
import { type Installation, openDoctorOf } from './page.ts';
import { ServerConnectionWatchdog } from './server-connection-watchdog.tsx';
import { ServerStartFailureNotice } from './server-start-failure-notice.tsx';
import { startState } from './start.ts';
import { StartFrame } from './start-frame.tsx';

/** The choice of an account doesn't wait for the card of a patient. */
const SearchPalette = lazy(async () => ({
  default: (await import('../patients/search-palette.tsx')).SearchPalette,
}));

/** One window: what is still missing before work can begin, then the pages in their frame. */
export function App() {
  const installation = useAnswer('get-installation', {}, { placeholderData: (before) => before });
  const isSpoken = useLanguage(installation.data?.lang);
  useWindowTitle(installation.data);
  usePagesAhead();
  useUnsavedGuard();

  if (installation.error && !installation.data) {
    return (
      <StartFrame>
        <Failed error={installation.error} retry={installation.refetch} />
      </StartFrame>
    );
  }
  if (!installation.data || !isSpoken) return <div data-startup-loading />;
  const { doctor } = installation.data;
  return (
    <InstallationContext value={installation.data}>
      <ServerStartFailureNotice />
      {doctor ? (
        <WindowDoctor key={doctor} value={doctor}>
          <AppShell
            navbar={<AppShellNavbar />}
            head={
              <Suspense>
                <SearchPalette />
                {openDoctorOf(installation.data)?.isDemo && <DemoBadge />}
              </Suspense>
            }
          >
            <Outlet />
          </AppShell>
          <ServerConnectionWatchdog />
        </WindowDoctor>
      ) : (
        <>
          <FirstSteps />
          <ServerConnectionWatchdog />
        </>
      )}
    </InstallationContext>
  );
}

/** Brings the pages into the browser while nobody waits for them, so that each opens at once. */
function usePagesAhead(): void {
  const pages = usePages();
  useEffect(() => {
    let isOpen = true;
    const rest = pages.values();
    const loadNext = () => {
      const next = isOpen && rest.next();
      if (next && !next.done) next.value.load().then(loadWhenIdle, () => {});
    };
    const loadWhenIdle = () => requestIdleCallback(loadNext);
    loadWhenIdle();
    return () => {
      isOpen = false;
    };
  }, [pages]);
}

const steps = { language: LanguageStartPage, role: IsClientPage, doctor: DoctorSelectionPage, page: Outlet };

/** One question at a time; beside the choice of a doctor stand the pages of the whole practice. */
function FirstSteps() {
  const { shows, hasRail } = startState(useInstallation(), usePages(), useLocation().pathname);
  const Step = steps[shows];
  const framed = (
    <StartFrame inShell={hasRail}>
      <Step />
    </StartFrame>
  );
  return hasRail ? (
    <AppShell navbar={<NavbarInit />}>{shows === 'page' ? <Step /> : framed}</AppShell>
  ) : (
    framed
  );
}

/** Of several windows, the taskbar tells whose account each has open. */
function useWindowTitle(installation?: Installation): void {
  const open = installation && openDoctorOf(installation);
  const title = open ? `${open.name} · Vuzo` : 'Vuzo';
  useEffect(() => {
    document.title = title;
  }, [title]);
}

/** False until the texts of the first language are there, so that no page changes its words under the eyes. */
function useLanguage(lang: Language | null | undefined): boolean {
  const [isSpoken, setSpoken] = useState(false);
  useEffect(() => {
    if (!lang) return;
    // Words that didn't arrive stay French.
    void speak(lang)
      .catch(tellFailed)
      .then(() => setSpoken(true));
  }, [lang]);
  return isSpoken || lang === null;
}
