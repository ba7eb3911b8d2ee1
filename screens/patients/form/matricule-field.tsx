/*
 * Lets the user type a national number that is shown in groups but handed to the caller as bare
 * digits. Each change strips the text to digits and notes how many of them stand before the caret;
 * after the next render, that count is turned back into a position in the grouped text. The hint
 * below runs its own check on the value and doesn't hold back any input.
 */
import { Text, TextInput, type TextInputProps } from '@mantine/core';
import { type ChangeEvent, Fragment, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { formatMatricule } from '#shared/patients/matricule.ts';
import { checkMatricule, type MatriculeCheck } from '#shared/patients/matricule-check.ts';
import { text, type Text as Words } from '../../data/text.ts';
import classes from './matricule-field.module.css';

interface Props extends Omit<TextInputProps, 'value' | 'onChange'> {
  /** Digits only. */
  value: string;
  onChange(digits: string): void;
}

/** The 13 digits of the national number, grouped as on the card of the health fund, with what is wrong below them. */
export function MatriculeField({ value, onChange, onFocus, onBlur, ...input }: Props) {
  const [isFocused, setFocused] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  const caret = useRef<number | null>(null);
  const shown = grouped(value);

  // Grouping shifts the digits, so put the caret back after the same digit.
  useLayoutEffect(() => {
    // This runs after every render, but the count is set by a change alone, so other renders leave
    // the selection as it is.
    if (caret.current === null) return;
    const at = caret.current === 0 ? 0 : positionAfter(shown, caret.current);
    field.current?.setSelectionRange(at, at);
    caret.current = null;
  });
  const change = ({ currentTarget }: ChangeEvent<HTMLInputElement>) => {
    const typed = currentTarget.value;
    const digits = typed.replace(/\D/g, '');
    // Counts digits and not characters, because the spaces may stand elsewhere once the text is
    // grouped again.
    caret.current = typed.slice(0, currentTarget.selectionStart ?? typed.length).replace(/\D/g, '').length;
    // An input that would go past 13 digits hands back the old value, so a paste that is too long
    // is refused whole and not cut.
    onChange(digits.length > 13 ? value : digits);
  };
  return (
    <TextInput
      inputMode="numeric"
      autoComplete="off"
      {...input}
      ref={field}
      value={shown}
      onChange={change}
      onFocus={(event) => {
        setFocused(true);
        onFocus?.(event);
      }}
      onBlur={(event) => {
        setFocused(false);
        onBlur?.(event);
      }}
      description={<MatriculeHint value={value} focused={isFocused} />}
      descriptionProps={{ component: 'div' }}
    />
  );
}

/** "1985 07 14 12345", also while the number is still being typed. */
const grouped = (digits: string): string =>
  digits.length === 13
    ? formatMatricule(digits)
    : [digits.slice(0, 4), digits.slice(4, 6), digits.slice(6, 8), digits.slice(8)].filter(Boolean).join(' ');

function positionAfter(shown: string, digits: number): number {
  let seen = 0;
  // Spaces are passed over without counting. In "1985 0", the fifth digit has index 5, so the
  // caret goes to 6; if there are fewer digits than asked for, it goes to the end.
  const last = [...shown].findIndex((character) => character !== ' ' && ++seen === digits);
  return last < 0 ? shown.length : last + 1;
}

/**
 * No issue shows an empty hint and "length" shows a counter, so neither has words here. The type
 * makes any other issue without words a compile error.
 */
const issues: Record<Exclude<MatriculeCheck['issue'], null | 'length'>, Words> = {
  year: text('addOrUpdatePatient.matriculeCheck.year', 'Année de naissance impossible'),
  month: text('addOrUpdatePatient.matriculeCheck.month', 'Mois de naissance impossible'),
  day: text('addOrUpdatePatient.matriculeCheck.day', 'Jour de naissance impossible'),
  checkDigits: text('addOrUpdatePatient.matriculeCheck.checkDigits', 'Un chiffre ne va pas avec les autres'),
  checkCard: text('addOrUpdatePatient.matriculeCheck.checkCard', 'À comparer avec la carte'),
};

/** Warns without blocking: the card is saved with the digits as typed. */
export function MatriculeHint({ value, focused }: { value: string; focused: boolean }) {
  const { t } = useTranslation();
  const { issue, wrongDigits } = checkMatricule(value);
  if (!issue) return <span className={classes.hint} />;
  // Wrong positions are matched against this string, so they count digits, without spaces.
  const digits = value.replace(/\D/g, '');
  if (issue === 'length') {
    return (
      <span className={classes.hint} data-wrong={!focused || digits.length > 13} data-testid="matricule-hint">
        {t('addOrUpdatePatient.matriculeCheck.counter', '{{entered}} chiffres sur 13', {
          entered: digits.length,
        })}
      </span>
    );
  }
  return (
    <span className={classes.hint} data-wrong data-testid="matricule-hint">
      {t(issues[issue].key, issues[issue].french)}{' '}
      {wrongDigits.length > 0 && (
        <Text span inherit c="dimmed" className={classes.digits}>
          {[...digits].map((digit, position) => (
            <Fragment key={`${position} ${digit}`}>
              {[4, 6, 8].includes(position) && ' '}
              {wrongDigits.includes(position) ? <mark>{digit}</mark> : digit}
            </Fragment>
          ))}
        </Text>
      )}
    </span>
  );
}
