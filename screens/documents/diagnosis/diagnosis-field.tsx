import { Text, type TextInputProps } from '@mantine/core';
import { IconStarFilled } from '@tabler/icons-react';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { readIcd10Code } from '#shared/records/icd10.ts';
import { useAnswer } from '../../data/operations.ts';
import { SearchSelect } from '../../ui/forms/search-select.tsx';
import { type Diagnosis, fold, keyOf, useDiagnosisCodes } from './codes.ts';

/** At most one of the two is set. */
type Codes = Record<Diagnosis['codeType'], string>;

interface Props extends Omit<TextInputProps, 'value' | 'onChange'> {
  value: Codes;
  onChange(codes: Codes): void;
}

/** Finds a work incapacity's diagnosis by code or by words, the doctor's favourites first. */
export function DiagnosisField({ value, onChange, ...input }: Props) {
  const { t } = useTranslation();
  const { search, labelOf, isLoading, isSample } = useDiagnosisCodes();
  const favourites = useAnswer('get-certificate-travail-codes-favorites', {}).data;
  const codeType = value.icd10 ? 'icd10' : 'diagnosisCode';
  const chosen = { code: value[codeType], codeType } as const;
  const isFavourite = (diagnosis: Diagnosis) => favourites?.some((each) => keyOf(each) === keyOf(diagnosis));

  function useFound(typed: string) {
    const data = useMemo(() => {
      const found = [...search('diagnosisCode', typed), ...search('icd10', typed)];
      if (isLoading) {
        const exact = found.filter((each) => isTyped(each, typed));
        return exact.length ? exact : undefined;
      }
      if (!typed.trim()) return favourites?.length ? favourites : search('diagnosisCode', '');
      // Enter takes the first match, which must be the code or name that was typed if one was.
      const rank = (each: Diagnosis) =>
        isTyped(each, typed) ? 0 : isNamed(each, typed) ? 1 : isFavourite(each) ? 2 : 3;
      const liked = (favourites ?? []).filter((each) =>
        fold(`${each.code} ${each.label}`).includes(fold(typed.trim())),
      );
      const all = new Map([...liked, ...found].map((each) => [keyOf(each), each]));
      return [...all.values()].sort((one, other) => rank(one) - rank(other));
    }, [typed, isLoading, favourites]);
    // Without any text, the field lists the doctor's favourites, or else the CNS's own codes.
    const isFromSample = typed.trim() ? isSample.icd10 : isSample.diagnosisCode && !favourites?.length;
    const notice = isFromSample && (
      <Text size="xs" c="dimmed" p="var(--combobox-option-padding)">
        {t('consultationIcd10.sample', 'Liste d’exemple. Tout autre code peut être saisi.')}
      </Text>
    );
    return { data, error: null, notice };
  }

  const choose = (next: Diagnosis | null) =>
    onChange({ icd10: '', diagnosisCode: '', ...(next && { [next.codeType]: next.code }) });

  return (
    <SearchSelect<Diagnosis>
      {...input}
      placeholder={t('certificateTravailModal.diagnosisPlaceholder', 'Code CNS, code CIM-10 ou nom')}
      value={chosen.code ? { ...chosen, label: labelOf(chosen) ?? '' } : null}
      onChange={choose}
      {...{ useFound, keyOf, isNamed }}
      nameOf={({ code, label }) => `${code} ${label}`.trim()}
      show={(diagnosis) => (
        <Text>
          {isFavourite(diagnosis) && <IconStarFilled size={12} />} <b>{diagnosis.code}</b> {diagnosis.label}
        </Text>
      )}
    />
  );
}

const isTyped = ({ code }: Diagnosis, typed: string) =>
  code === (readIcd10Code(typed.trim()) ?? typed.trim());

/** The names of the CNS's own codes begin with an ICD-10 code. */
const isNamed = (diagnosis: Diagnosis, typed: string) =>
  isTyped(diagnosis, typed) || fold(diagnosis.label).replace(/^[a-z]\d\S* /, '') === fold(typed.trim());
