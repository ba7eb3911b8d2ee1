/*
 * Lays out the rail, the header and the main area around whatever page it is given. The caller
 * supplies the rail and the left of the header; the menus at the right and the settings navigation
 * are the same for all pages.
 */
import { AppShell as Frame, Group } from '@mantine/core';
import type { ReactNode } from 'react';
import classes from './app-shell.module.css';
import { ColorSchemeToggle } from './color-scheme-toggle.tsx';
import { headerMenus } from './extension-points.ts';
import { Slots } from './extensions.tsx';
import { LanguageMenu } from './language-menu.tsx';
import { SettingsNav } from './pages/settings-nav.tsx';

/** The frame of all pages: the rail at the left, a band above the page. */
export function AppShell(props: { navbar: ReactNode; head?: ReactNode; children: ReactNode }) {
  const { navbar, head, children } = props;
  // The alt layout runs the rail over the full height, beside the header. Breakpoint 0 keeps it 84
  // pixels wide in narrow windows too.
  return (
    <Frame layout="alt" navbar={{ width: 84, breakpoint: 0 }} header={{ height: 44 }} transitionDuration={0}>
      <Frame.Navbar>{navbar}</Frame.Navbar>
      <Frame.Header className={classes.header}>
        {head}
        <Group gap="xs" wrap="nowrap">
          <Slots point={headerMenus} props={{}} />
          <LanguageMenu />
          <ColorSchemeToggle />
        </Group>
      </Frame.Header>
      <Frame.Main className={classes.main}>
        <SettingsNav />
        <div className={classes.page}>{children}</div>
      </Frame.Main>
    </Frame>
  );
}
