import { Alert, Button } from '@mantine/core';
import { IconDeviceFloppy } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { type ReactNode, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { localDay, localMoment } from '#shared/dates.ts';
import type { PageContext } from '#shared/documents/pages/context.ts';
import { pdfFileNameForPatient } from '#shared/documents/pdf-file-name.ts';
import { type PrintedDocument, printable } from '#shared/documents/print.ts';
import { headOf, type PrescriptionHead } from '#shared/prescriptions/prescription.ts';
import { defaultExpiry } from '#shared/prescriptions/settings.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { useAnswer } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { useSignatureChoice } from '../../documents/print/signature-choice.tsx';
import { Dialog } from '../../ui/dialog.tsx';
import type { PrintJob } from '../../ui/print/fast-print.ts';
import { downloadPdfFromHtml } from '../../ui/print/pdf-download.ts';
import { PrintPanel } from '../../ui/print/print-panel.tsx';
import { SheetPreview, SheetsWithPanel } from '../../ui/print/sheet-preview.tsx';
import { Failed } from '../../ui/states.tsx';
import { HeadFields } from './head-fields.tsx';

interface Props {
  title: string;
  context: PageContext;
  head: PrescriptionHead;
  /** The stored prescription's id, or the one that a new one will probably get. */
  id: number;
  render(id: number, head: PrescriptionHead, context: PageContext): PrintedDocument;
  /** For a new prescription: stores it and returns its id. After a failed print it gets that id, to update the row. */
  save?(head: PrescriptionHead, storedId: number | null): Promise<number>;
  hasParticulars?: boolean;
  /** A letter has no expiry and no remarks. */
  isLetter?: boolean;
  /** For a document that goes out as several print jobs. */
  jobsOf?(head: PrescriptionHead, context: PageContext): PrintJob[];
  /** Something in `children` is half typed, so the document can be neither stored nor printed. */
  isIncomplete?: boolean;
  isPrintDisabled?: boolean;
  /** Called on closing once the prescription is stored, printed or not. */
  onStored?(): void;
  onClose(): void;
  /** Further choices, under the fields. */
  children?: ReactNode;
}

/** The print step of all prescriptions. Enter stores a new one, then prints it under the id that it got. */
export function PrescriptionPrintDialog(props: Props) {
  const { title, render, save, hasParticulars, onStored, onClose, children } = props;
  const { isLetter, jobsOf, isIncomplete, isPrintDisabled } = props;
  const { t } = useTranslation();
  const { signature, control: signatureChoice } = useSignatureChoice(props.context.doctor);
  const context = { ...props.context, signature };
  const [head, setHead] = useState(props.head);
  const [storedId, setStoredId] = useState<number | null>(null);
  const [isPrinting, setPrinting] = useState(false);
  const isStored = useRef(false);
  const storing = useRef<Promise<number | null>>(Promise.resolve(null));
  const id = storedId ?? props.id;
  const savedText = t('recordForms.saved', 'Le document est enregistré dans le dossier.');

  /** Saves wait for each other, or a print during a download would store the prescription twice. */
  async function store() {
    const before = storing.current;
    const saved = before.then((id) => save!(head, id));
    storing.current = saved.catch(() => before);
    const stored = await saved;
    isStored.current = true;
    setStoredId(stored);
    return stored;
  }
  /** The PDF bears a number, which the next prescription would get too unless this one is stored. */
  async function storeAndDownload() {
    const { html, fileName, error } = paperOf(await store());
    if (error) throw error;
    await downloadPdfFromHtml(html, fileName);
  }
  function close() {
    if (isStored.current) {
      notifySuccess(savedText);
      onStored?.();
    }
    onClose();
  }
  const saving = useMutation({ mutationFn: store, onSuccess: close });
  const { html, fileName, error } = paperOf(id);

  function paperOf(id: number) {
    try {
      const document = render(id, head, context);
      const fileName = pdfFileNameForPatient({
        patient: context.patient,
        documentId: id,
        label: document.title + (signature ? ' signé' : ''),
      });
      return { html: printable(document), fileName };
    } catch (error) {
      return { html: '', fileName: '', error: error as Error };
    }
  }

  return (
    <Dialog size="72rem" title={title} onClose={() => isPrinting || saving.isPending || close()}>
      {error ? (
        <Failed error={error} />
      ) : (
        <SheetsWithPanel>
          <SheetPreview html={html} />
          <PrintPanel
            paper={async () => ({
              html,
              fileName,
              savePdf: save && !isLetter ? storeAndDownload : undefined,
            })}
            prepare={save && store}
            htmlAfter={(stored) => printable(render(stored, head, context))}
            onPrinted={close}
            jobs={jobsOf && (() => jobsOf(head, context))}
            isDisabled={saving.isPending || isIncomplete || isPrintDisabled}
            setLocked={setPrinting}
          >
            {save && (
              <Button
                variant="default"
                leftSection={<IconDeviceFloppy size={16} />}
                disabled={isPrinting || isIncomplete}
                loading={saving.isPending}
                onClick={() => saving.mutate()}
              >
                {t('printOrdonnanceModal.save', 'Enregistrer sans imprimer')}
              </Button>
            )}
            {storedId && !isPrinting && <Alert role="status">{savedText}</Alert>}
            {saving.error && (
              <Alert color="red" role="alert">
                {errorText(saving.error)}
              </Alert>
            )}
            {isLetter && children}
            {save && <HeadFields {...{ head, hasParticulars, isLetter }} onChange={setHead} />}
            {!isLetter && children}
            {signatureChoice}
          </PrintPanel>
        </SheetsWithPanel>
      )}
    </Dialog>
  );
}

/** The same for a new prescription. It reads the patient, the doctor and the default expiry first. */
export function NewPrescriptionDialog({
  patientId,
  id,
  ...props
}: Omit<Props, 'context' | 'head' | 'id'> & {
  patientId: number;
  id: { data?: number; error: Error | null };
}) {
  const context = useAnswer('get-document-context', { patientId });
  const defaults = useAnswer('get-document-expiration-defaults', {});
  const error = context.error ?? defaults.error ?? id.error;
  // The id is read first: its query belongs to the caller, which only re-renders for what has been read.
  if (id.data && context.data && defaults.data) {
    const blank = headOf({
      created_at: localMoment(),
      incident_date: null,
      incident_number: null,
      meta: null,
    });
    const head = { ...blank, valid_until: defaultExpiry(defaults.data, 'ordonnanceMedicale', localDay()) };
    return <PrescriptionPrintDialog {...props} context={context.data} head={head} id={id.data} />;
  }
  return (
    error && (
      <Dialog title={props.title} onClose={props.onClose}>
        <Failed error={error} />
      </Dialog>
    )
  );
}
