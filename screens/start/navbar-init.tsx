import { IconUsers } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { useInstallation, usePages } from '../shell/context.ts';
import { isOffered } from '../shell/page.ts';
import { Rail } from '../shell/rail.tsx';

const doctors = { path: '/', title: text('navbarInit.doctors', 'Comptes'), icon: IconUsers };

/** The rail while no doctor's account is open: the pages of the whole practice. */
export function NavbarInit() {
  const installation = useInstallation();
  const pages = usePages().filter((page) => page.rail && page.atStart && isOffered(page, installation));
  return <Rail pages={[doctors, ...pages]} />;
}
