/*
 * Holds two dialogs opened from a message, one with its raw source and one for printing, and the
 * line of recipients that the print header shares with the viewer. The source dialog asks for its
 * text itself and needs just the list's row. The print dialog needs the loaded message, draws it
 * in a MailFrame with a header on top and prints that frame alone.
 */
import { Button, Group, Stack, Text, Textarea } from '@mantine/core';
import { useMutation } from '@tanstack/react-query';
import i18next from 'i18next';
import { useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedMoment } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import type { MessageDetail, MessageSummary } from '#shared/mail/mail.ts';
import { notifyError } from '../../data/notifications.ts';
import { fileUrl, useAnswer } from '../../data/operations.ts';
import { CopyButton } from '../../ui/copy-button.tsx';
import { formatSize } from '../../ui/file-size.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { download } from '../bytes.ts';
import { addressList, fullAddress, subjectOf } from '../format.ts';
import type { MessageRow } from '../mailbox/list-store.ts';
import { MailFrame } from './mail-frame.tsx';

/**
 * A plain function that can be called outside a hook, so it takes i18next directly. A message
 * without recipients in one of the fields passes an empty string for that part.
 */
export const recipientsLine = ({ to, cc }: MessageSummary): string =>
  joined(
    ' · ',
    to.length ? i18next.t('mail.toLine', 'À : {{to}}', { to: addressList(to) }) : '',
    cc.length ? `Cc ${addressList(cc)}` : '',
  );

/**
 * The text shown may be only the beginning, while the download uses the file's own URL and not
 * this text. The size in the note is counted in UTF-8 bytes through a Blob, as the text's length
 * would count "é" as 1 instead of 2.
 */
export function MessageSourceModal({ row, onClose }: { row: MessageRow; onClose(): void }) {
  const { t } = useTranslation();
  const { ref, doctor } = row;
  const save = useMutation({
    // A message has no file name, so its subject is passed where an attachment passes its name.
    mutationFn: () =>
      download('save-mail-source', row.subject, fileUrl('mail-source-file', { ref }, doctor), doctor),
    onError: notifyError,
  });
  const title = t('mail.sourceTitle', 'Source du message');
  // With a gcTime of 0 the source isn't kept in the cache after the dialog is closed.
  return (
    <Dialog size="wide" title={title} onClose={onClose}>
      <Answered by={useAnswer('mail-source', { ref }, { gcTime: 0 })}>
        {({ source: { text, truncated } }) => (
          <Stack>
            <Textarea
              aria-label={title}
              readOnly
              spellCheck={false}
              rows={22}
              value={text}
              styles={{ input: { fontFamily: 'var(--mantine-font-family-monospace)' } }}
            />
            <Group justify="end" gap="sm">
              {truncated && (
                <Text c="dimmed" mr="auto">
                  {t(
                    'mail.sourceTruncated',
                    'Seul le début ({{size}}) est affiché. Le fichier contient tout.',
                    { size: formatSize(new Blob([text]).size) },
                  )}
                </Text>
              )}
              <CopyButton text={text} />
              <Button variant="default" loading={save.isPending} onClick={() => save.mutate()}>
                {t('historyRowMenu.download', 'Télécharger')}
              </Button>
            </Group>
          </Stack>
        )}
      </Answered>
    </Dialog>
  );
}

export function PrintMessageModal({ message, onClose }: { message: MessageDetail; onClose(): void }) {
  const { t } = useTranslation();
  // Printing goes through this frame's window. The page's own window would print the whole
  // application.
  const frame = useRef<HTMLIFrameElement>(null);
  // Set by the frame once its document has loaded. Until then the print button is disabled, since
  // there would be nothing to print.
  const [isReady, setReady] = useState(false);
  // MailFrame rebuilds its document when the header object changes. Without the memo every render
  // here, such as the one after onReady, would hand it a new object.
  const header = useMemo(() => {
    const names = message.attachments.map(({ name }) => name).join(', ');
    const lines = [
      t('invoiceEmails.send.from', 'De : {{email}}', {
        email: message.from ? fullAddress(message.from) : '',
      }),
      recipientsLine(message),
      printedMoment(message.date ?? ''),
      names && `${t('mail.attachments', 'Pièces jointes')} · ${names}`,
    ];
    // Drops the lines that came out empty. Without attachments, names is "" and so is its line.
    // The sender's line stays even if there is no sender, because its label is never empty.
    return { subject: subjectOf(message), lines: lines.filter(Boolean) };
  }, [message, t]);
  const print = t('historyRowMenu.print', 'Imprimer');
  return (
    <Dialog size="wide" title={print} onClose={onClose}>
      <Stack h="65vh" gap="xs">
        <MailFrame ref={frame} content={message} header={header} onReady={() => setReady(true)} />
        <Group justify="end" gap="sm">
          <Button variant="default" onClick={onClose}>
            {t('ui.cancel', 'Annuler')}
          </Button>
          <Button disabled={!isReady} onClick={() => frame.current?.contentWindow?.print()}>
            {print}
          </Button>
        </Group>
      </Stack>
    </Dialog>
  );
}
