/*
 * Offers two search fields for codes, one for a list of ICD-10 codes and one for acts, both built
 * on CodePicker. Each gives it the options, a reader for typed codes and a way to find labels. A
 * pick is an array of codes, because one typed text may hold several, and it goes to the parent
 * through onPick. The field keeps no value of its own.
 */
import { CloseButton, Group, Text, type TextInputProps } from '@mantine/core';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import type { ActFilter } from '#shared/documents/forms/form-def.ts';
import { type Icd10Option, listedIcd10Codes, searchIcd10Codes } from '#shared/records/icd10.ts';
import { fold } from '#shared/text.ts';
import { useAnswer } from '../../data/operations.ts';
import { useIcd10Codes } from '../../record/consultation/icd10-codes.ts';
import { SearchSelect } from '../../ui/search-select.tsx';

/**
 * Limits the matches of a typed text. With nothing typed, the list starts from the first 200
 * options instead.
 */
const SUGGESTIONS = 50;

type Code = Pick<Icd10Option, 'code' | 'label'>;
type InputProps = Omit<TextInputProps, 'value' | 'onChange'>;

interface PickerProps extends InputProps {
  /**
   * Left out of the suggestions and of the typed codes, so that no code is picked twice.
   */
  chosen: readonly string[];
  onPick(codes: Code[]): void;
}

interface CodeList {
  /** Undefined while the list loads. */
  options: readonly Icd10Option[] | undefined;
  /** Reads the well-formed codes of a text that holds nothing else. They are accepted although the list lacks them. */
  readCodes(typed: string): string[];
  labelOf(code: string): string;
}

/** Finds codes by code or by words. Enter takes the first match, and a whole code also counts on leaving the field. */
function CodePicker({ options, readCodes, labelOf, chosen, onPick, ...input }: PickerProps & CodeList) {
  // Makes picks of the codes in a text, listed or not. If the text reads as A01 and B02 while A01
  // is chosen, only B02 is left.
  const typedCodes = (typed: string) =>
    readCodes(typed)
      .filter((code) => !chosen.includes(code))
      .map((code) => ({ code, label: labelOf(code) }));
  function useFound(typed: string) {
    // The chosen codes are compared as joined text, since the parent may pass a new array with the
    // same codes on each render.
    const data = useMemo(() => {
      if (!options) return undefined;
      const whole = typedCodes(typed);
      // The typed codes already have an entry of their own, so the search must not offer them a
      // second time.
      const taken = [...chosen, ...whole.map(({ code }) => code)];
      const found = typed.trim()
        ? searchIcd10Codes(options, typed, taken, SUGGESTIONS)
        : options.slice(0, 200).filter(({ code }) => !taken.includes(code));
      // All typed codes form one entry, put first so that Enter takes them together. Each match
      // after it is an entry with a single code.
      return [...(whole.length ? [whole] : []), ...found.map((code) => [code])];
    }, [typed, options, chosen.join()]);
    return { data, error: null };
  }
  const keyOf = (codes: Code[]) => codes.map(({ code }) => code).join(', ');
  return (
    <SearchSelect<Code[]>
      {...input}
      {...{ useFound, keyOf }}
      value={null}
      nameOf={keyOf}
      onChange={(codes) => codes && onPick(codes)}
      onBlurCapture={({ currentTarget }) => {
        // Read during the event rather than in the microtask, by which time the field's text may
        // have changed.
        const whole = typedCodes(currentTarget.value);
        // After the blur, since picking an act moves the focus.
        if (whole.length) queueMicrotask(() => onPick(whole));
      }}
      show={(codes) => codes.map((code) => <CodeLine key={code.code} {...code} />)}
    />
  );
}

const CodeLine = ({ code, label }: Code) => (
  <Text flex={1}>
    <b>{code}</b> {label}
  </Text>
);

