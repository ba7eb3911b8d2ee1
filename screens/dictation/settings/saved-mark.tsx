import { Group, Text } from '@mantine/core';
import { useTimeout } from '@mantine/hooks';
import { IconCheck } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';

const SHOWN_MS = 1600;

/** Tells for a moment that something was saved: `const [mark, showSaved, isSaved] = useSavedMark()`. */
export function useSavedMark() {
  const { t } = useTranslation();
  const [isShown, setShown] = useState(false);
  const { start, clear } = useTimeout(() => setShown(false), SHOWN_MS);
  const show = () => {
    clear();
    setShown(true);
    start();
  };
  // Its room is kept, so that nothing moves.
  const mark = (
    <Group gap={4} wrap="nowrap" role="status" style={{ visibility: isShown ? 'visible' : 'hidden' }}>
      <IconCheck size={14} color="var(--mantine-color-green-filled)" />
      <Text size="sm" c="dimmed">
        {isShown && t('aiDictation.settings.saved', 'Enregistré')}
      </Text>
    </Group>
  );
  return [mark, show, isShown] as const;
}
