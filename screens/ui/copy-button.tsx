/*
 * The button's own label reports the outcome: success shows for two seconds after a copy, and it
 * is checked first, so it wins over an error.
 */
import { Button } from '@mantine/core';
import { useClipboard } from '@mantine/hooks';
import { useTranslation } from 'react-i18next';

/** Copies a text, and says whether that worked. */
export function CopyButton({ text }: { text: string }) {
  const { t } = useTranslation();
  const { copy, copied, error } = useClipboard({ timeout: 2000 });
  return (
    <Button variant="default" onClick={() => copy(text)}>
      {copied
        ? t('ui.copied', 'Copié')
        : error
          ? t('ui.notCopied', 'Copie impossible')
          : t('ui.copy', 'Copier')}
    </Button>
  );
}
