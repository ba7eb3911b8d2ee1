/*
 * Lists help articles as cards, either those for the present page or those that a search found.
 * Both lists take their state from the shared `help` object, leave out articles meant for other
 * computers, and draw their entries with the same `Card`. A click hands the article's slugs to
 * `help.goArticle`, which changes the shared state; no state is kept here.
 */
import { Badge, Stack, Text, Title, UnstyledButton } from '@mantine/core';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { useSlice } from '../data/observable.ts';
import { colon } from '../data/text.ts';
import { useInstallation } from '../shell/context.ts';
import { Empty } from '../ui/pages/states.tsx';
import { fitsMode, visibleHelpSections } from './documents.ts';
import classes from './help.module.css';
import { help } from './help.ts';
import { HelpText } from './help-text.tsx';
import type { HelpSection, HelpSubsection } from './model.ts';
import { searchHelp } from './search.ts';

/** The articles for the present page. */
export function HelpIndex() {
  const { t } = useTranslation();
  const { isClient } = useInstallation();
  const sections = visibleHelpSections(
    useSlice(help, (state) => state.scope),
    isClient,
  );
  if (!sections.length)
    return <Empty>{t('help.empty', 'Il n’y a pas encore d’aide pour cette page.')}</Empty>;
  return (
    <Stack gap="xl">
      {sections.map((section) => (
        <Stack key={section.slug} gap="sm">
          <Title order={2}>{t(section.title.key, section.title.french)}</Title>
          <Cards section={section} />
        </Stack>
      ))}
    </Stack>
  );
}

/**
 * Calls itself for each article with that article's slug as the new parent, and ends where no
 * article names the slug as its parent. The first call has no parent and so takes the top
 * articles. A level sits inside the Stack of the one above, so the margins add up: 0rem at depth
 * 0, 1.5rem at depth 1, 3rem in all at depth 2.
 */
function Cards({ section, parent, depth = 0 }: { section: HelpSection; parent?: string; depth?: number }) {
  const { t } = useTranslation();
  return section.subsections
    .filter((each) => each.parent === parent)
    .map((subsection) => (
      <Stack key={subsection.slug} gap="sm" style={{ marginInlineStart: `${depth && 1.5}rem` }}>
        <Card
          title={t(subsection.title.key, subsection.title.french)}
          badge={t('help.steps', {
            count: subsection.steps.length,
            defaultValue_one: '{{count}} étape',
            defaultValue_other: '{{count}} étapes',
          })}
          onClick={() => help.goArticle(section.slug, subsection.slug)}
        >
          <Lead of={subsection} />
        </Card>
        <Cards section={section} parent={subsection.slug} depth={depth + 1} />
      </Stack>
    ));
}

/**
 * Covers the articles of every page, not only those of the present scope; just the computer's role
 * narrows the hits.
 */
export function HelpSearchResults() {
  const { t, i18n } = useTranslation();
  const { isClient } = useInstallation();
  const query = useSlice(help, (state) => state.searchQuery).trim();
  // The language is also the key of the search's index, so it must be the one in which `t`
  // answers.
  const found = searchHelp(query, ({ key, french }) => t(key, french), i18n.language).filter(
    ({ subsection }) => fitsMode(subsection, isClient),
  );
  // A hit in an article's everyday words also comes as `lead`; those words aren't shown, so the
  // card then has the lead as its text.
  const fields = {
    title: t('help.foundInTitle', 'titre'),
    lead: t('help.foundInLead', 'résumé'),
    body: t('help.foundInBody', 'texte'),
  };
  if (!found.length)
    return (
      <Empty>
        {t('help.searchNoResults', 'Rien trouvé')}
        <br />
        {t('help.searchTryDifferent', 'Essayez un autre mot, ou moins de lettres.')}
      </Empty>
    );
  // Slugs such as "find" occur in several sections, so the key needs both slugs. The snippet may
  // be filled for a title hit too, hence the check of the field before it replaces the lead.
  return (
    <Stack gap="sm">
      <Text c="dimmed" role="status">
        {t('help.searchHits', 'Trouvé')}
        {colon()} {found.length}
      </Text>
      {found.map(({ section, subsection, matchedField, bodySnippet, stepIndex }) => (
        <Card
          key={`${section.slug}/${subsection.slug}`}
          above={t(section.title.key, section.title.french)}
          title={t(subsection.title.key, subsection.title.french)}
          badge={fields[matchedField]}
          onClick={() => help.goArticle(section.slug, subsection.slug, stepIndex)}
        >
          {matchedField === 'body' && bodySnippet ? `…${bodySnippet}…` : <Lead of={subsection} />}
        </Card>
      ))}
    </Stack>
  );
}

interface CardProps {
  /**
   * The section's title, for search results, where no heading above the cards names it.
   */
  above?: string;
  title: string;
  badge: string;
  onClick(): void;
  children: ReactNode;
}

/** The title is the button, and covers the card: its text may hold links of its own. */
function Card({ above, title, badge, onClick, children }: CardProps) {
  return (
    <div className={classes.card}>
      {above && (
        <Text size="xs" c="dimmed">
          {above}
        </Text>
      )}
      <div className={classes.cardHead}>
        <UnstyledButton className={classes.cardButton} onClick={onClick}>
          {title}
        </UnstyledButton>
        <Badge>{badge}</Badge>
      </div>
      <Text component="div" lineClamp={2} c="dimmed">
        {children}
      </Text>
    </div>
  );
}

const Lead = ({ of: { lead } }: { of: HelpSubsection }) => lead && <HelpText text={lead} />;
