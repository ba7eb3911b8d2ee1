import { TextInput, type TextInputProps } from '@mantine/core';

type Props = Omit<TextInputProps, 'value' | 'onChange'> & { value: string; onChange(value: string): void };

/** Digits with at most one comma. The keypad's point becomes the comma: ignoring it would turn 12.5 into 125. */
export function DecimalField({ onChange, ...input }: Props) {
  return (
    <TextInput
      {...input}
      inputMode="decimal"
      styles={{ input: { textAlign: 'end' } }}
      onChange={(event) => {
        const typed = event.currentTarget.value.replace('.', ',');
        if (/^\d*,?\d*$/.test(typed)) onChange(typed.replace(/^,/, '0,'));
      }}
    />
  );
}
