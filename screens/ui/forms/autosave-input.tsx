import { Textarea, TextInput, type TextInputProps } from '@mantine/core';
import { type ChangeEvent, type KeyboardEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';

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
  /**
   * Called when the field loses the focus, with the new text and the one that it was typed over. If it answers false, the
   * text stays in the field, and the next attempt is typed over what is stored now.
   */
  onSave(text: string, was: string): unknown;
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

/**
 * A text field that saves when it loses the focus. Escape restores the stored text. What somebody else stores meanwhile
 * is shown under the field, and never replaces what is being typed.
 */
export function AutosaveInput({ value, onSave, onType, errorOf, isNeeded, isLong, ...input }: Props) {
  const { t } = useTranslation();
  const [typed, keepTyped] = useState<string | null>(null);
  const typedOver = useRef(value);
  const isRefused = useRef(false);
  const setTyped = (text: string | null) => {
    if (typed === null || text === null) {
      typedOver.current = value;
      isRefused.current = false;
    }
    keepTyped(text);
    onType?.(text);
  };
  const field = useRef<Field | null>(null);
  // A saved text comes back as `value`. Text that is still being typed, or wasn't taken, is never replaced.
  useLayoutEffect(() => {
    const isWaiting = document.activeElement === field.current || isRefused.current;
    if (!isWaiting || value === typed?.trim()) setTyped(null);
  }, [value]);
  useEffect(() => {
    if (input.autoFocus) field.current?.select();
  }, []);
  const text = typed?.trim();
  const problem = text === undefined ? undefined : errorOf?.(text);
  const take = () => {
    if (text === undefined || problem) return;
    if (text === value || (isNeeded && !text)) setTyped(null);
    else void save(text);
  };
  const save = async (text: string) => {
    if ((await onSave(text, isRefused.current ? value : typedOver.current)) === false)
      isRefused.current = true;
  };
  const isChangedByOthers = text !== undefined && value !== typedOver.current && value !== text;
  const common = {
    ...input,
    ref: (element: Field | null) => {
      field.current = element;
    },
    variant: input.readOnly ? 'filled' : undefined,
    value: typed ?? value,
    error: problem || input.error,
    // It may be long, so it takes its room under the field.
    description:
      isChangedByOthers &&
      t('ui.changedByOthers', 'Texte enregistré entre-temps : « {{text}} »', { text: value }),
    onChange: (event: ChangeEvent<Field>) => setTyped(event.currentTarget.value),
    onBlur: take,
    // Escape then ends the edit, and not the dialog around it.
    'data-mantine-stop-propagation': typed !== null || undefined,
    onKeyDown: (event: KeyboardEvent<Field>) => {
      if (event.key === 'Escape') setTyped(null);
      if (event.key === 'Enter' && !isLong) event.currentTarget.blur();
    },
  };
  return isLong ? <Textarea {...common} autosize minRows={2} maxRows={4} /> : <TextInput {...common} />;
}
