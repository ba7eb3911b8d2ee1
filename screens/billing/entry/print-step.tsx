import { Alert, Button, Stack, Text } from '@mantine/core';
import { IconDownload, IconPrinter } from '@tabler/icons-react';
import type { UseQueryResult } from '@tanstack/react-query';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { confirm } from '../../ui/confirm.tsx';
import { type AnswerOf, useAction, useAnswer } from '../../ui/data.ts';
import { errorText } from '../../ui/refusals.ts';
import { Failed } from '../../ui/states.tsx';
import { useFastPrint } from '../print/fast-print.ts';
import { downloadPdfFromHtml } from '../print/pdf-download.ts';
import { PrinterControls } from '../print/printer-controls.tsx';
import { SheetPreview } from '../print/sheet-preview.tsx';
import classes from './steps.module.css';

interface Props {
  invoiceId: number;
  onDone(): void;
  /** While a sheet is on its way to the printer, nobody may leave. */
  setLocked?(isLocked: boolean): void;
}

/** The last step of a classic invoice: its memoire, on paper or as a file. */
export function PrintStep({ invoiceId, onDone, setLocked }: Props) {
  const { t } = useTranslation();
  /** Under this number the memoire is known to the CNS, should it go there. */
  const [externalDocumentId] = useState(() => crypto.randomUUID());
  const printed = useAnswer('get-printed-invoice', { id: invoiceId, externalDocumentId });
  const invoice = useAnswer('get-invoice', { id: invoiceId });
  const markSent = useAction('mark-invoices-as-mail-sent');
  const printing = useFastPrint();
  // What comes next may become known only while the sheet is printed.
  const done = useRef(onDone);
  done.current = onDone;
  const [isBusy, setBusy] = useState(false);
  useEffect(() => setLocked?.(isBusy), [isBusy, setLocked]);
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (printing.error && !isBusy) button.current?.focus();
  }, [printing.error, isBusy]);
  const [pdfError, setPdfError] = useState<Error | null>(null);

  const { html, fileName = '' } = printed.data ?? {};

  const print = async () => {
    if (isBusy) return;
    setBusy(true);
    try {
      const outcome = await printing.printHtml(html ?? (await whenRead(printed)).html);
      const question = {
        title: t('invoiceClassicStep3.isPrinted', 'Le mémoire est-il imprimé ?'),
        yes: t('invoiceClassicStep3.markSent', 'Marquer comme envoyé'),
      };
      if (isToBeSent(await whenRead(invoice))) {
        if (outcome === 'perhaps' && !(await confirm(question))) return;
        // The paper is out: a mark that failed is told, and can be set in the history.
        await markSent.mutateAsync({ ids: [invoiceId] }).catch(() => {});
      }
      done.current();
    } catch {
      // Told beside the button; the step stays as it is.
    } finally {
      setBusy(false);
    }
  };
  const download = () => {
    setPdfError(null);
    downloadPdfFromHtml(html!, fileName).catch(setPdfError);
  };

  const error = printed.error ?? invoice.error;
  if (error && !html) return <Failed error={error} retry={() => [printed.refetch(), invoice.refetch()]} />;
  return (
    <div className={classes.print} data-fills-page>
      <SheetPreview html={html} />
      <Stack gap="md" className={classes.controls}>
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
        <Text size="sm" c="dimmed" className={classes.sentNote}>
          {invoice.data &&
            isToBeSent(invoice.data) &&
            t('invoiceClassicStep3.willBeSent', 'La facture sera marquée comme envoyée.')}
        </Text>
        {printing.error && (
          <Alert
            color="red"
            role="alert"
            title={t('invoiceClassicStep3.notPrinted', 'Le mémoire n’est pas imprimé')}
          >
            {errorText(printing.error)}
          </Alert>
        )}
        <PrinterControls by={printing} />
        <Button
          variant="default"
          leftSection={<IconDownload size={16} />}
          disabled={!html}
          onClick={download}
        >
          {t('printOrdonnanceModal.downloadPDF', 'Enregistrer en PDF')}
        </Button>
        {pdfError && (
          <Alert color="red" role="alert" title={t('common.pdfDownloadError', 'Le PDF n’a pas pu être créé')}>
            {errorText(pdfError)}
          </Alert>
        )}
        <Button variant="subtle" onClick={onDone}>
          {t('invoiceClassicStep3.finish', 'Terminer sans imprimer')}
        </Button>
      </Stack>
    </div>
  );
}

/** The patient gets the paper of what he still owes; other payers get theirs with a statement. */
const isToBeSent = (row: AnswerOf<'get-invoice'>): boolean =>
  !row.invoice_paid_by_patient_at && !row.invoice_other_payer_id && !row.invoice_mail_at;

/** Who is quicker than the answer waits for it. */
async function whenRead<Answer>({ data, refetch }: UseQueryResult<Answer>): Promise<Answer> {
  return data ?? (await refetch({ cancelRefetch: false, throwOnError: true })).data!;
}
