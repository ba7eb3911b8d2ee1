import { type ChangeEvent, useState } from 'react';

type Typed = ChangeEvent<HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement>;

/** What a field takes: `checked` for a yes or no, else `value`. */
type FieldProps<Value> = [Value] extends [boolean]
  ? { checked: Value; onChange(event: ChangeEvent<HTMLInputElement>): void }
  : { value: Value; onChange(entered: Value | Typed): void };

/**
 * The values of a form: `const [card, field, change] = useFields({ name: '', day: null })`, with
 * `<TextInput {...field('name')} />`. Mantine's fields and ours take it alike; `change` sets several values at once.
 */
export function useFields<Values extends object>(initial: Values | (() => Values)) {
  const [values, setValues] = useState(initial);
  const change = (changes: Partial<Values>) => setValues((before) => ({ ...before, ...changes }));
  return [values, fieldsOf(values, change), change] as const;
}

/** The same for values that somebody else keeps. */
export const fieldsOf =
  <Values extends object>(values: Values, onChange: (changes: Partial<Values>) => void) =>
  <Name extends keyof Values>(name: Name): FieldProps<Values[Name]> => {
    const value = values[name];
    const take = (entered: unknown) => onChange({ [name]: enteredValue(entered) } as Partial<Values>);
    const props = typeof value === 'boolean' ? { checked: value } : { value };
    return { ...props, onChange: take } as FieldProps<Values[Name]>;
  };

function enteredValue(entered: unknown): unknown {
  if (entered === null || typeof entered !== 'object' || !('currentTarget' in entered)) return entered;
  const input = entered.currentTarget as HTMLInputElement;
  return input.type === 'checkbox' ? input.checked : input.value;
}
