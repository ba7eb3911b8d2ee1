import { type ComboboxItem, MultiSelect, type MultiSelectProps } from '@mantine/core';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useHoldBack } from '../pages/hold-back.ts';
import { matchesIn, meantItem } from './typed-choice.ts';

interface Props extends Omit<MultiSelectProps, 'data' | 'value' | 'onChange'> {
  data: readonly ComboboxItem[];
  value: string[];
  onChange(values: string[]): void;
  /** Tells whether a text that chose nothing stands in the field, for buttons that belong to no form. */
  onOpen?(isOpen: boolean): void;
}

/** Several choices from a list. Typing chooses each of them as in a `ChoiceField`, and holds the form back as there. */
export function SeveralChoicesField({ data, value, onChange, onOpen, ...select }: Props) {
  const { t } = useTranslation();
  const [typed, setTyped] = useState('');
  /** What chose nothing when the field was left. The list empties its own text then. */
  const [left, setLeft] = useState('');
  const field = useRef<HTMLInputElement>(null);
  useHoldBack(field, left !== '', onOpen);
  const offered = data.filter((item) => !value.includes(item.value));
  const { maxValues: most = Number.POSITIVE_INFINITY } = select;
  const isFull = value.length >= most;
  const { problem } = meantItem(left, offered);
  const leftError = isFull
    ? t('ui.mostChosen', 'Pas plus de {{most}}', { most })
    : problem && t(problem.key, problem.french);
  return (
    <MultiSelect
      searchable
      hidePickedOptions
      // Back in the field, Enter is enough to take the first match.
      selectFirstOptionOnDropdownOpen={left !== ''}
      comboboxProps={{ keepMounted: true }}
      {...select}
      openOnFocus={left !== '' || select.openOnFocus}
      ref={field}
      data={data}
      filter={({ options, search }) => matchesIn(options, search)}
      value={value}
      onChange={onChange}
      error={left ? leftError : select.error}
      searchValue={typed || left}
      onSearchChange={setTyped}
      onFocus={(event) => {
        event.currentTarget.select();
        setTyped(left);
        setLeft('');
      }}
      onBlur={() => {
        if (!typed.trim()) return;
        const { option } = meantItem(typed, offered);
        if (option && !isFull) onChange([...value, option.value]);
        else setLeft(typed);
      }}
      onKeyDownCapture={({ key }) => key === 'Escape' && setTyped('')}
      onClear={() => setLeft('')}
    />
  );
}
