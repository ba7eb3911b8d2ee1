/*
 * Brings the ICD-10 codes and the CNS's diagnosis codes into one shape and searches either list.
 * The hook loads both and returns the search, a label lookup and the loading state. A complete
 * code that was typed comes first in the results, even if the list lacks it.
 */
import type { WorkLeaveFavourite } from '#backend/documents/operations.ts';
import { readIcd10Code, searchIcd10Codes } from '#shared/records/icd10.ts';
import { removeDiacritics } from '#shared/text.ts';
import { useAnswer } from '../../data/operations.ts';
import { useIcd10Codes } from '../../record/consultation/icd10-codes.ts';

/** An ICD-10 code, or one of the CNS's two-digit diagnosis codes. */
export type Diagnosis = WorkLeaveFavourite;

/**
 * The type is part of the key, because the same code could occur in both lists.
 */
export const keyOf = ({ codeType, code }: Omit<Diagnosis, 'label'>): string => `${codeType}:${code}`;

const MOST_MATCHES = 50;

/** The two lists of codes, and a search in each. */
export function useDiagnosisCodes() {
  const { options, isSample, isUnavailable } = useIcd10Codes(true);
  const stored = useAnswer('get-work-leave-diagnosis-codes', {});
  // The ICD-10 code is put into the label, so a search for it also finds the CNS code.
  const ofCns = (stored.data?.codes ?? []).map(
    ({ code, icd10, label }): Diagnosis => ({ code, label: `${icd10} ${label}`, codeType: 'diagnosisCode' }),
  );
  // Gives undefined for an unknown code, and for ICD-10 codes while their list isn't loaded.
  const labelOf = ({ code, codeType }: Omit<Diagnosis, 'label'>) =>
    (codeType === 'icd10' ? options : ofCns)?.find((each) => each.code === code)?.label;

  function search(codeType: Diagnosis['codeType'], typed: string): Diagnosis[] {
    const query = typed.trim();
    // Without a query both lists come back from their start, up to the limit.
    const found =
      codeType === 'diagnosisCode'
        ? ofCns.filter(({ code, label }) => fold(`${code} ${label}`).includes(fold(query)))
        : query
          ? searchIcd10Codes(options ?? [], query, [])
          : (options ?? []);
    // A well-formed code is accepted although the lists in use may lack it.
    const code = codeType === 'icd10' ? readIcd10Code(query) : /^\d\d$/.exec(query)?.[0];
    // Typing 07 puts code 07 first, with an empty label if the list doesn't have it.
    const exact = code ? [{ code, label: labelOf({ code, codeType }) ?? '' }] : [];
    // Filtered so that the exact code isn't listed twice; it counts towards the limit.
    return [...exact, ...found.filter((each) => each.code !== code)]
      .slice(0, MOST_MATCHES)
      .map(({ code, label }) => ({ code, label, codeType }));
  }

  // An unavailable ICD-10 list ends the wait for it, so isLoading doesn't stay true for good.
  return {
    search,
    labelOf,
    isIcd10Unavailable: isUnavailable,
    isLoading: (!options && !isUnavailable) || stored.isPending,
    isSample: { icd10: isSample, diagnosisCode: stored.data?.isSample === true },
  };
}

/**
 * Applied to both the query and the labels, so "epaule" finds "Épaule".
 */
export const fold = (text: string) => removeDiacritics(text).toLowerCase();
