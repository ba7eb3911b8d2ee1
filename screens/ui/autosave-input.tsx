import { Textarea, TextInput, type TextInputProps } from '@mantine/core';
import { type ChangeEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react';

type Field = HTMLInputElement | HTMLTextAreaElement;

interface Props
  extends Pick<
    TextInputProps,
    'id' | 'label' | 'aria-label' | 'error' | 'disabled' | 'readOnly' | 'rightSection' | 'flex' | 'maw'
  > {
  placeholder?: string;
  /** Begins with the whole text selected. */
  autoFocus?: boolean;
  value: string;
  /** Called with the new text when the field loses the focus. */
  onSave(text: string): void;
  /** Called with what is being typed, and with null once the field shows its value again. */
  onType?(text: string | null): void;
  /** Returns why a text can't be saved. It then stays in the field to be corrected. */
  errorOf?(text: string): string | false | null | undefined;
  /** Emptying the field restores the previous text. */
  isNeeded?: boolean;
  maxLength?: number;
  /** Shows a text area. */
  isLong?: boolean;
}

/** A text field that saves when it loses the focus. Escape restores the previous text. */
export function AutosaveInput({ value, onSave, onType, errorOf, isNeeded, isLong, ...input }: Props) {
  const [typed, keepTyped] = useState<string | null>(null);
  const setTyped = (text: string | null) => {
    keepTyped(text);
    onType?.(text);
  };
  const field = useRef<Field | null>(null);
  // A saved text comes back as `value`. Text that is still being typed is never replaced.
  useEffect(() => {
    if (document.activeElement !== field.current) setTyped(null);
  }, [value]);
  useEffect(() => {
    if (input.autoFocus) field.current?.select();
  }, []);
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
    variant: input.readOnly ? 'filled' : undefined,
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
