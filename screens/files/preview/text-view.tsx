import { Alert } from '@mantine/core';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import classes from './preview.module.css';
import type { ViewerProps } from './viewer.ts';

/** More text would freeze the page while it is laid out. */
const MAX_BYTES = 500_000;

export function TextView({ blob, onUnreadable }: ViewerProps) {
  const { t } = useTranslation();
  const [text, setText] = useState('');
  useEffect(
    () => void blob.slice(0, MAX_BYTES).arrayBuffer().then(decode).then(setText, onUnreadable),
    [blob],
  );
  return (
    <div>
      {blob.size > MAX_BYTES && (
        <Alert color="yellow">{t('preview.textCut', 'Seul le début de ce long fichier est affiché.')}</Alert>
      )}
      <pre className={classes.text}>{text}</pre>
    </div>
  );
}

/** Older Windows programs don't write UTF-8. */
function decode(buffer: ArrayBuffer): string {
  const bytes = new Uint8Array(buffer);
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder('utf-16le').decode(bytes);
  try {
    // As a stream, so that a character cut in half at the end is no error.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true });
  } catch {
    return new TextDecoder('windows-1252').decode(bytes);
  }
}
