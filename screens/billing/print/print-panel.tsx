import { Alert, Button, Stack } from '@mantine/core';
import { IconDownload, IconPrinter } from '@tabler/icons-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { confirm } from '../../ui/confirm.tsx';
import { useFastPrint } from '../../ui/print/fast-print.ts';
import { PrinterControls } from '../../ui/print/printer-controls.tsx';
import { downloadPdfFromHtml } from './pdf-download.ts';

interface Props {
  /** What is printed. Who is quicker than its answer waits for it. */
  paper(): Promise<{ html: string; fileName: string }>;
  /** The invoices that count as sent once their paper is out. */
  sends(): Promise<readonly number[]>;
  onDone(): void;
  /** While a sheet is on its way to the printer, nobody may leave. */
  setLocked?(isLocked: boolean): void;
  /** Stands under the button. */
  children?: ReactNode;
}

/** Brings invoices to paper or into a file. What the printer refuses is told, and marks nothing. */
export function PrintPanel({ paper, sends, onDone, setLocked, children }: Props) {
  const { t } = useTranslation();
  const markSent = useAction('mark-invoices-as-mail-sent');
  const printing = useFastPrint();
  // What comes next may become known only while the sheet is printed.
  const done = useRef(onDone);
  done.current = onDone;
  const [isBusy, setBusy] = useState(false);
  useEffect(() => setLocked?.(isBusy), [isBusy, setLocked]);
  const [printError, setPrintError] = useState<Error | null>(null);
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (printError && !isBusy) button.current?.focus();
  }, [printError, isBusy]);
  const [isSaving, setSaving] = useState(false);
  const [pdfError, setPdfError] = useState<Error | null>(null);

  const print = async () => {
    if (isBusy) return;
    setPrintError(null);
    setBusy(true);
    try {
      const [{ html }, sent] = await Promise.all([paper(), sends()]);
      const outcome = await printing.printHtml(html);
      const question = {
        title: t('printPanel.isPrinted', 'L’impression a-t-elle réussi ?'),
        yes: t('printPanel.markSent', 'Oui, marquer comme envoyé'),
        isHarmless: true,
      };
      if (sent.length) {
        if (outcome === 'perhaps' && !(await confirm(question))) return;
        // The paper is out: a mark that failed is told, and can be set in the history.
        await markSent.mutateAsync({ ids: [...sent] }).catch(() => {});
      }
      done.current();
    } catch (error) {
      setPrintError(error as Error);
    } finally {
      setBusy(false);
    }
  };
  const save = async () => {
    setPdfError(null);
    setSaving(true);
    try {
      const { html, fileName } = await paper();
      await downloadPdfFromHtml(html, fileName);
    } catch (error) {
      setPdfError(error as Error);
    } finally {
      setSaving(false);
    }
  };

  return (
    <Stack gap="md">
      <Button
        ref={button}
        size="lg"
        autoFocus
        data-autofocus
        leftSection={<IconPrinter size={20} />}
        loading={isBusy}
        onKeyDown={(event) => event.repeat && event.preventDefault()}
        onClick={print}
      >
        {t('commonButtons.print', 'Imprimer')}
      </Button>
      {children}
      {printError && (
        <Alert color="red" role="alert" title={t('printPanel.notPrinted', 'Rien n’a été imprimé')}>
          {errorText(printError)}
        </Alert>
      )}
      <PrinterControls by={printing} />
      <Button variant="default" leftSection={<IconDownload size={16} />} loading={isSaving} onClick={save}>
        {t('printOrdonnanceModal.downloadPDF', 'Enregistrer en PDF')}
      </Button>
      {pdfError && (
        <Alert color="red" role="alert" title={t('common.pdfDownloadError', 'Le PDF n’a pas pu être créé')}>
          {errorText(pdfError)}
        </Alert>
      )}
    </Stack>
  );
}
