import { useTranslation } from 'react-i18next';
import { type Icd10Option, icd10Options } from '#shared/records/icd10.ts';
import { useAnswer } from '../../data/operations.ts';

const prepared = new WeakMap<object, Icd10Option[]>();

/** The ICD-10 list in the interface language. It is long, so it loads when a field first wants it, once per window. */
export function useIcd10Codes(isWanted: boolean) {
  const { language } = useTranslation().i18n;
  const forever = { staleTime: Infinity, gcTime: Infinity };
  const { data, isError } = useAnswer(
    'fetch-icd10-codes-data',
    { language },
    { enabled: isWanted, ...forever },
  );
  if (data && !prepared.has(data)) prepared.set(data, icd10Options(data));
  const options = data && prepared.get(data);
  return { options, isUnavailable: isError || options?.length === 0, isSample: data?.[0]?.sample === true };
}
