/*
 * Checks, over the kinds in documentKinds and their types, that what can be entered in a field
 * survives writing and reading and shows on paper, unless the form objects or explains.
 * checkFields finds a state in which the field is shown, fills it with samples from valuesOf and
 * compares the result with a second state that differs in this field alone. paperOf goes the whole
 * way from state to row to printed sheets. Mismatches are gathered in one list rather than thrown,
 * so a single run names them all.
 */
import { expect, test } from 'vitest';
import { activeState, emptyState, isActive, problemsOf } from '../forms/field-values.ts';
import type { Field, FormState } from '../forms/form-def.ts';
import { type KindForm, readState, writeBody } from '../forms/form-state.ts';
import { formOfType, loadForm } from '../forms/load-form.ts';
import { doctor, patient } from '../pages/people.fixture.ts';
import { renderRecord } from '../pages/render.ts';
import { rowOf } from '../pages/row-of.ts';
import { type DocumentKind, documentKinds, typesOf } from './kinds.ts';

/**
 * Months count from zero, so 2 is March. A fixed day keeps the result independent of when the test
 * runs.
 */
const context = { now: new Date(2026, 2, 4), patient, doctor };

/** What people also write where a form expects a number, a day or a time. */
const oddTexts = ['1 à 2', '3/1', 'env. 10', '20/30', 'Zoé'];

/**
 * A kind for which typesOf gives nothing still makes one pair, with an empty type.
 */
const forms = (Object.keys(documentKinds) as DocumentKind[]).flatMap((kind) =>
  (typesOf(kind)?.keys ?? ['']).map((type) => [kind, type] as const),
);

test.each(forms)(
  '%s %s: paper and screen say what each field says, or the field says why not',
  async (kind, type) => {
    const form = formOfType(await loadForm(kind), type);
    const faults: string[] = [];
    const empty = answered(form.fields);
    await checkFields(form, form.fields, '', empty, (state) => state, faults);
    for (const { name, item } of form.fields) {
      if (!item) continue;
      // A repeated group is tested with a single entry, which is why the path of its fields ends
      // in index 0.
      const whole = (state: FormState) => ({ ...empty, [name]: [state] });
      await checkFields(form, item.fields, `${name}.0.`, answered(item.fields), whole, faults);
    }
    expect(faults).toEqual([]);
  },
);

/** A new form with its required choices made, without which some pages stay empty. */
const answered = (fields: readonly Field[]): FormState => ({
  ...emptyState(fields, context),
  ...Object.fromEntries(
    fields.flatMap(({ name, options, isRequired, initial }) =>
      options && isRequired && !initial ? [[name, options[0]!.value]] : [],
    ),
  ),
});

async function checkFields(
  form: KindForm,
  fields: readonly Field[],
  path: string,
  start: FormState,
  whole: (state: FormState) => FormState,
  faults: string[],
) {
  for (const field of fields) {
    // This box only asks for the birth date in place of the matricule.
    if (field.item || field.type === 'hidden' || field.name.endsWith('NoMatricule')) continue;
    const state = revealing(fields, field, start);
    for (const { value, other, printed } of valuesOf(field)) {
      // Both states are alike except for this field, so a difference in complaints or on paper
      // must come from it.
      const [filled, without] = [value, other].map((each) => ({ ...state, [field.name]: each }));
      const [withValue, withOther] = [whole(filled!), whole(without!)];
      const fault = (what: string) =>
        faults.push(`${path}${field.name} with ${JSON.stringify(value)} ${what}`);
      // A complaint counts only when the other state doesn't raise it too; otherwise an unrelated
      // missing answer would excuse the field. A note for the filled state excuses it as well.
      const isExplained =
        complaintsOf(form, withValue).some((each) => !complaintsOf(form, withOther).includes(each)) ||
        field.note?.(filled!);
      if (isExplained) continue;
      const paper = await paperOf(form, withValue);
      const read = readState(form, paper.row, context);
      const readValue = path ? (read[path.split('.')[0]!] as FormState[])[0]![field.name] : read[field.name];
      // Compared as JSON because a value may be an array, and two separate arrays are never equal
      // by !==.
      if (JSON.stringify(readValue) !== JSON.stringify(value)) fault(`reads as ${JSON.stringify(readValue)}`);
      // Where the exact words are known they are looked for; for flags and options it is enough
      // that the paper changes.
      const isPrinted = printed
        ? paper.words.includes(squeeze(printed))
        : paper.html !== (await paperOf(form, withOther)).html;
      if (!isPrinted) fault("isn't printed");
    }
  }
}

