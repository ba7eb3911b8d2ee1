import { type ComboboxItem, type ComboboxParsedItem, Select, type SelectProps } from '@mantine/core';
import { type KeyboardEvent, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { fold } from '#shared/text.ts';
import { useHoldBack } from '../pages/hold-back.ts';

interface Props extends Omit<SelectProps, 'data' | 'value' | 'onChange'> {
  data: readonly (ComboboxItem | { group: string; items: ComboboxItem[] })[];
  value: string | null;
  onChoose(value: string): void;
  /** Who has typed what several names have in common must choose: the first may be somebody else. */
  asksIfSeveral?: boolean;
}

const isMatch = ({ label }: ComboboxItem, typed: string) => fold(label).includes(fold(typed.trim()));
const isWhole = ({ label }: ComboboxItem, typed: string) => fold(label) === fold(typed.trim());

/** A name that is typed in full comes first: longer ones may hold it too. */
const matchesIn = (options: readonly ComboboxParsedItem[], typed: string) =>
  options
    .flatMap((option): ComboboxParsedItem[] =>
      'group' in option
        ? [{ ...option, items: option.items.filter((item) => isMatch(item, typed)) }]
        : isMatch(option, typed)
          ? [option]
          : [],
    )
    .sort((one, other) => Number(isNamed(other, typed)) - Number(isNamed(one, typed)));

const isNamed = (option: ComboboxParsedItem, typed: string) => !('group' in option) && isWhole(option, typed);

/**
 * A choice from a short list that can't be cleared. Typing a few letters chooses, with Enter or by leaving the field.
 * A text that chooses nothing stays, and holds its form back: it would be saved with the choice from before.
 */
export function ChoiceField({ data, value, onChoose, asksIfSeveral = false, ...select }: Props) {
  const { t } = useTranslation();
  const options = data.flatMap((each) => ('items' in each ? each.items : each));
  const name = options.find((option) => option.value === value)?.label ?? '';
  const [typed, setTyped] = useState(name);
  const [isLeft, setLeft] = useState(false);
  const [isByArrow, setByArrow] = useState(false);
  const [isByHand, setByHand] = useState(false);
  const isTyping = useRef(false);
  const field = useRef<HTMLInputElement>(null);
  useHoldBack(field, isLeft);

  const isOther = typed.trim() !== '' && typed !== name;
  const found = options.filter((option) => isMatch(option, typed)).length;
  const whole = options.filter((option) => isWhole(option, typed)).length;
  const isMeant = isOther && (asksIfSeveral ? (whole || found) === 1 : found > 0);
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
    if (event.key !== 'Enter' || found) return;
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
      error={
        isLeft
          ? found
            ? t('ui.severalMatch', 'Plusieurs possibles : choisissez dans la liste')
            : t('ui.unmatched', 'Introuvable : choisissez dans la liste')
          : select.error
      }
      value={value}
      onChange={(chosen) => chosen && onChoose(chosen)}
      searchValue={typed}
      onSearchChange={show}
      onOptionSubmit={(chosen) => show(options.find((option) => option.value === chosen)?.label ?? '')}
      // It would take the first of all for a text that was cleared, or typed again as it was.
      autoSelectOnBlur={isMeant || isByArrow}
      onBlur={() => {
        if (!isOther || isMeant || isByArrow) return;
        // The list has just put back the name of the present choice.
        setTyped(typed);
        setLeft(true);
      }}
      onKeyDown={onKeyDown}
    />
  );
}
