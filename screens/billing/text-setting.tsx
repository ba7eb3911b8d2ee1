/*
 * Edits one printed text of the settings, either in a formatted editor or as raw HTML, and saves
 * it as it changes. What is typed goes through `take`, which updates the local value and schedules
 * the save. A text that comes from elsewhere goes through `show`, which also rebuilds the editor,
 * since the editor reads its content only when it mounts.
 */
import { Button, Group, Stack, Textarea } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { richText } from '#shared/documents/rich-text.ts';
import { useEdit } from '../ui/edit/use-edit.ts';
import { useAutosave } from '../ui/forms/autosave.ts';
import { RichTextField } from '../ui/forms/rich-text-field.tsx';
import { Failed } from '../ui/pages/states.tsx';

interface Props {
  label: string;
  description?: string;
  /**
   * Null and an empty string are treated alike: the field then opens with `usual`, if there is
   * one, and nothing is saved until something changes.
   */
  stored: string | null;
  /** What is printed while nothing is stored. A button puts it back. */
  usual?: string;
  /**
   * Sets the height of both editors. The formatted one takes 1.5rem a row plus 1rem, so 4 rows
   * give 7rem.
   */
  rows: number;
  operation: 'set-bank-details-alert' | 'set-bank-details' | 'set-details' | 'set-rappel1-text';
}

/** A printed text, edited with its formatting or as HTML. It is saved while it is typed. */
export function TextSetting({ label, description, stored, usual, rows, operation }: Props) {
  const { t } = useTranslation();
  const save = useEdit(operation, {
    loaded: { value: stored ?? '' },
    describe: () => ({
      name: label,
      // The value may be HTML typed by hand, so it passes through `richText` before it is set as
      // markup.
      show: (value) => <div dangerouslySetInnerHTML={{ __html: String(richText(String(value))) }} />,
    }),
    onChosen: ({ value = '' }) => show(value),
  });
  const autosave = useAutosave((value: string) => save({ value }));
  // A save that comes back must not replace what was typed since.
  const [value, setValue] = useState(stored || usual || '');
  const [isSource, setSource] = useState(false);
  // Serves as the key of `Formatted`. Each increase mounts a new editor, the only way to put
  // another text into it.
  const [restored, setRestored] = useState(0);
  const show = (text: string) => {
    setValue(text);
    setRestored((times) => times + 1);
  };
  // Leaves `restored` alone: a new key at each keystroke would replace the editor while the user
  // types in it.
  const take = (typed: string) => {
    setValue(typed);
    autosave.schedule(typed);
  };
  return (
    <Stack gap="xs">
      {autosave.failure && <Failed {...autosave.failure} />}
      {isSource ? (
        <Textarea
          {...{ label, description, rows, value }}
          onChange={(event) => take(event.currentTarget.value)}
        />
      ) : (
        <Formatted
          key={restored}
          {...{ label, description, value }}
          height={`${rows * 1.5 + 1}rem`}
          setResult={take}
        />
      )}
      <Group justify="end" gap="xs">
        {usual && value !== usual && (
          <Button
            variant="subtle"
            size="compact-sm"
            onClick={() => {
              // `show` only changes the screen, so the restored text has to be scheduled for
              // saving separately.
              autosave.schedule(usual);
              show(usual);
            }}
          >
            {t('settingsInvoice.rappel1TextRestoreDefault', 'Remettre le texte d’origine')}
          </Button>
        )}
        <Button variant="subtle" size="compact-sm" onClick={() => setSource(!isSource)}>
          {isSource ? t('settingsInvoice.asFormatted', 'Texte mis en forme') : 'HTML'}
        </Button>
      </Group>
    </Stack>
  );
}

/** The editor starts from the cleaned text, and owns it from then on. */
function Formatted({ value, ...field }: Parameters<typeof RichTextField>[0] & { value: string }) {
  // The initializer runs once per mount. Later changes of `value`, which come from the editor
  // itself, are therefore not fed back into it.
  const [content] = useState(() => String(richText(value)));
  return <RichTextField {...field} content={content} />;
}
