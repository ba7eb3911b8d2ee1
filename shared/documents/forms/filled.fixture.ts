import type { Field, FormState } from './form-def.ts';

/** Every box ticked, the last option chosen, two items in each list, and by default digits, which all columns accept. */
export const filled = (fields: readonly Field[], text?: string): FormState =>
  Object.fromEntries(fields.map((field, index) => [field.name, sampleOf(field, index, text)]));

function sampleOf(
  { type, options, item, clean, format }: Field,
  index: number,
  text?: string,
): FormState[string] {
  if (item) return [filled(item.fields, text), filled(item.fields, text)];
  if (type === 'flag') return true;
  if (type === 'day' || type === 'issued') return `2025-01-${String((index % 28) + 1).padStart(2, '0')}`;
  if (type === 'icd10') return ['J45.9', 'E11'];
  if (type === 'choices') return options!.slice(-2).map(({ value }) => value);
  if (options) return options.at(-1)!.value;
  if (format) return ['10,5-12,75', '999', '99'].find((each) => format.accepts.test(each))!;
  if (clean) return clean(text ? `99999${text}` : '12');
  return (type !== 'hidden' && text) || String(100 + index);
}
