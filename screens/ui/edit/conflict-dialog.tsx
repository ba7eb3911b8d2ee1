/*
 * Lets the user settle fields that were saved in two versions, and hands back one value per field.
 * `openConflictDialog` and `requireConflictChoice` both go through `openUntilAnswered`, which
 * turns a Mantine modal into a promise. `ConflictForm` keeps a choice and a merged value for each
 * conflict and settles that promise when it is submitted. The two differ in how they end: the
 * first can be dismissed with null, the second stays open until there is an answer.
 */
import { Radio, Text, Textarea } from '@mantine/core';
import { modals } from '@mantine/modals';
import i18next from 'i18next';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Conflict, Fields } from '#shared/changes.ts';
import { formatConflictTime, mergeFixedDataTexts } from '#shared/records/text-conflict.ts';
import { makeRequest } from '../../data/operations.ts';
import { Form } from '../forms/form.tsx';
import { dialogSizes } from '../pages/dialog.tsx';
import classes from './conflict-dialog.module.css';

export interface ShownConflict extends Conflict {
  /** The field's name in the form. */
  name: string;
  /** Shows a value that isn't a plain text. Such versions are only merged by `merge`. */
  show?(value: unknown): ReactNode;
  merge?(theirs: unknown, mine: unknown): unknown;
  /** When the other version was written. */
  changedAt?: string | null;
  /** False if the user only kept an older text. */
  changedHere?: boolean;
}

interface Question {
  title?: string;
  intro?: string;
  /** Whose record it is, where the user may have moved on. */
  subject?: string;
  /**
   * Each `field` may occur only once: it is the React key, it tells `change` which answer to
   * update, and it is the key in the result.
   */
  conflicts: readonly ShownConflict[];
}

/** Shows both versions of each field, and returns the values to keep. Null if the user goes back to the form. */
export const openConflictDialog = (question: Question): Promise<Fields | null> =>
  openUntilAnswered<Fields | null>(
    question.title ?? i18next.t('changedMeanwhile.title', 'Modifié entre-temps'),
    (answer) => <ConflictForm {...question} onDone={answer} onCancel={() => answer(null)} />,
    () => null,
  );

/** The same for a save that no form waits for: the user has to choose. */
export const requireConflictChoice = (question: Question): Promise<Fields> =>
  openUntilAnswered(question.title ?? '', (answer) => <ConflictForm {...question} onDone={answer} />);

/** These dialogs belong to the window, not to the page: a save can outlive the form that began it. */
export function openUntilAnswered<Answer>(
  title: string,
  content: (answer: (value: Answer) => void) => ReactNode,
  dismissed?: () => Answer,
): Promise<Answer> {
  // The user may be working in another window, so this one is asked to come forward. A failure is
  // ignored because the dialog opens here either way.
  if (!document.hasFocus()) makeRequest('show-window', {}).catch(() => {});
  return new Promise((resolve) => {
    // `content` is called before `id` has its value, so it must not answer during that call, only
    // later from an event.
    const id = modals.open({
      title,
      size: dialogSizes.form,
      withCloseButton: false,
      closeOnEscape: dismissed !== undefined,
      closeOnClickOutside: false,
      // Without `dismissed`, closing settles nothing and the caller goes on waiting. That is why
      // Escape is switched off in that case.
      onClose: () => dismissed && resolve(dismissed()),
      children: content((value) => {
        // Resolve first: closing runs `onClose`, which resolves with the dismissed value, and that
        // has no effect only because the promise is already settled.
        resolve(value);
        modals.close(id);
      }),
    });
  });
}

