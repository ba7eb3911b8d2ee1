import { use, useRef } from 'react';
import { type Conflict, changesAfter, type Fields, isSame } from '#shared/changes.ts';
import { asObject } from '#shared/json.ts';
import { wasRefused } from '../../data/bridge.ts';
import { type AnswerOf, type InputOf, makeRequest, type Name, WindowDoctor } from '../../data/operations.ts';
import { openConflictDialog, type ShownConflict } from './conflict-dialog.tsx';

interface Options<Of extends Name> {
  /** The fields as the form got them. Only their changes are sent; the rest of the input goes as it is. */
  loaded: Partial<InputOf<Of>>;
  /** Names a field that somebody else changed too, such as "data.2", and shows a value that isn't a plain text. */
  describe(field: string): Pick<ShownConflict, 'name' | 'show' | 'merge'>;
  /** For a form that stays open: gets its fields with the versions that the user chose. */
  onChosen?(fields: Partial<InputOf<Of>>): void;
}

/**
 * Saves a record that somebody else may be editing too: `const save = useEdit('update-note', { loaded, describe })`,
 * then `save({ id, ...fields })`. If both changed the same field, the user sees both versions and chooses. To report
 * the outcome, make it the `mutationFn` of `useAction`. The operation declares `editInput`.
 */
export function useEdit<Of extends Name>(
  name: Of,
  { loaded, describe, onChosen }: Options<Of>,
): (input: InputOf<Of>) => Promise<AnswerOf<Of>> {
  const doctor = use(WindowDoctor);
  const start = useRef<Fields>(loaded);
  /** What was sent without a known outcome. */
  const unsure = useRef<Fields[]>([]);
  /** The versions that the user chose. If the save failed after that, the form may still hold what was typed. */
  const choices = useRef<{ field: string; typed: unknown; chosen: unknown }[]>([]);
  const send = makeRequest as (name: Of, input: Fields, doctor?: string) => Promise<AnswerOf<Of>>;
  /**
   * Two versions of a list merge without a question. So one that may be stored is sent again as it was, before another one
   * starts from it: otherwise, a line that was corrected since would stand beside the former one.
   */
  const settleLists = async (edited: Fields, send: (edit: Fields) => Promise<unknown>) => {
    const last = unsure.current.at(-1) ?? {};
    const lists = Object.entries(last).filter(
      ([field, sent]) =>
        Array.isArray(sent) && !isSame(sent, start.current[field]) && !isSame(sent, edited[field]),
    );
    if (!lists.length) return;
    const changes = Object.fromEntries(lists);
    const base = Object.fromEntries(lists.map(([field]) => [field, start.current[field]]));
    try {
      await send({ ...changes, base });
    } catch (error) {
      // Whoever has changed the same is asked about with the new list.
      if (wasRefused(error)) return;
      throw error;
    }
    start.current = { ...start.current, ...changes };
    unsure.current = unsure.current.map((sent) => ({ ...sent, ...changes }));
  };
  return async (input): Promise<AnswerOf<Of>> => {
    const given = Object.entries(input);
    const isEdited = ([field]: [string, unknown]) => Object.hasOwn(start.current, field);
    const rest = Object.fromEntries(given.filter((entry) => !isEdited(entry)));
    let edited: Fields = Object.fromEntries(given.filter(isEdited));
    for (const { field, typed, chosen } of choices.current)
      if (isSame(valueAt(edited, field), typed)) edited = withValue(edited, field, chosen);
    await settleLists(edited, (edit) => send(name, { ...rest, ...edit }, doctor));
    for (;;) {
      const { changes, base } = changesAfter(unsure.current, start.current, edited);
      try {
        const answer = await send(name, { ...rest, ...changes, base }, doctor);
        start.current = edited;
        unsure.current = [];
        choices.current = [];
        return answer;
      } catch (error) {
        if (!wasRefused(error)) unsure.current.push(edited);
        if (!wasRefused(error) || error.code !== 'changed_meanwhile') throw error;
        const conflicts = error.detail.conflicts as Conflict[];
        const others = conflicts.filter(
          ({ field, theirs }) => !unsure.current.some((sent) => isSame(valueAt(sent, field), theirs)),
        );
        const chosen = others.length
          ? await openConflictDialog({
              conflicts: others.map((each) => ({ ...each, ...describe(each.field) })),
            })
          : {};
        if (!chosen) throw error;
        for (const { field, theirs } of conflicts) {
          start.current = withValue(start.current, field, theirs);
          if (!(field in chosen)) continue;
          choices.current.push({ field, typed: valueAt(edited, field), chosen: chosen[field] });
          edited = withValue(edited, field, chosen[field]);
        }
        onChosen?.(edited as Partial<InputOf<Of>>);
      }
    }
  };
}

/** The `base` of a single choice in a record of settings: it is written, and the other members stay. */
export const otherMembersStay = { value: {} };

const valueAt = (record: Fields, field: string): unknown =>
  field.split('.').reduce<unknown>((value, key) => asObject(value)[key], record);

function withValue(record: Fields, field: string, value: unknown): Fields {
  const [key = '', ...inner] = field.split('.');
  return {
    ...record,
    [key]: inner.length ? withValue(asObject(record[key]), inner.join('.'), value) : value,
  };
}
