/*
 * Loads the rows of the selected invoices, sets aside the fees that another invoice already asks
 * for, and passes the rest to a preview with a print panel. The chosen paper drives everything
 * there: which pages are fetched, which step may be marked as sent, and which notes are shown. The
 * panel gets functions rather than data, so the paper and the list to mark are worked out when it
 * calls them. Once it is done, the fees left out are reported before the dialog closes.
 */
import { Alert, Checkbox, Select, Text } from '@mantine/core';
import { use, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import type { InvoicePaper } from '#shared/billing/invoices/reminders.ts';
import { isDentist } from '#shared/doctors/specialities.ts';
import { Refusal } from '../../data/bridge.ts';
import { notifyError } from '../../data/notifications.ts';
import { fetchAnswer, useAnswer, WindowDoctor } from '../../data/operations.ts';
import { text, type Text as Words } from '../../data/text.ts';
import { Slots, useExtensions } from '../../shell/extensions.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered, Failed } from '../../ui/pages/states.tsx';
import { useReplacementPaper } from '../../ui/print/replacement-paper.ts';
import { SheetsWithPanel } from '../../ui/print/sheet-preview.tsx';
import { IgnoredRows } from '../ignored-rows.tsx';
import { memoireOriginals, memoireSending } from '../memoire-points.ts';
import { InvoicePreview } from '../print/invoice-preview.tsx';
import { InvoicePrintPanel } from '../print/invoice-print-panel.tsx';
import { useInvoiceNumber } from './history-rows.ts';
import { type ChosenInvoices, steps } from './invoice-actions.ts';
import { originalIdOf } from './original-id.ts';
import { unpaid } from './status-tabs.tsx';

interface Props extends ChosenInvoices {
  /** Called with the fees that were left out, once the others are printed. */
  onLeftOut(invoiceIds: readonly number[]): void;
  onClose(): void;
}

/**
 * The order of the keys is the order of the options in the select. As a Record, it doesn't compile
 * if a paper has no name.
 */
const paperNames: Record<InvoicePaper, Words> = {
  invoice: text('invoiceHistory.invoice', 'Facture'),
  copy: text('invoiceHistory.certifiedCopy', 'Copie conforme'),
  dental: text('invoiceHistory.dentalMemoire', 'Mémoire de prothèse dentaire'),
  rappel1: text('topToolbar.rappel1', '1er rappel'),
  rappel2: text('topToolbar.rappel2', '2e rappel'),
  tribunal: text('topToolbar.tribunal', 'Mise en demeure'),
};

/**
 * Previews a paper of the selected invoices, by default the one that they are all due for. Enter prints it. A fee that is
 * asked for with its invoice's reminders is left out, unless nothing else was selected.
 */
export function PrintModal({ invoiceIds: selected, ignoredCount, onLeftOut, onClose }: Props) {
  const { t } = useTranslation();
  const rows = useAnswer('get-invoice-rows', { keys: [...selected] });
  // Empty until the rows have arrived, so at first the title counts the whole selection.
  const asked = rows.data?.flatMap((row) => (row.invoice_asked_with ? row.invoice_id! : [])) ?? [];
  const others = selected.filter((id) => !asked.includes(id));
  // If 1, 2 and 3 are selected and 3 is asked for with 1, then others is [1, 2] and 3 is left out.
  // If only 3 is selected, others is empty and 3 is printed after all.
  const invoiceIds = others.length ? others : selected;
  // The count is of what will be printed, not of what was selected, and i18next picks the singular
  // or plural from it.
  const title = t('invoiceHistory.printTitle', {
    defaultValue_one: 'Imprimer la facture',
    defaultValue_other: 'Imprimer {{count}} factures',
    count: invoiceIds.length,
  });
  return (
    <Dialog onClose={onClose} size="sheet" title={title}>
      <Answered by={rows}>
        {(found) => (
          <Papers
            rows={found.filter((row) => invoiceIds.includes(row.invoice_id!))}
            askedCount={asked.length}
            onDone={() => {
              // When others is empty the fees themselves were printed, so none is reported.
              // Otherwise the list is passed on even if it is empty.
              if (others.length) onLeftOut(asked);
              onClose();
            }}
            {...{ invoiceIds, ignoredCount }}
          />
        )}
      </Answered>
    </Dialog>
  );
}

interface PapersProps extends ChosenInvoices {
  /**
   * Not necessarily in the order of invoiceIds; whatever depends on the order has to follow the
   * ids.
   */
  rows: InvoiceHistoryRow[];
  /** How many selected invoices are asked for with another one. They are among the rows only if nothing else is. */
  askedCount: number;
  onDone(): void;
}

function Papers({ rows, askedCount, invoiceIds, ignoredCount, onDone }: PapersProps) {
  const { t } = useTranslation();
  const ids = [...invoiceIds];
  // fetchAnswer runs outside of rendering, where no context can be read, so the doctor is read
  // here and passed along.
  const doctor = use(WindowDoctor);
  const card = useAnswer('get-doctor', {}).data;
  // Worked out once, at mounting, so a later refresh of the rows doesn't undo the user's choice.
  // The paper is that of the first step whose status all rows share; with mixed statuses no step
  // fits and it is the invoice.
  const [paper, setPaper] = useState<InvoicePaper>(
    () =>
      stepsByStatus.find(([status]) => rows.every((row) => row.invoice_status === status))?.[1].paper ??
      'invoice',
  );
  // The paper is part of the question, so choosing another one asks for a new preview.
  const pages = useAnswer('get-printed-invoices', { ids, paper });
  const { replacement, replacedHtml, replacePaper } = useReplacementPaper();
  const fileName = t('invoiceHistory.fileName', 'Factures');
  const { numberOf } = useInvoiceNumber();
  // Only the first extension is used; without one, batchOf is undefined and the ordinary pages are
  // printed.
  const [batchOf] = useExtensions(memoireOriginals);
  // A string rather than an array, because the effect below depends on it: arrays would be new at
  // each render and start the batch again, while equal strings compare as equal. It is empty for a
  // single invoice and when no row has an original.
  const originals = ids.length > 1 ? rows.flatMap((row) => originalIdOf(row) ?? []).join() : '';
  useEffect(() => {
    if (!originals || !batchOf) return;
    // Puts the rows into the order of the selection, so that the batch has the same order as the
    // ids.
    const inOrder = ids.flatMap((id) => rows.find((row) => row.invoice_id === id) ?? []);
    const memoires = inOrder.map((row) => ({ row, fileName: `Facture_${numberOf(row)}` }));
    // A failure is reported and then becomes undefined instead of a rejection, so printing falls
    // back on the ordinary pages rather than failing as well.
    replacePaper(batchOf({ memoires, fileName, doctor }).catch((error) => void notifyError(error)));
    // Withdraws the batch when the originals change or the dialog closes, so that it can't stand
    // in for other invoices.
    return () => replacePaper(undefined);
  }, [originals]);
  const [isToBeMarked, setToBeMarked] = useState(true);
  // A paper that belongs to no step leaves both undefined: no row is then due, the checkbox is
  // hidden and the panel gets no operation to mark with.
  const [status, step] = stepsByStatus.find(([, each]) => each.paper === paper) ?? [];
  // Of the given rows, those whose status is the one that the chosen paper answers. An invoice
  // that is merely printed again has another status and isn't marked. Used for the count on the
  // checkbox and again, on fetched rows, for what the panel marks.
  const dueAmong = (found: InvoiceHistoryRow[]) =>
    found.flatMap((row) => (row.invoice_status === status ? row.invoice_id! : []));
  const due = dueAmong(rows);
  const areOwed = rows.every((row) => unpaid.includes(row.invoice_status));
  // A single paid invoice in the selection hides all three reminders. The dental paper stays
  // hidden until the doctor's card has loaded, and a PID invoice rules it out.
  const isOffered: Record<InvoicePaper, boolean> = {
    invoice: true,
    copy: ids.length === 1,
    dental: !!card && isDentist(card) && rows.every((row) => !row.invoice_is_pid),
    rappel1: areOwed,
    rappel2: areOwed,
    tribunal: areOwed,
  };
  // A replacement stands for the invoice only; reminders and copies keep their own pages, in the
  // preview as in print.
  const isInvoice = paper === 'invoice';
  /** The patient may have paid, at another workstation, since the dialog was opened. */
  const stillToPrint = async () => {
    if (paper !== 'rappel1' && paper !== 'rappel2' && paper !== 'tribunal') return ids;
    // With a staleTime of 0 the cached rows aren't reused, which is what lets a payment noted
    // elsewhere show up.
    const found = await fetchAnswer('get-invoice-rows', { keys: ids }, doctor, { staleTime: 0 });
    const owed = found.flatMap((row) => (unpaid.includes(row.invoice_status) ? row.invoice_id : []));
    // Stops before anything is fetched for printing; an empty list would otherwise go on to the
    // request for several invoices.
    if (!owed.length) throw new Refusal('all_paid');
    // Filters the ids instead of returning owed, to keep the order of the selection: with ids [7,
    // 4, 9] and owed [4, 7] the result is [7, 4].
    return ids.filter((id) => owed.includes(id));
  };
  return (
    <SheetsWithPanel>
      {pages.error ? (
        <Failed error={pages.error} retry={pages.refetch} />
      ) : (
        <InvoicePreview html={(isInvoice && replacedHtml) || pages.data} />
      )}
      <InvoicePrintPanel
        paper={async () => {
          // Waits for a replacement that is still being prepared, so that printing early doesn't
          // produce the ordinary pages instead.
          const replaced = isInvoice && (await replacement);
          if (replaced) return replaced;
          const ids = await stillToPrint();
          // The count is taken after the paid ones are gone, so two reminders of which one was
          // paid meanwhile are printed as a single one. The answer for one invoice is returned as
          // it is; that for several is bare HTML and gets the common file name.
          return ids.length === 1
            ? fetchAnswer('get-printed-invoice', { id: ids[0]!, paper }, doctor)
            : { html: await fetchAnswer('get-printed-invoices', { ids, paper }, doctor), fileName };
        }}
        mark={step?.operation}
        sends={async () =>
          isToBeMarked ? dueAmong(await fetchAnswer('get-invoice-rows', { keys: ids }, doctor)) : []
        }
        onDone={onDone}
      >
        <Select
          label={t('invoiceHistory.paper', 'Document')}
          allowDeselect={false}
          data={Object.entries(paperNames).flatMap(([value, { key, french }]) =>
            isOffered[value as InvoicePaper] ? { value, label: t(key, french) } : [],
          )}
          value={paper}
          onChange={(chosen) => setPaper(chosen as InvoicePaper)}
        />
        {paper === 'tribunal' && (
          <Alert color="yellow">
            {t('invoiceHistory.checkCourt', 'La justice de paix est déduite du code postal : vérifiez-la.')}
          </Alert>
        )}
        {isInvoice && ids.length === 1 && rows[0]?.invoice_econnector_accepted === 1 && (
          <Slots point={memoireSending} props={{ row: rows[0], replacePaper }} />
        )}
        <IgnoredRows count={ignoredCount} />
        {askedCount > 0 &&
          (rows.some((row) => row.invoice_asked_with) ? (
            <Alert color="yellow">
              {t(
                'invoiceHistory.askedTwice',
                'Le rappel de la facture liée réclame déjà ce montant : envoyé à part, il serait demandé deux fois.',
              )}
            </Alert>
          ) : (
            <Text size="xs" c="dimmed">
              {t(
                'invoiceHistory.askedWithReminder',
                'Frais non imprimés, car le rappel de leur facture les réclame : {{n}}',
                { n: askedCount },
              )}
            </Text>
          ))}
        {due.length > 0 && (
          <Checkbox
            label={t('invoiceHistory.markAsMailSent', {
              defaultValue_one: 'La marquer comme envoyée',
              defaultValue_other: 'En marquer {{count}} comme envoyées',
              count: due.length,
            })}
            checked={isToBeMarked}
            onChange={(event) => setToBeMarked(event.currentTarget.checked)}
          />
        )}
      </InvoicePrintPanel>
    </SheetsWithPanel>
  );
}

/**
 * Read only while components render, when the module has been evaluated, so it may stand below
 * them. The order of the entries decides which step find meets first.
 */
const stepsByStatus = Object.entries(steps);
