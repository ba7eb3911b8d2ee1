import type { DayMeaning } from '../../dates.ts';
import { type Text, text } from '../../screen-text.ts';
import type { PrintedPatient } from '../people.ts';
import { choice, day, issued, noMatricule } from './fields.ts';
import type { Field, FormState, Problem } from './form-def.ts';

type Options = Omit<Field, 'name' | 'type' | 'label'>;

export const requestDate = { ...issued(), label: text('requestForms.date', 'Date de la demande') };

/** A short choice that can be left unanswered. */
export const clearable = (name: string, label: Text, options: Options): Field =>
  choice(name, label, { isClearable: true, ...options });

const answers = [
  { value: 'oui', label: text('requestForms.yes', 'oui') },
  { value: 'non', label: text('requestForms.no', 'non') },
];

export const yesNo = (name: string, label: Text, { meaning, ...options }: Options = {}): Field =>
  clearable(name, label, {
    options: answers,
    meaning: meaning && `${meaning} (oui = yes, non = no)`,
    ...options,
  });

export const printedDayField = (name: string, label: Text, options: Options & { means: DayMeaning }): Field =>
  day(name, label, { isStoredAsPrinted: true, ...options });

/** Shows fields only under a condition, on top of their own. */
export const when = (condition: (state: FormState) => unknown, fields: readonly Field[]): Field[] =>
  fields.map((field) => ({
    ...field,
    shownIf: (state) => condition(state) && (!field.shownIf || field.shownIf(state)),
  }));

/** Points at the first of these fields that is empty, and names it in the line of what is missing. */
export function unanswered(state: FormState, names: readonly string[], summary: Text): Problem[] {
  const field = names.find((name) => !String(state[name] || '').trim());
  return field ? [{ field, summary: { text: summary } }] : [];
}

export const requestNoMatricule = (patient: PrintedPatient): Text | undefined =>
  noMatricule(patient) &&
  text('requestForms.noMatricule', 'Ce patient n’a pas de matricule : la demande sera imprimée sans.');
