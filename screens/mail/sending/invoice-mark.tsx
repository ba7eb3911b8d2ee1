/*
 * Sums up an invoice's last mail as one small icon with a tooltip. The status picks icon, colour
 * and sentence together, so the three can't disagree. Recipient and error are then joined to that
 * sentence, and the result serves both as the tooltip and as the icon's accessible name.
 */
import { Tooltip } from '@mantine/core';
import { IconMailCheck, IconMailQuestion, IconMailX } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { printedMoment } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { refusalText } from '../../data/refusals.ts';
import { invoiceEmailKindLabel, unconfirmedText } from './words.ts';

/** The outcome of an invoice's latest e-mail. */
export function InvoiceEmailStatusMark({ row }: { row: InvoiceHistoryRow }) {
  const { t } = useTranslation();
  const { invoice_email_status: status, invoice_email_error: error } = row;
  const kind = invoiceEmailKindLabel(row.invoice_email_kind);
  // Only the text for 'sent' uses the date; a row without a sending time passes an empty string.
  const date = printedMoment(row.invoice_email_sent_at ?? '');
  // Whatever is neither 'sent' nor 'failed' ends in the last branch, so a missing or new status
  // reads as unconfirmed and not as a success.
  const [Icon, color, text] =
    status === 'sent'
      ? ([
          IconMailCheck,
          'teal',
          t('invoiceEmails.status.sentAt', '{{kind}} : e-mail envoyé {{date}}', { kind, date }),
        ] as const)
      : status === 'failed'
        ? ([
            IconMailX,
            'red',
            t(
              'invoiceEmails.status.failed',
              '{{kind}} : l’e-mail n’est pas parti. Vérifiez l’adresse, puis renvoyez-le.',
              { kind },
            ),
          ] as const)
        : ([IconMailQuestion, 'orange', `${kind} · ${unconfirmedText()}`] as const);
  // A refusal code with a text is shown in words, and any other error just as it was stored.
  const label = joined(' · ', text, row.invoice_email_recipient, error && (refusalText(error) ?? error));
  return (
    <Tooltip label={label} multiline maw="20rem" withArrow>
      <Icon
        size={16}
        role="img"
        aria-label={label}
        style={{ marginInline: 'var(--mantine-spacing-xs) 0', color: `var(--mantine-color-${color}-text)` }}
        data-testid="invoice-email-status"
        data-status={status}
      />
    </Tooltip>
  );
}
