import type { CertificateKind } from '#shared/cns/certificates.ts';
import type { DocumentKind } from '#shared/documents/kinds/kinds.ts';
import type { PageContext, PrintChoices } from '#shared/documents/pages/context.ts';
import type { BodyOf, RowOf, Transmission } from '#shared/documents/pages/row-of.ts';
import { extensionPoint, type Slot } from '../shell/extensions.tsx';
import type { Replacement } from '../ui/print/replacement-paper.ts';

export interface CertificateSendingProps {
  kind: CertificateKind;
  row: RowOf<CertificateKind> & Partial<Transmission>;
  context: PageContext;
  choices: PrintChoices;
  fileName: string;
  /** A stored certificate has an id. */
  id?: number;
  /** What a form holds. It is stored by the send. */
  written?: Written;
  /** The certificate is being stored. */
  isDisabled: boolean;
  replacePaper(paper: Replacement | undefined): void;
  setLocked(isLocked: boolean): void;
  /** True while the CNS has the certificate, or may have it: it can't be stored again. */
  setFrozen(isFrozen: boolean): void;
}

export interface Written {
  patientId: number;
  body: BodyOf<DocumentKind>;
  /** The id of a send that the CNS may have got. It outlives a reload, after which the certificate is found by it. */
  sendId: string | undefined;
  /** Keeps that id, or the row in which a send has stored a new certificate. */
  keep(changes: { sendId?: string | undefined; storedId?: number }): void;
  /**
   * Sends what is typed as an edit of the stored certificate. Rejects if a colleague's change had to be merged, so that
   * the user sees the page again. Resolves to null if the certificate is gone.
   */
  sendEdit<Answer>(id: number, send: (edit: StoredEdit) => Promise<Answer>): Promise<Answer | null>;
}

export interface StoredEdit {
  id: number;
  body: BodyOf<DocumentKind>;
  /** The record that it started from. */
  base: object;
}

/** In the print step of the doctor's own certificates for the CNS, under the print button. */
export const certificateSending = extensionPoint<Slot<CertificateSendingProps>>();

export interface CertificateDialogProps {
  action: 'revoke' | 'check';
  kind: CertificateKind;
  row: { id: number; patient_id: number } & Partial<Transmission>;
  onClose(): void;
}

/** The dialogs that a history row opens for a certificate that was sent. */
export const certificateDialogs = extensionPoint<Slot<CertificateDialogProps>>();
