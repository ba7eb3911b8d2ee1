import { Stack } from '@mantine/core';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type CertificateKind, isCertificateKind } from '#shared/cns/certificates.ts';
import type { DocumentKind } from '#shared/documents/kinds/kinds.ts';
import type { PageContext, PrintChoices } from '#shared/documents/pages/context.ts';
import { documentTitle, renderRecord } from '#shared/documents/pages/render.ts';
import type { RowOf } from '#shared/documents/pages/row-of.ts';
import { pdfFileNameForPatient } from '#shared/documents/pdf-file-name.ts';
import { printable } from '#shared/documents/print.ts';
import { useAnswer } from '../../data/operations.ts';
import { Slots } from '../../shell/extensions.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Failed } from '../../ui/pages/states.tsx';
import { PrintPanel } from '../../ui/print/print-panel.tsx';
import { useReplacementPaper } from '../../ui/print/replacement-paper.ts';
import { SheetPreview, SheetsWithPanel } from '../../ui/print/sheet-preview.tsx';
import { screenOf } from '../kinds.ts';
import { operationNames } from '../operation-names.ts';
import { certificateSending, type Written } from '../transmission-points.ts';
import { KindControl } from './kind-controls.tsx';
import { useSignatureChoice } from './signature-choice.tsx';
import { useStoreAndPrint } from './store-and-print.tsx';
import { useRendered } from './use-rendered.ts';

interface Props {
  kind: DocumentKind;
  row: RowOf<DocumentKind>;
  context: PageContext;
  /** A stored document's id, which numbers it and names its PDF file. */
  id?: number;
  /** For a form: stores the document. From the second time on it gets its id. Nothing is printed if it rejects. */
  save?(storedId: number | null): Promise<number>;
  /** For a form: what `save` stores. */
  written?: Written;
  /** A colleague's certificate is neither sent nor shown with the CNS's pages. */
  isColleagues?: boolean;
  /** Called once the document is printed, or stored without printing. */
  onDone(): void;
  onClose(): void;
}

/** The one print step of all record documents. Enter stores the document, then prints it. */
export function RecordPrintModal({ kind, context, id, isColleagues, onDone, onClose, ...props }: Props) {
  const { t } = useTranslation();
  // A form follows the stored document by itself.
  const isStored = !!id && !props.save && !isColleagues;
  const stored = useAnswer(operationNames(kind).get, { id: id ?? 0 }, { enabled: isStored });
  const row = ((isStored && stored.data) || props.row) as typeof props.row;
  const [isFrozen, setFrozen] = useState(false);
  // After a reload the certificate may be on its way: storing it again waits until `certificateSending` knows.
  const [isSending, setSending] = useState(!!props.written?.sendId);
  const { replacement, replacedHtml, replacePaper } = useReplacementPaper();
  const [choices, setChoices] = useState<PrintChoices>({});
  const { signature, control: signatureChoice } = useSignatureChoice(context.doctor);
  const signed = useMemo(() => ({ ...context, signature }), [context, signature]);
  const { label } = screenOf[kind];
  const fileName = pdfFileNameForPatient({
    patient: context.patient,
    documentId: id,
    label: documentTitle(kind, row) + (signature ? ' signé' : ''),
  });
  const { storedId, isBusy, isStoring, isSaved, finish, panel, controls } = useStoreAndPrint({
    save: isFrozen ? undefined : props.save,
    async paper(storedId) {
      const replaced = await replacement;
      if (replaced) return replaced;
      const record = { ...row, id: storedId ?? id };
      return { html: printable(await renderRecord(kind, record, { ...signed, ...choices })), fileName };
    },
    isDisabled: isSending,
    onDone,
  });
  const numbered = useMemo(() => ({ ...row, id: storedId ?? id }), [row, storedId, id]);
  const preview = useMemo(() => ({ ...signed, isPreview: true }), [signed]);
  const { html, error } = useRendered(kind, numbered, preview, choices);
  return (
    <Dialog
      size="sheet"
      title={t(label.key, label.french)}
      onClose={() => isBusy || isSending || (isFrozen || isSaved ? finish() : onClose())}
    >
      {error ? (
        <Failed error={error} />
      ) : (
        <SheetsWithPanel>
          <SheetPreview html={replacedHtml ?? html} />
          <PrintPanel {...panel}>
            {isCertificateKind(kind) && !isColleagues && (
              // The button comes last, and must not push the one below it under the mouse.
              <Stack gap="md" mih="2rem">
                <Slots
                  point={certificateSending}
                  props={{
                    ...{ kind, context, choices, fileName, replacePaper, setFrozen },
                    id: storedId ?? id,
                    written: props.written,
                    row: row as RowOf<CertificateKind>,
                    isDisabled: isStoring,
                    setLocked: setSending,
                  }}
                />
              </Stack>
            )}
            {controls}
            <KindControl kind={kind} choices={choices} onChange={setChoices} />
            {signatureChoice}
          </PrintPanel>
        </SheetsWithPanel>
      )}
    </Dialog>
  );
}
