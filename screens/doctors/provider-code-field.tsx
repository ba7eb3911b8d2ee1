/*
 * Shows a provider code in its printed form while the caller holds only the digits. Each change is
 * stripped to digits and handed up, and the caret is put back once the formatted value is drawn.
 */
import { TextInput, type TextInputProps } from '@mantine/core';
import type { ChangeEvent } from 'react';
import { useTranslation } from 'react-i18next';
import {
  type CodeProblem,
  printedProviderCode,
  validatePrescriberCode,
} from '#shared/doctors/provider-code.ts';
import { type Text, text } from '../data/text.ts';

/**
 * Typed over all problem codes, so a new one without a text here fails to compile.
 */
const problems: Record<CodeProblem, Text> = {
  required: text('doctorForm.codeRequired', 'Indiquez le code prestataire.'),
  length: text('doctorForm.codeLength', 'Le code a 8 chiffres.'),
  checkDigits: text('doctorForm.codeCheckDigits', 'Un chiffre semble faux.'),
};

interface Props extends Omit<TextInputProps, 'value' | 'onChange'> {
  /** Digits alone. */
  value: string;
  onChange(digits: string): void;
}

/** Takes digits and shows them as "90 0000-34". A doubtful code gets a warning, but is accepted. */
export function ProviderCodeField({ value, onChange, ...input }: Props) {
  const { t } = useTranslation();
  // Up to two digits are left unchecked, so no warning appears at the first keystrokes.
  const problem = value.length > 2 ? validatePrescriberCode(value).error : undefined;
  // An error given by the caller comes before the field's own warning.
  const error = input.error || (problem && t(problems[problem].key, problems[problem].french));
  const change = ({ currentTarget: field }: ChangeEvent<HTMLInputElement>) => {
    // Measured from the end, because formatting adds characters before the caret. Pasting 90000034
    // leaves 0 characters after it; the text grows from 8 to 10, and the caret goes to 10.
    const afterCaret = field.value.length - (field.selectionEnd ?? field.value.length);
    onChange(field.value.replace(/\D/g, '').slice(0, 8));
    // By the next frame the formatted value is normally in the field, and its new length can be
    // used.
    requestAnimationFrame(() => {
      const caret = field.value.length - afterCaret;
      field.setSelectionRange(caret, caret);
    });
  };
  return (
    <TextInput
      label={t('doctorForm.codePrestataire', 'Code prestataire')}
      placeholder="XX XXXX-XX"
      inputMode="numeric"
      autoComplete="off"
      description={t('doctorForm.codePrestataireDescription', 'Son numéro à la CNS')}
      {...input}
      value={printedProviderCode(value)}
      onChange={change}
      error={error}
    />
  );
}
