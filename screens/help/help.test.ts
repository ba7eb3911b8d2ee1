/*
 * Checks the help's search, the choice of articles by computer and page, and the state that
 * outlives a window. Searches run on the real articles, so the expected slugs, scores and steps
 * depend on their texts and translations. The state is tested by loading `help.ts` afresh over a
 * map that takes the place of `localStorage`, and both globals must be stubbed before that import.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { Text } from '../data/text.ts';
import translations from './articles/translations.json' with { type: 'json' };
import { fitsMode, visibleHelpSections } from './documents.ts';
import { searchHelp } from './search.ts';

/**
 * Outlives `openWindow`, so a second window in one test reads what the first stored.
 */
const kept = new Map<string, string>();
beforeEach(() => {
  kept.clear();
  // `help.ts` hangs the help on `window` and looks there for a flag, so an empty object will do.
  vi.stubGlobal('window', {});
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
  });
});

/**
 * `help.ts` creates its one `Help` on import and reads the storage in the constructor. Forgetting
 * the loaded modules makes the next import build another, as a new window would.
 */
async function openWindow() {
  vi.resetModules();
  return (await import('./help.ts')).help;
}

const search = (query: string) =>
  searchHelp(query, ({ french }) => french, 'fr').map(({ section, subsection, ...rest }) => ({
    article: `${section.slug}/${subsection.slug}`,
    ...rest,
  }));

test('a search finds titles before texts, without accents, and needs every word that matters', () => {
  // 1600 is the weight 1000 of an article's title plus 600 for a match at position 0.
  expect(search('RETROUVER')[0]).toMatchObject({ matchedField: 'title', stepIndex: 0, score: 1600 });
  expect(search('retrouver facture')[0]).toMatchObject({ article: 'invoice-history/find' });
  expect(search('retrouver girafe')).toEqual([]);
  expect(search('  ')).toEqual([]);
});

test('a text that is found opens at its step', () => {
  // The array must match in length as well, so no other article may be found. The pattern is
  // wrapped because `toMatchObject` would compare a bare one by equality instead of testing the
  // text.
  expect(search('etoile')).toMatchObject(
    [{ article: 'patient-search/add-new', matchedField: 'body', stepIndex: 1, bodySnippet: /étoile/ }].map(
      (found) => ({ ...found, bodySnippet: expect.stringMatching(found.bodySnippet) }),
    ),
  );
});

test.each([
  ['fr', 'mot de passe oublié', 'settings/find'],
  ['fr', 'Où est l’imprimante ?', 'settings/find'],
  ['fr', 'résultats de laboratoire', 'incoming/sort'],
  ['fr', 'rappel de paiement', 'invoice-history/find'],
  ['fr', 'comment annuler un rendez-vous', 'calendar/book'],
  ['fr', 'ajouter un rendez-vous', 'calendar/book'],
  ['fr', 'supprimer un patient', 'patient-search/find'],
  ['de', 'Krankenschein', 'patient/prescribe'],
  ['de', 'wo ist der Drucker', 'settings/find'],
  ['de', 'Ich habe mein Passwort vergessen', 'settings/find'],
  ['de', 'wie mache ich eine Rechnung', 'invoice/new-invoice'],
  ['en', 'sick note', 'patient/prescribe'],
  ['lb', 'Passwuert vergiess', 'settings/find'],
])('the question (%s) "%s" leads to %s first', (language, question, article) => {
  // The index is built once per language, so in a full run the French rows search the one that the
  // tests above built.
  const translate = ({ key, french }: Text) =>
    (translations as Record<string, Record<string, string>>)[key]?.[language] ?? french;
  const [first] = searchHelp(question, translate, language);
  expect(`${first?.section.slug}/${first?.subsection.slug}`).toBe(article);
});

test('a typo still finds the article, but three letters are no typo', () => {
  // The last is unfinished as well as misspelt: "ordonan" is one letter short of "ordonnan", the
  // first 8 letters of "ordonnance".
  for (const typo of ['ordonance', 'ordonnnace', 'ordonan'])
    expect(search(typo)[0]).toMatchObject({ article: 'patient/prescribe' });
  expect(search('xqz')).toEqual([]);
});

test('an article for workstations is hidden elsewhere, and shown while the role isn’t known', () => {
  const modes = ['client', 'server', undefined] as const;
  const none = { key: '', french: '' };
  const shown = (isClient: boolean | null) =>
    modes.filter((mode) => fitsMode({ slug: '', title: none, words: none, steps: [], mode }, isClient));
  expect([true, false, null].map(shown)).toEqual([['client', undefined], ['server', undefined], modes]);
  // What serves every page is listed with a page's own.
  expect(visibleHelpSections('alerts', false).map(({ slug }) => slug)).toEqual(['alerts', 'everywhere']);
});

test('a window that opens again shows the last step, and each page remembers its own', async () => {
  const before = await openWindow();
  before.open('patient-search');
  expect(before.state).toMatchObject({ view: 'article', current: { subsectionSlug: 'find' } });
  before.goArticle('patient-search', 'add-new', 1);
  before.open('calendar');

  // Only the article, the tree's folding and the last places are stored, so the new window starts
  // closed, at the calendar.
  const help = await openWindow();
  expect(help.state).toMatchObject({ isOpen: false, view: 'article', current: { sectionSlug: 'calendar' } });
  help.open('patient-search');
  expect(help.state.current).toEqual({
    sectionSlug: 'patient-search',
    subsectionSlug: 'add-new',
    stepIndex: 1,
  });
});

test('while a dialog blocks, only the last automatic opening waits, and it can be cancelled', async () => {
  const help = await openWindow();
  const after = vi.fn();
  help.pushAutoOpenBlock();
  help.autoOpen('calendar');
  // Takes the place of the calendar's request, which is then dropped.
  help.autoOpen('patient-search', after);
  expect(help.state.isOpen).toBe(false);
  help.popAutoOpenBlock();
  expect(help.state).toMatchObject({ isOpen: true, scope: 'patient-search' });
  expect(after).toHaveBeenCalledOnce();

  // Still open from the first half; without this the last check would fail whatever the cancelling
  // does.
  help.close();
  help.pushAutoOpenBlock();
  help.autoOpen('calendar');
  help.cancelPendingAutoOpen();
  help.popAutoOpenBlock();
  expect(help.state.isOpen).toBe(false);
});
