import { isDay, parseDateInput } from '../../dates.ts';
import { asArray } from '../../json.ts';
import { readIcd10Code } from '../../records/icd10.ts';
import { dayOf } from '../pages/values.ts';
import { endBeforeStart } from './fields.ts';
import type { Field, FormContext, FormDef, FormState, Problem } from './form-def.ts';

export const emptyState = (fields: readonly Field[], context: FormContext): FormState =>
  Object.fromEntries(
    fields.map((field) => [field.name, field.proposed?.(context) ?? initialOf(field, context)]),
  );

/** The state without any value, not even an initial one. */
export const unansweredState = (fields: readonly Field[]): FormState =>
  Object.fromEntries(fields.map(({ name, type }) => [name, emptyOf(type)]));

function initialOf({ type, initial, item }: Field, context: FormContext): FormState[string] {
  if (item && !item.acts) return [emptyState(item.fields, context)];
  return typeof initial === 'function' ? initial(context) : (initial ?? emptyOf(type));
}

const emptyOf = (type: Field['type']) =>
  type === 'flag' ? false : ['list', 'choices', 'icd10'].includes(type) ? [] : '';

export const readFields = (
  fields: readonly Field[],
  storedOf: (field: Field) => unknown,
  context: FormContext,
  isCopy = false,
) =>
  Object.fromEntries(
    fields.map((field) => {
      const stored = isCopy && field.isFresh ? field.proposed?.(context) : storedOf(field);
      return [field.name, readValue(field, stored, context, isCopy)];
    }),
  );

function readValue(field: Field, stored: unknown, context: FormContext, isCopy: boolean): FormState[string] {
  const { type, item, options, other, clean = (text) => text } = field;
  if (type === 'icd10') return icd10CodesOf(stored);
  if (type === 'choices') return chosenOf(field, stored);
  if (type === 'flag') return stored === 1 || stored === true;
  if (item) {
    const items = Array.isArray(stored) ? stored.filter((each) => each && typeof each === 'object') : [];
    if (!items.length) return initialOf(field, context);
    return items.map((each) => readFields(item.fields, ({ name }) => each[name], context, isCopy));
  }
  const value = typeof stored === 'string' || typeof stored === 'number' ? clean(String(stored)) : '';
  if (field.isStoredAsPrinted) return printedDayOf(value);
  const isOffered = !options || other || options.some((option) => option.value === value);
  return (
    (type === 'day' || type === 'issued' ? dayOf(value) : isOffered && value) || initialOf(field, context)
  );
}

/** Reads "03/04/2025", "3.4.25" and the like. Any other text is returned as it is. */
function printedDayOf(stored: string): string {
  const [, day, , month, year = ''] = /^(\d\d?)([/.-])(\d\d?)\2(\d\d|\d{4})$/.exec(stored.trim()) ?? [];
  const century = year.length > 2 ? '' : Number(year) < 69 ? '20' : '19';
  return parseDateInput(`${day}/${month}/${century}${year}`) ?? (dayOf(stored) || stored);
}

/** The well-formed codes of a stored list, each once. */
export const icd10CodesOf = (stored: unknown): string[] => [
  ...new Set(asArray(stored).flatMap((code) => readIcd10Code(String(code).trim()) ?? [])),
];

/** The options that a stored list names, in the order of the options. */
export const chosenOf = ({ options = [] }: Pick<Field, 'options'>, stored: unknown): string[] =>
  options.map(({ value }) => value).filter((value) => asArray(stored).includes(value));

/** The fields of a copy that still hold what was true on the day of the document, such as a period or a pregnancy. */
export const takenOver = (
  fields: readonly Field[],
  { state, copied, empty }: Record<'state' | 'copied' | 'empty', FormState>,
): string[] =>
  fields
    .filter(({ isPassing, means = '' }) => isPassing || ['nearest', 'next'].includes(means))
    .map(({ name }) => name)
    .filter((name) => state[name] === copied[name] && state[name] !== empty[name]);

export const isActive = (field: Field, state: FormState): boolean =>
  [field.shownIf, field.enabledIf].every((condition) => !condition || condition(state));

/** The state without what was typed into fields that are now hidden or disabled. */
export function activeState(form: Pick<FormDef, 'fields'>, state: FormState): FormState {
  const active = { ...state };
  // In order, so that a field that depends on an inactive one becomes inactive too.
  for (const field of form.fields) {
    if (!isActive(field, active)) active[field.name] = emptyOf(field.type);
    else if (field.item)
      active[field.name] = (state[field.name] as FormState[]).map((item) => activeState(field.item!, item));
  }
  return active;
}

/** What keeps the form from being printed, besides empty required fields. `stored` are the values of an edited document. */
export function problemsOf(form: FormDef, typed: FormState, stored?: FormState): Problem[] {
  const state = activeState(form, typed);
  return [
    ...misformatted(form.fields, state),
    ...endsTooEarly(form.fields, state, stored),
    ...(form.problems?.(state) ?? []),
  ];
}

const endsTooEarly = (fields: readonly Field[], state: FormState, stored?: FormState): Problem[] =>
  fields.flatMap(({ name, after = '', isEnd, isRequired }) => {
    const [start, end] = [String(state[after]), String(state[name])];
    // A stored text may be no day.
    if (!isEnd || !isDay(start) || !isDay(end) || end >= start) return [];
    // An old document can be edited elsewhere, unless it certifies this very period.
    const mayStay = !isRequired && stored?.[after] === start && stored[name] === end;
    return [{ field: name, message: { text: endBeforeStart }, mayStay }];
  });

const misformatted = (fields: readonly Field[], state: FormState, path = ''): Problem[] =>
  fields.flatMap(({ name, format, item }) => {
    const value = state[name];
    if (item)
      return (value as FormState[]).flatMap((each, index) =>
        misformatted(item.fields, each, `${path}${name}.${index}.`),
      );
    const typed = typeof value === 'string' && value.trim();
    return format && typed && !format.accepts.test(typed)
      ? [{ field: path + name, message: { text: format.message } }]
      : [];
  });

/** Turns names with dots into nested objects. */
export function nested(state: FormState): Record<string, unknown> {
  const data: Record<string, unknown> = {};
  for (const [name, value] of Object.entries(state)) {
    const path = name.split('.');
    let parent = data;
    for (const key of path.slice(0, -1)) {
      parent[key] ??= {};
      parent = parent[key] as typeof data;
    }
    parent[path.at(-1)!] = value;
  }
  return data;
}