/** A list of ICD-10 codes. */
export function Icd10DiagnosisPicker({
  value,
  onChange,
  ...input
}: InputProps & { value: readonly string[]; onChange(codes: string[]): void }) {
  const { t } = useTranslation();
  const { options, isUnavailable } = useIcd10Codes(true);
  /** A code that isn't listed takes the label of its nearest listed ancestor. */
  const labelOf = (code: string): string =>
    options?.find((option) => option.code === code)?.label ??
    (code.includes('.') ? labelOf(code.slice(0, -1).replace(/\.$/, '')) : '');
  // Each chosen code has a row under the field. If A01.23 isn't listed, its label is sought under
  // A01.2, then under A01, where the dot goes along with the last digit. A code without a dot ends
  // the search, with an empty label if it isn't listed either.
  return (
    <>
      <CodePicker
        {...input}
        // The field is empty once its codes are chosen.
        required={input.required && !value.length}
        placeholder={t('recordForms.icd10Placeholder', 'Code CIM-10 ou nom')}
        description={
          isUnavailable &&
          t('recordForms.icd10Unavailable', 'La liste CIM-10 est indisponible. Tapez les codes.')
        }
        options={isUnavailable ? noCodes : options}
        readCodes={listedIcd10Codes}
        labelOf={labelOf}
        chosen={value}
        onPick={(codes) => onChange([...value, ...codes.map(({ code }) => code)])}
      />
      {value.map((code) => (
        <Group key={code} gap="xs" mt={4} wrap="nowrap" data-code={code}>
          <CodeLine code={code} label={labelOf(code)} />
          <CloseButton
            size="sm"
            disabled={input.disabled}
            aria-label={t('recordForms.removeCode', 'Retirer {{code}}', { code })}
            onClick={() => onChange(value.filter((each) => each !== code))}
          />
        </Group>
      ))}
    </>
  );
}

/**
 * Stands for a list that couldn't be read. Undefined would mean that it is still loading, and a
 * new array on each render would make the memo in useFound run again every time.
 */
const noCodes: Icd10Option[] = [];

/** Picks one of a profession's acts from the nomenclature in use. */
export function ActPicker({ filter, ...props }: PickerProps & { filter: ActFilter }) {
  const { t } = useTranslation();
  const { data, isError } = useAnswer('fetch-cns-codes-indexed-by-code-data', {}, { staleTime: Infinity });
  // Gives acts the same compact and search fields as ICD-10 options, so that searchIcd10Codes can
  // search them too. If the filter names no nomenclatureNo, each act's number is compared with
  // itself and passes.
  const options = useMemo(
    () =>
      data &&
      Object.values(data)
        // The doctor's own code may hide an official one.
        .map((act) => act.nomenclature ?? act)
        .filter(({ code }) => filter.code.test(code))
        .filter(({ nomenclatureNo }) => nomenclatureNo === (filter.nomenclatureNo ?? nomenclatureNo))
        .map(({ code, desc }) => ({
          code,
          label: desc || code,
          compact: code.toLowerCase(),
          search: fold(desc),
        }))
        .sort((one, other) => (one.code < other.code ? -1 : 1)),
    [data, filter],
  );
  // Here the whole text is read as one code, so at most one act can be typed at a time. After a
  // failed request the options are empty rather than undefined, which still lets a typed code be
  // picked.
  return (
    <CodePicker
      {...props}
      placeholder={t('recordForms.actPlaceholder', 'Code ou nom de l’acte')}
      description={
        (isError || options?.length === 0) &&
        t('recordForms.noActs', 'La nomenclature chargée n’a pas ces actes. Tapez le code, puis son libellé.')
      }
      options={isError ? noCodes : options}
      readCodes={(typed) =>
        [typed.trim().toUpperCase()].filter((code) => /^[A-Z]+\d\w*$/.test(code) && filter.code.test(code))
      }
      labelOf={(code) => options?.find((option) => option.code === code)?.label ?? ''}
    />
  );
}
