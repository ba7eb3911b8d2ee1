/*
 * Shows the pages under the open hub as tiles, with one section for each group. `usePageGroups`
 * selects and groups them, as it does for the side list, so a page hidden there is missing here
 * too. The first tile takes the focus, so that the arrow keys have a place to start from.
 */
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { moveFocus } from '../../ui/lists/arrow-keys.ts';
import { useBreadcrumbs } from '../../ui/pages/breadcrumbs.ts';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Empty } from '../../ui/pages/states.tsx';
import type { Page } from '../page.ts';
import classes from './hub-page.module.css';
import { usePageGroups } from './settings-pages.ts';

/** The overview of the settings: a tile for each page under this one, which says what is found there. */
export function HubPage() {
  const { t } = useTranslation();
  const groups = usePageGroups(useBreadcrumbs().at(-1)?.path);
  // A group is made only from a page that is listed, so none is empty: this is undefined just when
  // there are no groups, and then the notice below takes the place of the tiles.
  const first = groups[0]?.pages[0];
  return (
    <SettingsPage>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: arrow keys between the links inside */}
      <div className={classes.groups} onKeyDown={moveFocus}>
        {groups.map(({ title, pages }) => (
          <Section key={title?.key ?? ''} title={title ? t(title.key, title.french) : ''} wide>
            <ul className={classes.entries}>
              {pages.map((page) => (
                <Tile key={page.path} page={page} hasFocus={page === first} />
              ))}
            </ul>
          </Section>
        ))}
      </div>
      {!first && <Empty>{t('ui.nothing', 'Rien à afficher.')}</Empty>}
    </SettingsPage>
  );
}

/**
 * Stays outside the component to keep its identity. React would call a new function at each
 * render, and the focus would jump back to the first tile.
 */
const focus = (link: HTMLElement | null) => link?.focus();

function Tile({ page, hasFocus }: { page: Page; hasFocus: boolean }) {
  const { t } = useTranslation();
  const { path, title, about, icon: Icon } = page;
  return (
    <li>
      <Link ref={hasFocus ? focus : undefined} to={path} id={`misc${path.replaceAll('/', '-')}`}>
        {Icon && <Icon size={20} stroke={1.6} />}
        <span>
          {t(title.key, title.french)}
          {about && <small>{t(about.key, about.french)}</small>}
        </span>
      </Link>
    </li>
  );
}
