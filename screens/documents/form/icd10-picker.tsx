/*
 * Lets the user collect diagnosis codes in a search field with the chosen ones listed below it.
 * What is typed is read in two ways, as codes written out and as words to search for. Each choice
 * in the menu is an array of codes, so that several codes typed together are added in one step.
 * The parent owns the chosen codes, and adding or removing one passes it a new array.
 */
import { CloseButton, Group, type TextInputProps } from '@mantine/core';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import {
  type Icd10Option,
  listedIcd10Codes,
  searchIcd10Codes,
  typedIcd10Codes,
} from '#shared/records/icd10.ts';
import { fold } from '#shared/text.ts';
import { useIcd10Codes } from '../../record/consultation/icd10-codes.ts';
import { SearchSelect } from '../../ui/forms/search-select.tsx';
import { CodeLine } from './code-line.tsx';

/**
 * The most matches that a search by words or code asks for.
 */
const SUGGESTIONS = 50;

type Code = Pick<Icd10Option, 'code' | 'label'>;

interface Props extends Omit<TextInputProps, 'value' | 'onChange'> {
  value: readonly string[];
  onChange(codes: string[]): void;
}

/**
 * A list of ICD-10 codes, found by code or by words. Enter takes the first match, and leaving the field only what was
 * typed in full. Well-formed codes are accepted although the list lacks them.
 */
export function Icd10DiagnosisPicker({ value, onChange, ...input }: Props) {
  const { t } = useTranslation();
  const { options: loaded, isUnavailable } = useIcd10Codes(true);
  // An unavailable list counts as an empty one, so that typed codes still work. While options is
  // undefined, labels are empty and only typed codes are offered.
  const options = isUnavailable ? noCodes : loaded;
  /** A code that isn't listed takes the label of its nearest listed ancestor. */
  const labelOf = (code: string): string =>
    options?.find((option) => option.code === code)?.label ??
    (code.includes('.') ? labelOf(code.slice(0, -1).replace(/\.$/, '')) : '');
  // Codes that are already chosen are skipped. For an unlisted E11.99, labelOf tries E11.9, then
  // E11, and gives an empty label if neither is listed.
  const typedCodes = (typed: string): Code[] =>
    listedIcd10Codes(typed)
      .filter((code) => !value.includes(code))
      .map((code) => ({ code, label: labelOf(code) }));
  function useFound(typed: string) {
    // The chosen codes are compared by their joined text, so an equal array made anew at a render
    // doesn't repeat the search.
    const data = useMemo(() => {
      const whole = typedCodes(typed);
      if (!options) return whole.length ? [whole] : undefined;
      // Neither chosen codes nor those offered as typed may come up again among the matches.
      const taken = [...value, ...whole.map(({ code }) => code)];
      // With nothing typed, the start of the list is offered. If two of its first 200 codes are
      // taken, 198 remain.
      const found = typed.trim()
        ? searchIcd10Codes(options, typed, taken, SUGGESTIONS)
        : options.slice(0, 200).filter(({ code }) => !taken.includes(code));
      const named = found.filter(({ label }) => isName(label, typed));
      // The order matters because Enter takes the first: the typed codes together, then names
      // typed in full, then the other matches. The set keeps a named match from coming twice.
      return [whole, ...[...new Set([...named, ...found])].map((code) => [code])].filter(
        ({ length }) => length,
      );
    }, [typed, options, value.join()]);
    return { data, error: null };
  }
  const keyOf = (codes: Code[]) => codes.map(({ code }) => code).join(', ');
  const add = (codes: Code[]) => onChange([...value, ...codes.map(({ code }) => code)]);
  return (
    <>
      <SearchSelect<Code[]>
        {...input}
        // The field is empty once its codes are chosen.
        required={input.required && !value.length}
        placeholder={t('recordForms.icd10Placeholder', 'Code CIM-10 ou nom')}
        description={
          isUnavailable &&
          t('recordForms.icd10Unavailable', 'La liste CIM-10 est indisponible. Tapez les codes.')
        }
        {...{ useFound, keyOf }}
        value={null}
        nameOf={keyOf}
        onChange={(codes) => codes && add(codes)}
        isNamed={(codes, typed) =>
          codes.every(({ code, label }) => typedIcd10Codes(typed).includes(code) || isName(label, typed))
        }
        show={(codes) => codes.map((code) => <CodeLine key={code.code} {...code} />)}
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
 * One array for all renders, so that the memo above doesn't see new options each time.
 */
const noCodes: Icd10Option[] = [];

const isName = (label: string, typed: string) => fold(label) === fold(typed.trim());
