import type { FillFormField } from '../../ai/fill.ts';
import type { Text } from '../../screen-text.ts';
import { layoutOf } from '../pages/row-of.ts';
import { activeState, isActive } from './field-values.ts';
import type { Field, FormState } from './form-def.ts';
import { columnOf, type KindForm } from './form-state.ts';

/** Describes a form's fields to a language model that fills them. */
export interface FormFieldSchema {
  fields: FillFormField[];
  /** The values by key, without those of hidden fields. */
  toRecord(state: FormState): Record<string, string | boolean>;
  /** Fills the fields that the user has left as they were in the new form. */
  fill(values: Readonly<Record<string, unknown>>, state: FormState, empty: FormState): FilledForm;
}

export interface FilledForm {
  /** What to change in the state: the filled fields, and the boxes and choices that reveal them. */
  changes: FormState;
  /** The number of values that the user's own stand against. */
  kept: number;
  /** The fields that stay hidden, because it isn't clear what should reveal them. */
  hidden: Text[];
}

const types: Partial<Record<Field['type'], FillFormField['type']>> = {
  issued: 'date',
  day: 'date',
  flag: 'boolean',
  choice: 'enum',
  select: 'enum',
};

export function formFieldSchema(form: KindForm): FormFieldSchema {
  const isJson = !layoutOf(form.kind);
  const keyOf = (field: Field) =>
    (
      columnOf(form.kind, field) ??
      (isJson ? field.name : field.name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`))
    ).replaceAll('.', '_');
  const entries = form.fields.flatMap((field) =>
    field.meaning ? { ...field, meaning: field.meaning, key: keyOf(field) } : [],
  );
  const toRecord = (typed: FormState) => {
    const state = activeState(form, typed);
    return Object.fromEntries(entries.map(({ key, name }) => [key, state[name] as string | boolean]));
  };
  return {
    fields: entries.map(({ key, meaning, type, options, hint }) => ({
      ...{ key, label: meaning, type: types[type] ?? 'text' },
      ...(options && { values: options.flatMap(({ value }) => value || []) }),
      ...(hint && { hint }),
    })),
    toRecord,
    fill(values, state, empty) {
      const [current, untouched] = [toRecord(state), toRecord(empty)];
      const given = entries.filter(({ key }) => key in values && values[key] !== current[key]);
      const taken = given.filter(({ key }) => current[key] === untouched[key]);
      const result: FilledForm = { changes: {}, kept: given.length - taken.length, hidden: [] };
      for (const { key, name } of taken) result.changes[name] = values[key] as string | boolean;
      for (const field of taken) {
        const filled = { ...state, ...result.changes };
        const isFree = ({ name }: Field) => !(name in result.changes) && state[name] === empty[name];
        const revealed = revealing(form.fields, field, filled, isFree);
        if (revealed) Object.assign(result.changes, revealed);
        else {
          delete result.changes[field.name];
          result.hidden.push(field.label);
        }
      }
      return result;
    },
  };
}

/** Finds the boxes to tick and the choices to make for a field to show. Null if none do, or if several ways lead there. */
function revealing(
  fields: readonly Field[],
  field: Field,
  state: FormState,
  isFree: (field: Field) => boolean,
): FormState | null {
  const isShown = (changes: FormState) => isActive(field, activeState({ fields }, { ...state, ...changes }));
  if (isShown({})) return {};
  const steps = fields.filter(isFree).flatMap(({ name, type, options = [] }): FormState[] => {
    if (type === 'flag') return [{ [name]: !state[name] }];
    return ['choice', 'select'].includes(type) ? options.map(({ value }) => ({ [name]: value })) : [];
  });
  const single = steps.filter(isShown);
  const ways = single.length
    ? single
    : steps.flatMap((first, index) =>
        steps.slice(index + 1).flatMap((second): FormState[] => {
          const both = { ...first, ...second };
          return isShown(both) ? [both] : [];
        }),
      );
  return ways.length === 1 ? ways[0]! : null;
}
