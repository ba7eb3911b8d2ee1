import { Alert } from '@mantine/core';
import { IconPrinter } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { html } from '#shared/documents/html.ts';
import { decodeText } from '#shared/text.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { useFastPrint } from '../../ui/print/fast-print.ts';
import classes from './preview.module.css';
import { PreviewButton, ViewerActions } from './preview-frame.tsx';
import type { ViewerProps } from './viewer.ts';

/** More text would freeze the page while it is laid out. */
const MAX_BYTES = 500_000;

export function TextView({ blob, onUnreadable }: ViewerProps) {
  const { t } = useTranslation();
  const [text, setText] = useState('');
  useEffect(
    () =>
      void blob
        .slice(0, MAX_BYTES)
        .arrayBuffer()
        .then((buffer) => decodeText(new Uint8Array(buffer)))
        .then(setText, onUnreadable),
    [blob],
  );
  const { printHtml } = useFastPrint();
  const print = useMutation({
    mutationFn: () => printHtml(printableText(text)),
    onSuccess: (outcome) =>
      outcome === 'printed' && notifySuccess(t('preview.printed', 'Le document est envoyé à l’imprimante.')),
    onError: notifyError,
  });
  return (
    <div>
      <ViewerActions>
        <PreviewButton
          icon={IconPrinter}
          label={t('commonButtons.print', 'Imprimer')}
          loading={print.isPending}
          onClick={() => print.mutate()}
        />
      </ViewerActions>
      {blob.size > MAX_BYTES && (
        <Alert color="yellow">{t('preview.textCut', 'Seul le début de ce long fichier est affiché.')}</Alert>
      )}
      <pre className={classes.text}>{text}</pre>
    </div>
  );
}

const printableText = (text: string) =>
  String(html`<!doctype html><html><head><meta charset="utf-8"><style>
@page { size: A4; margin: 15mm }
pre { margin: 0; font: 12px/1.5 monospace; white-space: pre-wrap; overflow-wrap: anywhere }
</style></head><body><pre>${text}</pre></body></html>`);
