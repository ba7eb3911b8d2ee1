import { useQuery } from '@tanstack/react-query';
import type { TFunction } from 'i18next';
import { useTranslation } from 'react-i18next';
import type { LayoutItem } from '#shared/records/layout/layout.ts';
import { type AnswerOf, useAnswer } from '../../data/operations.ts';
import { useExtensions } from '../../shell/extensions.tsx';
import type { QueryState } from '../../ui/pages/states.tsx';
import { type BlockOptions, recordBlocks, shownBlock } from '../extension-points.ts';
import { useHistoryCategories } from '../history/categories.ts';
import { useIsDietitian } from './record-layout.ts';

/** What the builder and the previews need in order to name and edit the items of a layout. */
export interface LayoutVocabulary {
  t: TFunction;
  /** The registered blocks by component. Items of other kinds stay in the layout, but aren't shown. */
  blocks: ReadonlyMap<string, { label: string; options?: BlockOptions }>;
  /** Whether the page draws an item. A template can name a type that this database lacks. */
  isShown(item: LayoutItem): boolean;
  consultationTypes: AnswerOf<'get-consultation-data-types'>;
  fixedDataTypes: AnswerOf<'get-fixed-data-types'>;
  historyCategories: readonly { key: string; label: string }[];
  isDietitian: boolean;
}

export function useLayoutVocabulary(): QueryState<LayoutVocabulary> {
  const { t } = useTranslation();
  const registered = useExtensions(recordBlocks);
  const options = useQuery({
    queryKey: ['block-options'],
    queryFn: () => Promise.all(registered.map((block) => block.loadOptions?.())),
    staleTime: Infinity,
  });
  const consultationTypes = useAnswer('get-consultation-data-types', {});
  const fixedDataTypes = useAnswer('get-fixed-data-types', {});
  const isDietitian = useIsDietitian() ?? false;
  const historyCategories = useHistoryCategories(consultationTypes.data ?? []);
  const queries = [options, consultationTypes, fixedDataTypes];
  const blocks = new Map(
    registered.map(({ component, label }, index) => [
      component,
      { label: t(label.key, label.french), options: options.data?.[index] },
    ]),
  );
  const context = {
    consultationDataTypes: consultationTypes.data ?? [],
    fixedDataTypes: fixedDataTypes.data ?? [],
  };
  return {
    data: options.data &&
      consultationTypes.data &&
      fixedDataTypes.data && {
        t,
        blocks,
        isShown: (item) => shownBlock(item, registered, context) !== undefined,
        consultationTypes: consultationTypes.data,
        fixedDataTypes: fixedDataTypes.data,
        historyCategories,
        isDietitian,
      },
    error: queries.find(({ error }) => error)?.error ?? null,
    isFetching: queries.some(({ isFetching }) => isFetching),
    refetch: () => Promise.all(queries.map((query) => query.refetch())),
  };
}

/** The label of an item's kind, its own name where it has one, and the lines that describe its options. */
export function describeItem(item: LayoutItem, vocabulary: LayoutVocabulary) {
  const block = vocabulary.blocks.get(item.component);
  return {
    kind: block?.label ?? item.component,
    name: block?.options?.name?.(item, vocabulary),
    summary: block?.options?.summary?.(item, vocabulary) ?? [],
  };
}
