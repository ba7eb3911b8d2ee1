import { useTranslation } from 'react-i18next';
import { notifyFailure } from '../data/notifications.ts';
import { type InputOf, useAction, useAnswer } from '../data/operations.ts';

type Dictionary = InputOf<'check-spelling'>['language'];
const dictionaries: readonly Dictionary[] = ['fr', 'de', 'en'];

/** The doctor's settings, and the dictionary that they mean on these screens. Luxembourg's records are mostly French. */
export function useSpellcheckSettings() {
  const { i18n } = useTranslation();
  const settings = useAnswer('get-spellcheck-settings', {}).data;
  const wanted = settings?.language === 'interface' ? i18n.language : settings?.language;
  return { settings, dictionary: dictionaries.find((each) => each === wanted) ?? 'fr' };
}

/** An action on the settings or on the doctor's words. */
export function useSpellcheckAction<
  Of extends 'set-spellcheck-settings' | 'add-spellcheck-word' | 'remove-spellcheck-word',
>(name: Of) {
  const { t } = useTranslation();
  return useAction(name, {
    onError: (error) =>
      notifyFailure(t('spellcheck.saveError', 'Le réglage de la correction n’a pas été enregistré.'), error),
  });
}
