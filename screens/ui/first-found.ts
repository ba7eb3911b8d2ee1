import type { ComboboxStore } from '@mantine/core';
import { type KeyboardEvent, useRef } from 'react';

/** Enter takes the first of what was found, also for those who press it before the answer is there. */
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
    /** To be told at each change of the typed text where the list may appear only after it. */
    ask: (typed: string) => {
      isSettled.current = !typed;
    },
    /** To be told whenever the list has changed: whether it answers what is typed, and how many were found. */
    settle: (isAnswer: boolean, found: number) => {
      isSettled.current = isAnswer;
      if (!isAnswer) return;
      list.selectFirstOption();
      if (isAwaited.current && found > 0) list.clickSelectedOption();
      isAwaited.current = false;
    },
  };
}
