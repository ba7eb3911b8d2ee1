import { useTranslation } from 'react-i18next';
import { CONSULTATIONS, consultationCategory } from '#shared/records/layout/categories.ts';
import { useExtensions } from '../../shell/extensions.tsx';
import { historyKinds } from '../extension-points.ts';

/** The categories by which a history can be narrowed, each consultation type right after the consultations. */
export function useHistoryCategories(
  types: readonly { id: number; name: string | null }[],
): { key: string; label: string; isOwn?: true }[] {
  const { t } = useTranslation();
  const ofTypes = types.flatMap(({ id, name }) =>
    name ? { key: consultationCategory(id), label: name } : [],
  );
  const kinds = useExtensions(historyKinds);
  // The list of kinds never changes, so the hooks are called in a fixed order.
  const own = kinds.flatMap((kind) => kind.useOwnCategories?.() ?? []);
  const declared = kinds
    .flatMap(({ categories }) => categories)
    .flatMap(({ key, label }) => [
      { key, label: t(label.key, label.french) },
      ...(key === CONSULTATIONS ? ofTypes : []),
    ]);
  return [...declared, ...own.map((category) => ({ ...category, isOwn: true as const }))];
}
