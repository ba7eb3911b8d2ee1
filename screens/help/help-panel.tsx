/*
 * Shows the help over the page and steers it by keys, mouse and navigation. The outer component
 * watches for navigation that carries an article, while the panel itself exists only as long as
 * `isOpen` is true. What the panel shows follows from the shared state: the article view goes
 * first, then a search that isn't blank, and otherwise the index. The handlers keep nothing here
 * but call `help`, whose update draws the panel anew.
 */
import { ActionIcon, CloseButton, Group, Paper, TextInput } from '@mantine/core';
import { IconLayoutSidebarLeftCollapse, IconLayoutSidebarLeftExpand, IconSearch } from '@tabler/icons-react';
import { useEffect, useEffectEvent, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation } from 'react-router';
import { useSlice } from '../data/observable.ts';
import { HelpArticle } from './article.tsx';
import { findHelpSubsection } from './documents.ts';
import classes from './help.module.css';
import { help } from './help.ts';
import { HelpIndex, HelpSearchResults } from './help-index.tsx';
import { HelpTree } from './help-tree.tsx';
import type { HelpArticleRef } from './model.ts';

/** The help over the right half of the window: the articles of the present page, a search, or one article. */
export function HelpPanel() {
  // Runs before `isOpen` is looked at, as it can open a closed panel.
  useHelpArticleFromNavigation();
  return useSlice(help, (state) => state.isOpen) && <OpenPanel />;
}

/**
 * Mounted afresh at each opening, so the focus effect runs anew and the window's listeners go away
 * on closing.
 */
function OpenPanel() {
  const { t } = useTranslation();
  const { view, treeCollapsed, searchQuery } = useSlice(help, (state) => state);
  const panel = useRef<HTMLDivElement>(null);
  const search = useRef<HTMLInputElement>(null);
  // If it opens by itself, the page keeps the focus.
  useEffect(() => {
    if (document.activeElement?.matches('[data-help-button]')) search.current?.focus();
  }, []);
  useClosing(panel);
  const collapse = t('help.collapseTree', 'Masquer le sommaire');
  const expand = t('help.expandTree', 'Afficher le sommaire');
  return (
    <Paper
      ref={panel}
      component="aside"
      className={classes.panel}
      radius={0}
      shadow="md"
      aria-label={t('help.button', 'Aide')}
    >
      <Group gap="sm" p="sm" wrap="nowrap" className={classes.head}>
        {!treeCollapsed && (
          <ActionIcon aria-label={collapse} title={collapse} onClick={() => help.setTreeCollapsed(true)}>
            <IconLayoutSidebarLeftCollapse size={18} />
          </ActionIcon>
        )}
        <TextInput
          flex={1}
          ref={search}
          spellCheck={false}
          leftSection={<IconSearch size={16} />}
          placeholder={t('help.search', 'Chercher dans l’aide')}
          aria-label={t('help.search', 'Chercher dans l’aide')}
          value={searchQuery}
          onChange={({ currentTarget }) => help.setSearchQuery(currentTarget.value)}
          rightSection={
            searchQuery && (
              <CloseButton
                size="sm"
                aria-label={t('help.searchClear', 'Effacer la recherche')}
                onClick={() => help.setSearchQuery('')}
              />
            )
          }
        />
        <CloseButton aria-label={t('help.close', 'Fermer')} onClick={() => help.close()} />
      </Group>
      <div className={classes.columns}>
        {!treeCollapsed && <HelpTree />}
        {treeCollapsed && view === 'article' && (
          <div className={classes.strip}>
            <ActionIcon aria-label={expand} title={expand} onClick={() => help.setTreeCollapsed(false)}>
              <IconLayoutSidebarLeftExpand size={18} />
            </ActionIcon>
          </div>
        )}
        <div className={classes.main}>
          {view === 'article' ? <HelpArticle /> : searchQuery.trim() ? <HelpSearchResults /> : <HelpIndex />}
        </div>
      </div>
    </Paper>
  );
}

/** Escape and a click beside the panel close it. The arrow keys turn an article's pages. */
function useClosing(panel: React.RefObject<HTMLElement | null>): void {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    // Read straight from the store, not from a render, so two quick presses count from the step
    // that the first has set.
    const { view, current } = help.state;
    // A dialog covers the help, and takes its keys.
    if ((event.target as Element).closest?.('[role=dialog]')) return;
    if (event.key === 'Escape') {
      // Caught at the window, the key doesn't reach the page, where it might close something else
      // as well.
      event.stopPropagation();
      return help.close();
    }
    const direction = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    const isTyping = (event.target as Element).closest?.('input, textarea, select, [contenteditable=true]');
    if (!direction || isTyping || view !== 'article' || !current) return;
    const steps = findHelpSubsection(current.sectionSlug, current.subsectionSlug)?.steps.length ?? 0;
    // The remembered step may lie past the end of an article. With 4 steps and step index 7, the
    // left arrow gives min(7, 3) - 1 = 2, and the right one gives 4, which is refused. An article
    // that isn't found counts 0 steps, and then either arrow is refused.
    const next = Math.min(current.stepIndex, steps - 1) + direction;
    if (next < 0 || next >= steps) return;
    help.setStep(next);
    // Only a turned page takes the key; at the first or last step the arrow keeps its usual
    // effect.
    event.preventDefault();
  });
  const onMouseDown = useEffectEvent(({ target }: MouseEvent) => {
    // Buttons marked `data-help-button` count as inside: one that toggles the help would otherwise
    // see it closed on mousedown and open it again on click.
    const isInside =
      panel.current?.contains(target as Node) || (target as Element).closest('[data-help-button]');
    if (!isInside) help.close();
  });
  useEffect(() => {
    // One abort removes both listeners. Capturing lets them act before the handlers of the
    // elements below, which could otherwise stop the event or remove its target.
    const stopped = new AbortController();
    const options = { capture: true, signal: stopped.signal };
    window.addEventListener('keydown', (event) => onKeyDown(event), options);
    window.addEventListener('mousedown', (event) => onMouseDown(event), options);
    return () => stopped.abort();
  }, []);
}

/** A page, or the messaging service, may lead to an article. */
function useHelpArticleFromNavigation(): void {
  const { key, state } = useLocation();
  const article = (state as { helpArticle?: HelpArticleRef } | null)?.helpArticle;
  useEffect(() => {
    // The key belongs to one navigation entry, so a later navigation can still open the same
    // article.
    if (!article || openedFrom.has(key)) return;
    openedFrom.add(key);
    help.open();
    // Comes after `open`, which unfolds the tree; `goArticle` folds it again to leave room for the
    // article.
    help.goArticle(article.sectionSlug, article.subsectionSlug, article.stepIndex);
  }, [key, article]);
}
/** The navigation entries whose article was shown: going back to one doesn't open it again. */
const openedFrom = new Set<string>();
