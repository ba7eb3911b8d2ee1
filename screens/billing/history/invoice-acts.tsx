/*
 * Shows the acts of an invoice and, while they may still change, a pencil that opens the editor.
 * `InvoiceActs` decides from the row whether editing is possible, and takes the acts themselves
 * from the document. `ActList` reads and prints them, and can be used without an invoice's row.
 */
import { ActionIcon, Group, Text, Title } from '@mantine/core';
import { IconPencil } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { quantityOf } from '#shared/billing/act-line.ts';
import { readInvoiceData } from '#shared/billing/invoices/invoice-data.ts';
import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { printedDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import type { AnswerOf } from '../../data/operations.ts';
import { confirmChangeAtCns } from './at-cns.ts';
import { EditActsModal } from './edit-acts-modal.tsx';
import classes from './history.module.css';

interface Props {
  row: InvoiceHistoryRow;
  document: AnswerOf<'get-invoice'>;
}

/** What was billed. It can be corrected until the invoice has left the practice. */
export function InvoiceActs({ row, document }: Props) {
  const { t } = useTranslation();
  // Set from the answer to `confirmChangeAtCns`, so declining leaves the editor closed. The editor
  // is mounted only while this is true and begins afresh each time.
  const [isEdited, setEdited] = useState(false);
  // Either way of sending is enough: a recorded sending date or a response through the eConnector.
  // A response field of null or 0 doesn't count.
  const hasLeft = row.invoice_mail_at !== null || row.invoice_has_econnector_response === 1;
  // For a PID or deleted invoice, both the pencil and the sentence about sent acts are left out,
  // since sending isn't what prevents the change there.
  const isOpen = row.invoice_is_pid === 0 && row.invoice_status !== 'deleted';
  return (
    <section>
      <Group justify="space-between" mb="xs">
        <Title order={3}>{t('invoiceHistory.acts', 'Actes')}</Title>
        {isOpen && !hasLeft && (
          <ActionIcon
            size="sm"
            aria-label={t('invoiceHistory.editActs', 'Modifier les actes')}
            onClick={async () => setEdited(await confirmChangeAtCns(row))}
          >
            <IconPencil size={16} />
          </ActionIcon>
        )}
      </Group>
      <ActList data={document.invoice_data} day={printedDay(row.invoice_created_at)} />
      {isOpen && hasLeft && (
        <Text size="sm" c="dimmed">
          {t(
            'invoiceHistory.actsAreSent',
            'La facture est envoyée : ses actes ne peuvent plus être modifiés.',
          )}
        </Text>
      )}
      {isEdited && <EditActsModal document={document} onClose={() => setEdited(false)} />}
    </section>
  );
}

/** An act whose date differs from the invoice's `day` shows its own. */
export function ActList({ data, day }: { data: string | null; day?: string }) {
  const { t } = useTranslation();
  // Data that can't be read gives a sentence instead of an error. An empty list of lines is
  // readable and gives an empty list.
  const lines = readInvoiceData(data)?.lines;
  if (!lines) {
    return (
      <Text c="dimmed">{t('invoiceHistory.actsUnread', 'Les actes de cette facture sont illisibles.')}</Text>
    );
  }
  // The number stands before the description only for a quantity above 1. Days are compared as
  // printed, so a differing time on the same day adds nothing. Without `day`, no act shows a date.
  return (
    <ul className={classes.acts}>
      {lines.map((line) => (
        <li key={line.uuid}>
          <span>{joined(' ', line.code, ...line.suffixes)}</span>
          <span>
            {joined(' × ', quantityOf(line) > 1 ? line.number : '', line.desc)}
            {day && printedDay(line.dateOfService) !== day && (
              <Text span c="dimmed">
                {' '}
                {printedDay(line.dateOfService)}
              </Text>
            )}
          </span>
          <span>{line.tarif}</span>
        </li>
      ))}
    </ul>
  );
}
