/*
 * Draws the input that suits a field's type and reports what the user enters as changes to the
 * form's state. The value comes in through the props and goes out through change, keyed by the
 * field's name, so the parent owns it. Local state only notes that someone is typing, which
 * decides when the free text of a choice stays open and when a format error may show.
 */
import { Checkbox, Group, NativeSelect, Radio, Textarea, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isDay } from '#shared/dates.ts';
import { chosenOf } from '#shared/documents/forms/field-values.ts';
import type { Field, FormState, Option } from '#shared/documents/forms/form-def.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { SeveralChoicesField } from '../../ui/forms/several-choices-field.tsx';
import { DiagnosisField } from '../diagnosis/diagnosis-field.tsx';
import classes from './form.module.css';
import { Icd10DiagnosisPicker } from './icd10-picker.tsx';

interface Props {
  field: Field;
  /**
   * Goes before the name in data-field only. Changes are keyed by the bare name.
   */
  path: string;
  /**
   * A boolean for a flag and an array for choices and icd10. The other types read it as text.
   */
  value: string | boolean | string[];
  /** The day that a day follows, or the CNS's code of a diagnosis. */
  otherValue: string | undefined;
  /**
   * Takes several fields at once, because a diagnosis sets two of them.
   */
  change(changes: FormState): void;
  isDisabled: boolean;
  isRequired: boolean;
  problem: string | undefined;
  isTooLong: boolean;
  /** What is marked here doesn't hold the form back. */
  mayStay: boolean;
}

/** Stands for any value that isn't an option. */
const OTHER = 'other';

