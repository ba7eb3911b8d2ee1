import { NumberInput, type NumberInputProps } from '@mantine/core';
import { useState } from 'react';

interface Props extends Omit<NumberInputProps, 'value' | 'onInput' | 'onBlur'> {
  value: string | number;
  onBlur?(): void;
}

/**
 * An amount in euros. Its two decimals are added once it is left: while one types, the caret would jump back before
 * their comma.
 */
export function AmountField({ value, onBlur, ...input }: Props) {
  const [isTyping, setTyping] = useState(false);
  return (
    <NumberInput
      hideControls
      allowNegative={false}
      decimalScale={2}
      decimalSeparator=","
      // Leaving "5.00" untouched would report 5 as a change.
      trimLeadingZeroesOnBlur={false}
      {...input}
      value={isTyping || value === '' ? value : Number(value).toFixed(2)}
      onInput={() => setTyping(true)}
      onBlur={() => {
        setTyping(false);
        onBlur?.();
      }}
    />
  );
}
