import { localDay, localMoment, printedDay } from '../../dates.ts';
import { type DocumentKind, typesOf } from '../kinds/kinds.ts';
import { fieldOf } from '../pages/columns.ts';
import { type BodyOf, layoutOf } from '../pages/row-of.ts';
import { dataOf, dayOf, valueAt } from '../pages/values.ts';
import { activeState, nested, readFields } from './field-values.ts';
import type { Field, FormContext, FormDef, FormState } from './form-def.ts';

/** A kind with its definition. */
export interface KindForm extends FormDef {
  kind: DocumentKind;
  /** For a kind with several types. */
  type?: string;
}

type Stored = Readonly<Record<string, unknown>>;

/** Turns a stored row into a state. Throws if its JSON can't be read, so that no empty form is saved over it. */
export function readState(form: KindForm, row: Stored, context: FormContext, isCopy = false): FormState {
  const { fromData = (data) => data } = form;
  const data = layoutOf(form.kind) ? form.unpack?.(row) : fromData(dataOf(row as never));
  const storedOf = (field: Field) => {
    if (field.type === 'issued') return row.created_at ?? data?.createdAt;
    return valueAt(data, field.name) ?? row[columnOf(form.kind, field) ?? ''];
  };
  const state = readFields(form.fields, storedOf, isCopy ? context : { ...context, expiry: null }, isCopy);
  return { ...state, ...form.read?.(row, state, context) };
}

function withPrintedDays(fields: readonly Field[], state: FormState): FormState {
  const stored = { ...state };
  for (const { name, item, isStoredAsPrinted } of fields) {
    const value = state[name];
    if (item) stored[name] = (value as FormState[]).map((each) => withPrintedDays(item.fields, each));
    else if (isStoredAsPrinted && dayOf(String(value))) stored[name] = printedDay(String(value));
  }
  return stored;
}

/** Returns undefined for a field without a column of its own. */
export function columnOf(kind: DocumentKind, { name, sentAs = name, type }: Field): string | undefined {
  if (type === 'issued') return 'created_at';
  const layout = layoutOf(kind);
  return layout && Object.keys(layout.columns).find((column) => fieldOf(layout, column) === sentAs);
}

/** The body of the add or update. The document's date takes its time of day from `moment`, such as the stored date. */
export function writeBody(form: KindForm, typed: FormState, moment?: string | null): BodyOf<DocumentKind> {
  const state = withPrintedDays(form.fields, activeState(form, typed));
  const issued = form.fields.find(({ type }) => type === 'issued');
  const day = issued ? state[issued.name] : localDay();
  const time = /\d\d:\d\d:\d\d/.exec(moment ?? '')?.[0] ?? localMoment().slice(11);
  const createdAt = day ? `${day} ${time}` : null;
  if (!layoutOf(form.kind)) {
    const types = typesOf(form.kind);
    return { createdAt, ...(types && { [types.field]: form.type }), data: (form.toData ?? nested)(state) };
  }
  const values = form.fields
    .filter((field) => columnOf(form.kind, field) || layoutOf(form.kind)?.packed?.fields[field.name])
    .map(({ name, sentAs = name }) => {
      const value = state[name];
      return [sentAs, typeof value === 'string' ? value.trim() || null : value];
    });
  return { ...Object.fromEntries(values), ...form.write?.(state), createdAt };
}
