/*
 * Draws the navigation rail from the pages that have a rail entry and are offered in this
 * installation. The entries fall into two lists, upper and bottom, and the doctor's avatar leads
 * one of them, depending on the look saved for the account. Until that look has arrived, the rail
 * shows its entries without avatar or own colours.
 */
import { Indicator } from '@mantine/core';
import type { CSSProperties } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { useAnswer } from '../ui/data.ts';
import { useTrail } from '../ui/trail.ts';
import classes from './app-shell-navbar.module.css';
import { useInstallation, usePages } from './context.ts';
import { DoctorAvatar } from './doctor-avatar.tsx';
import { isOffered, type Page, type RailEntry } from './page.ts';

/** The rail: one entry for each main area, drawn from the list of pages. */
export function AppShellNavbar() {
  const { t } = useTranslation();
  const installation = useInstallation();
  const { data: look } = useAnswer('get-navbar-personalization', {});
  const pages = usePages().filter((page) => page.rail && isOffered(page, installation));
  // Called with undefined it gives the pages whose rail entry names no end, which make up the
  // upper list.
  const entries = (end: RailEntry['end']) =>
    pages
      .filter(({ rail }) => rail?.end === end)
      .map((page) => (
        <li key={page.path}>
          <Entry page={page} rail={page.rail!} />
        </li>
      ));
  const avatar = look && (
    <li>
      <DoctorAvatar look={look} />
    </li>
  );
  // The text and active colours count only together with a background: an icon colour saved
  // without navbarBg is ignored. Undefined properties are left out of the style, so the style
  // sheet decides.
  const colors = {
    '--rail-ground': look?.navbarBg || undefined,
    '--rail-text': (look?.navbarBg && look.navbarIconColor) || undefined,
    '--rail-active-ground': (look?.navbarBg && look.navbarActiveBg) || undefined,
  } as CSSProperties;
  return (
    <nav className={classes.rail} style={colors} aria-label={t('rail.label', 'Navigation')}>
      <ul>
        {look?.avatarPosition === 'top' && avatar}
        {entries(undefined)}
      </ul>
      <ul>
        {look?.avatarPosition === 'bottom' && avatar}
        {entries('bottom')}
      </ul>
    </nav>
  );
}

const noCount = () => 0;

function Entry({ page, rail }: { page: Page; rail: RailEntry }) {
  const { t } = useTranslation();
  // useCount and useTarget are hooks taken from the page's entry. The defaults let both be called
  // on every render, so a page must not swap them for others with different hooks inside.
  const { useCount = noCount, useTarget = () => page.path, label = page.title } = rail;
  const count = useCount();
  const isHere = useTrail().some(({ path }) => path === page.path);
  return (
    <Link to={useTarget()} className={classes.entry} aria-current={isHere ? 'page' : undefined}>
      <Indicator label={count} disabled={count === 0} color="red" size={16} offset={2}>
        {page.icon && <page.icon size={22} stroke={1.6} />}
      </Indicator>
      <span>{t(label.key, label.french)}</span>
    </Link>
  );
}
