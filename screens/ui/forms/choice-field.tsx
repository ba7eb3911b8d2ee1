import { type ComboboxItem, Select, type SelectProps } from '@mantine/core';
import { type KeyboardEvent, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useHoldBack } from '../pages/hold-back.ts';
import { matchesIn, meantItem } from './typed-choice.ts';

interface Props extends Omit<SelectProps, 'data' | 'value' | 'onChange'> {
  data: readonly (ComboboxItem | { group: string; items: ComboboxItem[] })[];
  value: string | null;
  onChoose(value: string): void;
}

/**
 * A choice from a short list. Typing a few letters chooses: with Enter the first match, by leaving the field the only one.
 * A text that chooses nothing stays, and holds its form back: it would be saved with the choice from before. Deleting the
 * text brings that choice back. To let it be cleared, pass `clearable` and `onClear`.
 */
export function ChoiceField({ data, value, onChoose, ...select }: Props) {
  const { t } = useTranslation();
  const options = data.flatMap((each) => ('items' in each ? each.items : each));
  const name = options.find((option) => option.value === value)?.label ?? '';
  const [typed, setTyped] = useState(name);
  const [isLeft, setLeft] = useState(false);
  const [isByArrow, setByArrow] = useState(false);
  const [isByHand, setByHand] = useState(false);
  const isTyping = useRef(false);
  const field = useRef<HTMLInputElement>(null);

  const isOther = typed.trim() !== '' && typed !== name;
  const { option: meant, problem } = meantItem(typed, options);
  const isWrong = isLeft && !select.disabled;
  useHoldBack(field, isWrong);
  const show = (text: string) => {
    setTyped(text);
    setLeft(false);
    setByArrow(false);
    setByHand(isTyping.current);
    isTyping.current = false;
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Escape') show(name);
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') setByArrow(true);
    if (event.key !== 'Enter' || matchesIn(options, typed).length) return;
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <Select
      searchable
      allowDeselect={false}
      selectFirstOptionOnDropdownOpen={isLeft}
      // Otherwise there would be no first option yet.
      comboboxProps={{ keepMounted: true }}
      data={data}
      // Whoever types the present choice's name again gets no whole list, of which Enter would take the first.
      filter={({ options, search }) => matchesIn(options, isByHand ? typed : search)}
      onChangeCapture={() => {
        isTyping.current = true;
      }}
      onFocus={(event) => event.currentTarget.select()}
      {...select}
      ref={field}
      openOnFocus={isLeft || select.openOnFocus}
      error={isWrong && problem ? t(problem.key, problem.french) : select.error}
      value={value}
      onChange={(chosen) => chosen && onChoose(chosen)}
      searchValue={typed}
      onSearchChange={show}
      onOptionSubmit={(chosen) => show(options.find((option) => option.value === chosen)?.label ?? '')}
      autoSelectOnBlur={isByArrow}
      onBlur={() => {
        if (!isOther || isByArrow) return;
        if (meant) {
          if (meant.value !== value) onChoose(meant.value);
          return;
        }
        // The list has just put back the name of the present choice.
        setTyped(typed);
        setLeft(true);
      }}
      onKeyDown={onKeyDown}
    />
  );
}