function ConflictForm(props: Question & { onDone(values: Fields): void; onCancel?(): void }) {
  const { t } = useTranslation();
  // Built once, when the form mounts; conflicts passed in later don't change the answers.
  const [answers, setAnswers] = useState(() =>
    props.conflicts.map((conflict) => {
      // A conflict's own `merge` comes first. Plain texts fall back to the text merge, while a
      // field with `show` but no `merge` offers just the two versions. The merge is preselected
      // where there is one, otherwise the user's own version.
      const merge = conflict.merge ?? (conflict.show ? undefined : mergeAsTexts);
      return {
        ...conflict,
        choice: merge ? 'merge' : 'refuse',
        merged: merge?.(conflict.theirs, conflict.mine),
      };
    }),
  );
  // Changing the choice leaves `merged` as it is, so an edited merge is still there when the user
  // comes back to it.
  const change = (field: string, changes: { choice?: string; merged?: unknown }) =>
    setAnswers(answers.map((answer) => (answer.field === field ? { ...answer, ...changes } : answer)));
  const finish = () => {
    const values = answers.map(({ field, choice, theirs, mine, merged }) => [
      field,
      { accept: theirs, refuse: mine }[choice] ?? merged,
    ]);
    props.onDone(Object.fromEntries(values));
  };
  return (
    <Form
      guard={false}
      submit={t('fixedDataConflicts.save', 'Enregistrer')}
      onSubmit={finish}
      onCancel={props.onCancel}
    >
      <div>
        {props.subject && <Text fw={600}>{props.subject}</Text>}
        <Text>
          {props.intro ??
            t(
              'changedMeanwhile.intro',
              'Quelqu’un a enregistré une autre version pendant que vous écriviez. Choisissez ce qui doit rester.',
            )}
        </Text>
      </div>
      {answers.map(({ field, name, choice, theirs, mine, merged, show = textOf, ...conflict }) => {
        // Without a time, the label of the other version goes without the brackets.
        const time = formatConflictTime(conflict.changedAt);
        const keepTheirs = t('fixedDataConflicts.keepTheirs', 'Garder l’autre version');
        // Only an explicit false counts as not changed here; a missing `changedHere` gives the
        // label for the user's own version.
        const keepMine =
          conflict.changedHere === false
            ? t('fixedDataConflicts.restoreBefore', 'Rétablir le texte d’avant')
            : t('fixedDataConflicts.keepMine', 'Garder ma version');
        const merge = t('fixedDataConflicts.merge', 'Fusionner les deux');
        const versions = [
          { value: 'accept', label: time ? `${keepTheirs} (${time})` : keepTheirs, text: show(theirs) },
          { value: 'refuse', label: keepMine, text: show(mine) },
        ];
        // A merge of undefined hides the third choice. For a field with its own `show`, the merge
        // is displayed but can't be edited; a plain text gets a text area, and only while the
        // merge is chosen.
        return (
          <Radio.Group
            key={field}
            label={name}
            value={choice}
            onChange={(choice) => change(field, { choice })}
          >
            <div className={classes.choices}>
              {versions.map(({ text, ...version }) => (
                <Choice key={version.value} {...version} isChosen={choice === version.value}>
                  <VersionText text={text} />
                </Choice>
              ))}
              {merged !== undefined && (
                <Choice value="merge" label={merge} isChosen={choice === 'merge'}>
                  {show !== textOf && <VersionText text={show(merged)} />}
                  {show === textOf && choice === 'merge' && (
                    <Textarea
                      autosize
                      minRows={2}
                      aria-label={merge}
                      value={textOf(merged)}
                      onChange={({ currentTarget }) => change(field, { merged: currentTarget.value })}
                    />
                  )}
                </Choice>
              )}
            </div>
          </Radio.Group>
        );
      })}
    </Form>
  );
}

/**
 * Null and undefined become an empty text instead of the words "null" or "undefined"; 0 stays "0".
 */
const textOf = (value: unknown): string => String(value ?? '');
const mergeAsTexts = (theirs: unknown, mine: unknown) => mergeFixedDataTexts(textOf(theirs), textOf(mine));

/**
 * The chosen radio is marked for the modal's focus trap. It gets undefined rather than false
 * because React would write a `data-` attribute of false into the DOM, where it would still match.
 */
function Choice(props: { value: string; label: string; isChosen: boolean; children: ReactNode }) {
  return (
    <div className={classes.choice}>
      <Radio value={props.value} label={props.label} data-autofocus={props.isChosen || undefined} />
      {props.children}
    </div>
  );
}

export function VersionText({ text }: { text: ReactNode }) {
  const { t } = useTranslation();
  // Only a string can count as empty, including one of nothing but spaces. Other nodes are
  // rendered without looking inside them.
  return typeof text !== 'string' || text.trim() ? (
    <Text component="div" className={classes.text}>
      {text}
    </Text>
  ) : (
    <Text c="dimmed">{t('fixedDataConflicts.empty', '(vide)')}</Text>
  );
}
