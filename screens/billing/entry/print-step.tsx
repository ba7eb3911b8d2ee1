/*
 * Shows a stored invoice as it will be printed, beside the controls to print it, send it or
 * finish. The preview and the row are read while rendering, but the print panel gets callbacks
 * that fetch again when they are called. Whatever the sending slot passes to `replacePaper` goes
 * through the shared replacement state, which takes precedence over the stored paper in the
 * preview and in print.
 */
import { Button, Stack, Text } from '@mantine/core';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isToBeSent } from '#shared/billing/invoices/invoice-history.ts';
import { fetchAnswer, useAnswer, WindowDoctor } from '../../data/operations.ts';
import { Slots } from '../../shell/extensions.tsx';
import { Failed } from '../../ui/pages/states.tsx';
import { useReplacementPaper } from '../../ui/print/replacement-paper.ts';
import { memoireSending } from '../memoire-points.ts';
import { InvoicePreview } from '../print/invoice-preview.tsx';
import { InvoicePrintPanel } from '../print/invoice-print-panel.tsx';
import classes from './steps.module.css';

/**
 * `onDone` goes to the print panel and also to the button that finishes without printing, so a
 * call of it is no proof of a printout. `setLocked` is shared too, by the panel and the sending
 * slot.
 */
interface Props {
  invoiceId: number;
  complementInformation?: boolean;
  onDone(): void;
  setLocked?(isLocked: boolean): void;
}

/** The last step of a classic invoice: its memoire, on paper or as a file. */
export function PrintStep({ invoiceId, complementInformation, onDone, setLocked }: Props) {
  const { t } = useTranslation();
  /** The memoire's id at the CNS, should it be sent there. */
  const [externalDocumentId] = useState(() => crypto.randomUUID());
  // Read during render because `use` can't be called inside the callbacks below. They pass it on
  // to `fetchAnswer` explicitly.
  const doctor = use(WindowDoctor);
  // The preview, the print and the sending slot must all get the same document id. That is why it
  // is held in state: an id made on each render would change the query's input each time.
  const paper = { id: invoiceId, externalDocumentId };
  const printed = useAnswer('get-printed-invoice', paper);
  // Until the rows have loaded, or if none is found, `row` is undefined, and both the note and the
  // sending slot stay out. `sends` doesn't rely on this copy but asks for the row again, so the
  // decision uses its state at that moment.
  const [row] = useAnswer('get-invoice-rows', { keys: [invoiceId] }).data ?? [];
  // `replacedHtml` serves the preview, while `replacement` is awaited before printing. When either
  // is null or undefined, the stored invoice is used.
  const { replacement, replacedHtml, replacePaper } = useReplacementPaper();

  // A failed load replaces the preview alone. The controls stay, so the user can still finish
  // without printing.
  return (
    <div className={classes.print} data-fills-page>
      {printed.error ? (
        <div>
          <Failed error={printed.error} retry={printed.refetch} retrying={printed.isFetching} />
        </div>
      ) : (
        <InvoicePreview html={replacedHtml ?? printed.data?.html} />
      )}
      <Stack gap="md" className={classes.controls}>
        <InvoicePrintPanel
          paper={async () => (await replacement) ?? fetchAnswer('get-printed-invoice', paper, doctor)}
          sends={async () =>
            (await fetchAnswer('get-invoice-rows', { keys: [invoiceId] }, doctor)).some(isToBeSent)
              ? [invoiceId]
              : []
          }
          onDone={onDone}
          setLocked={setLocked}
        >
          <Text size="sm" c="dimmed" className={classes.sentNote}>
            {row &&
              isToBeSent(row) &&
              t('invoiceClassicStep3.willBeSent', 'La facture sera marquée comme envoyée.')}
          </Text>
          {/* The button comes after the fields below can be clicked, and must not push them away. */}
          <Stack gap="md" mih="2rem">
            {row && (
              <Slots
                point={memoireSending}
                props={{
                  row,
                  documentId: externalDocumentId,
                  complementInformation,
                  replacePaper,
                  setLocked,
                }}
              />
            )}
          </Stack>
        </InvoicePrintPanel>
        <Button variant="subtle" onClick={onDone}>
          {t('invoiceClassicStep3.finish', 'Terminer sans imprimer')}
        </Button>
      </Stack>
    </div>
  );
}
