import { Anchor, Badge, Group, Stack, Text, Textarea } from '@mantine/core';
import { useTimeout } from '@mantine/hooks';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAutosave } from '../../ui/forms/autosave.ts';
import type { DictationInstructionEntry } from './instructions.ts';
import { useSavedMark } from './saved-mark.tsx';

const UNDO_MS = 8000;

/** One instruction in the doctor's own words, saved while he types. A text equal to the default is none of his own. */
export function DictationInstructionItem({
  entry: { id, name, defaultText },
  own,
  onSave,
}: {
  entry: DictationInstructionEntry;
  own: string | null;
  /** Resolves to whether the text was saved. */
  onSave(id: string, text: string | null): Promise<boolean>;
}) {
  const { t } = useTranslation();
  const [text, setText] = useState(own ?? defaultText);
  const [dropped, setDropped] = useState<string | null>(null);
  const [savedMark, showSaved, isSaved] = useSavedMark();
  const undoTime = useTimeout(() => setDropped(null), UNDO_MS);
  const sent = useRef(new Set([own]));
  const { schedule } = useAutosave(async (typed: string) => {
    const changed = typed === defaultText ? null : typed;
    sent.current.add(changed);
    if (await onSave(id, changed)) showSaved();
  });
  // Somebody else's text is shown; the answer to an own save, however late, must not replace what was typed since.
  useEffect(() => {
    if (sent.current.has(own)) return;
    sent.current = new Set([own]);
    setText(own ?? defaultText);
  }, [own]);
  const write = (typed: string) => {
    setDropped(null);
    setText(typed);
    schedule(typed);
  };
  function reset() {
    setDropped(text);
    undoTime.clear();
    undoTime.start();
    setText(defaultText);
    schedule(defaultText);
    schedule.flush();
  }
  const isChanged = text !== defaultText;
  return (
    <Stack gap={4}>
      <Group gap="sm">
        <Text fw={600}>{name}</Text>
        {/* One of them at a time: a second line would move the text while it is typed. */}
        {isChanged && !isSaved && (
          <Badge variant="light" size="sm">
            {t('aiDictation.settings.changed', 'Modifié')}
          </Badge>
        )}
        {isChanged && (
          <Anchor component="button" size="sm" onClick={reset}>
            {t('aiDictation.settings.reset', 'Texte par défaut')}
          </Anchor>
        )}
        {savedMark}
      </Group>
      <Textarea
        aria-label={name}
        autosize
        minRows={2}
        spellCheck={false}
        maxLength={4000}
        value={text}
        onChange={({ currentTarget }) => write(currentTarget.value)}
      />
      {dropped !== null && (
        <Group gap="sm">
          <Text size="sm" c="dimmed">
            {t('aiDictation.settings.defaultBack', 'Le texte par défaut est de retour.')}
          </Text>
          <Anchor component="button" size="sm" onClick={() => write(dropped)}>
            {t('aiDictation.cue.undo', 'Annuler')}
          </Anchor>
        </Group>
      )}
    </Stack>
  );
}
