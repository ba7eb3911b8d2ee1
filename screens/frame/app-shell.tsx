import { AppShell as Frame } from '@mantine/core';
import type { ReactNode } from 'react';
import { AppShellNavbar } from './app-shell-navbar.tsx';

/** The frame of all pages once a doctor's account is open: the rail at the left, the page beside it. */
export function AppShell({ children }: { children: ReactNode }) {
  return (
    <Frame layout="alt" navbar={{ width: 'var(--rail-width)', breakpoint: 0 }} transitionDuration={0}>
      <Frame.Navbar>
        <AppShellNavbar />
      </Frame.Navbar>
      <Frame.Main h="100dvh">{children}</Frame.Main>
    </Frame>
  );
}
