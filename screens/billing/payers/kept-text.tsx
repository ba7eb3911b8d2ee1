import { type InputWrapperProps, Textarea, TextInput } from '@mantine/core';
import { type ChangeEvent, type KeyboardEvent, useEffect, useState } from 'react';

type Field = HTMLInputElement | HTMLTextAreaElement;

interface Props extends Pick<InputWrapperProps, 'label' | 'aria-label'> {
  placeholder?: string;
  value: string;
  /** The new text, when the field is left. */
  onKeep(text: string): void;
  /** Why a text can't be kept; it stays in the field to be corrected. */
  errorOf?(text: string): string | undefined;
  maxLength?: number;
  /** Several lines, as an address has them. */
  isLong?: boolean;
}

/** A text that is kept as soon as its field is left. Escape gives back the one before. */
export function KeptText({ value, onKeep, errorOf, isLong, ...input }: Props) {
  const [typed, setTyped] = useState<string | null>(null);
  // Once a text is kept, it comes back as the value.
  useEffect(() => setTyped(null), [value]);
  const error = typed === null ? undefined : errorOf?.(typed.trim());
  const field = {
    ...input,
    value: typed ?? value,
    error,
    onChange: (event: ChangeEvent<Field>) => setTyped(event.currentTarget.value),
    onBlur: () => typed !== null && !error && typed.trim() !== value && onKeep(typed.trim()),
    onKeyDown: (event: KeyboardEvent<Field>) => {
      if (event.key === 'Escape') setTyped(null);
      if (event.key === 'Enter' && !isLong) event.currentTarget.blur();
    },
  };
  return isLong ? <Textarea {...field} autosize minRows={2} maxRows={4} /> : <TextInput {...field} />;
}
