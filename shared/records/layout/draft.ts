import {
  isHealthParametersItem,
  type LayoutItem,
  type LayoutUnit,
  normalizePatientLayout,
  type PatientLayout,
} from './layout.ts';
import { positiveLayoutNumber } from './stored-values.ts';

/** A layout while the builder edits it. Columns and blocks carry local ids, and it may be incomplete. */
export interface LayoutDraft extends Omit<PatientLayout, 'columns'> {
  columns: DraftColumn[];
}

export interface DraftColumn {
  id: number;
  /** Absent while its field is empty. */
  width?: number;
  unit: LayoutUnit;
  items: DraftItem[];
}

export type DraftItem = LayoutItem & { id: number };

let lastId = 0;
export const newDraftId = (): number => ++lastId;

export const layoutDraftFromStored = (layout: PatientLayout): LayoutDraft => ({
  ...layout,
  columns: layout.columns.map((column) => ({
    ...column,
    id: newDraftId(),
    items: column.items.map((item) => ({ ...item, id: newDraftId() })),
  })),
});

/** Null while the draft has problems: storing it would silently drop its unfinished parts. */
export const layoutDraftToStored = (draft: LayoutDraft): PatientLayout | null =>
  layoutProblems(draft).length === 0 ? normalizePatientLayout(draft) : null;

/** Columns and items are numbered from 1. */
export interface LayoutProblem {
  kind: 'noColumns' | 'columnWidthMissing' | 'emptyColumn' | ItemProblem;
  column?: number;
  item?: number;
}

type ItemProblem = 'itemHeight' | 'consultationMatch' | 'fixedDataMatch' | 'charts';

/** What must be finished before the draft can be saved, in the order of the layout. */
export function layoutProblems({ columns }: LayoutDraft): LayoutProblem[] {
  if (columns.length === 0) return [{ kind: 'noColumns' }];
  return columns.flatMap(({ width, items }, index): LayoutProblem[] => {
    const column = index + 1;
    return [
      ...(positiveLayoutNumber(width) ? [] : [{ kind: 'columnWidthMissing', column } as const]),
      ...(items.length > 0 ? [] : [{ kind: 'emptyColumn', column } as const]),
      ...items.flatMap((item, at) => itemProblems(item).map((kind) => ({ kind, column, item: at + 1 }))),
    ];
  });
}

function itemProblems(item: LayoutItem): ItemProblem[] {
  if (isHealthParametersItem(item)) return [];
  const { component, type, charts } = item;
  const lacksType = !(typeof type === 'number' && Number.isInteger(type) && type > 0);
  const problems: (ItemProblem | false)[] = [
    !positiveLayoutNumber(item.height) && 'itemHeight',
    component === 'consultationData' && lacksType && 'consultationMatch',
    (component === 'fixedData' || component === 'otherFixedData') && lacksType && 'fixedDataMatch',
    component === 'growthCharts' && !charts?.length && 'charts',
  ];
  return problems.filter((problem) => problem !== false);
}

/** Returns the list with two entries exchanged, or unchanged when one of them is absent. */
export function swapped<Entry>(list: readonly Entry[], one: Entry, other: Entry | undefined): Entry[] {
  if (other === undefined) return [...list];
  return list.map((entry) => (entry === one ? other : entry === other ? one : entry));
}