/** One field's input. */
export function Control(props: Props) {
  const { t } = useTranslation();
  // True while the free text of a choice has the focus.
  const [isTypingOther, setTypingOther] = useState(false);
  /** "1-" is no fault while "1-2" is typed. */
  const [isTyping, setTyping] = useState(false);
  const { field, path, otherValue, change, isDisabled, isRequired, problem, isTooLong, mayStay } = props;
  const { name, type, placeholder, options = [], other, clean = (typed) => typed } = field;
  const say = (label: Option['label']) => (typeof label === 'string' ? label : t(label.key, label.french));
  const itemOf = ({ value, label }: Option) => ({ value, label: say(label) });
  // Text for the types with a single value. A flag and the types with arrays read props.value
  // itself, as this conversion would spoil it.
  const value = String(props.value);
  const set = (next: FormState[string]) => change({ [name]: next });
  const common = { label: say(field.label), disabled: isDisabled, 'data-field': path + name };
  // A disabled field is never marked as required, and a problem takes precedence over the notice
  // about length. For mayStay, undefined leaves the attribute out, whereas React would write false
  // as the text "false".
  const input = {
    ...common,
    required: isRequired && !isDisabled,
    error: problem ?? (isTooLong && t('recordForms.tooLong', 'Trop long pour la page')),
    'data-may-stay': mayStay || undefined,
  };
  switch (type) {
    case 'flag':
      return (
        <Checkbox
          {...common}
          checked={props.value === true}
          onChange={(event) => set(event.currentTarget.checked)}
        />
      );
    case 'issued':
    case 'day':
      // Clearing the day stores an empty text, not null, so the value stays a string.
      return (
        <DateField
          {...input}
          data-issued={type === 'issued' || undefined}
          means={field.means!}
          after={otherValue}
          value={isDay(value) ? value : null}
          // A stored text that is no day stays until a day replaces it.
          {...(value && !isDay(value) && { placeholder: value })}
          onChange={(day) => set(day ?? '')}
        />
      );
    case 'choice': {
      // "12-14" begins like the option "12", which must not take the field away while it is typed.
      const isOther = other && (isTypingOther || !options.some((option) => option.value === value));
      // With the options 12 and 24, a value of "12-14" matches neither and selects the free text.
      // Choosing that radio stores an empty text, which opens the input as long as no option has
      // an empty value. While the input has the focus it stays open even when the text equals an
      // option.
      return (
        <Radio.Group
          className={field.isClearable ? classes.clearable : undefined}
          label={input.label}
          required={input.required}
          error={input.error}
          value={isOther ? OTHER : value}
          onChange={(chosen) => set(chosen === OTHER ? '' : chosen)}
        >
          <Group gap="xs" mt={4} style={{ columnGap: 'var(--mantine-spacing-lg)' }}>
            {field.isClearable && (
              <Radio {...common} value="" label="—" aria-label={t('recordForms.noAnswer', 'Sans réponse')} />
            )}
            {options.map((option) => (
              <Radio
                key={option.value}
                {...common}
                value={option.value}
                label={withBold(say(option.label), option.bold && say(option.bold))}
              />
            ))}
            {other && (
              <Group gap="xs" wrap="nowrap">
                <Radio {...common} {...itemOf({ value: OTHER, label: other.option })} />
                {isOther && (
                  <TextInput
                    {...common}
                    label={undefined}
                    aria-label={say(other.label)}
                    w="5rem"
                    autoComplete="off"
                    value={value}
                    onChange={(event) => set(clean(event.currentTarget.value))}
                    onFocus={() => setTypingOther(true)}
                    onBlur={() => setTypingOther(false)}
                  />
                )}
              </Group>
            )}
          </Group>
        </Radio.Group>
      );
    }
    case 'select': {
      // Groups keep the order in which the options first name them. The Set and the comparison go
      // by identity, so options of one group must share the same label object if the label isn't a
      // plain string. Options without a group come before the groups, after an empty entry that
      // clears the field.
      const groups = [...new Set(options.flatMap(({ group }) => group ?? []))].map((group) => ({
        group: say(group),
        items: options.filter((option) => option.group === group).map(itemOf),
      }));
      return (
        <NativeSelect
          {...input}
          data={[{ value: '', label: '' }, ...options.filter(({ group }) => !group).map(itemOf), ...groups]}
          value={value}
          onChange={(event) => set(event.currentTarget.value)}
        />
      );
    }
    case 'choices':
      return (
        <SeveralChoicesField
          {...input}
          openOnFocus={false}
          clearable
          clearButtonProps={{ 'aria-label': t('ui.clear', 'Effacer') }}
          maxDropdownHeight={300}
          data={options.map(itemOf)}
          value={props.value as string[]}
          onChange={(chosen) => set(chosenOf(field, chosen))}
        />
      );
    case 'icd10':
      return <Icd10DiagnosisPicker {...input} value={props.value as string[]} onChange={set} />;
    case 'diagnosis':
      // Both codes go into one change. DiagnosisField empties the one that isn't chosen, so
      // picking an ICD-10 code also clears codeDiagnostic, and the form never holds two diagnoses
      // in between.
      return (
        <DiagnosisField
          {...input}
          value={{ icd10: value, diagnosisCode: otherValue ?? '' }}
          onChange={({ icd10, diagnosisCode }) => change({ [name]: icd10, codeDiagnostic: diagnosisCode })}
        />
      );
    case 'area': {
      // Grows with its text from two to six rows, unless the field sets other limits.
      const [minRows, maxRows] = field.rows ?? [2, 6];
      return (
        <Textarea
          {...input}
          {...{ minRows, maxRows }}
          autosize
          maxLength={10_000}
          value={value}
          onChange={(event) => set(event.currentTarget.value)}
          // By itself, the browser brings only the cursor into view, and leaves it behind the form's buttons.
          onKeyUp={(event) => event.currentTarget.scrollIntoView({ block: 'nearest' })}
        />
      );
    }
    // Any type without a case of its own becomes a single line of text.
    default:
      return (
        <TextInput
          {...input}
          autoComplete="off"
          placeholder={placeholder}
          maxLength={1000}
          value={value}
          {...(field.format && {
            error: !isTyping && input.error,
            // A field with a format hides its error from the first keystroke until it is left or
            // Enter is pressed. The error given here has to come after the spread of input, which
            // it overrides.
            onBlur: () => setTyping(false),
            onKeyDown: ({ key }) => key === 'Enter' && setTyping(false),
          })}
          onChange={(event) => {
            setTyping(true);
            // The text is cleaned before it is stored, and since the value comes back through the
            // props, the field shows the cleaned text as well.
            set(clean(event.currentTarget.value));
          }}
        />
      );
  }
}

/**
 * Sets one part of a label in bold: "abc" with "b" gives "a", a bold "b" and "c". If the part
 * isn't found, split gives a single piece and the label is returned as it is. A part at the very
 * end leaves an empty text after it, hence the test for undefined. The part should occur only
 * once, as just the first two pieces are used.
 */
function withBold(label: string, bold: string | undefined) {
  const [before, after] = bold ? label.split(bold) : [];
  return after === undefined ? (
    label
  ) : (
    <>
      {before}
      <b>{bold}</b>
      {after}
    </>
  );
}
