import { Alert, Button, Stack } from '@mantine/core';
import { IconDownload, IconPrinter } from '@tabler/icons-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Refusal } from '../../data/bridge.ts';
import { errorText } from '../../data/refusals.ts';
import { type PrintJob, useFastPrint } from './fast-print.ts';
import { downloadPdfFromHtml } from './pdf-download.ts';
import { PrinterControls, PrinterSelect } from './printer-controls.tsx';
import type { Paper } from './replacement-paper.ts';

/** A job that tells its own failure doesn't hold up the others. */
type PanelJob = PrintJob & { onPrintFailed?(error: Error): void };

/** After the system's dialog, nobody knows whether it was printed. A letter may have no paper at all. */
export type PrintOutcome = 'printed' | 'perhaps' | 'nothing';

interface Props<Prepared> {
  /** What is printed. A user who is quicker than its answer waits for it. */
  paper(): Promise<Paper>;
  /** Runs before the print, such as storing the document. Nothing is printed if it rejects. */
  prepare?(): Promise<Prepared>;
  /** For a document that goes out as several jobs, each with its own copies, in place of `paper`. */
  jobs?(): readonly PanelJob[] | Promise<readonly PanelJob[]>;
  /** What is saved as a PDF, if it differs from `paper`. */
  pdf?(): Promise<Paper>;
  onPrinted(outcome: PrintOutcome, prepared?: Prepared): unknown;
  onPdfSaved?(): void;
  /** What the button says, if it does more than print. */
  label?: string;
  /** What the button for the PDF says, if it does more than save it. */
  pdfLabel?: string;
  /** Neither to print nor to save. */
  isDisabled?: boolean;
  /** It would print nothing, but can be saved. */
  isPrintDisabled?: boolean;
  /** Blocks leaving while a sheet is on its way to the printer. */
  setLocked?(isLocked: boolean): void;
  /** The system's dialog has closed, and the user may have cancelled it. */
  isUnsure?: boolean;
  /** Shown under the button. */
  children?: ReactNode;
}

/** Prints a document or saves it as a PDF. It starts with the focus on "Imprimer", and shows what the printer refuses. */
export function PrintPanel<Prepared>(props: Props<Prepared>) {
  const { paper, pdf = paper, prepare, jobs, onPrinted, onPdfSaved } = props;
  const { isDisabled, isPrintDisabled, setLocked, isUnsure, children } = props;
  const { t } = useTranslation();
  const { label = t('commonButtons.print', 'Imprimer') } = props;
  const { pdfLabel = t('printOrdonnanceModal.downloadPDF', 'Enregistrer en PDF') } = props;
  const printing = useFastPrint();
  const [isBusy, setBusy] = useState(false);
  useEffect(() => setLocked?.(isBusy), [isBusy, setLocked]);
  const [printError, setPrintError] = useState<Error | null>(null);
  const [isPartlyPrinted, setPartlyPrinted] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (printError && !isBusy) button.current?.focus();
  }, [printError, isBusy]);
  const [isSaving, setSaving] = useState(false);
  const [pdfError, setPdfError] = useState<Error | null>(null);

  const print = async () => {
    if (isBusy) return;
    setPrintError(null);
    setPartlyPrinted(false);
    setBusy(true);
    try {
      const own = await paper();
      const prepared = await prepare?.();
      const all: readonly PanelJob[] = (await jobs?.()) ?? [{ html: own.html }];
      let outcome: PrintOutcome = all.length ? 'printed' : 'nothing';
      for (const [index, { html, onPrintFailed, ...options }] of all.entries()) {
        setPartlyPrinted(index > 0);
        const printed = printing.printHtml(html, options);
        if (onPrintFailed) await printed.catch(onPrintFailed);
        else outcome = await printed;
      }
      await onPrinted(outcome, prepared);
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
      const { html, fileName, savePdf } = await pdf();
      await (savePdf ? savePdf() : downloadPdfFromHtml(html, fileName));
      onPdfSaved?.();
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
        data-demo="print"
        variant={isUnsure ? 'default' : 'filled'}
        leftSection={<IconPrinter size={20} />}
        loading={isBusy}
        disabled={isDisabled || isPrintDisabled}
        onKeyDown={(event) => event.repeat && event.preventDefault()}
        onClick={print}
      >
        {isUnsure ? t('printPanel.printAgain', 'Imprimer de nouveau') : label}
      </Button>
      {children}
      {printError && (
        <Alert
          color="red"
          role="alert"
          title={
            // The sheet may have come out.
            printError instanceof Refusal && printError.code === 'printer_silent'
              ? null
              : isPartlyPrinted
                ? t('printPanel.partlyPrinted', 'Une partie seulement a été imprimée')
                : t('printPanel.notPrinted', 'Rien n’a été imprimé')
          }
        >
          {errorText(printError)}
        </Alert>
      )}
      {jobs ? (
        <PrinterSelect value={printing.printer} onChange={printing.setPrinter} />
      ) : (
        <PrinterControls by={printing} />
      )}
      <Button
        variant="default"
        leftSection={<IconDownload size={16} />}
        loading={isSaving}
        disabled={isDisabled}
        onClick={save}
      >
        {pdfLabel}
      </Button>
      {pdfError && (
        <Alert
          color="red"
          role="alert"
          title={t(
            'common.pdfDownloadError',
            'Le PDF n’a pas pu être créé, aucun fichier n’a été téléchargé.',
          )}
        >
          {errorText(pdfError)}
        </Alert>
      )}
    </Stack>
  );
}
