import {
  type Conflict,
  changesAfter,
  type Fields,
  isSame,
  mergeChanges,
  mergeLists,
  versionsWithRest,
} from './changes.ts';

/** Fields that only make sense from one person, such as those of an address, under a name for all of them. */
export type Together = Readonly<Record<string, readonly string[]>>;

/** What two people made of the same values. */
export interface Versions<Values> {
  start: Values;
  theirs: Values;
  mine: Values;
}

/** A field that both changed. `path` leads to it: a field's own name may hold dots. */
export interface VersionConflict extends Conflict {
  path: readonly string[];
}

/**
 * Merges the values of a form with those that somebody else has stored meanwhile: texts by line, lists by item, anything
 * else by field. `merged` holds all values, and mine where both changed the same. What stands there from one of my own
 * `attempts` to save is no conflict, and a field that is stored as I had sent it takes my present value.
 */
export function mergeVersions<Values extends object>(
  versions: Versions<Values>,
  { together = {}, attempts = [] }: { together?: Together; attempts?: readonly Values[] } = {},
): { merged: Values; conflicts: VersionConflict[] } {
  const [start, theirs, mine] = [versions.start, versions.theirs, versions.mine].map((values) =>
    fold(values, together),
  ) as [Fields, Fields, Fields];
  const sent = attempts.map((values) => fold(values, together));
  const { changes, base } = changesAfter(sent, start, mine);
  const merged = { ...theirs };
  const conflicts: VersionConflict[] = [];
  for (const key of Object.keys(changes)) {
    if (sent.some((values) => isSame(values[key], theirs[key]))) {
      merged[key] = mine[key] ?? null;
      continue;
    }
    const outcome = mergeChanges(theirs, { [key]: changes[key] }, { [key]: base[key] }, (field, each) =>
      Object.hasOwn(together, field) ? undefined : mergeLists(field, each),
    );
    if (Object.hasOwn(outcome.merged, key)) merged[key] = outcome.merged[key];
    for (const { field } of outcome.conflicts) {
      const path = [key, ...(field === key ? [] : field.slice(key.length + 1).split('.'))];
      const [before, stored, wanted] = [start, theirs, mine].map((values) => valueAt(values, path));
      const isGroup = Object.hasOwn(together, field);
      const both = isGroup
        ? { theirs: membersOf(together[key]!, stored), mine: membersOf(together[key]!, wanted) }
        : versionsWithRest({ start: before, theirs: stored, mine: wanted });
      setAt(merged, path, isGroup ? wanted : both.mine);
      if (!sent.some((values) => isSame(valueAt(values, path), stored)))
        conflicts.push({ field, path, ...both });
    }
  }
  return { merged: unfold(merged, together) as Values, conflicts };
}

/** Puts the versions that the user chose, by the conflict's field, into the merged values. */
export function withChosen<Values extends object>(
  merged: Values,
  conflicts: readonly VersionConflict[],
  chosen: Fields,
  together: Together = {},
): Values {
  const values = { ...merged } as Fields;
  for (const { field, path } of conflicts) {
    if (!Object.hasOwn(chosen, field)) continue;
    if (Object.hasOwn(together, field)) Object.assign(values, chosen[field]);
    else setAt(values, path, chosen[field]);
  }
  return values as Values;
}

/** Each group becomes one value: the list of its members. */
function fold(values: object, together: Together): Fields {
  const folded: Fields = { ...values };
  for (const [name, fields] of Object.entries(together)) {
    const members = fields.map((field) => folded[field]);
    for (const field of fields) delete folded[field];
    folded[name] = members;
  }
  return folded;
}

function unfold(folded: Fields, together: Together): Fields {
  const values = { ...folded };
  for (const [name, fields] of Object.entries(together)) {
    delete values[name];
    Object.assign(values, membersOf(fields, folded[name]));
  }
  return values;
}

const membersOf = (fields: readonly string[], members: unknown): Fields =>
  Object.fromEntries(fields.map((field, index) => [field, (members as unknown[])[index]]));

const valueAt = (values: unknown, path: readonly string[]): unknown =>
  path.reduce<unknown>((value, key) => (value as Fields | null | undefined)?.[key], values);

/** Copies the inner records on the way, since they belong to somebody's version. */
function setAt(values: Fields, [key = '', ...inner]: readonly string[], value: unknown): void {
  if (!inner.length) values[key] = value;
  else {
    const record = { ...(values[key] as Fields | null | undefined) };
    setAt(record, inner, value);
    values[key] = record;
  }
}
