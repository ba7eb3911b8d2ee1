import { Checkbox } from '@mantine/core';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, fetchAnswer, useAnswer, WindowDoctor } from '../../data/operations.ts';
import { Slots } from '../../shell/extensions.tsx';
import { Dialog } from '../../ui/dialog.tsx';
import { useReplacementPaper } from '../../ui/print/replacement-paper.ts';
import { SheetPreview, SheetsWithPanel } from '../../ui/print/sheet-preview.tsx';
import { Answered } from '../../ui/states.tsx';
import { memoireSending } from '../memoire-points.ts';
import { InvoicePrintPanel } from '../print/invoice-print-panel.tsx';
import { MissingAccount } from '../print/missing-account.tsx';

interface Props {
  invoiceIds: readonly number[];
  onClose(): void;
}

/** Previews the memoires of the selected invoices. Enter prints them. */
export function PrintModal({ invoiceIds, onClose }: Props) {
  const { t } = useTranslation();
  const ids = [...invoiceIds];
  const pages = useAnswer('get-printed-invoices', { ids });
  const doctor = use(WindowDoctor);
  const rows = useAnswer('get-invoice-rows', { keys: ids }).data ?? [];
  const unsent = unsentAmong(rows);
  const { replacement, replacedHtml, replacePaper } = useReplacementPaper();
  const [isToBeMarked, setToBeMarked] = useState(true);
  const title = t('invoiceHistory.printTitle', {
    defaultValue_one: 'Imprimer la facture',
    defaultValue_other: 'Imprimer {{count}} factures',
    count: ids.length,
  });
  return (
    <Dialog onClose={onClose} size="68rem" title={title}>
      <Answered by={pages}>
        {(html) => (
          <SheetsWithPanel>
            <SheetPreview html={replacedHtml ?? html} />
            <InvoicePrintPanel
              paper={async () =>
                ids.length === 1
                  ? ((await replacement) ?? fetchAnswer('get-printed-invoice', { id: ids[0]! }, doctor))
                  : { html, fileName: t('invoiceHistory.fileName', 'Factures') }
              }
              sends={async () =>
                isToBeMarked ? unsentAmong(await fetchAnswer('get-invoice-rows', { keys: ids }, doctor)) : []
              }
              onDone={onClose}
            >
              <MissingAccount html={html} />
              {ids.length === 1 && rows[0]?.invoice_econnector_accepted === 1 && (
                <Slots point={memoireSending} props={{ row: rows[0], replacePaper }} />
              )}
              {unsent.length > 0 && (
                <Checkbox
                  label={t('invoiceHistory.markAsMailSent', {
                    defaultValue_one: 'La marquer comme envoyée',
                    defaultValue_other: 'En marquer {{count}} comme envoyées',
                    count: unsent.length,
                  })}
                  checked={isToBeMarked}
                  onChange={(event) => setToBeMarked(event.currentTarget.checked)}
                />
              )}
            </InvoicePrintPanel>
          </SheetsWithPanel>
        )}
      </Answered>
    </Dialog>
  );
}

const unsentAmong = (rows: AnswerOf<'get-invoice-rows'>): number[] =>
  rows.flatMap((row) => (row.invoice_status === 'invoice_not_sent' ? row.invoice_id! : []));
