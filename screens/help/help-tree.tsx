/*
 * Draws the sections for the present page as groups that open and close, with their articles
 * below. The scope and the current article come from the shared `help` state, and a click on an
 * article goes back there through `help.goArticle`. Which groups are open is kept only in this
 * component and is lost when it unmounts.
 */
import { UnstyledButton } from '@mantine/core';
import { IconChevronRight } from '@tabler/icons-react';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useSlice } from '../data/observable.ts';
import { useInstallation } from '../shell/context.ts';
import { visibleHelpSections } from './documents.ts';
import classes from './help.module.css';
import { help } from './help.ts';
import type { HelpSection, HelpSubsection } from './model.ts';

/** The column with the articles for the present page. */
export function HelpTree() {
  const { t } = useTranslation();
  const { isClient } = useInstallation();
  const { scope, current } = useSlice(help, (state) => state);
  const sections = visibleHelpSections(scope, isClient);
  const [expanded, setExpanded] = useState(() => new Set(sections.map(({ slug }) => slug)));
  const column = useRef<HTMLElement>(null);
  useEffect(() => {
    // Found by its mark in the drawn list. There is none while its section is closed or outside
    // the scope, and then nothing scrolls. A change of step alone doesn't run this effect.
    const item = column.current?.querySelector('[aria-current]');
    item?.scrollIntoView({ block: 'center' });
  }, [current?.sectionSlug, current?.subsectionSlug]);

  const toggle = (slug: string) => {
    // A copy, because React skips the redraw when it gets the same Set back. `delete` answers
    // false for a slug that wasn't in it, and then the slug is added.
    const changed = new Set(expanded);
    if (!changed.delete(slug)) changed.add(slug);
    setExpanded(changed);
  };
  // Serves both levels of the list: a top article, and the articles that name it as their parent.
  const item = (section: HelpSection, { slug, title, parent }: HelpSubsection) => (
    <UnstyledButton
      key={slug}
      className={classes.item}
      data-child={Boolean(parent)}
      aria-current={
        current?.sectionSlug === section.slug && current.subsectionSlug === slug ? 'page' : undefined
      }
      onClick={() => help.goArticle(section.slug, slug)}
    >
      {t(title.key, title.french)}
    </UnstyledButton>
  );
  return (
    <nav ref={column} className={classes.tree} aria-label={t('help.tree', 'Sommaire')}>
      {!sections.length && t('help.empty', 'Il n’y a pas encore d’aide pour cette page.')}
      {sections.map((section) => {
        const { slug, title, subsections } = section;
        const isExpanded = expanded.has(slug);
        return (
          <div key={slug}>
            <UnstyledButton className={classes.group} aria-expanded={isExpanded} onClick={() => toggle(slug)}>
              <IconChevronRight size={14} className={classes.chevron} />
              {t(title.key, title.french)}
            </UnstyledButton>
            {isExpanded &&
              subsections
                .filter(({ parent }) => !parent)
                .flatMap((top) => [
                  item(section, top),
                  ...subsections
                    .filter(({ parent }) => parent === top.slug)
                    .map((each) => item(section, each)),
                ])}
          </div>
        );
      })}
    </nav>
  );
}
