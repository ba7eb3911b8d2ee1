import { type RefObject, useEffect } from 'react';

/** While a field's text can't be read, submitting its form only returns the focus to the field. */
export function useHoldBack(field: RefObject<HTMLInputElement | null>, isWrong: boolean): void {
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
