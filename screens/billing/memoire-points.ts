import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { extensionPoint, type Slot } from '../shell/extensions.tsx';
import type { Replacement } from '../ui/print/replacement-paper.ts';

export interface MemoireSendingProps {
  row: InvoiceHistoryRow;
  /** The identifier in the printed memoire's 2D code. */
  documentId?: string;
  complementInformation?: boolean;
  isCell?: boolean;
  replacePaper?(paper: Replacement | undefined): void;
  setLocked?(isLocked: boolean): void;
}

/** Where a classic memoire can be sent to the CNS: in its print step and in the history. */
export const memoireSending = extensionPoint<Slot<MemoireSendingProps>>();

/** The dialog that deletes invoices which the CNS holds. */
export const memoireCancelling = extensionPoint<Slot<{ rows: InvoiceHistoryRow[]; onClose(): void }>>();

/** Returns the CNS's own pages of a deposited memoire. */
export type MemoireOriginal = (documentId: string, fileName: string, doctor?: string) => Replacement;
export const memoireOriginal = extensionPoint<MemoireOriginal>();
