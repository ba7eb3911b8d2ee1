/*
 * Searches for the unfinished end of the text and offers whole new field values, so that taking a
 * suggestion is a plain onChange. Typing moves the debounced query, and isCurrent tells whether
 * the suggestions at hand belong to the text now in the field. Enter is intercepted during a
 * search: it takes the suggestion reached by arrow keys, or waits for the current answer and then
 * takes a sole suggestion or opens the list.
 */
import { Autocomplete } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { isEmail } from '#shared/email.ts';
import { splitAddresses } from '#shared/mail/addresses.ts';
import type { RecipientSuggestion } from '#shared/mail/mail.ts';
import { usePatientLabel } from '../patient-picker.tsx';
import { useScopeAnswers, useSenderPatients } from '../scope.ts';

interface Props {
  label: string;
  value: string;
  error: string | false | undefined;
  autoFocus?: boolean;
  onChange(value: string): void;
}

/**
 * Addresses separated by commas. The last one is completed from the patients and their families, and below stands whose
 * the addresses are.
 */
export function AddressField({ onChange, ...field }: Props) {
  const { t } = useTranslation();
  const before = /^.*[,;]\s*/.exec(field.value)?.[0] ?? '';
  const last = field.value.slice(before.length).trim();
  // One letter would find too much, and a complete address needs no completing.
  const isSearch = last.length >= 2 && !isEmail(last);
  const [query] = useDebouncedValue(isSearch ? last.slice(0, 100) : '', 150);
  const { data: found = [], isPlaceholderData } = useScopeAnswers(
    'mail-recipients',
    query ? [{ query }] : [],
  );
  // False while the 150 ms of the debounce run or an earlier answer stands in as placeholder.
  // After "mar" becomes "mart", the suggestions for "mar" no longer count.
  const isCurrent = isSearch && query === last.slice(0, 100) && !isPlaceholderData;
  // Keyed by the full text that the field would get, so an address found twice appears once. The
  // trailing comma leaves nothing after it and thereby ends the search.
  const labels = new Map(
    found
      .flatMap(({ answer }) => answer.suggestions)
      .map((suggestion) => [`${before}${suggestion.email}, `, labelOf(suggestion)]),
  );
  const [isOpen, setOpen] = useState(false);
  /** Whether an arrow key has led to the marked suggestion. The first one is marked while one types, too. */
  const isChosen = useRef(false);
  // Enter may be pressed before the suggestions for this very text arrive.
  const [isAwaited, setAwaited] = useState(false);
  // As an effect event it reads the labels of the latest render without making the effect depend
  // on them.
  const takeOnlyOne = useEffectEvent(() => {
    setAwaited(false);
    const [first, second] = labels.keys();
    if (first && !second) onChange(first);
    else setOpen(true);
  });
  useEffect(() => {
    if (isAwaited && isCurrent) takeOnlyOne();
  }, [isAwaited, isCurrent]);

  const patientLabel = usePatientLabel();
  const addresses = splitAddresses(field.value).filter(isEmail);
  // The set names a patient once, even if several of the addresses lead to the same one.
  const patients = new Set(addresses.flatMap(useSenderPatients(addresses)).map(patientLabel));
  return (
    <Autocomplete
      {...field}
      flex={1}
      spellCheck={false}
      inputWrapperOrder={['label', 'input', 'description', 'error']}
      description={
        patients.size > 0 && joined(' ', t('mail.patientLabel', 'Dossier :'), [...patients].join(', '))
      }
      data={isSearch ? [...labels.keys()] : []}
      filter={({ options }) => options}
      renderOption={({ option }) => labels.get(option.value)}
      dropdownOpened={isOpen}
      onDropdownOpen={() => setOpen(true)}
      onDropdownClose={() => setOpen(false)}
      onChange={(value) => {
        // Further typing withdraws an Enter that is still waiting, and the arrow choice made in
        // the previous list.
        setAwaited(false);
        isChosen.current = false;
        onChange(value);
      }}
      onKeyDownCapture={(event) => {
        if (event.key === 'ArrowDown' || event.key === 'ArrowUp') isChosen.current = true;
        // Enter keeps its usual effect when nothing is being searched or when the current answer
        // is empty.
        if (event.key !== 'Enter' || !isSearch || (isCurrent && !labels.size)) return;
        event.preventDefault();
        event.stopPropagation();
        // The field itself would take who stands at the same place of a list that has changed since.
        const active = document.getElementById(
          event.currentTarget.getAttribute('aria-activedescendant') ?? '',
        );
        // All three are needed: the list fits the text, an arrow key was used, and the marked
        // option is still there.
        if (isCurrent && isChosen.current && active?.hasAttribute('data-combobox-selected')) {
          return active.click();
        }
        // If the suggestions are already current, the effect runs right after this render.
        setAwaited(true);
      }}
    />
  );
}

/**
 * The name is added for family members alone.
 */
const labelOf = ({ name, email, kind, patients }: RecipientSuggestion): string => {
  const people = patients.map((patient) => joined(' ', patient.name, printedDay(patient.birthDate)));
  return joined(' · ', kind === 'family' ? name : '', people.join(', '), email);
};
