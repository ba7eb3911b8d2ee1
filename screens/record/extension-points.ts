import type { ComponentType } from 'react';
import type { LayoutItem } from '#shared/records/layout/layout.ts';
import type { Text } from '../data/text.ts';
import { extensionPoint } from '../shell/extensions.tsx';

/** The blocks of the record page. The page and the layout builder read the same table. */
export const recordBlocks = extensionPoint<RecordBlock>();

/** The kinds of row in a patient's history. */
export const historyKinds = extensionPoint<HistoryKind>();

export interface RecordBlock {
  /** The `component` of the layout items that it draws. A stored item without a block is kept but not shown. */
  component: string;
  label: Text;
  load(): Promise<ComponentType<BlockProps>>;
}

/** A block gets everything else from the record store, to which it subscribes by slice. */
export interface BlockProps {
  patientId: number;
  item: LayoutItem;
  /** Where the item stands in the layout. */
  place: { column: number; index: number };
}

export interface HistoryKind<Item = never> {
  /** The member of the aggregated history that holds the items. */
  member: string;
  /** Loads the kind's rows with the history, so that the manifest stays light. */
  load(): Promise<HistoryRows<Item>>;
}

export interface HistoryRows<Item> {
  /** The key by which the history filters, such as "Consultations". */
  category(item: Item): string;
  /** Local time, "YYYY-MM-DD HH:mm:ss". */
  date(item: Item): string | null;
  /** The row draws these lines and the search reads them, so the two can't differ. */
  lines(item: Item): readonly string[];
}
