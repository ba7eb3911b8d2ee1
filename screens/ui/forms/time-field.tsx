import { TextInput, type TextInputProps } from '@mantine/core';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { typedTime } from '#shared/dates.ts';
import { useHoldBack } from '../pages/hold-back.ts';

interface Props extends Omit<TextInputProps, 'value' | 'onChange' | 'type'> {
  /** "09:30" */
  value: string;
  /** Gets the text as well, since "3" and "03:00" may not mean the same. */
  onChange(time: string, typed: string): void;
}

/** A time of day, typed in any usual form. It can't be cleared: an emptied field shows its time again. */
export function TimeField({ value, onChange, error, ...input }: Props) {
  const { t } = useTranslation();
  const [typed, setTyped] = useState<string | null>(null);
  const [isWrong, setWrong] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  useHoldBack(field, isWrong);

  // Select a time that another field has set while this one has the focus, so that typing replaces it.
  useEffect(() => {
    if (typed === null && document.activeElement === field.current) field.current?.select();
  }, [value]);

  const take = () => {
    if (typed === null) return;
    const time = typed.trim() ? typedTime(typed) : value;
    setWrong(time === null);
    if (time === null) return;
    setTyped(null);
    if (time !== value) onChange(time, typed);
  };
  return (
    <TextInput
      autoComplete="off"
      {...input}
      ref={field}
      value={typed ?? value}
      error={isWrong ? t('ui.timeUnread', 'Heure illisible') : error}
      onChange={(event) => setTyped(event.currentTarget.value)}
      onFocus={(event) => event.currentTarget.select()}
      onBlur={take}
      onKeyDown={(event) => event.key === 'Enter' && take()}
    />
  );
}
