import type { Icon } from '@tabler/icons-react';
import type { ComponentType, ReactNode } from 'react';
import type { FillAnswer, FillSlot } from '#shared/ai/fill.ts';
import type { EmailTemplateKind } from '#shared/mail/invoice-emails.ts';
import type { FixedDataMembers } from '#shared/records/aggregate.ts';
import type { ChronicTreatmentLine, MedicationBlock } from '#shared/records/chronic-lists.ts';
import type { LayoutItem } from '#shared/records/layout/layout.ts';
import type { Text } from '../data/text.ts';
import { extensionPoint, type Slot } from '../shell/extensions.tsx';
import type { RecordForm } from './forms/record-form.ts';
import type { HistoryDocument, HistoryKind, RowHost } from './history/history-kind.ts';
import type { LayoutVocabulary } from './layout/vocabulary.ts';

/** The blocks of the record page. The page and the layout builder read the same table. */
export const recordBlocks = extensionPoint<RecordBlock>();

/** The kinds of row in a patient's history. */
export const historyKinds = extensionPoint<HistoryKind>();

/** The actions and composer tabs of the history column. The doctor chooses in the settings where each is offered. */
export const historyActions = extensionPoint<HistoryAction>();

/** Buttons in the toolbar of the history list. */
export const historyTools = extensionPoint<Slot<{ patientId: number }>>();

export interface DocumentEmailProps {
  patientId: number;
  document: HistoryDocument;
  /** The letter that is proposed, with the values of its placeholders; by default the one for documents. */
  letter?: { template: EmailTemplateKind; values: Readonly<Record<string, string>> };
  onSent?(): unknown;
  onClose(): void;
}

/** The dialog that mails a document of the history. */
export const documentEmailDialog = extensionPoint<Slot<DocumentEmailProps>>();

/** Small lines under a document of the doctor's own history. */
export const documentNotes = extensionPoint<Slot<{ patientId: number; document: HistoryDocument }>>();

/** What belongs to a consultation of the doctor's own history, under its lines. */
export const consultationNotes = extensionPoint<Slot<{ consultationId: number; host: RowHost }>>();

/** What lies over the whole record, such as the drop zone for files. */
export const recordOverlays = extensionPoint<Slot<{ patientId: number }>>();

/** The forms that open beside the record, in the order of their panels. */
export const recordForms = extensionPoint<RecordForm>();

/** The medicine lines of a chronic list, with the drug search. */
export const chronicMedicationEditors =
  extensionPoint<
    Slot<{
      patientId: number;
      blocks: readonly MedicationBlock[];
      onChange(blocks: readonly MedicationBlock[]): void;
    }>
  >();

/** The check boxes of a chronic list: one for each line, and one for all of them. */
export const chronicListChecks = extensionPoint<Slot<ChronicListCheckProps>>();

export interface ChronicListCheckProps {
  patientId: number;
  lines: readonly ChronicTreatmentLine[];
  isColleagues: boolean;
  label: string;
}

/** The button that fills a block from what was dictated, with the note on what happened. */
export const fillControls = extensionPoint<Slot<FillControlProps>>();

export interface FillControlProps {
  target: FillTarget;
  /** The button's title. */
  title: string;
  /** Shows the title on the button, where there is room. */
  isLabelled?: boolean;
}

/** A block that can be filled. It writes through its own store, as if the doctor had typed, also while it is hidden. */
export interface FillTarget {
  patientId: number;
  /** Names the block within the patient's record, such as "field:4" or "medicines". */
  key: string;
  slot: FillSlot;
  /** The doctor's instruction that applies: "medicines", "antecedents", or the id of a consultation type. */
  place: string;
  /**
   * What the block belongs to: a value that changes once the visit or prescription is saved, or the form closed. An
   * answer to what was asked before must not land in the next one.
   */
  owner(): unknown;
  /** The content as the model reads it, and a copy for `apply` to compare with. */
  read(): { text: string; snapshot: unknown };
  apply(answer: FillAnswer, snapshot: unknown): FillOutcome;
}

export interface FillOutcome {
  /** "info" changed nothing. */
  kind: 'ok' | 'info';
  /** What the note says. Without a text it is only a mark. */
  text: string;
  /** What changed, for the usage log. */
  applied?: unknown;
  /** Takes back only what the fill wrote. */
  undo?(): void;
  /** False once the user has changed what the fill wrote. The note then goes. */
  holds?(): boolean;
}

export interface HistoryAction {
  /** One of `historyActionKeys` or `composerTabKeys`, or "protocoleCns-" and a protocol's key. */
  key: string;
  label: Text;
  icon: Icon;
  /** The `displayKey` of the form in which the action starts a new document. */
  opens?: {
    form: string;
    formType?: string;
    isToggle?: boolean;
    /** The action is a menu of these types. */
    types?: { formType: string; title: string }[];
  };
  /** Runs after `opens`. A rejected promise is shown as a failure. */
  run?(host: ActionHost): Promise<unknown>;
  /** The action is offered only if the composer shows this tab. */
  needsTab?: string;
}

export interface ActionHost extends RowHost {
  doctor: string | undefined;
}

export interface RecordBlock {
  /** The `component` of the layout items that it draws. A stored item without a block is kept but not shown. */
  component: string;
  label: Text;
  /** Consecutive items of this kind are drawn as one sheet. */
  isGrouped?: boolean;
  /** Such an item stays in sight at the edge of its column while the column scrolls. */
  isPinned?(item: LayoutItem): boolean;
  /** An item that isn't shown takes no room. By default all are shown. */
  isShown?(item: LayoutItem, context: BlockContext): boolean;
  /** A hook, for a block that has something to show for some patients only. */
  useHasContent?(patientId: number): boolean;
  load(): Promise<ComponentType<BlockProps>>;
  /** For a kind whose items have options. */
  loadOptions?(): Promise<BlockOptions>;
}

/** Returns the block that draws an item, unless the item isn't shown. */
export const shownBlock = (item: LayoutItem, blocks: readonly RecordBlock[], context: BlockContext) =>
  blocks.find((block) => block.component === item.component && (block.isShown?.(item, context) ?? true));

/** How the layout builder describes and edits the options of one kind of block. */
export interface BlockOptions<Values = unknown> {
  /** The editor's values for an item, or for a new block. */
  read(item: LayoutItem | undefined, vocabulary: LayoutVocabulary): Values;
  write(values: Values): Partial<LayoutItem>;
  Editor(props: { values: Values; onChange(values: Values): void; vocabulary: LayoutVocabulary }): ReactNode;
  /** The item's own name, such as that of its data type. */
  name?(item: LayoutItem, vocabulary: LayoutVocabulary): string | undefined;
  /** Lines that describe the item's options. */
  summary?(item: LayoutItem, vocabulary: LayoutVocabulary): string[];
}

export type BlockContext = Pick<FixedDataMembers, 'consultationDataTypes' | 'fixedDataTypes'>;

/** A block gets everything else from the record store, to which it subscribes by slice. */
export interface BlockProps {
  patientId: number;
  item: LayoutItem;
  /** Where the item stands in the layout. */
  place: { column: number; index: number };
}
