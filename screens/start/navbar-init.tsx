/*
 * Builds the rail for the time before an account is open: the list of accounts first, then the
 * pages that may be used without one, with the update slot and the installed version below.
 */
import { IconUsers } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { useInstallation, usePages } from '../shell/context.ts';
import { SlotContent } from '../shell/extensions.tsx';
import { isOffered } from '../shell/page.ts';
import { Rail } from '../shell/rail.tsx';

/**
 * No translation function exists outside a component, so the title is kept as a text to be
 * translated later.
 */
const doctors = { path: '/', title: text('navbarInit.doctors', 'Comptes'), icon: IconUsers };

/**
 * Loaded on demand, like the version below.
 */
const updateSlot = {
  load: async () => (await import('../updates/navbar-update-slot.tsx')).NavbarUpdateSlot,
};
const installedVersion = { load: async () => (await import('../updates/release-notes.tsx')).NavbarVersion };

/** The rail while no doctor's account is open: the pages of the whole practice. */
export function NavbarInit() {
  const installation = useInstallation();
  // A page needs a place in the rail, a use at the start and an installation that offers it;
  // failing one of these, it is left out.
  const pages = usePages().filter((page) => page.rail && page.atStart && isOffered(page, installation));
  return (
    <Rail
      pages={[doctors, ...pages]}
      bottom={<SlotContent slot={updateSlot} props={{ isDoctorListOpen: true }} />}
      foot={<SlotContent slot={installedVersion} props={{}} />}
    />
  );
}
