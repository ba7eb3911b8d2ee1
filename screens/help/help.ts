import { asObject, parseJson } from '#shared/json.ts';
import { Observable } from '../data/observable.ts';
import { defaultHelpArticle, scopeOfHelpSection } from './documents.ts';
import type { HelpArticleRef } from './model.ts';

interface State {
  isOpen: boolean;
  /** The pages whose articles are listed; "all" lists every article. */
  scope: string;
  /** The last scope that wasn't "all". */
  pageScope: string;
  view: 'article' | 'index';
  current: HelpArticleRef | null;
  treeCollapsed: boolean;
  searchQuery: string;
  lastByScope: Record<string, HelpArticleRef>;
}

const STORAGE_KEY = 'zuv:help-state';

/** The help of this window: what it shows, and when it opens by itself. */
class Help extends Observable<State> {
  /** While something blocks, such as a dialog, the help doesn't open by itself. */
  #blocks = 0;
  #pending: { scope: string; after?: () => void } | null = null;

  constructor() {
    const kept = asObject(parseJson(localStorage.getItem(STORAGE_KEY))) as Partial<State>;
    const current = kept.current ?? null;
    super({
      isOpen: false,
      scope: 'all',
      pageScope: 'patient',
      view: current ? 'article' : 'index',
      current,
      treeCollapsed: kept.treeCollapsed === true,
      searchQuery: '',
      lastByScope: kept.lastByScope ?? {},
    });
  }

  open(scope?: string): void {
    if (scope) this.setScope(scope);
    this.update({ isOpen: true, treeCollapsed: false });
  }

  close(): void {
    this.update({ isOpen: false });
  }

  toggle(scope?: string): void {
    if (this.state.isOpen) this.close();
    else this.open(scope);
  }

  /** Goes to where the user was on such a page, or else to its first article. */
  setScope(scope: string): void {
    this.update({ scope });
    if (scope === 'all') return;
    const current = this.state.lastByScope[scope] ?? defaultHelpArticle(scope);
    this.update({ pageScope: scope, ...(current && { current, view: 'article' }) });
  }

  /** Opens the help without being asked for it, or once nothing blocks any more. */
  autoOpen(scope: string, after?: () => void): void {
    if ('__DOCS_NO_AUTO_HELP' in window) return;
    if (this.#blocks) {
      this.#pending = { scope, after };
      return;
    }
    this.open(scope);
    after?.();
  }

  cancelPendingAutoOpen(): void {
    this.#pending = null;
  }

  pushAutoOpenBlock(): void {
    this.#blocks++;
  }

  popAutoOpenBlock(): void {
    this.#blocks = Math.max(0, this.#blocks - 1);
    const pending = this.#pending;
    if (this.#blocks || !pending) return;
    this.#pending = null;
    this.open(pending.scope);
    pending.after?.();
  }

  goIndex(scope = this.state.scope): void {
    this.update({ scope, view: 'index', searchQuery: '' });
  }

  goArticle(sectionSlug: string, subsectionSlug: string, stepIndex = 0): void {
    this.#show({ sectionSlug, subsectionSlug, stepIndex });
    this.update({ view: 'article', searchQuery: '' });
  }

  setStep(stepIndex: number): void {
    const { current } = this.state;
    if (current) this.#show({ ...current, stepIndex });
  }

  setSearchQuery(searchQuery: string): void {
    this.update({ searchQuery, ...(searchQuery.trim() && { view: 'index' }) });
  }

  setTreeCollapsed(treeCollapsed: boolean): void {
    this.update({ treeCollapsed });
  }

  #show(current: HelpArticleRef): void {
    const scope = scopeOfHelpSection(current.sectionSlug);
    const { lastByScope } = this.state;
    this.update({
      current,
      treeCollapsed: true,
      lastByScope: scope ? { ...lastByScope, [scope]: current } : lastByScope,
    });
  }

  protected override update(changes: Partial<State>): void {
    super.update(changes);
    const { current, treeCollapsed, lastByScope } = this.state;
    try {
      localStorage.setItem(STORAGE_KEY, JSON.stringify({ current, treeCollapsed, lastByScope }));
    } catch {
      // Then the help opens at its start next time.
    }
  }
}

export const help = new Help();
// For support, at the browser's console.
Object.assign(window, { __helpContext: help });
