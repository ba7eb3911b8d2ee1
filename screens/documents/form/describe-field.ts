/*
 * Turns the values of a form's state into a label and readable text, for showing where two
 * versions of a document differ. describeField finds the fields behind a name and returns their
 * label with a show function, which calls textOf once a value is at hand. textOf calls itself for
 * the fields inside a list's items, and both take their labels through say.
 */
import i18next from 'i18next';
import { printedDay } from '#shared/dates.ts';
import type { Field, FormDef, FormState, Option } from '#shared/documents/forms/form-def.ts';
import type { Together } from '#shared/merge-versions.ts';
import { colon } from '../../data/text.ts';
import type { DescribedField } from '../../ui/edit/use-record-edit.ts';

/** Names a field or a group of fields that two people changed, and shows its values. */
export function describeField({ fields }: FormDef, name: string, together: Together): DescribedField {
  // A name outside any group stands for itself. A member that the form doesn't define is dropped,
  // so the list can be empty and the label an empty string.
  const members = (together[name] ?? [name]).flatMap(
    (each) => fields.find((field) => field.name === each) ?? [],
  );
  const [first] = members;
  // A group stays a group even with one member, because its show gets an object keyed by field
  // name and not a bare value.
  const single = together[name] ? undefined : first;
  const label =
    !single && first?.heading ? say(first.heading) : members.map((field) => say(field.label)).join(', ');
  if (single?.type === 'area') return { name: label, hasLines: true };
  if (single) return { name: label, show: (value) => textOf(single, value as FormState[string]) };
  // The text of a ticked flag is its label already, so only other fields get the label in front.
  // An empty text stays empty and is filtered out below.
  const lineOf = (field: Field, value: string) =>
    value && field.type !== 'flag' ? `${say(field.label)}${colon()} ${value}` : value;
  return {
    name: label,
    show: (values) =>
      members
        .map((field) => lineOf(field, textOf(field, (values as FormState)[field.name])))
        .filter(Boolean)
        .join('\n'),
  };
}

/** An item of a list is one line. A box is named if it is ticked. */
function textOf(field: Field, value: FormState[string] = ''): string {
  const { type, item, options = [] } = field;
  const labelOf = (value: string) => say(options.find((option) => option.value === value)?.label ?? value);
  if (type === 'flag') return value ? say(field.label) : '';
  if (item)
    return (value as FormState[])
      .map((each) =>
        item.fields
          .map((inner) => textOf(inner, each[inner.name]))
          .filter(Boolean)
          .join(', '),
      )
      .join('\n');
  if (Array.isArray(value)) return value.map((each) => labelOf(String(each))).join(', ');
  // Text that printedDay can't turn into a day is shown as it was typed.
  if (type === 'day' || type === 'issued') return printedDay(String(value)) || String(value);
  return labelOf(String(value));
}

/** The label of a list counts its items. */
const say = (label: Option['label']): string =>
  typeof label === 'string' ? label : i18next.t(label.key, label.french, { number: '' }).trim();
