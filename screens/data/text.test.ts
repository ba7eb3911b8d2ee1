import i18next from 'i18next';
import { expect, it } from 'vitest';
import './text.ts';

it('elides the French "de" before a value only', () => {
  const title = (name: string) => i18next.t('test.title', 'Supprimer la fiche de {{name}} ?', { name });
  expect(title('Exemple Paul')).toBe('Supprimer la fiche d’Exemple Paul\u00a0?');
  expect(title('Costa de Almeida Ana')).toBe('Supprimer la fiche de Costa de Almeida Ana\u00a0?');
  expect(i18next.t('test.from', 'De {{from}} à {{to}}', { from: 'Exemple', to: 'Marchal' })).toBe(
    'D’Exemple à Marchal',
  );
});
