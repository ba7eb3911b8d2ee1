/*
 * Copies a given text to the clipboard and confirms it in the button's own label, which reads as
 * copied for two seconds before the first wording returns.
 */
import { Button } from '@mantine/core';
import { useClipboard } from '@mantine/hooks';
import { useTranslation } from 'react-i18next';

export function CopyEntry({ text }: { text: string }) {
  const { t } = useTranslation();
  const { copy, copied } = useClipboard({ timeout: 2000 });
  return (
    <Button variant="default" onClick={() => copy(text)}>
      {copied ? t('aiDictation.log.detail.copied', 'Copié') : t('aiDictation.log.detail.copy', 'Copier')}
    </Button>
  );
}
