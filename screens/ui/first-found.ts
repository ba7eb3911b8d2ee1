import type { ComboboxStore } from '@mantine/core';
import { type KeyboardEvent, useRef } from 'react';

/** Makes Enter choose the first result, even if it is pressed before the result has arrived. */
export function useFirstFound(list: ComboboxStore) {
  const isSettled = useRef(true);
  const isAwaited = useRef(false);
  return {
    onKeyDownCapture: (event: KeyboardEvent) => {
      if (event.key !== 'Enter') {
        isAwaited.current = false;
      } else if (!isSettled.current && list.dropdownOpened) {
        event.preventDefault();
        event.stopPropagation();
        isAwaited.current = true;
      }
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
      if (isAwaited.current && found > 0) list.clickSelectedOption();
      isAwaited.current = false;
    },
  };
}
