import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { moveFocus } from '../../ui/lists/arrow-keys.ts';
import { useBreadcrumbs } from '../../ui/pages/breadcrumbs.ts';
import classes from './settings-nav.module.css';
import { usePageGroups, useSettingsHub } from './settings-pages.ts';

/** The side list of the settings. It stays mounted from one settings page to the next. */
export function SettingsNav() {
  const { t } = useTranslation();
  const hub = useSettingsHub();
  const groups = usePageGroups(hub);
  const trail = useBreadcrumbs().map(({ path }) => path);
  // The hub itself shows the same pages as tiles.
  if (!groups.length || trail.at(-1) === hub) return null;
  return (
    <nav className={classes.nav} aria-label={t('pages.misc', 'Réglages et outils')} onKeyDown={moveFocus}>
      {groups.map(({ title: group, pages }) => (
        <div key={group?.key ?? ''}>
          {group && <p>{t(group.key, group.french)}</p>}
          <ul aria-label={group && t(group.key, group.french)}>
            {pages.map(({ path, title }) => (
              <li key={path}>
                <Link
                  to={path}
                  ref={trail.includes(path) ? reveal : undefined}
                  aria-current={trail.includes(path) ? 'page' : undefined}
                >
                  {t(title.key, title.french)}
                </Link>
              </li>
            ))}
          </ul>
        </div>
      ))}
    </nav>
  );
}

/** The list is longer than a small window. */
function reveal(link: HTMLElement | null): void {
  link?.scrollIntoView({ block: 'nearest' });
}