/** Ticks and chooses what shows a field. */
function revealing(fields: readonly Field[], field: Field, start: FormState): FormState {
  // Gives the states one change away: each box flipped, and each option of a choice or select
  // taken.
  const steps = (state: FormState): FormState[] =>
    fields.flatMap(({ name, type, options = [] }) =>
      type === 'flag'
        ? [{ ...state, [name]: !state[name] }]
        : ['choice', 'select'].includes(type)
          ? options.map(({ value }) => ({ ...state, [name]: value }))
          : [],
    );
  const isShown = (state: FormState) => isActive(field, activeState({ fields }, state));
  // Tries the start, then one change, then two. A field that needs three changes ends in the error
  // below.
  const found = isShown(start)
    ? start
    : (steps(start).find(isShown) ?? steps(start).flatMap(steps).find(isShown));
  if (!found) throw new Error(`${field.name} is never shown`);
  return found;
}

/** Each value with another one, from which its paper must differ, or with the words that it must bear. */
function valuesOf(field: Field): { value: FormState[string]; other: FormState[string]; printed?: string }[] {
  const { type, options, clean = (typed) => typed } = field;
  if (type === 'flag') return [{ value: true, other: false }];
  if (type === 'icd10') return [{ value: ['J45.9'], other: [], printed: 'J45.9' }];
  if (type === 'choices') return options!.map(({ value }) => ({ value: [value], other: [] }));
  if (options)
    return options.map(({ value }) => ({
      value,
      other: options.find((option) => option.value !== value)?.value ?? '',
    }));
  // Entered as an ISO day and printed day first. The slashes don't matter, as squeeze drops them
  // on both sides of the comparison.
  if (type === 'day' || type === 'issued') return [{ value: '2026-01-03', other: '', printed: '03/01/2026' }];
  // Cleaning can change or remove a sample. With durationOf, '1 à 2' becomes '12', '20/30' becomes
  // '203', and 'Zoé' becomes empty and is dropped, since it would equal the other value.
  const texts = type === 'diagnosis' ? ['J45.9'] : oddTexts.map(clean).filter(Boolean);
  return texts.map((value) => ({ value, other: '', printed: value }));
}

/** What the form says is wrong or missing. */
const complaintsOf = (form: KindForm, state: FormState): string[] => [
  ...problemsOf(form, state).map(({ field, message }) => `${field} ${message?.text.key}`),
  ...emptyFields(form.fields, activeState(form, state)),
];

/**
 * Goes down into repeated groups and passes over inactive fields. String turns an empty array into
 * an empty string, so a required list with nothing in it counts as empty.
 */
const emptyFields = (fields: readonly Field[], state: FormState): string[] =>
  fields.flatMap((field) =>
    field.item
      ? (state[field.name] as FormState[]).flatMap((item) => emptyFields(field.item!.fields, item))
      : isActive(field, state) &&
          (field.isRequired || field.requiredIf?.(state)) &&
          !String(state[field.name]).trim()
        ? [field.name]
        : [],
  );

async function paperOf(form: KindForm, state: FormState) {
  const row = rowOf(form.kind, writeBody(form, state), patient);
  const { sheets } = await renderRecord(form.kind, row, { patient, doctor, isPreview: true });
  const html = sheets.join();
  // Tags are removed without a space in their place, so characters printed in separate boxes join
  // up into words again.
  return { row: { ...row }, html, words: squeeze(html.replace(/<[^>]+>/g, '')) };
}

/** Without what boxes for single characters leave out. */
const squeeze = (text: string) => text.replace(/[\s/]/g, '');
