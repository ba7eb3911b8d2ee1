import { Indicator } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { NavLink } from 'react-router';
import classes from './app-shell-navbar.module.css';
import { useInstallation, usePages } from './context.ts';
import { isOffered, type Page, type RailEntry } from './page.ts';

/** The rail: one entry for each main area, drawn from the list of pages. */
export function AppShellNavbar() {
  const { t } = useTranslation();
  const installation = useInstallation();
  const pages = usePages().filter((page) => page.rail && isOffered(page, installation));
  const ends = [
    pages.filter(({ rail }) => rail?.end !== 'bottom'),
    pages.filter(({ rail }) => rail?.end === 'bottom'),
  ];
  return (
    <nav className={classes.rail} aria-label={t('rail.label', 'Navigation')}>
      {ends.map((entries, index) => (
        <ul key={index === 0 ? 'top' : 'bottom'}>
          {entries.map((page) => (
            <li key={page.path}>
              <Entry page={page} rail={page.rail!} />
            </li>
          ))}
        </ul>
      ))}
    </nav>
  );
}

const noCount = () => 0;

function Entry({ page, rail }: { page: Page; rail: RailEntry }) {
  const { t } = useTranslation();
  const { useCount = noCount, useTarget = () => page.path, label = page.title } = rail;
  const count = useCount();
  const target = useTarget();
  return (
    <NavLink to={target} className={classes.entry}>
      <Indicator label={count} disabled={count === 0} color="red" size={16} offset={2}>
        {page.icon && <page.icon size={22} stroke={1.6} />}
      </Indicator>
      <span>{t(label.key, label.french)}</span>
    </NavLink>
  );
}
