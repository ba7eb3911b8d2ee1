/*
 * Asks for the language at the first start, in the language just picked, or in English before
 * that. Going on stores the choice; where the practice has no doctor yet, a second button leads to
 * the demo instead.
 */
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { type Language, languages } from '#shared/languages.ts';
import { useAction } from '../ui/data.ts';
import { ChoicePage } from './choice-page.tsx';
import { useInstallation } from './context.ts';
import { languageChoices } from './languages.ts';

/** Said before any language is known, so these texts stand outside the translations. */
const texts: Record<Language, { selectLanguage: string; next: string; tryDemo: string }> = {
  de: { selectLanguage: 'Welche Sprache sprechen Sie?', next: 'Weiter', tryDemo: 'Demo ausprobieren' },
  en: { selectLanguage: 'Which language do you speak?', next: 'Next', tryDemo: 'Try the demo' },
  fr: {
    selectLanguage: 'Quelle langue parlez-vous\u00a0?',
    next: 'Suivant',
    tryDemo: 'Essayer la démonstration',
  },
  lb: { selectLanguage: 'Wéi eng Sprooch schwätzt Dir?', next: 'Weider', tryDemo: 'D’Demo ausprobéieren' },
};

export function LanguageStartPage() {
  const [chosen, choose] = useState<Language | null>(null);
  const setLang = useAction('set-lang');
  const navigate = useNavigate();
  // The demo needs a role first, so the address and language change only after that has succeeded.
  // It can be tried without picking a language, and the system's then stands in.
  const chooseRole = useAction('choose-role', {
    onSuccess: () => {
      navigate('/demo');
      setLang.mutate({ lang: chosen ?? languageOfSystem() });
    },
  });
  // The demo is offered only while no doctor is known.
  const isNew = useInstallation().doctors.length === 0;
  const { selectLanguage, next, tryDemo } = texts[chosen ?? 'en'];
  return (
    <ChoicePage
      question={selectLanguage}
      options={languageChoices}
      chosen={chosen}
      onChoose={choose}
      next={next}
      onNext={() => chosen && setLang.mutate({ lang: chosen })}
      waiting={setLang.isPending}
      aside={isNew ? { label: tryDemo, onClick: () => chooseRole.mutate({ isClient: false }) } : undefined}
    />
  );
}

/**
 * Compares only the beginning, so 'de-LU' gives 'de'; a system in a language not listed, such as
 * 'pt-PT', gets French.
 */
const languageOfSystem = (): Language =>
  languages.find((language) => navigator.language.startsWith(language)) ?? 'fr';
