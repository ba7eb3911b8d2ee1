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
  const shown = typed ?? (value === '' ? '' : euros(cents(value)));
  return (
    <TextInput
      inputMode="decimal"
      autoComplete="off"
      {...input}
      value={shown}
      onChange={({ currentTarget: field }) => {
        const caret = field.selectionEnd ?? field.value.length;
        // A comma or cents that are typed before the old ones replace them.
        const text = withoutCurrency(field.value)
          .replace(/[.,]{2}/, ',')
          .replace(/(,\d\d)\d+$/, '$1');
        const amount = typedAmount(text) / 100;
        // Changed in the field itself, or the caret would jump to the end and the next digit get lost.
        if (!isAmountBeingTyped(text) || amount > MAX_EUROS)
          return write(field, shown, caret - field.value.length + shown.length);
        if (text !== field.value) write(field, text, withoutCurrency(field.value.slice(0, caret)).length);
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

function write(field: HTMLInputElement, text: string, caret: number): void {
  field.value = text;
  field.setSelectionRange(caret, caret);
}
