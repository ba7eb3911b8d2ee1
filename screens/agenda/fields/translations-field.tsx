/*
 * Edits one text in several languages, as a text area or as a list of lines per language, and can
 * have the missing languages translated from the open one. The parent owns the text: each
 * keystroke, list change, choice of fallback and finished translation sends a whole new value
 * through `onChange`. The component itself keeps only the open tab and a reference to the latest
 * props, which the translation needs once its answer arrives.
 */
import {
  ActionIcon,
  Button,
  Group,
  Input,
  NativeSelect,
  Stack,
  Tabs,
  Textarea,
  TextInput,
} from '@mantine/core';
import { IconCheck, IconLanguage, IconPlus, IconTrash } from '@tabler/icons-react';
import { type ReactNode, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TranslatedText } from '#shared/agenda/reasons.ts';
import {
  filledLanguages,
  fillMissing,
  hasText,
  hasTextIn,
  linesOf,
  removeLine,
  writeLine,
  writeText,
} from '#shared/agenda/translated-text.ts';
import { type Language, languages } from '#shared/languages.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { useAction } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import { languageNames } from '../../shell/languages.ts';

interface Props {
  label: string;
  description?: string;
  /**
   * Used unchanged in every language. Without it, the placeholder is made of the label and the
   * language's name.
   */
  placeholder?: string;
  /**
   * Counts for the text area only; a list ignores it, as it does `autoFocus`.
   */
  minRows?: number;
  /** Its dialog opens in this field. */
  autoFocus?: boolean;
  /** A list with one field per entry. */
  isList?: boolean;
  /** No language stands in for a missing one. */
  withoutFallback?: boolean;
  value: TranslatedText;
  /**
   * Gets the text in all languages along with the fallback, not just the part that changed.
   */
  onChange(value: TranslatedText): void;
}

/** A text in each of the patients' languages. The online agenda translates what is missing. */
export function TranslationsField({
  label,
  description,
  minRows = 2,
  autoFocus,
  isList,
  withoutFallback,
  value,
  onChange,
  ...props
}: Props) {
  const { t } = useTranslation();
  // The open tab is also the source of a translation, so switching tabs changes what `generate`
  // sends.
  const [language, setLanguage] = useState<Language>('fr');
  const translate = useAction('translate-agenda-text');
  // The user types on while a translation is on its way.
  const latest = useRef({ value, onChange });
  // Renewed on each render, because `generate` still holds the props of the render in which it was
  // clicked. If the user corrects the French text while the answer is awaited, merging into that
  // old `value` would undo the correction.
  latest.current = { value, onChange };
  const filled = filledLanguages(value);
  // Its text may have been deleted since.
  const isFallbackFilled = value.fallback !== undefined && filled.includes(value.fallback);
  // The targets of a translation. If French and German are filled, the request names all the other
  // languages and leaves these two out.
  const missing = languages.filter((each) => !filled.includes(each));

  async function generate() {
    const request = { text: value[language] ?? '', sourceLanguage: language, targetLanguages: missing };
    // A failed request becomes an empty answer, so that both end in the same message below and the
    // click handler doesn't reject.
    const { translations } = await translate.mutateAsync(request).catch(() => ({ translations: {} }));
    if (!hasText(translations)) {
      notifyError(
        new ExplainedError(
          t('translations.generateFailed', 'La traduction n’a pas abouti. Rien n’a changé.'),
        ),
      );
      return;
    }
    // Read after the wait, and not taken from `value`, so that the translations join what has been
    // typed since.
    latest.current.onChange(fillMissing(latest.current.value, translations));
    notifySuccess(t('translations.generated', 'Traductions ajoutées'));
  }

  // Called as a function and not rendered as a component. It is created anew on each render, and
  // React would take it for a different component each time, remount the field and lose the focus
  // at every keystroke.
  const edit = (each: Language): ReactNode => {
    const placeholder =
      props.placeholder ??
      `${label} ${t('translations.inLanguage', '({{lang}})', { lang: languageNames[each] })}`;
    if (isList) return <Lines {...{ value, onChange, placeholder, label }} language={each} />;
    return (
      <Textarea
        autosize
        data-autofocus={autoFocus}
        minRows={minRows}
        maxLength={20_000}
        aria-label={`${label} – ${languageNames[each]}`}
        placeholder={placeholder}
        value={value[each] ?? ''}
        onChange={(event) => onChange(writeText(value, each, event.currentTarget.value))}
      />
    );
  };
  // The row under the tabs appears only while some languages are filled and others aren't: without
  // a text there is nothing to translate or fall back on, and with all of them there is no gap.
  // While the stored fallback has no text, the select shows an empty entry rather than a language
  // that nobody chose. The button also needs text in the open tab, since that is what gets
  // translated.
  return (
    <Input.Wrapper labelElement="div" label={label} description={description}>
      <Stack gap="sm">
        <Tabs
          value={language}
          onChange={(chosen) => setLanguage((chosen as Language) ?? 'fr')}
          keepMounted={false}
        >
          <Tabs.List mb="sm">
            {languages.map((each) => (
              <Tabs.Tab
                key={each}
                value={each}
                rightSection={
                  hasTextIn(value, each) && (
                    <IconCheck size={14} color="var(--mantine-color-green-text)" aria-hidden />
                  )
                }
              >
                {languageNames[each]}
              </Tabs.Tab>
            ))}
          </Tabs.List>
          {languages.map((each) => (
            <Tabs.Panel key={each} value={each}>
              {edit(each)}
            </Tabs.Panel>
          ))}
        </Tabs>
        {filled.length > 0 && missing.length > 0 && (
          <Group align="end" justify={withoutFallback ? 'end' : 'space-between'}>
            {!withoutFallback && (
              <NativeSelect
                label={t('calendarPersonSettings.persons.fields.fallbackLanguage', 'Langue de remplacement')}
                description={t(
                  'calendarPersonSettings.persons.fields.fallbackLanguageDescription',
                  'Affichée là où une traduction manque',
                )}
                required
                withAsterisk={false}
                data={[
                  ...(isFallbackFilled ? [] : [{ value: '', label: '' }]),
                  ...filled.map((each) => ({ value: each, label: languageNames[each] })),
                ]}
                value={isFallbackFilled ? value.fallback : ''}
                onChange={(event) => onChange({ ...value, fallback: event.currentTarget.value as Language })}
              />
            )}
            {hasTextIn(value, language) && (
              <Button
                variant="default"
                leftSection={<IconLanguage size={16} />}
                loading={translate.isPending}
                onClick={generate}
              >
                {t('translations.generateMissing', 'Générer les traductions manquantes')}
              </Button>
            )}
          </Group>
        )}
      </Stack>
    </Input.Wrapper>
  );
}

