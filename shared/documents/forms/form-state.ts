import { localMoment } from '../../dates.ts';
import { recordKinds } from '../../records/kinds.ts';
import type { DocumentKind } from '../kinds/kinds.ts';
import { fieldOf } from '../records/columns.ts';
import { type BodyOf, layoutOf } from '../records/row-of.ts';
import { dataOf, dayOf } from '../records/values.ts';
import type { Field, FormContext, FormDef, FormState } from './form-def.ts';

/** A kind with its definition. */
export interface KindForm extends FormDef {
  kind: DocumentKind;
}

type Stored = Readonly<Record<string, unknown>>;

export const emptyState = (fields: readonly Field[], context: FormContext): FormState =>
  Object.fromEntries(fields.map((field) => [field.name, initialOf(field, context)]));

function initialOf({ type, initial, item }: Field, context: FormContext): FormState[string] {
  if (item) return [emptyState(item.fields, context)];
  return typeof initial === 'function' ? initial(context) : (initial ?? (type === 'flag' ? false : ''));
}

/** Turns a stored row into a state. Throws if its JSON can't be read, so that no empty form is saved over it. */
export function readState(form: KindForm, row: Stored, context: FormContext, isCopy = false): FormState {
  const data = recordKinds[form.kind].storage === 'json' ? dataOf(row as never) : undefined;
  const storedOf = (field: Field) => {
    if (isCopy && field.isFresh) return undefined;
    if (field.type === 'issued') return row.created_at ?? data?.createdAt;
    return data ? data[field.name] : row[columnOf(form.kind, field) ?? ''];
  };
  const state = readFields(form.fields, storedOf, context);
  return { ...state, ...form.read?.(row, state) };
}

const readFields = (fields: readonly Field[], storedOf: (field: Field) => unknown, context: FormContext) =>
  Object.fromEntries(fields.map((field) => [field.name, readValue(field, storedOf(field), context)]));

function readValue(field: Field, stored: unknown, context: FormContext): FormState[string] {
  const { type, item, options } = field;
  if (type === 'flag') return stored === 1 || stored === true;
  if (item) {
    const items = Array.isArray(stored) ? stored.filter((each) => each && typeof each === 'object') : [];
    if (!items.length) return initialOf(field, context);
    return items.map((each) => readFields(item.fields, ({ name }) => each[name], context));
  }
  const value = typeof stored === 'string' || typeof stored === 'number' ? String(stored) : '';
  const isOffered = !options || options.some((option) => option.value === value);
  return (
    (type === 'day' || type === 'issued' ? dayOf(value) : isOffered && value) || initialOf(field, context)
  );
}

/** Returns undefined for a field without a column of its own. */
export function columnOf(kind: DocumentKind, { name, sentAs = name, type }: Field): string | undefined {
  if (type === 'issued') return 'created_at';
  const layout = layoutOf(kind);
  return layout && Object.keys(layout.columns).find((column) => fieldOf(layout, column) === sentAs);
}

export const isActive = (field: Field, state: FormState): boolean =>
  [field.shownIf, field.enabledIf].every((condition) => !condition || condition(state));

/** The state without what was typed into fields that are now hidden or disabled. */
export function activeState(form: FormDef, state: FormState): FormState {
  const active = { ...state };
  // In order, so that a field that depends on an inactive one becomes inactive too.
  for (const field of form.fields) {
    if (!isActive(field, active)) active[field.name] = field.type === 'flag' ? false : '';
  }
  return active;
}

/** The body of the add or update. The document's date takes its time of day from `moment`, such as the stored date. */
export function writeBody(form: KindForm, typed: FormState, moment?: string | null): BodyOf<DocumentKind> {
  const state = activeState(form, typed);
  const day = state[form.fields.find(({ type }) => type === 'issued')?.name ?? ''];
  const time = /\d\d:\d\d:\d\d/.exec(moment ?? '')?.[0] ?? localMoment().slice(11);
  const createdAt = day ? `${day} ${time}` : null;
  if (!layoutOf(form.kind)) return { createdAt, data: state };
  const values = form.fields
    .filter((field) => columnOf(form.kind, field))
    .map(({ name, sentAs = name }) => {
      const value = state[name];
      return [sentAs, typeof value === 'string' ? value.trim() || null : value];
    });
  return { ...Object.fromEntries(values), ...form.write?.(state), createdAt };
}
