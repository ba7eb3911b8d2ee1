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
  replacePaper(paper: Replacement | undefined): void;
  setLocked(isLocked: boolean): void;
  /** True while the CNS has the certificate, or may have it: it can't be stored again. */
  setFrozen(isFrozen: boolean): void;
}

export interface Written {
  patientId: number;
  body: BodyOf<DocumentKind>;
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