/**
 * Edits the lines of one language by their position, and leaves the splitting and joining to the
 * shared helpers.
 */
function Lines(props: Pick<Props, 'label' | 'placeholder' | 'value' | 'onChange'> & { language: Language }) {
  const { label, placeholder, value, onChange, language } = props;
  const { t } = useTranslation();
  const lines = linesOf(value, language);
  // An empty list still shows one field to type in. It isn't a stored line yet: typing writes it
  // at index 0, and until then it has no delete button, which depends on `lines` and not on
  // `shown`.
  const shown = lines.length ? lines : [''];
  // The index serves as key, since two lines may have the same text and a key made from the text
  // would change while typing. The button at the end writes an empty line at `lines.length`, one
  // past the last: with two lines, at index 2.
  return (
    <Stack gap="xs">
      {shown.map((line, index) => (
        <Group key={index} gap="xs" wrap="nowrap">
          <TextInput
            flex={1}
            maxLength={1000}
            autoComplete="off"
            aria-label={`${label} ${index + 1} – ${languageNames[language]}`}
            placeholder={placeholder}
            value={line}
            onChange={(event) => onChange(writeLine(value, language, index, event.currentTarget.value))}
          />
          {lines.length > 0 && (
            <ActionIcon
              color="red"
              aria-label={`${t('commonButtons.delete', 'Supprimer')} ${line}`}
              onClick={() => onChange(removeLine(value, language, index))}
            >
              <IconTrash size={16} />
            </ActionIcon>
          )}
        </Group>
      ))}
      <Button
        variant="subtle"
        w="fit-content"
        leftSection={<IconPlus size={16} />}
        onClick={() => onChange(writeLine(value, language, lines.length, ''))}
      >
        {t('calendarPersonSettings.actions.add', 'Ajouter')}
      </Button>
    </Stack>
  );
}
