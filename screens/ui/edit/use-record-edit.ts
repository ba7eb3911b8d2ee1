import i18next from 'i18next';
import { use, useState } from 'react';
import { type Fields, isSame } from '#shared/changes.ts';
import { mergeVersions, type Together, type VersionConflict, withChosen } from '#shared/merge-versions.ts';
import { Refusal, wasRefused } from '../../data/bridge.ts';
import { type AnswerOf, type InputOf, makeRequest, type Name, WindowDoctor } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import { openConflictDialog, type ShownConflict } from './conflict-dialog.tsx';

/** The operations that declare `stored`. */
export type EditName = { [Of in Name]: InputOf<Of> extends { base: object | null } ? Of : never }[Name];

/** How a conflict names a field, and shows a value that isn't a text. */
export interface DescribedField extends Pick<ShownConflict, 'name' | 'show' | 'merge'> {
  /** A text of several lines, whose two versions can be joined. Two dates, or two doses, can't. */
  hasLines?: boolean;
}

export interface RecordEdit<Of extends EditName, Stored extends object, Values extends object> {
  /**
   * The record as it was read when the typing began. Keep it in the same state as the typed values, or old text passes
   * for new. Null replaces what is stored: only for what this form has itself stored a moment ago.
   */
  record: Stored | null;
  /** What the form edits of the record. */
  read(record: Stored): Values;
  /** The input without its `base`. `start` holds the values that the edit began with, to send only what changed. */
  write(values: Values, start: Values | null): Omit<InputOf<Of>, 'base'>;
  /** Names a field that two people changed, such as "data.2", or a group of `together`. */
  describe(field: string): DescribedField;
  /** Fields that only make sense from one person: an address, a period, a number with its birth date. */
  together?: Together;
  /**
   * For what nobody may store unseen, such as a list of medicines: the form takes over the merged values with the record
   * that they now start from. The save ends with a notice, and the user saves again.
   */
  onMerged?(values: Values, record: Stored): void;
  doctor?: string;
}

/** What became of an edited record so far. */
interface Progress<Stored, Values> {
  /** What was sent. Found in the stored record, it is no colleague's change. */
  sent: Values[];
  /** What was merged with a colleague's changes. If the save failed after that, the form still holds what was typed. */
  merged?: { typed: Values; values: Values; base: Stored };
}

/** After so many refusals in a row, somebody saves as often as we do, or the record is never read as it was sent. */
const MOST_TRIES = 3;

/**
 * Saves a stored record that somebody else may be editing too: `const save = useRecordEdit('update-memo', { … })`, then
 * `save(values)`. What two people changed in different places is merged without a question; where they changed the same,
 * the user sees both versions and chooses. The operation declares `stored`.
 */
export function useRecordEdit<Of extends EditName, Stored extends object, Values extends object>(
  name: Of,
  edit: RecordEdit<Of, Stored, Values>,
): (values: Values) => Promise<AnswerOf<Of>> {
  const save = useRecordEdits(name);
  return (values) => save(edit, values);
}

/** The same for a page that edits several records of a kind: `save({ record, … }, values)` for each. */
export function useRecordEdits<Of extends EditName>(name: Of) {
  const ownDoctor = use(WindowDoctor);
  const [edits] = useState(() => new WeakMap<object, Progress<object, object>>());
  const send = makeRequest as (name: Of, input: object, doctor?: string) => Promise<AnswerOf<Of>>;
  return async <Stored extends object, Values extends object>(
    { record, read, write, describe, together, onMerged, doctor = ownDoctor }: RecordEdit<Of, Stored, Values>,
    typed: Values,
  ): Promise<AnswerOf<Of>> => {
    const progress = ((record && edits.get(record)) ?? { sent: [] }) as Progress<Stored, Values>;
    if (record) edits.set(record, progress);
    const { sent, merged: earlier } = progress;
    let [base, values] = [record, typed];
    if (earlier) {
      const versions = { start: earlier.typed, theirs: earlier.values, mine: typed };
      const { merged, conflicts } = mergeVersions(versions, { together });
      const chosen = await chooseVersions(conflicts, describe);
      if (!chosen) throw new Refusal('changed_meanwhile', { present: earlier.base });
      [base, values] = [earlier.base, withChosen(merged, conflicts, chosen, together)];
      // Otherwise, the same question would come again after the next lost answer.
      progress.merged = { typed, values, base };
    }
    for (let tries = 1; ; tries++) {
      try {
        const answer = await send(name, { ...write(values, base && read(base)), base }, doctor);
        sent.splice(0, Infinity, values);
        return answer;
      } catch (error) {
        const present = presentRecordOf<Stored>(error);
        if (!wasRefused(error)) sent.push(values);
        if (!base || !present || tries === MOST_TRIES) throw error;
        const versions = { start: read(base), theirs: read(present), mine: values };
        const { merged, conflicts } = mergeVersions(versions, { together, attempts: sent });
        const chosen = await chooseVersions(conflicts, describe);
        if (!chosen) throw error;
        values = withChosen(merged, conflicts, chosen, together);
        base = present;
        progress.merged = { typed, values, base };
        if (!onMerged || isSame(values, typed)) continue;
        onMerged(values, present);
        throw new ExplainedError(mergedNotice());
      }
    }
  };
}

/** Asks which versions to keep, if there is anything to ask. Null if the user goes back to the form. */
export const chooseVersions = async (
  conflicts: readonly VersionConflict[],
  describe: (field: string) => DescribedField,
): Promise<Fields | null> =>
  conflicts.length
    ? openConflictDialog({
        conflicts: conflicts.map((each) => ({ ...each, ...shownAs(describe(each.field)) })),
      })
    : {};

export const mergedNotice = (): string =>
  i18next.t(
    'changedMeanwhile.merged',
    'Quelqu’un d’autre a modifié cela entre-temps. Les deux versions sont maintenant réunies ici : relisez, puis enregistrez.',
  );

/** The record as it is stored now, if the call was refused because it isn't the one that the edit started from. */
export const presentRecordOf = <Stored extends object>(error: unknown): Stored | undefined =>
  error instanceof Refusal && error.code === 'changed_meanwhile'
    ? (error.detail.present as Stored | undefined)
    : undefined;

const shownAs = ({ hasLines = false, ...shown }: DescribedField) => ({
  ...shown,
  // The dialog offers to join versions that it shows as plain texts.
  show: shown.show ?? (hasLines ? undefined : plain),
});

const plain = (value: unknown): string => {
  if (typeof value !== 'boolean') return String(value ?? '');
  return value ? i18next.t('changedMeanwhile.yes', 'Oui') : i18next.t('changedMeanwhile.no', 'Non');
};

/** For `write`: what differs from the start, where an operation leaves everything else as it is. */
export const changedFields = <Values extends object>(values: Values, start: Values | null): Partial<Values> =>
  Object.fromEntries(
    Object.entries(values).filter(([field, value]) => !isSame(value, start?.[field as keyof Values])),
  ) as Partial<Values>;
