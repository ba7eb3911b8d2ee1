/*
 * Decides what the window shows before an account is open. startState works out the step and the
 * frame from the installation, the pages and the path, so a change in any of these can lead to
 * another step without a navigation.
 */
import { Outlet, useLocation } from 'react-router';
import { AppShell } from '../shell/app-shell.tsx';
import { useInstallation, usePages } from '../shell/context.ts';
import { StartFrame } from '../shell/start-frame.tsx';
import { SignInGate } from '../users/sign-in-gate.tsx';
import { DoctorSelectionPage } from './doctor-selection-page.tsx';
import { DutyPage } from './duty-page.tsx';
import { IsClientPage } from './is-client-page.tsx';
import { LanguageStartPage } from './language-start-page.tsx';
import { NavbarInit } from './navbar-init.tsx';
import { startState } from './start-state.ts';

/**
 * The keys are the values that shows can take. For a page the step is the router's outlet.
 */
const steps = {
  language: LanguageStartPage,
  role: IsClientPage,
  duty: DutyPage,
  doctor: DoctorSelectionPage,
  page: Outlet,
};

/** One question at a time; beside the choice of a doctor stand the pages of the whole practice. */
export function FirstSteps() {
  const { shows, hasRail, hasData, isWide } = startState(
    useInstallation(),
    usePages(),
    useLocation().pathname,
  );
  const Step = steps[shows];
  // Where the installation has data, the user passes the sign-in gate before the page.
  const page = hasData ? (
    <SignInGate>
      <Outlet />
    </SignInGate>
  ) : (
    <Outlet />
  );
  const framed = (
    <StartFrame inShell={hasRail} isWide={isWide}>
      <Step />
    </StartFrame>
  );
  // Beside the rail a page fills the shell without the start frame; the questions keep it.
  return hasRail ? <AppShell navbar={<NavbarInit />}>{shows === 'page' ? page : framed}</AppShell> : framed;
}
