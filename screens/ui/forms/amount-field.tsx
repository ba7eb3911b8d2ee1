import { TextInput, type TextInputProps } from '@mantine/core';
import { useState } from 'react';
import { isAmountBeingTyped, typedAmount, withoutCurrency } from '#shared/billing/payments.ts';
import { cents, euros } from '#shared/money.ts';

interface Props extends Omit<TextInputProps, 'value' | 'onChange' | 'onBlur'> {
  /** In euros, or '' for none. */
  value: string | number;
  onChange(value: number | ''): void;
  onBlur?(): void;
}

const MAX_EUROS = 1_000_000;

/** An amount in euros. It stays as it was typed until it is left. */
export function AmountField({ value, onChange, onBlur, ...input }: Props) {
  const [typed, setTyped] = useState<string | null>(null);
  return (
    <TextInput
      inputMode="decimal"
      autoComplete="off"
      {...input}
      value={typed ?? (value === '' ? '' : euros(cents(value)))}
      onChange={(event) => {
        const text = withoutCurrency(event.currentTarget.value);
        const amount = typedAmount(text) / 100;
        if (!isAmountBeingTyped(text) || amount > MAX_EUROS) return;
        setTyped(text);
        onChange(text && amount);
      }}
      onBlur={() => {
        setTyped(null);
        onBlur?.();
      }}
    />
  );
}
