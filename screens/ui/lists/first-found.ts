import type { ComboboxStore } from '@mantine/core';
import { type KeyboardEvent, useRef } from 'react';

/** Makes Enter choose the first result, even if it is pressed before the result has arrived. */
export function useFirstFound(list: ComboboxStore) {
  const isSettled = useRef(true);
  /** Set while a choice waits for its result. It is called if there is none. */
  const onNone = useRef<() => void>(undefined);
  return {
    onKeyDownCapture: (event: KeyboardEvent) => {
      if (event.key !== 'Enter') {
        onNone.current = undefined;
      } else if (!isSettled.current && list.dropdownOpened) {
        event.preventDefault();
        event.stopPropagation();
        onNone.current = () => {};
      }
    },
    isSettled: () => isSettled.current,
    /** Chooses the highlighted result, as soon as it has arrived. */
    choose(otherwise: () => void) {
      if (!isSettled.current) onNone.current = otherwise;
      else if (list.getSelectedOptionIndex() >= 0) list.clickSelectedOption();
      else otherwise();
    },
    /** Takes back a choice that still waits. */
    drop: () => {
      onNone.current = undefined;
    },
    /** Call it on each change of the text, if the list may open only afterwards. */
    ask: (typed: string) => {
      isSettled.current = !typed;
    },
    /** Call it whenever the list changes, with whether it matches the typed text and how many items it has. */
    settle: (isAnswer: boolean, found: number) => {
      isSettled.current = isAnswer;
      if (!isAnswer) return;
      list.selectFirstOption();
      if (onNone.current) {
        if (found > 0) list.clickSelectedOption();
        else onNone.current();
      }
      onNone.current = undefined;
    },
  };
}
