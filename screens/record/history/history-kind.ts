import type { UseQueryResult } from '@tanstack/react-query';
import type { TFunction } from 'i18next';
import type { ReactNode } from 'react';
import type { OrdonnanceRecord } from '#shared/healthnet/records.ts';
import type { Origin, PatientAggregateHistory } from '#shared/records/aggregate.ts';
import type { TaskRecord } from '#shared/tasks/task.ts';
import type { Text } from '../../data/text.ts';

/** One kind of row in a patient's history, as a manifest adds it to `historyKinds`. */
export interface HistoryKind {
  /** The entries that it adds to the category selector. */
  categories: readonly { key: string; label: Text }[];
  /** A hook: the categories that the practice has named itself. They come last, as a group. */
  useOwnCategories?(): { key: string; label: string }[];
  /** A hook: what the doctor's own history gets besides, with an answer of its own because it changes often. */
  useAddition?(patientId: number): HistoryAddition;
  /** How it is named where that can't be read: "les tâches". */
  addition?: Text;
  load(): Promise<HistoryRows>;
}

export interface AddedMembers {
  tasks?: readonly TaskRecord[];
  courses?: readonly OrdonnanceRecord[];
}
export interface HistoryAddition extends Pick<UseQueryResult<AddedMembers>, 'data' | 'error' | 'isLoading'> {
  refetch(): unknown;
}

export interface HistoryRows<Record = unknown> {
  /** Turns one doctor's history into rows. It runs for the whole history, so costly work belongs in `lines`. */
  entries(history: PatientAggregateHistory & AddedMembers, context: RowContext): HistoryEntry<Record>[];
  /** A hook that runs while a row's menu is open. `menuOf` then decides which of the actions the row allows. */
  useActions(item: HistoryItem<Record>, host: RowHost): RowActions;
  /** Drawn under the row's lines, such as a file's thumbnail. */
  Attachment?(props: { item: HistoryItem<Record>; host: RowHost }): ReactNode;
  /** A check box before the row's date, or before the line of this index. */
  Tick?(props: { item: HistoryItem<Record>; host: RowHost; line?: number; tabIndex: number }): ReactNode;
}

export interface RowContext {
  t: TFunction;
  bmiFormula: string | null;
  letterPreviewChars: number | undefined;
}

export interface HistoryEntry<Record = unknown> {
  /** Unique within one doctor's history, such as "consultation-12". */
  key: string;
  /** Local time, "YYYY-MM-DD HH:mm:ss". */
  date: string | null;
  categories: readonly string[];
  /** Another row of the whole history shows it already, so that it appears only in its categories. */
  isShownElsewhere?: boolean;
  /** The name of the document, after the date. */
  title?: string;
  /** States such as "Envoyé". */
  marks?: readonly string[];
  /** Names the row as a document that can be mailed. */
  document?: HistoryDocument;
  /** Names a document that can't be mailed. */
  unlisted?: HistoryDocument;
  /** For a row that is no document: by what the history names its author. */
  authorKey?: string;
  /** It can't be edited or deleted, like a certificate that the CNS holds. */
  isLocked?: boolean;
  /** Longer lines show only so many characters, until the row is expanded or searched. */
  previewChars?: number;
  /** The row draws these lines and the search reads them, so the two can't differ. */
  lines(): readonly HistoryLine[];
  record: Record;
}

export interface HistoryDocument {
  /** "files" or a kind of record document. */
  kind: string;
  id: number;
}

export interface HistoryLine {
  label?: string;
  text: string;
  /** Shown dimmed under the text, such as a medicine's instructions. */
  detail?: string;
  /** While this category is chosen, the row shows only the lines that name it. */
  category?: string;
  /** Searched, but shown only as a snippet around a match. */
  isHidden?: boolean;
}

export interface HistoryItem<Record = unknown> extends HistoryEntry<Record> {
  /** The colleague whose record it is; null for the doctor's own. */
  origin: Origin | null;
  /** Who wrote what was taken in from another doctor's database. It is printed in his name, and never edited. */
  author?: Origin;
  rows: HistoryRows<Record>;
}

export interface RowHost {
  patientId: number;
  /** Shows a dialog that outlives the row, which may scroll out of view. */
  openDialog(render: (close: () => void) => ReactNode): void;
}

export type RowAction =
  | 'open'
  | 'restore'
  | 'copy'
  | 'edit'
  | 'download'
  | 'print'
  | 'email'
  | 'move'
  | 'saveAsChronic'
  | 'checkCnsTransmission'
  | 'revoke'
  | 'delete';

/** A rejected promise is shown as a failure. `delete` runs after the user has confirmed. */
export type RowActions = Partial<Record<RowAction, () => unknown>>;
