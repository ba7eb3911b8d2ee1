import type { TFunction } from 'i18next';
import { ALL_CATEGORIES, consultationTypeOf } from '#shared/records/layout/categories.ts';

/** The label of "all" or of a consultation type's category. Any other category is returned as stored. */
export function historyCategoryLabel(
  category: string,
  consultationTypes: readonly { id: number; name: string | null }[],
  t: TFunction,
): string {
  if (category === ALL_CATEGORIES)
    return t('patientLayoutBuilder.historyCategory.all', 'Toutes les catégories');
  const typeId = consultationTypeOf(category);
  if (typeId === undefined) return category;
  return (
    consultationTypes.find(({ id }) => id === typeId)?.name?.trim() ||
    t('patientLayoutBuilder.historyCategory.consultation', 'Rubrique de consultation {{typeId}}', { typeId })
  );
}
