import { type RefObject, useEffect } from 'react';

/**
 * While a field's text can't be read, submitting its form only returns the focus to the field. `onOpen` tells whatever
 * acts without the form.
 */
export function useHoldBack(
  field: RefObject<HTMLInputElement | null>,
  isWrong: boolean,
  onOpen?: (isOpen: boolean) => void,
): void {
  useEffect(() => {
    onOpen?.(isWrong);
    return () => onOpen?.(false);
  }, [isWrong]);
  useEffect(() => {
    const form = isWrong ? field.current?.form : null;
    const holdBack = (event: Event) => {
      event.preventDefault();
      event.stopPropagation();
      field.current?.focus();
    };
    form?.addEventListener('submit', holdBack);
    return () => form?.removeEventListener('submit', holdBack);
  }, [field, isWrong]);
}
