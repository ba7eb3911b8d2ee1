import type { InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { extensionPoint, type Slot } from '../shell/extensions.tsx';
import type { Paper, Replacement } from '../ui/print/replacement-paper.ts';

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

export interface MemoireBatch {
  memoires: { row: InvoiceHistoryRow; fileName: string }[];
  /** Of the whole batch. */
  fileName: string;
  doctor?: string;
}

/** Returns a batch's memoires in order, each by the CNS's own sheets where it returned any. */
export const memoireOriginals = extensionPoint<(batch: MemoireBatch) => Promise<Paper>>();
