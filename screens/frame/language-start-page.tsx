import { useState } from 'react';
import type { Language } from '#shared/languages.ts';
import { useAction } from '../ui/data.ts';
import { ChoicePage } from './choice-page.tsx';
import { languageChoices } from './languages.ts';

/** Said before any language is known, so these texts stand outside the translations. */
const texts: Record<Language, { selectLanguage: string; next: string }> = {
  de: { selectLanguage: 'Welche Sprache sprechen Sie?', next: 'Weiter' },
  en: { selectLanguage: 'Which language do you speak?', next: 'Next' },
  fr: { selectLanguage: 'Quelle langue parlez-vous\u00a0?', next: 'Suivant' },
  lb: { selectLanguage: 'Wéi eng Sprooch schwätzt Dir?', next: 'Weider' },
};

export function LanguageStartPage() {
  const [chosen, choose] = useState<Language | null>(null);
  const setLang = useAction('set-lang');
  const { selectLanguage, next } = texts[chosen ?? 'en'];
  return (
    <ChoicePage
      question={selectLanguage}
      options={languageChoices}
      chosen={chosen}
      onChoose={choose}
      next={next}
      onNext={() => chosen && setLang.mutate({ lang: chosen })}
      waiting={setLang.isPending}
    />
  );
}
