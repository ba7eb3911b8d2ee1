import { type InputWrapperProps, Textarea, TextInput } from '@mantine/core';
import { type ChangeEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react';

type Field = HTMLInputElement | HTMLTextAreaElement;

interface Props extends Pick<InputWrapperProps, 'id' | 'label' | 'aria-label' | 'error'> {
  placeholder?: string;
  autoFocus?: boolean;
  value: string;
  /** The new text, when the field is left. */
  onSave(text: string): void;
  /** Why a text can't be kept; it stays in the field to be corrected. */
  errorOf?(text: string): string | false | null | undefined;
  /** Emptied, it gets back the text before. */
  isNeeded?: boolean;
  maxLength?: number;
  /** Several lines, as an address has them. */
  isLong?: boolean;
}

/** A text that is kept as soon as its field is left. Escape gives back the one before. */
export function AutosaveInput({ value, onSave, errorOf, isNeeded, isLong, ...input }: Props) {
  const [typed, setTyped] = useState<string | null>(null);
  const field = useRef<Field | null>(null);
  // Once a text is kept, it comes back as the value. What is still being typed stays, whoever changes the value.
  useEffect(() => {
    if (document.activeElement !== field.current) setTyped(null);
  }, [value]);
  const text = typed?.trim();
  const problem = text === undefined ? undefined : errorOf?.(text);
  const take = () => {
    if (text === undefined || problem) return;
    if (text === value || (isNeeded && !text)) setTyped(null);
    else onSave(text);
  };
  const common = {
    ...input,
    ref: (element: Field | null) => {
      field.current = element;
    },
    value: typed ?? value,
    error: problem || input.error,
    onChange: (event: ChangeEvent<Field>) => setTyped(event.currentTarget.value),
    onBlur: take,
    onKeyDown: (event: KeyboardEvent<Field>) => {
      if (event.key === 'Escape') setTyped(null);
      if (event.key === 'Enter' && !isLong) event.currentTarget.blur();
    },
  };
  return isLong ? <Textarea {...common} autosize minRows={2} maxRows={4} /> : <TextInput {...common} />;
}
