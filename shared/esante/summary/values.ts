import { printedDay } from '../../dates.ts';
import { asArray, asObject } from '../../json.ts';
import { type SummaryCards, type SummaryForm, summarySections } from './fields.ts';

/** A line that is typed beyond those of the form, printed under its section's title. */
export interface ExtraLine {
  title: string;
  text: string;
}

export interface SummaryValues {
  /** By the field's number: its text, or true for a ticked box. */
  fields: Record<number, string | boolean>;
  extras: ExtraLine[];
}

/** What the printed form says. */
export function summaryValues(form: SummaryForm, cards: SummaryCards): SummaryValues {
  const fields: SummaryValues['fields'] = {};
  for (const { rows } of summarySections) {
    for (const { id, name, choice, from, isDate, shownIf } of rows.flatMap((row) => row.fields)) {
      if (shownIf && !shownIf(form, cards)) continue;
      const value = from ? from(cards) : choice ? form[choice] === String(id) : form[name!];
      if (value === true) fields[id] = true;
      if (typeof value === 'string' && value.trim()) fields[id] = isDate ? dateText(value) : value.trim();
    }
  }
  const extras = summarySections.flatMap(({ title, extra }) =>
    asArray(extra && form[extra.name]).flatMap((line) => {
      const known = extra!.fields.map(({ name, isDate }) => [name, isDate] as const);
      const text = known
        .map(([name, isDate]) => {
          const value = asObject(line)[name];
          return typeof value === 'string' && isDate ? dateText(value) : value;
        })
        .filter((value) => typeof value === 'string' && value.trim())
        .join(' · ');
      return text ? { title: title.french, text } : [];
    }),
  );
  return { fields, extras };
}

/** A date that was typed in words stays as it is. */
const dateText = (value: string): string =>
  /^\d{4}-\d{2}-\d{2}/.test(value) ? printedDay(value.slice(0, 10)) : value;
