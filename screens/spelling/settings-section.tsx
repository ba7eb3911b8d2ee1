/*
 * Shows the spell checker's settings once they are loaded: a switch, the language of the texts
 * while it is on, and the doctor's own words if there are any. The parts keep no state of their
 * own; they show the values of the answer and send each change at once through
 * useSpellcheckAction, which reports a failed save.
 */
import { Group, Pill, Select, Switch, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { InputOf } from '../data/operations.ts';
import { useAnswer } from '../data/operations.ts';
import { languageChoices } from '../shell/languages.ts';
import { Section } from '../ui/pages/section.tsx';
import { Answered } from '../ui/pages/states.tsx';
import { useSpellcheckAction } from './settings.ts';

type Settings = InputOf<'set-spellcheck-settings'>['value'];

/** The spelling in the settings of the interface. */
export function SpellingSection() {
  const { t } = useTranslation();
  return (
    <Section title={t('spellcheck.title', 'Orthographe')}>
      <Answered by={useAnswer('get-spellcheck-settings', {})}>
        {({ enabled, language, words }) => (
          <>
            <Choices enabled={enabled} language={language} />
            {words.length > 0 && <OwnWords words={words} />}
          </>
        )}
      </Answered>
    </Section>
  );
}

/**
 * Each control sends only its own value: the switch sends enabled without language, the list sends
 * language without enabled. The list leaves out 'lb' because useSpellcheckSettings has no
 * dictionary for it and would fall back to 'fr', as it does for 'interface' when the interface
 * itself is in 'lb'.
 */
function Choices({ enabled, language }: Settings) {
  const { t } = useTranslation();
  const save = useSpellcheckAction('set-spellcheck-settings');
  return (
    <>
      <Switch
        label={t('spellcheck.enabled', 'Souligner les fautes dans les textes')}
        description={t(
          'spellcheck.enabledHint',
          'Un clic sur un mot souligné propose des corrections. F7 mène au suivant.',
        )}
        checked={enabled}
        onChange={({ currentTarget }) => save.mutate({ value: { enabled: currentTarget.checked } })}
      />
      {enabled && (
        <Select
          label={t('spellcheck.language', 'Langue des textes')}
          data={[
            { value: 'interface', label: t('spellcheck.interfaceLanguage', 'Celle de Vuzo') },
            ...languageChoices.filter(({ value }) => value !== 'lb'),
          ]}
          value={language}
          allowDeselect={false}
          onChange={(value) => save.mutate({ value: { language: value as Settings['language'] } })}
        />
      )}
    </>
  );
}

/**
 * The words serve as keys, so the list must not hold one twice. Removing sends the word itself,
 * not its position.
 */
function OwnWords({ words }: { words: readonly string[] }) {
  const { t } = useTranslation();
  const remove = useSpellcheckAction('remove-spellcheck-word');
  return (
    <div>
      <Text fw={500}>{t('spellcheck.words', 'Votre dictionnaire')}</Text>
      <Group gap="xs" mt="xs">
        {words.map((word) => (
          <Pill
            key={word}
            withRemoveButton
            removeButtonProps={{
              'aria-label': t('spellcheck.removeWord', 'Supprimer « {{word}} »', { word }),
            }}
            onRemove={() => remove.mutate({ word })}
          >
            {word}
          </Pill>
        ))}
      </Group>
    </div>
  );
}
