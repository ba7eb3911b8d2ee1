import type { ComboboxStore } from '@mantine/core';
import { type KeyboardEvent, useRef } from 'react';

/** Makes Enter choose the first result, even if it is pressed before the result has arrived. */
export function useFirstFound(list: ComboboxStore) {
  const isSettled = useRef(true);
  /** Set while a choice waits for its result. */
  const waiting = useRef<(isFound: boolean) => void>(undefined);
  /** Set while an arrow key has marked a result for the text that stands there. */
  const isMarked = useRef(false);
  return {
    onKeyDownCapture: (event: KeyboardEvent) => {
      if (event.key !== 'Enter') {
        waiting.current = undefined;
        if (/^Arrow(Up|Down)$/.test(event.key)) isMarked.current = isSettled.current;
      } else if (!isSettled.current && list.dropdownOpened) {
        event.preventDefault();
        event.stopPropagation();
        waiting.current = (isFound) => isFound && list.clickSelectedOption();
      }
    },
    isSettled: () => isSettled.current,
    /** Chooses the highlighted result, as soon as it has arrived and if it is meant. */
    choose(otherwise: () => void, isMeant = () => true) {
      const choose = (isFound: boolean) => (isFound && isMeant() ? list.clickSelectedOption() : otherwise());
      if (isSettled.current) choose(list.getSelectedOptionIndex() >= 0);
      else waiting.current = choose;
    },
    /** Takes back a choice that still waits. */
    drop: () => {
      waiting.current = undefined;
    },
    /** Call it on each change of the text, if the list may open only afterwards. */
    ask: (typed: string) => {
      isSettled.current = !typed;
      isMarked.current = false;
    },
    /** Call it whenever the list changes, with whether it matches the typed text and how many items it has. */
    settle: (isAnswer: boolean, found: number) => {
      isSettled.current = isAnswer;
      if (!isAnswer) return;
      // More may be found for the same text later, such as a colleague's patients.
      if (isMarked.current) list.updateSelectedOptionIndex('selected');
      else list.selectFirstOption();
      waiting.current?.(found > 0);
      waiting.current = undefined;
    },
  };
}
