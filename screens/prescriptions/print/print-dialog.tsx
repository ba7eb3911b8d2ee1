import { type ReactNode, useState } from 'react';
import { localDay, localMoment } from '#shared/dates.ts';
import type { PageContext } from '#shared/documents/pages/context.ts';
import { pdfFileNameForPatient } from '#shared/documents/pdf-file-name.ts';
import { joinPages, type PrintedDocument, printable } from '#shared/documents/print.ts';
import { headOf, type PrescriptionHead } from '#shared/prescriptions/prescription.ts';
import { defaultExpiry } from '#shared/prescriptions/settings.ts';
import { useAnswer } from '../../data/operations.ts';
import { useSignatureChoice } from '../../documents/print/signature-choice.tsx';
import { useStoreAndPrint } from '../../documents/print/store-and-print.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Failed } from '../../ui/pages/states.tsx';
import type { PrintJob } from '../../ui/print/fast-print.ts';
import { PrintPanel } from '../../ui/print/print-panel.tsx';
import { SheetPreview, SheetsWithPanel } from '../../ui/print/sheet-preview.tsx';
import { expiresBeforeIssue, HeadFields } from './head-fields.tsx';

interface Props {
  title: string;
  context: PageContext;
  head: PrescriptionHead;
  /** The stored prescription's id, or the one that a new one will probably get. */
  id: number;
  render(id: number, head: PrescriptionHead, context: PageContext): PrintedDocument;
  /** For a new prescription: stores it and returns its id. From the second time on it gets that id, to update the row. */
  save?(head: PrescriptionHead, storedId: number | null): Promise<number>;
  hasParticulars?: boolean;
  /** A letter has no expiry and no remarks. */
  isLetter?: boolean;
  /** For a document that goes out as several print jobs. */
  jobsOf?(head: PrescriptionHead, context: PageContext): Promise<PrintJob[]>;
  /** Runs before a new document is saved as a PDF, and returns the pages that belong to it. */
  enclose?(head: PrescriptionHead, context: PageContext): Promise<string[]>;
  /** Sends a new document that is stored without printing. */
  send?(head: PrescriptionHead, context: PageContext): Promise<unknown>;
  /** Something in `children` is half typed, so the document can be neither stored nor printed. */
  isIncomplete?: boolean;
  isPrintDisabled?: boolean;
  /** What the print button says, if it does more than print. */
  printLabel?: string;
  /** What the button for the PDF says, if `enclose` does more than add pages. */
  pdfLabel?: string;
  /** What to know before it is printed. */
  notice?: ReactNode;
  onClose(): void;
  /** Further choices, under the fields. */
  children?: ReactNode;
}

/** The print step of all prescriptions. Enter stores a new one, then prints it under the id that it got. */
export function PrescriptionPrintDialog(props: Props) {
  const { title, render, save, hasParticulars, notice, onClose, children } = props;
  const { isLetter, jobsOf, enclose, send, isIncomplete, isPrintDisabled, printLabel, pdfLabel } = props;
  const { signature, control: signatureChoice } = useSignatureChoice(props.context.doctor);
  const context = { ...props.context, signature };
  const [head, setHead] = useState(props.head);
  const [unread, setUnread] = useState<readonly string[]>([]);
  // A stored prescription is printed as it is.
  const isWrong = !!save && (unread.length > 0 || (!isLetter && expiresBeforeIssue(head)));
  const { storedId, isBusy, finish, panel, controls } = useStoreAndPrint({
    save: save && ((storedId) => save(head, storedId)),
    send: send && (() => send(head, context)),
    paper: paperOf,
    isDisabled: isIncomplete || isWrong,
    onDone: onClose,
  });

  function paperOf(storedId: number | null) {
    const id = storedId ?? props.id;
    const document = render(id, head, context);
    const fileName = pdfFileNameForPatient({
      patient: context.patient,
      documentId: id,
      label: document.title + (signature ? ' signé' : ''),
    });
    return { html: printable(document), fileName };
  }
  async function pdf() {
    const own = await panel.paper();
    const enclosed = await enclose?.(head, context);
    return { ...own, html: joinPages([own.html, ...(enclosed ?? [])]) };
  }
  function preview() {
    try {
      return { html: paperOf(storedId).html };
    } catch (error) {
      return { html: '', error: error as Error };
    }
  }
  const { html, error } = preview();

  return (
    <Dialog
      size="sheet"
      title={title}
      // Once stored, nothing in its fields is lost.
      isChanged={isIncomplete || (storedId === null ? undefined : false)}
      isBusy={isBusy}
      onClose={finish}
    >
      {error ? (
        <Failed error={error} />
      ) : (
        <SheetsWithPanel>
          <SheetPreview html={html} />
          <PrintPanel
            {...panel}
            jobs={jobsOf && (() => jobsOf(head, context))}
            pdf={save && enclose && pdf}
            isPrintDisabled={isPrintDisabled}
            label={printLabel}
            pdfLabel={pdfLabel}
          >
            {controls}
            {notice}
            {isLetter && children}
            {save && (
              <HeadFields {...{ head, hasParticulars, isLetter }} onChange={setHead} onUnread={setUnread} />
            )}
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
