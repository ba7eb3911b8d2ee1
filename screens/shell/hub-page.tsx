/*
 * Lists the pages below the open one as links, under group headings where these order something.
 * The last breadcrumb gives the path to look under, and a nested hub gives way to its own pages.
 * The path of the last clicked entry is kept in a module variable, so it outlives the component
 * and decides which link gets the focus at the next mount.
 */
import { Stack } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { moveFocus } from '../ui/arrow-keys.ts';
import { useBreadcrumbs } from '../ui/breadcrumbs.ts';
import { PageFrame } from '../ui/page-frame.tsx';
import { Section } from '../ui/section.tsx';
import { useInstallation, usePages } from './context.ts';
import classes from './hub-page.module.css';
import { isOffered, type Page } from './page.ts';

/** A page that leads to others: an entry for every page whose row stands under this one. */
export function HubPage() {
  const { t } = useTranslation();
  const installation = useInstallation();
  const pages = usePages().filter((page) => isOffered(page, installation));
  const here = useBreadcrumbs().at(-1)?.path;
  const entries = pagesUnder(here, pages);
  // Chosen once, at mount: a click changes `lastOpened` but doesn't move the focus while the list
  // still stands. A path that isn't in this list falls back to the first entry.
  const [focused] = useState(() => entries.find(({ path }) => path === lastOpened) ?? entries[0]);
  // The set compares groups by identity and keeps their first order; pages without a group share
  // `undefined`. Three entries in groups A, A, B give two sections, while A, B, C give as many
  // groups as entries and so a plain list.
  const groups = [...new Set(entries.map(({ group }) => group))];
  const list = (listed: readonly Page[]) => (
    <ul className={classes.entries}>
      {listed.map((page) => (
        <Entry key={page.path} page={page} hasFocus={page === focused} />
      ))}
    </ul>
  );
  // A heading for each entry would order nothing.
  const isShort = groups.length === 1 || groups.length === entries.length;
  return (
    <PageFrame>
      <Stack gap="xl" onKeyDown={moveFocus}>
        {isShort
          ? list(entries)
          : groups.map((group) => (
              <Section key={group?.key} title={group ? t(group.key, group.french) : ''} wide>
                {list(entries.filter((page) => page.group === group))}
              </Section>
            ))}
      </Stack>
    </PageFrame>
  );
}

/**
 * A nested hub is replaced in place by the pages under it, at any depth, and vanishes if it has
 * none. The `under` links of hubs must not form a circle, or this never ends.
 */
const pagesUnder = (path: string | undefined, pages: readonly Page[]): Page[] =>
  pages
    .filter(({ under }) => under === path)
    .flatMap((page) => (page.isHub ? pagesUnder(page.path, pages) : page));

/** The arrow keys begin at the entry from which one comes back, or at the first. */
let lastOpened = '';
/**
 * One constant function, because React calls a ref again whenever its identity changes: written
 * inline, it would take the focus back at each render.
 */
const focus = (link: HTMLElement | null) => link?.focus();

function Entry({ page, hasFocus }: { page: Page; hasFocus: boolean }) {
  const { t } = useTranslation();
  const { path, title, about, icon: Icon } = page;
  return (
    <li>
      <Link
        ref={hasFocus ? focus : undefined}
        to={path}
        id={`misc${path.replaceAll('/', '-')}`}
        onClick={() => {
          lastOpened = path;
        }}
      >
        {Icon && <Icon size={20} stroke={1.6} />}
        <span>
          {t(title.key, title.french)}
          {about && <small>{t(about.key, about.french)}</small>}
        </span>
      </Link>
    </li>
  );
}
