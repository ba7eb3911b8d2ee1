/*
 * Decodes the start of a file as text, shows it, and prints the same text from a small page of its
 * own. A file over the limit is cut in both places, with a notice on the screen.
 */
import { Alert } from '@mantine/core';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { html } from '#shared/documents/html.ts';
import { decodeText } from '#shared/text.ts';
import classes from './preview.module.css';
import { PrintButton } from './print-button.tsx';
import type { ViewerProps } from './viewer.ts';

/** More text would freeze the page while it is laid out. */
const MAX_BYTES = 500_000;

export function TextView({ blob, onUnreadable }: ViewerProps) {
  const { t } = useTranslation();
  const [text, setText] = useState('');
  // Slicing comes before reading, so the rest of a huge file is never loaded. A failure to read or
  // to decode reaches `onUnreadable`.
  useEffect(
    () =>
      void blob
        .slice(0, MAX_BYTES)
        .arrayBuffer()
        .then((buffer) => decodeText(new Uint8Array(buffer)))
        .then(setText, onUnreadable),
    [blob],
  );
  return (
    <div>
      <PrintButton print={(printHtml) => printHtml(printableText(text))} />
      {blob.size > MAX_BYTES && (
        <Alert color="yellow">{t('preview.textCut', 'Seul le début de ce long fichier est affiché.')}</Alert>
      )}
      <pre className={classes.text}>{text}</pre>
    </div>
  );
}

/**
 * `pre-wrap` keeps the line breaks and spaces of the text, while `anywhere` breaks long words that
 * would run off the paper.
 */
const printableText = (text: string) =>
  String(html`<!doctype html><html><head><meta charset="utf-8"><style>
@page { size: A4; margin: 15mm }
pre { margin: 0; font: 12px/1.5 monospace; white-space: pre-wrap; overflow-wrap: anywhere }
</style></head><body><pre>${text}</pre></body></html>`);
