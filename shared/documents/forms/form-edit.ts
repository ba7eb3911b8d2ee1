import { type Fields, isSame, versionsWithRest } from '../../changes.ts';
import { isObject, parseJson } from '../../json.ts';
import { mergeVersions, type Together, type VersionConflict, type Versions } from '../../merge-versions.ts';
import type { DocumentKind } from '../kinds/kinds.ts';
import { fieldOf } from '../pages/columns.ts';
import { type BodyOf, layoutOf, type StoredRow } from '../pages/row-of.ts';
import type { FormDef, FormState } from './form-def.ts';
import { type KindForm, writeBody } from './form-state.ts';

type StateVersions = Versions<FormState>;

/**
 * The body of an update. What is still as the form `opened` it stays as it is stored, since a row may hold more than the
 * form has fields for.
 */
export function writeEdit(
  form: KindForm,
  state: FormState,
  row: StoredRow<DocumentKind>,
  opened: FormState,
): BodyOf<DocumentKind> {
  const layout = layoutOf(form.kind);
  const stored = row as Fields;
  const [before, body] = [opened, state].map((each) => writeBody(form, each, row.created_at)) as [
    Fields,
    Fields,
  ];
  if (!layout) return { ...body, data: withUnknown(stored.data, before.data, body.data) as object };
  for (const [column, type] of Object.entries(layout.columns)) {
    if (type !== 'json') continue;
    const field = fieldOf(layout, column);
    const values = [stored[column], before[field], body[field]].map((json) => parseJson(json as string));
    if (values.every((value) => value && typeof value === 'object'))
      body[field] = JSON.stringify(withUnknown(...values));
  }
  const unpacked = form.unpack?.(stored);
  for (const field of Object.keys(layout.packed?.fields ?? {}))
    body[field] = withUnknown(unpacked?.[field], before[field], body[field]);
  return body;
}

/** Puts the changes into stored JSON, which may hold fields, list items and values that the form doesn't know. */
function withUnknown(...[stored, before, now]: unknown[]): unknown {
  if (isObject(stored) && isObject(before) && isObject(now)) {
    const { ...merged } = stored as Fields;
    for (const key of Object.keys(before)) if (!Object.hasOwn(now, key)) delete merged[key];
    for (const key of Object.keys(now)) merged[key] = withUnknown(stored[key], before[key], now[key]);
    return merged;
  }
  if ([stored, before, now].every(Array.isArray))
    return versionsWithRest({ start: before, theirs: stored, mine: now }).mine;
  // Some rows hold 1 for a ticked box, which not every page prints.
  return stored === undefined || now === true || !isSame(before, now) ? now : stored;
}

/**
 * Takes over what only somebody else has changed. What both have changed stays as it is being typed, and keeps the value
 * that it started from, until the form is saved.
 */
export function followStored(form: FormDef, versions: StateVersions): { start: FormState; state: FormState } {
  const { start, theirs, mine } = versions;
  if (isSame(start, theirs)) return { start, state: mine };
  const follow = (together: Together) => {
    const followed = { start: { ...start }, state: { ...mine } };
    for (const names of unitsOf(theirs, together)) {
      const isEqual = (one: FormState, other: FormState) =>
        names.every((name) => isSame(one[name], other[name]));
      if (isEqual(start, theirs) || !(isEqual(start, mine) || isEqual(theirs, mine))) continue;
      for (const name of names) followed.start[name] = followed.state[name] = theirs[name]!;
    }
    return followed;
  };
  return follow(togetherIn(form, versions, (together) => follow(together).state));
}

/** A new form that was left and is taken up on another day bears that day, unless somebody has chosen a date. */
export function dateAnew(form: FormDef, state: FormState, begunOn: string, today: string): FormState {
  const issued = form.fields.find(({ type }) => type === 'issued');
  return issued && state[issued.name] === begunOn ? { ...state, [issued.name]: today } : state;
}

/** Merges everything, and returns what both have changed as conflicts. */
export function mergeStates(
  form: FormDef,
  versions: StateVersions,
  attempts?: readonly FormState[],
): { merged: FormState; conflicts: VersionConflict[]; together: Together } {
  const merge = (together: Together) => mergeVersions(versions, { together, attempts });
  const together = togetherIn(form, versions, (together) => merge(together).merged);
  return { ...merge(together), together };
}

/**
 * The fields that only make sense from one of the two: those of a person, the days of a period, and boxes that exclude
 * each other, which the form itself would still change in the merged values.
 */
function togetherIn(
  form: FormDef,
  { theirs, mine }: StateVersions,
  merge: (together: Together) => FormState,
): Together {
  const isIssued = (day: string) => form.fields.some(({ name, type }) => name === day && type === 'issued');
  const periods = form.fields.flatMap(({ name, after }) =>
    after && !isIssued(after) ? [[after, name]] : [],
  );
  const groups = [...(form.together ?? []), ...periods];
  const merged = merge(named(groups));
  const excluded = [mine, theirs].flatMap((before) =>
    Object.entries(form.derive?.(merged, before) ?? {}).flatMap(([name, value]) =>
      isSame(merged[name], value) ? [] : name,
    ),
  );
  if (!excluded.length) return named(groups);
  const isTouched = (group: readonly string[]) => group.some((name) => excluded.includes(name));
  const joined = new Set([...excluded, ...groups.filter(isTouched).flat()]);
  return named([[...joined], ...groups.filter((group) => !isTouched(group))]);
}

const named = (groups: readonly (readonly string[])[]): Together =>
  Object.fromEntries(groups.map((names) => [names.join(' '), names]));

/** Each group, and each other field alone. */
function unitsOf(state: FormState, together: Together): readonly (readonly string[])[] {
  const groups = Object.values(together);
  const grouped = new Set(groups.flat());
  return [...groups, ...Object.keys(state).flatMap((name) => (grouped.has(name) ? [] : [[name]]))];
}
