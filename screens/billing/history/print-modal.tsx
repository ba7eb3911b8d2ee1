import { Alert, Button, Checkbox, Modal, Stack } from '@mantine/core';
import { IconDownload, IconPrinter } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { confirm } from '../../ui/confirm.tsx';
import { useAction, useAnswer } from '../../ui/data.ts';
import { tellFailed } from '../../ui/notice.ts';
import { errorText } from '../../ui/refusals.ts';
import { Answered } from '../../ui/states.tsx';
import { useFastPrint } from '../print/fast-print.ts';
import { downloadPdfFromHtml } from '../print/pdf-download.ts';
import { PrinterControls } from '../print/printer-controls.tsx';
import { SheetPreview } from '../print/sheet-preview.tsx';
import classes from './history.module.css';

interface Props {
  invoiceIds: readonly number[];
  onClose(): void;
}

/** The memoires of the chosen invoices as they will lie in the printer. Enter prints them. */
export function PrintModal({ invoiceIds, onClose }: Props) {
  const { t } = useTranslation();
  const ids = [...invoiceIds];
  const pages = useAnswer('get-printed-invoices', { ids });
  const title = t('invoiceHistory.printTitle', {
    defaultValue_one: 'Imprimer la facture',
    defaultValue_other: 'Imprimer {{count}} factures',
    count: ids.length,
  });
  return (
    <Modal opened onClose={onClose} size="68rem" title={title}>
      <Answered by={pages}>
        {(html) => (
          <div className={classes.print}>
            <SheetPreview html={html} />
            <PrintControls ids={ids} html={html} onDone={onClose} />
          </div>
        )}
      </Answered>
    </Modal>
  );
}

function PrintControls({ ids, html, onDone }: { ids: number[]; html: string; onDone(): void }) {
  const { t } = useTranslation();
  const printing = useFastPrint();
  const rows = useAnswer('get-invoice-rows', { keys: ids }).data ?? [];
  const unsent = rows.flatMap((row) => (row.invoice_status === 'invoice_not_sent' ? row.invoice_id! : []));
  const markSent = useAction('mark-invoices-as-mail-sent');
  const [isToBeMarked, setToBeMarked] = useState(true);
  const [isSaving, setSaving] = useState(false);
  const [isPrinting, setPrinting] = useState(false);

  const print = async () => {
    setPrinting(true);
    try {
      const outcome = await printing.printHtml(html);
      const question = {
        title: t('invoiceHistory.isPrinted', 'L’impression a-t-elle réussi ?'),
        yes: t('invoiceHistory.markPrinted', 'Oui, marquer comme envoyé'),
      };
      if (isToBeMarked && unsent.length && (outcome === 'printed' || (await confirm(question)))) {
        await markSent.mutateAsync({ ids: unsent });
      }
      onDone();
    } catch {
      // Told above the button, or by the action itself.
    } finally {
      setPrinting(false);
    }
  };
  const download = async () => {
    setSaving(true);
    const name = t('invoiceHistory.fileName', 'Factures');
    await downloadPdfFromHtml(html, name).catch(tellFailed);
    setSaving(false);
  };
  return (
    <Stack>
      {printing.error && (
        <Alert color="red" role="alert">
          {errorText(printing.error)}
        </Alert>
      )}
      <Button
        data-autofocus
        autoFocus
        size="lg"
        leftSection={<IconPrinter size={20} />}
        loading={isPrinting}
        onClick={print}
      >
        {t('invoiceHistory.print', 'Imprimer')}
      </Button>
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
      <PrinterControls by={printing} />
      <Button
        variant="default"
        leftSection={<IconDownload size={16} />}
        loading={isSaving}
        onClick={download}
      >
        {t('invoiceHistory.savePdf', 'Enregistrer en PDF')}
      </Button>
    </Stack>
  );
}
