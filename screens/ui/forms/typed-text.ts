import { type SyntheticEvent, useCallback, useRef, useState } from 'react';

type TextField = HTMLInputElement | HTMLTextAreaElement;

/** Neither passwords, searches nor ticks. */
const textTypes = ['text', 'textarea', 'email', 'tel', 'url', 'number'];

/** Notes the text that is typed outside a `Form`. It counts while its field holds it. */
export function useTypedText() {
  const fields = useRef(new Set<TextField>()).current;
  const [isTyped, setTyped] = useState(false);
  const onInput = ({ target, currentTarget }: SyntheticEvent<HTMLElement>) => {
    const field = target as TextField;
    // React events also bubble from a dialog above.
    if (!currentTarget.contains(field) || field.closest('[data-form]')) return;
    // In a field with a list of choices, only the choice counts.
    if (!textTypes.includes(field.type) || field.ariaHasPopup) return;
    fields.add(field);
    setTyped(true);
  };
  const isHeld = useCallback(
    () => [...fields].some(({ isConnected, value }) => isConnected && value !== ''),
    [fields],
  );
  return { isTyped, isHeld, onInput };
}
