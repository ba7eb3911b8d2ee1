/*
 * Asks for the language and, as long as there is no doctor, offers the demo. One state, the
 * highlighted language, drives the title, the demo link and the card that Tab reaches; the cards
 * update it when they get the focus. A click on a card stores its language, while the demo link
 * stores the highlighted one.
 */
import { Anchor, Stack, Title } from '@mantine/core';
import { useState } from 'react';
import { useNavigate } from 'react-router';
import { type Language, languages } from '#shared/languages.ts';
import { useAction } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { languageChoices } from '../shell/languages.ts';
import { ChoiceCard, ChoiceCards } from './choice-card.tsx';

/** Shown before any language is chosen, so these texts aren't in the translations. */
const texts: Record<Language, { selectLanguage: string; tryDemo: string }> = {
  de: { selectLanguage: 'Welche Sprache sprechen Sie?', tryDemo: 'Demo ausprobieren' },
  en: { selectLanguage: 'Which language do you speak?', tryDemo: 'Try the demo' },
  fr: { selectLanguage: 'Quelle langue parlez-vous\u00a0?', tryDemo: 'Essayer la démonstration' },
  lb: { selectLanguage: 'Wéi eng Sprooch schwätzt Dir?', tryDemo: 'D’Demo ausprobéieren' },
};

/** Shown in the highlighted language: at first the system's, then the one that the arrow keys are on. */
export function LanguageStartPage() {
  // The function is passed, not called, so React reads the system's language only for the first
  // render.
  const [focused, setFocused] = useState(languageOfSystem);
  const setLang = useAction('set-lang');
  const navigate = useNavigate();
  // The demo needs a workstation that keeps its own data, so the role comes first. The path
  // changes before the language is stored, because FirstSteps chooses its step by the path as
  // well.
  const chooseRole = useAction('choose-role', {
    onSuccess: () => {
      void navigate('/demo/new');
      setLang.mutate({ lang: focused });
    },
  });
  const isNew = useInstallation().doctors.length === 0;
  const { selectLanguage, tryDemo } = texts[focused];
  return (
    <Stack gap="lg">
      <Title order={1} lang={focused}>
        {selectLanguage}
      </Title>
      <ChoiceCards>
        {languageChoices.map(({ value, label }) => (
          <ChoiceCard
            key={value}
            title={label}
            autoFocus={value === focused}
            // Tab skips the other languages, so that the demo opens in the highlighted one.
            tabIndex={value === focused ? 0 : -1}
            busy={setLang.isPending && setLang.variables.lang === value}
            onFocus={() => setFocused(value)}
            onClick={() => setLang.mutate({ lang: value })}
          />
        ))}
      </ChoiceCards>
      {isNew && (
        <Anchor
          component="button"
          type="button"
          ta="start"
          onClick={() => chooseRole.mutate({ isClient: false })}
        >
          {tryDemo}
        </Anchor>
      )}
    </Stack>
  );
}

/**
 * A prefix is enough: "de-AT" gives "de". A system language that isn't offered, such as "pt-BR",
 * gives French.
 */
const languageOfSystem = (): Language =>
  languages.find((language) => navigator.language.startsWith(language)) ?? 'fr';
