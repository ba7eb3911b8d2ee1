import { useMemo } from 'react';
import type { ActFilter } from '#shared/documents/forms/form-def.ts';
import { fold } from '#shared/text.ts';
import { useAnswer } from '../../data/operations.ts';

export interface ListedAct {
  code: string;
  label: string;
}

/** The acts of one profession in the nomenclature in use, by their codes. Undefined while they load. */
export function useActs(filter: ActFilter | undefined) {
  const { data, isError } = useAnswer(
    'fetch-cns-codes-indexed-by-code-data',
    {},
    { staleTime: Infinity, enabled: !!filter },
  );
  const acts = useMemo(() => {
    if (!filter || !data) return isError ? [] : undefined;
    return (
      Object.values(data)
        // The doctor's own code may hide an official one.
        .map((act) => act.nomenclature ?? act)
        .filter(({ code }) => filter.code.test(code))
        .filter(({ nomenclatureNo }) => nomenclatureNo === (filter.nomenclatureNo ?? nomenclatureNo))
        .map(({ code, desc }): ListedAct => ({ code, label: desc || code }))
        .sort(byCode)
    );
  }, [data, isError, filter]);
  return { acts, isListed: (code: unknown) => !acts || acts.some((act) => act.code === code) };
}

export const byCode = (one: ListedAct, other: ListedAct): number => (one.code < other.code ? -1 : 1);

/** The acts whose code and label have every typed word, and those that are ticked. */
export function searchActs(
  acts: readonly ListedAct[],
  typed: string,
  ticked: readonly string[],
): ListedAct[] {
  const words = fold(typed).split(/\s+/);
  return acts.filter(({ code, label }) => {
    const text = fold(`${code} ${label}`);
    return ticked.includes(code) || words.every((word) => text.includes(word));
  });
}
