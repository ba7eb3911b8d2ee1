import { localMoment } from '../../dates.ts';
import { readIcd10Code } from '../../records/icd10.ts';
import { listOf } from '../../records/layout/stored-values.ts';
import type { DocumentKind } from '../kinds/kinds.ts';
import { fieldOf } from '../records/columns.ts';
import { type BodyOf, layoutOf } from '../records/row-of.ts';
import { dataOf, dayOf, valueAt } from '../records/values.ts';
import type { Field, FormContext, FormDef, FormState } from './form-def.ts';

/** A kind with its definition. */
export interface KindForm extends FormDef {
  kind: DocumentKind;
}

type Stored = Readonly<Record<string, unknown>>;

export const emptyState = (fields: readonly Field[], context: FormContext): FormState =>
  Object.fromEntries(fields.map((field) => [field.name, initialOf(field, context)]));

function initialOf({ type, initial, item }: Field, context: FormContext): FormState[string] {
  if (item && !item.acts) return [emptyState(item.fields, context)];
  return typeof initial === 'function' ? initial(context) : (initial ?? emptyOf(type));
}

const emptyOf = (type: Field['type']) =>
  type === 'flag' ? false : ['list', 'choices', 'icd10'].includes(type) ? [] : '';

/** Turns a stored row into a state. Throws if its JSON can't be read, so that no empty form is saved over it. */
export function readState(form: KindForm, row: Stored, context: FormContext, isCopy = false): FormState {
  const data = layoutOf(form.kind) ? form.unpack?.(row) : dataOf(row as never);
  const storedOf = (field: Field) => {
    if (isCopy && field.isFresh) return undefined;
    if (field.type === 'issued') return row.created_at ?? data?.createdAt;
    return valueAt(data, field.name) ?? row[columnOf(form.kind, field) ?? ''];
  };
  const state = readFields(form.fields, storedOf, isCopy ? context : { ...context, expiry: null });
  return { ...state, ...form.read?.(row, state) };
}

const readFields = (fields: readonly Field[], storedOf: (field: Field) => unknown, context: FormContext) =>
  Object.fromEntries(fields.map((field) => [field.name, readValue(field, storedOf(field), context)]));

function readValue(field: Field, stored: unknown, context: FormContext): FormState[string] {
  const { type, item, options, clean = (text) => text } = field;
  if (type === 'icd10') return icd10CodesOf(stored);
  if (type === 'choices') return chosenOf(field, stored);
  if (type === 'flag') return stored === 1 || stored === true;
  if (item) {
    const items = Array.isArray(stored) ? stored.filter((each) => each && typeof each === 'object') : [];
    if (!items.length) return initialOf(field, context);
    return items.map((each) => readFields(item.fields, ({ name }) => each[name], context));
  }
  const value = typeof stored === 'string' || typeof stored === 'number' ? clean(String(stored)) : '';
  const isOffered = !options || options.some((option) => option.value === value);
  return (
    (type === 'day' || type === 'issued' ? dayOf(value) : isOffered && value) || initialOf(field, context)
  );
}

/** The well-formed codes of a stored list, each once. */
export const icd10CodesOf = (stored: unknown): string[] => [
  ...new Set(listOf(stored).flatMap((code) => readIcd10Code(String(code).trim()) ?? [])),
];

/** The options that a stored list names, in the order of the options. */
export const chosenOf = ({ options = [] }: Pick<Field, 'options'>, stored: unknown): string[] =>
  options.map(({ value }) => value).filter((value) => listOf(stored).includes(value));

/** Returns undefined for a field without a column of its own. */
export function columnOf(kind: DocumentKind, { name, sentAs = name, type }: Field): string | undefined {
  if (type === 'issued') return 'created_at';
  const layout = layoutOf(kind);
  return layout && Object.keys(layout.columns).find((column) => fieldOf(layout, column) === sentAs);
}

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

/** The body of the add or update. The document's date takes its time of day from `moment`, such as the stored date. */
export function writeBody(form: KindForm, typed: FormState, moment?: string | null): BodyOf<DocumentKind> {
  const state = activeState(form, typed);
  const day = state[form.fields.find(({ type }) => type === 'issued')?.name ?? ''];
  const time = /\d\d:\d\d:\d\d/.exec(moment ?? '')?.[0] ?? localMoment().slice(11);
  const createdAt = day ? `${day} ${time}` : null;
  if (!layoutOf(form.kind)) return { createdAt, data: nested(state) };
  const values = form.fields
    .filter((field) => columnOf(form.kind, field))
    .map(({ name, sentAs = name }) => {
      const value = state[name];
      return [sentAs, typeof value === 'string' ? value.trim() || null : value];
    });
  return { ...Object.fromEntries(values), ...form.write?.(state), createdAt };
}
