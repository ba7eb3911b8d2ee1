/*
 * Lets the user choose the speech language from a menu. The button shows the current code, the
 * dropdown lists the options for the given speech model, and both take their names from one hook
 * that follows the screen language. Nothing is stored here: the current code comes in as a prop,
 * and a choice goes out through the callback.
 */
import { Button, Menu, Text } from '@mantine/core';
import { IconCheck, IconLanguage } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { type SpeechModel, speechLanguages } from '#shared/ai/dictation.ts';
import { colon } from '../../data/text.ts';

interface Props {
  model: SpeechModel;
  /**
   * A language code, or "auto" when the model recognises the language.
   */
  current: string;
  onPick(code: string): void;
}

/** Shows the speech language, and changes it also while somebody speaks. */
export function LanguageMenu(props: Props) {
  // The button shows the code in capitals, such as "FR" for "fr", and has the full name in its
  // title.
  const { t } = useTranslation();
  const nameOf = useLanguageName();
  const label = t('aiDictation.language.label', 'Langue parlée');
  return (
    <Menu position="bottom-end">
      <Menu.Target>
        <Button
          variant="subtle"
          size="compact-sm"
          leftSection={<IconLanguage size={16} />}
          title={`${label}${colon()} ${nameOf(props.current)}`}
        >
          {props.current === 'auto' ? t('aiDictation.language.auto', 'Auto') : props.current.toUpperCase()}
        </Button>
      </Menu.Target>
      <Menu.Dropdown mah="20rem" style={{ overflowY: 'auto' }}>
        <DictationLanguageOptions {...props} />
      </Menu.Dropdown>
    </Menu>
  );
}

/** Only "oak-1" finds the language by itself, and only "enhanced" has medical vocabularies. */
export function DictationLanguageOptions({ model, current, onPick }: Props) {
  const { t } = useTranslation();
  const nameOf = useLanguageName();
  // "auto" comes first and only for the model that supports it. Its isMedical flag gives it the
  // same shape as the other entries.
  const choices = [...(model === 'oak-1' ? [{ code: 'auto', isMedical: true }] : []), ...speechLanguages];
  // The check mark is hidden and not left out, so that all names stay aligned.
  return choices.map(({ code, isMedical }) => (
    <Menu.Item
      key={code}
      leftSection={<IconCheck size={14} visibility={code === current ? undefined : 'hidden'} />}
      rightSection={
        model === 'enhanced' &&
        !isMedical && (
          <Text size="xs" c="dimmed">
            {t('aiDictation.language.noMedical', 'sans vocabulaire médical')}
          </Text>
        )
      }
      onClick={() => onPick(code)}
    >
      {nameOf(code)}
    </Menu.Item>
  ));
}

/** Names a speech language in the language of the screens. */
export function useLanguageName(): (code: string) => string {
  const { t, i18n } = useTranslation();
  // French serves as the second choice when the runtime has no names for the screen language.
  const names = new Intl.DisplayNames([i18n.language, 'fr'], { type: 'language' });
  // "auto" is no language tag, so it is answered before names.of, which throws a RangeError for
  // malformed codes.
  return (code) =>
    code === 'auto'
      ? t('aiDictation.language.autoLong', 'Reconnue automatiquement')
      : (names.of(code) ?? code);
}
