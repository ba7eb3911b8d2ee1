import { NumberInput, type NumberInputProps } from '@mantine/core';
import { useState } from 'react';

/**
 * An amount in euros. Its two decimals are added once it is left: while one types, the caret would jump back before
 * their comma.
 */
export function AmountField(props: Omit<NumberInputProps, 'onInput' | 'onBlur'> & { onBlur?(): void }) {
  const [isTyping, setTyping] = useState(false);
  return (
    <NumberInput
      hideControls
      allowNegative={false}
      decimalScale={2}
      fixedDecimalScale={!isTyping}
      decimalSeparator=","
      {...props}
      onInput={() => setTyping(true)}
      onBlur={() => {
        setTyping(false);
        props.onBlur?.();
      }}
    />
  );
}
