import { useTranslation } from 'react-i18next';
import { CONSULTATIONS, consultationCategory } from '#shared/records/layout/categories.ts';
import { useExtensions } from '../../shell/extensions.tsx';
import { historyKinds } from '../extension-points.ts';

/** The categories by which a history can be narrowed, each consultation type right after the consultations. */
export function useHistoryCategories(
  types: readonly { id: number; name: string | null }[],
): { key: string; label: string }[] {
  const { t } = useTranslation();
  const ofTypes = types.flatMap(({ id, name }) =>
    name ? { key: consultationCategory(id), label: name } : [],
  );
  return useExtensions(historyKinds)
    .flatMap(({ categories }) => categories)
    .flatMap(({ key, label }) => [
      { key, label: t(label.key, label.french) },
      ...(key === CONSULTATIONS ? ofTypes : []),
    ]);
}
