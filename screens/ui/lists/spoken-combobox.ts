import { type ComboboxStore, type UseComboboxOptions, useCombobox } from '@mantine/core';
import { useEffect } from 'react';

/**
 * `useCombobox` for a search whose first result is marked while one types. Its field tells screen readers each change of the
 * mark; Mantine does so only after an arrow key.
 */
export function useSpokenCombobox(options?: UseComboboxOptions): ComboboxStore {
  const list = useCombobox(options);
  const speak = (optionId: string | null) => {
    const field = list.targetRef.current;
    if (optionId) field?.setAttribute('aria-activedescendant', optionId);
    else field?.removeAttribute('aria-activedescendant');
    return optionId;
  };
  useEffect(() => {
    if (!list.dropdownOpened) speak(null);
  }, [list.dropdownOpened]);
  return {
    ...list,
    selectFirstOption: () => speak(list.selectFirstOption()),
    selectActiveOption: () => speak(list.selectActiveOption()),
    selectNextOption: () => speak(list.selectNextOption()),
    selectPreviousOption: () => speak(list.selectPreviousOption()),
    resetSelectedOption() {
      list.resetSelectedOption();
      speak(null);
    },
  };
}
