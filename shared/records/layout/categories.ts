import type { LayoutItem } from './layout.ts';

/** The history category that stands for everything. */
export const ALL_CATEGORIES = 'Tout';

export const CONSULTATIONS = 'Consultations';

/** The consultations that hold data of one type. */
export const consultationCategory = (typeId: number): string => `consultation:${typeId}`;

export function consultationTypeOf(category: string): number | undefined {
  const id = /^consultation:(\d+)$/.exec(category)?.[1];
  return id === undefined ? undefined : Number(id);
}

/** The categories to which a history list is limited, or null when it shows them all. */
export const limitedCategories = ({ categories }: Pick<LayoutItem, 'categories'>): string[] | null =>
  Array.isArray(categories) && categories.length > 0 && !categories.includes(ALL_CATEGORIES)
    ? categories
    : null;
