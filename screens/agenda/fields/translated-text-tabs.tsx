/*
 * Shows a translated text read-only, with one tab per language and a check mark on those that have
 * a text. A dash replaces the tabs if no language has one, and replaces a single panel if only
 * that language is empty.
 */
import { Tabs, Text } from '@mantine/core';
import { IconCheck } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import type { TranslatedText } from '#shared/agenda/reasons.ts';
import { hasText, hasTextIn } from '#shared/agenda/translated-text.ts';
import { type Language, languages } from '#shared/languages.ts';

export const Dash = () => (
  <Text component="span" c="dimmed">
    —
  </Text>
);

/** A text in every language, starting with the reader's. */
export function TranslatedTextTabs({ texts }: { texts: TranslatedText | null | undefined }) {
  const { i18n } = useTranslation();
  if (!hasText(texts)) return <Dash />;
  // The reader's language must match an entry exactly. If i18next reports a code that isn't
  // listed, the tabs open in French.
  return (
    <Tabs defaultValue={languages.find((each) => each === i18n.language) ?? 'fr'} keepMounted={false}>
      <Tabs.List>
        {languages.map((each) => (
          <Tabs.Tab
            key={each}
            value={each}
            px="sm"
            py="xs"
            rightSection={
              hasTextIn(texts, each) && (
                <IconCheck size={12} color="var(--mantine-color-green-text)" aria-hidden />
              )
            }
          >
            {each}
          </Tabs.Tab>
        ))}
      </Tabs.List>
      {languages.map((each) => (
        <Tabs.Panel key={each} value={each} pt="xs">
          <TextOrDash text={texts?.[each as Language]} />
        </Tabs.Panel>
      ))}
    </Tabs>
  );
}

/**
 * Text of nothing but spaces counts as empty. Other text is shown untrimmed, with its line breaks.
 */
export const TextOrDash = ({ text }: { text: string | null | undefined }) =>
  text?.trim() ? <Text style={{ whiteSpace: 'pre-wrap' }}>{text}</Text> : <Dash />;
