import { useMemo } from 'react';
import { type Found, type FuzzySearch, fuzzySearch } from '#shared/fuzzy-search.ts';
import { sharedStrengths } from '#shared/prescriptions/match-medicine.ts';
import { defaultSearchThresholds, type SearchThresholds } from '#shared/prescriptions/settings.ts';
import type { MedicationBlock } from '#shared/records/chronic-lists.ts';
import type { DrugEntry } from '#shared/reference/entries.ts';
import { cachedForGood, useAnswer } from '../../data/operations.ts';
import { isSameMedicine } from './renamed.ts';

/** The defaults stand in while the doctor's own can't be read. */
export const useSearchThresholds = (): SearchThresholds =>
  useAnswer('get-search-thresholds', {}).data ?? defaultSearchThresholds;

/** Typed names join the list. A hasty "Dafalgan 5" must not be the first answer to "dafalgan" from then on. */
export const isTypedName = ({ esante_id, cns_id }: DrugEntry): boolean => !esante_id && !cns_id;

export const nothingFound: Found<DrugEntry> = { items: [], isSure: false, sure: 0 };

export const productOf = ({
  full_name,
  medication_id,
  esante_id,
  cns_id,
}: DrugEntry): MedicationBlock & { line1: string } => ({
  ...{ line1: full_name, medicationId: medication_id, esanteId: esante_id, cnsId: cns_id },
});

const [SHOWN, MANY] = [30, 300];

/** In a line that had this medicine before, its former strength is meant first, and so is its package. */
export function withFormerFirst(
  { items, ...found }: Found<DrugEntry>,
  former: MedicationBlock,
): Found<DrugEntry> {
  const likeness = (drug: DrugEntry) =>
    !isTypedName(drug) && isSameMedicine(former, productOf(drug))
      ? sharedStrengths(former.line1 ?? '', drug.full_name)
      : 0;
  const meant = items.slice(0, found.sure).map((drug) => ({ drug, likeness: likeness(drug) }));
  const sorted = meant.sort((one, other) => other.likeness - one.likeness).map(({ drug }) => drug);
  return {
    isSure: found.isSure,
    sure: Math.min(found.sure, SHOWN),
    items: [...sorted, ...items.slice(found.sure)].slice(0, SHOWN),
  };
}

const indexes = new WeakMap<object, FuzzySearch<DrugEntry>>();

/** The drug list is loaded and indexed once for the window, and again only after it has changed. */
export function useDrugSearch() {
  const drugs = useAnswer('get-drugs', {}, { ...cachedForGood, structuralSharing: false });
  const threshold = useSearchThresholds().medications;
  const { data } = drugs;
  const search = useMemo(() => {
    if (!data) return undefined;
    const index =
      indexes.get(data) ??
      fuzzySearch(data, ({ full_name }) => full_name, { kind: 'product', isSecondary: isTypedName });
    indexes.set(data, index);
    return (name: string, former?: MedicationBlock) =>
      former ? withFormerFirst(index(name, threshold, MANY), former) : index(name, threshold);
  }, [data, threshold]);
  return { drugs: data, search, error: drugs.error, retry: drugs.refetch };
}
