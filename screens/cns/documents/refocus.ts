import { useEffect, useRef } from 'react';

/** A busy button is disabled and loses the focus. Returns a ref that takes it back, unless something else has it. */
export function useRefocus(isBusy: boolean | undefined) {
  const button = useRef<HTMLButtonElement>(null);
  const wasBusy = useRef(false);
  useEffect(() => {
    if (wasBusy.current && !isBusy && document.activeElement === document.body) button.current?.focus();
    wasBusy.current = !!isBusy;
  }, [isBusy]);
  return button;
}
