import { Combobox, useCombobox } from '@mantine/core';
import { type InputHTMLAttributes, type KeyboardEvent, useRef, useState } from 'react';
import classes from './line-editor.module.css';

/** A suggestion of the code field: a code, or a template's fast text. */
export interface Completion {
  text: string;
  label: string;
  /** A frequent bill with suffixes, such as those of a Sunday. They may not fit the day that is billed. */
  hasSuffixes?: boolean;
}

interface Props extends Omit<InputHTMLAttributes<HTMLInputElement>, 'value' | 'onChange'> {
  value: string;
  completionsOf(typed: string): readonly Completion[];
  /** Called before the code first changes. */
  onStart?(): void;
  /** Called on every keystroke. */
  onType(typed: string): void;
  /** `isDone` is true when the user moves on to the next line. */
  onTake(text: string, isDone: boolean): void;
}

/** Whoever presses ↓ again so soon is still on his way down to this field. */
const ON_WAY_MS = 500;

/**
 * A code field with suggestions. Enter and Tab accept the highlighted one, or else the typed text; Escape closes the
 * list.
 */
export function CodeField({ value, completionsOf, onStart, onType, onTake, ...input }: Props) {
  const [typed, setTyped] = useState<string | null>(null);
  const [chosenIndex, setChosenIndex] = useState<number | null>(null);
  const list = useCombobox();
  const downReleasedAt = useRef(-Infinity);
  const completions = list.dropdownOpened ? completionsOf(typed ?? '') : [];
  const marked = chosenIndex ?? (isStrayNumber(typed ?? '', completions[0]) ? -1 : 0);

  const type = (text: string) => {
    if (typed === null) onStart?.();
    setTyped(text);
    setChosenIndex(null);
    onType(text);
    // An open list swallows Escape, even when it is empty and invisible.
    if (text.trim() && completionsOf(text).length) list.openDropdown();
    else list.closeDropdown();
  };
  const take = (text: string, isDone: boolean) => {
    if (typed === null) onStart?.();
    setTyped(null);
    list.closeDropdown();
    onTake(text, isDone);
  };
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    const { key } = event;
    const step = { ArrowDown: 1, ArrowUp: -1 }[key];
    const chosen = completions[marked]?.text ?? typed;
    const isOnWay = event.repeat || event.timeStamp < downReleasedAt.current + ON_WAY_MS;
    if (step && completions.length) {
      const from = marked < 0 && step < 0 ? 0 : marked;
      setChosenIndex((from + step + completions.length) % completions.length);
    } else if (key === 'ArrowDown' && !isOnWay && !event.currentTarget.value && completionsOf('').length) {
      setChosenIndex(null);
      list.openDropdown();
    } else if (key === 'Escape' && completions.length) list.closeDropdown();
    else if (key === 'Enter' && chosen) take(chosen, true);
    else {
      if (key === 'Tab' && chosen) take(chosen, false);
      return;
    }
    event.preventDefault();
  };

  return (
    <Combobox store={list} position="bottom-start" width={440} offset={2}>
      <Combobox.Target withKeyboardNavigation={false}>
        <input
          {...input}
          className={classes.field}
          value={typed ?? value}
          autoComplete="off"
          spellCheck={false}
          onChange={(event) => type(event.currentTarget.value.toUpperCase())}
          onBlur={() => {
            list.closeDropdown();
            if (typed !== null) take(typed, false);
          }}
          onKeyDown={onKeyDown}
          onKeyUp={({ key, timeStamp }) => {
            if (key === 'ArrowDown') downReleasedAt.current = timeStamp;
          }}
        />
      </Combobox.Target>
      <Combobox.Dropdown hidden={!completions.length}>
        <Combobox.Options className={classes.completions}>
          {completions.map(({ text, label }, index) => (
            <Combobox.Option
              key={`${text} ${label}`}
              ref={(option) => {
                if (index === marked) option?.scrollIntoView({ block: 'nearest' });
              }}
              value={text}
              data-combobox-selected={index === marked || undefined}
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => take(text, true)}
            >
              <b>{text}</b>
              <span>{label}</span>
            </Combobox.Option>
          ))}
        </Combobox.Options>
      </Combobox.Dropdown>
    </Combobox>
  );
}

/**
 * Whether a number was most likely meant as a quantity, such as the kilometres of the act above. Otherwise, Enter would
 * bill any act whose code or label contains it.
 */
export const isStrayNumber = (typed: string, first: Completion | undefined): boolean => {
  const number = /^\d+$/.exec(typed.trim())?.[0];
  return !!number && first?.text !== number && !first?.label.startsWith(number);
};
