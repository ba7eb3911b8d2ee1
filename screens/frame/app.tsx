import { useEffect, useState } from 'react';
import { Outlet, useLocation } from 'react-router';
import type { Language } from '#shared/languages.ts';
import { useAnswer, WindowDoctor } from '../ui/data.ts';
import { Failed } from '../ui/states.tsx';
import { speak } from '../ui/text.ts';
import { AppShell } from './app-shell.tsx';
import { InstallationContext, usePages } from './context.ts';
import { DoctorSelectionPage } from './doctor-selection-page.tsx';
import { IsClientPage } from './is-client-page.tsx';
import { LanguageStartPage } from './language-start-page.tsx';
import { ServerConnectionWatchdog } from './server-connection-watchdog.tsx';
import { showsPage, startStage } from './start.ts';
import { StartFrame } from './start-frame.tsx';

const startPages = { language: LanguageStartPage, role: IsClientPage, doctor: DoctorSelectionPage };

/** One window: what is still missing before work can begin, then the pages in their frame. */
export function App() {
  const installation = useAnswer('get-installation', {}, { placeholderData: (before) => before });
  const { pathname } = useLocation();
  const page = usePages().find(({ path }) => path === pathname);
  const isSpoken = useLanguage(installation.data?.lang);

  if (installation.error && !installation.data) {
    return (
      <StartFrame>
        <Failed error={installation.error} retry={installation.refetch} />
      </StartFrame>
    );
  }
  if (!installation.data || !isSpoken) return <div data-startup-loading />;
  const stage = startStage(installation.data);
  const Start = stage === 'ready' || showsPage(stage, page) ? null : startPages[stage];
  return (
    <InstallationContext value={installation.data}>
      {stage === 'ready' ? (
        <WindowDoctor key={installation.data.doctor} value={installation.data.doctor ?? undefined}>
          <AppShell>
            <Outlet />
          </AppShell>
          <ServerConnectionWatchdog />
        </WindowDoctor>
      ) : (
        <StartFrame>{Start ? <Start /> : <Outlet />}</StartFrame>
      )}
    </InstallationContext>
  );
}

/** False until the texts of the first language are there, so that no page changes its words under the eyes. */
function useLanguage(lang: Language | null | undefined): boolean {
  const [isSpoken, setSpoken] = useState(false);
  useEffect(() => {
    if (lang) void speak(lang).then(() => setSpoken(true));
  }, [lang]);
  return isSpoken || lang === null;
}
