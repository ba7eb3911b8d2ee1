/*
 * Finds the invoices among a message's attachments, offers to mark the unsent ones, and does the
 * marking. Ticking the box only notes the wish in the message; nothing is marked until
 * markInvoicesSent runs.
 */
import { Checkbox } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { isToBeSent } from '#shared/billing/invoices/invoice-history.ts';
import { groupBy } from '#shared/group-by.ts';
import { fetchAnswer, makeRequest, useAnswers } from '../../data/operations.ts';
import type { Compose } from './compose.ts';

interface Props {
  compose: Compose;
  isDisabled: boolean;
  onChange(marksSent: boolean): void;
}

/** Offers to mark the attached invoices that their patients haven't got yet: the mail may go to somebody else. */
export function MarkSent({ compose, isDisabled, onChange }: Props) {
  const { t } = useTranslation();
  // An answer that hasn't arrived counts as no rows, so the box stays hidden until an unsent
  // invoice is known.
  const count = useAnswers('get-invoice-rows', invoicesIn(compose))
    .flatMap(({ data = [] }) => data)
    .filter(isToBeSent).length;
  return (
    count > 0 && (
      <Checkbox
        label={t('invoiceHistory.markAsMailSent', {
          defaultValue_one: 'La marquer comme envoyée',
          defaultValue_other: 'En marquer {{count}} comme envoyées',
          count,
        })}
        checked={compose.marksSent ?? false}
        disabled={isDisabled}
        onChange={(event) => onChange(event.currentTarget.checked)}
      />
    )
  );
}

/**
 * Doesn't look at marksSent, so the caller has to. The rows are fetched anew, which leaves out
 * invoices that were marked since the box was shown.
 */
export async function markInvoicesSent(compose: Compose): Promise<void> {
  for (const { doctor, input } of invoicesIn(compose)) {
    const rows = (await fetchAnswer('get-invoice-rows', input, doctor)).filter(isToBeSent);
    const ids = rows.map(({ invoice_id }) => invoice_id!);
    if (ids.length) await makeRequest('mark-invoices-as-mail-sent', { ids }, doctor);
  }
}

/** Each doctor's own. */
function invoicesIn({ attachments }: Compose) {
  const marks = attachments.flatMap((item) =>
    item.kind === 'document' && item.mark.kind === 'invoices' ? item : [],
  );
  // Two invoices of one doctor and one of another give two requests, with two keys and one.
  return [...groupBy(marks, ({ doctor }) => doctor)].map(([doctor, ofDoctor]) => ({
    doctor,
    input: { keys: ofDoctor.map(({ mark }) => mark.documentId) },
  }));
}
