/*
 * Checks that texts kept for one language never show up in another, with French as the source and
 * German loaded on top.
 */
import i18next from 'i18next';
import { expect, it } from 'vitest';
import './text.ts';

it('translates into the language of the moment, whatever was translated before', async () => {
  i18next.addResourceBundle('de', 'translation', {
    'test.sure': 'Sicher?',
    'test.found': '{{count}} gefunden',
  });
  const texts = () => {
    const t = i18next.getFixedT(i18next.language);
    return [
      t('test.sure', 'Sûr ?'),
      t('test.found', '{{count}} trouvés', { count: 2 }),
      t('test.other', 'Autre'),
    ];
  };
  const inFrench = i18next.getFixedT('fr');
  await i18next.changeLanguage('de');
  // Translated while German is current, so the space stays a plain one. Were this text kept for
  // French, the last check would miss its non-breaking space.
  expect(inFrench('test.sure', 'Sûr ?')).toBe('Sûr ?');
  for (const _ of [1, 2]) expect(texts()).toEqual(['Sicher?', '2 gefunden', 'Autre']);
  await i18next.changeLanguage('fr');
  for (const _ of [1, 2]) expect(texts()).toEqual(['Sûr\u00a0?', '2 trouvés', 'Autre']);
});
