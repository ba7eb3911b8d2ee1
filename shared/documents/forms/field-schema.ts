import { layoutOf } from '../pages/row-of.ts';
import { activeState } from './field-values.ts';
import type { Field, FormState } from './form-def.ts';
import { columnOf, type KindForm } from './form-state.ts';

/** Describes a form's fields to a program that fills them, and converts between its values and the form's state. */
export interface FormFieldSchema {
  fields: { key: string; label: string; type: SchemaType; values?: string[]; hint?: string }[];
  toRecord(state: FormState): Record<string, unknown>;
  /** Changes only the fields that the record names. */
  fromRecord(record: Record<string, unknown>, state: FormState): FormState;
}

type SchemaType = 'date' | 'boolean' | 'text' | 'enum';

const types: Partial<Record<Field['type'], SchemaType>> = {
  issued: 'date',
  day: 'date',
  flag: 'boolean',
  choice: 'enum',
  select: 'enum',
};

export function formFieldSchema(form: KindForm): FormFieldSchema {
  const isJson = !layoutOf(form.kind);
  const keyOf = (field: Field) =>
    columnOf(form.kind, field) ??
    (isJson ? field.name : field.name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`));
  const entries = form.fields.flatMap((field) =>
    field.meaning ? { ...field, meaning: field.meaning, key: keyOf(field) } : [],
  );
  return {
    fields: entries.map(({ key, meaning, type, options, hint }) => ({
      key,
      label: meaning,
      type: types[type] ?? 'text',
      ...(options && { values: options.map(({ value }) => value) }),
      ...(hint && { hint }),
    })),
    toRecord(typed) {
      const state = activeState(form, typed);
      return Object.fromEntries(
        entries.map(({ key, name, type }) => [
          key,
          type === 'flag' && !isJson ? Number(state[name]) : state[name],
        ]),
      );
    },
    fromRecord(record, state) {
      const filled = { ...state };
      for (const { key, name, type } of entries.filter(({ key }) => key in record)) {
        filled[name] =
          type === 'flag' ? record[key] === 1 || record[key] === true : String(record[key] ?? '');
      }
      return { ...filled, ...form.afterFill?.(filled) };
    },
  };
}
