/*
 * Lays out the fields of a form in a grid and passes what the user enters up as partial changes to
 * the state. FieldList works out what each visible field needs, such as its problem, note and
 * origin, and draws it through ControlCell. A field that holds a list goes to Items, which draws a
 * nested FieldList for each item, with that item's values as the state and a longer path. A change
 * inside an item is merged into the item, then into the list, until it reaches the top as a change
 * of one field. Problems are matched by the full path, so they come down unchanged.
 */
import { Button, CloseButton, Text } from '@mantine/core';
import { useCallbackRef } from '@mantine/hooks';
import { IconPlus } from '@tabler/icons-react';
import { type ComponentProps, memo, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { emptyState, isActive } from '#shared/documents/forms/field-values.ts';
import { measureText } from '#shared/documents/forms/fields.ts';
import type { Field, FormState, Message, Problem } from '#shared/documents/forms/form-def.ts';
import { type LatestMeasures, unitOf } from '#shared/records/measures.ts';
import { useActs } from './acts.ts';
import { Control } from './control.tsx';
import classes from './form.module.css';

/**
 * Also the props of a nested list, where state and change concern one item while problems, tooLong
 * and takenOver still cover the whole form.
 */
interface Props {
  state: FormState;
  /**
   * Gets only the fields that changed. The receiver merges them into the rest.
   */
  change(changes: FormState): void;
  problems: readonly Problem[];
  /** The fields whose text doesn't fit on the page, by their names in the body. */
  tooLong: readonly string[];
  /** The fields that hold what was dictated, which the user should check. */
  filled?: readonly string[];
  /**
   * The patient's latest values. A field tied to a measure shows its own below the control, with
   * the day it was taken.
   */
  measures?: LatestMeasures;
  /** The fields of a copy that tell something of an earlier day. */
  takenOver?: { day: string; names: readonly string[] };
  /** Inside a list, the path of the item: "medicaments.0.". */
  path?: string;
}

/** Draws a form's fields in a grid. */
export function FieldList({ fields, ...props }: Props & { fields: readonly Field[] }) {
  const { t } = useTranslation();
  const { state, problems, tooLong, filled, measures, takenOver, path = '' } = props;
  // Keeps one function for all renders that calls the latest props.change. A new function at each
  // key would defeat the memo of ControlCell.
  const change = useCallbackRef(props.change);
  const say = ({ text, values = {} }: Message) => t(text.key, text.french, values);
  // Rows and neighbours are reckoned from this list, so a field that is hidden leaves no gap and
  // the next one moves up to it.
  const shown = fields.filter(({ type, shownIf }) => type !== 'hidden' && (!shownIf || shownIf(state)));
  const noteOf = (field: Field) => {
    // A latest measure takes the place of the field's own note, and without either nothing is
    // shown.
    const note = field.note?.(state);
    const latest = field.measure && measures?.[field.measure];
    return latest
      ? t('recordForms.latestMeasure', 'Dernière mesure : {{value}}, le {{day}}', {
          value: `${measureText(measures, field.measure!)} ${unitOf(field.measure!)}`,
          day: printedDay(latest.day),
        })
      : note && say(note);
  };
  // Compared by the full path, so that a field of one item isn't taken for the same field of
  // another.
  const originOf = ({ name }: Field) =>
    takenOver?.names.includes(path + name)
      ? t('recordForms.takenOver', 'Repris du document du {{day}}', { day: printedDay(takenOver.day) })
      : undefined;
  /** The lines below a row. A field that shares its row would be parted from the next one by its own. */
  function below(index: number, lineOf: (field: Field) => string | undefined): string | undefined {
    // The next field completes this row and will show the lines of both. A half field that comes
    // last has no neighbour and shows its own.
    if (shown[index]!.isHalf && shown[index + 1]) return undefined;
    // The row starts after the last earlier field that isn't half. With A full, B half and C not
    // half, C gets index 2, the last such field before it is A at 0, and the row is B and C. For A
    // itself nothing is found, so -1 + 1 gives 0.
    const first = shown.slice(0, index).findLastIndex(({ isHalf }) => !isHalf) + 1;
    // A line that the fields of a row have in common is shown once.
    return [...new Set(shown.slice(first, index + 1).flatMap((field) => lineOf(field) ?? []))].join('\n');
  }
  return (
    <div className={classes.grid}>
      {shown.map((field, index) => {
        // Problems use the field's name, but texts that are too long are reported under the name
        // in the body, which can differ.
        const { name, sentAs = name, type } = field;
        const place = {
          ...{ field, path, followsHalf: !!shown[index - 1]?.isHalf, note: below(index, noteOf) },
          origin: below(index, originOf),
          isOriginOfLast: !!shown[index - 1]?.isHalf && !originOf(shown[index - 1]!),
          isFilled: filled?.includes(name),
        };
        // A list is drawn outside the memoised cell, so it is redrawn with each change of the
        // form. The fields inside it are memoised again by their own FieldList.
        if (field.item) {
          return (
            <Cell key={name} {...place}>
              <Items field={field} {...props} />
            </Cell>
          );
        }
        // Only a problem with a message is shown at its field. One without a message can still be
        // named in the summary below the form.
        const found = problems.find((each) => each.field === path + name && each.message);
        const problem = found?.message;
        // A problem takes precedence, so a field never shows both messages.
        const isTooLong = !problem && tooLong.includes(path + sentAs);
        // The second field whose value this control needs to know. It is passed as a string, so
        // that the memo compares it by its content.
        const other = type === 'diagnosis' ? 'codeDiagnostic' : field.after;
        return (
          <ControlCell
            key={name}
            {...place}
            change={change}
            value={state[name] as string}
            otherValue={other && String(state[other] ?? '')}
            isDisabled={!isActive(field, state)}
            isRequired={!!(field.isRequired || field.requiredIf?.(state))}
            problem={problem && say(problem)}
            isTooLong={isTooLong}
            mayStay={isTooLong || !!found?.mayStay}
          />
        );
      })}
    </div>
  );
}

/**
 * Apart from the field itself these are strings and flags, which the memo compares by value. An
 * object built during the render would make each cell redraw at each key.
 */
interface Place {
  field: Field;
  path: string;
  followsHalf: boolean;
  note: string | undefined;
  origin: string | undefined;
  /** It holds for the last field of the row alone, so it stands below that one. */
  isOriginOfLast: boolean;
  isFilled: boolean | undefined;
}

/** Memoised, so that a key redraws one field and not the hundreds of a long form. */
const ControlCell = memo(function ControlCell(props: Place & ComponentProps<typeof Control>) {
  // Both get the same props, and each uses those that it knows.
  return (
    <Cell {...props}>
      <Control {...props} />
    </Cell>
  );
});

/** A field's place in the grid, with its heading and its note. */
function Cell({
  field,
  path,
  followsHalf,
  note,
  origin,
  isOriginOfLast,
  isFilled,
  children,
}: Place & { children: ReactNode }) {
  const { t } = useTranslation();
  // The heading carries the field's full path, by which the section menu finds it. The element
  // with the control has to follow it directly, because the menu looks for the control there.
  const { name, type, heading } = field;
  return (
    <>
      {heading && <h3 data-section={path + name}>{t(heading.key, heading.french)}</h3>}
      <div
        data-type={type}
        data-half={field.isHalf || followsHalf || undefined}
        data-share={field.share}
        data-ai-filled={isFilled || undefined}
        data-nested={(field.isNested && !followsHalf) || undefined}
      >
        {children}
      </div>
      {origin && (
        <Text
          size="xs"
          c="var(--mantine-color-orange-text)"
          ta={isOriginOfLast ? 'end' : undefined}
          className={classes.note}
        >
          {origin}
        </Text>
      )}
      {note && (
        <Text size="xs" c="dimmed" className={classes.note}>
          {note}
        </Text>
      )}
    </>
  );
}

/**
 * Draws a list field as one fieldset for each item, with buttons to add and remove items. Each
 * change replaces the whole array under the list's name, and the old array is left as it was.
 */
function Items({ field: { name, label, item }, state, change, ...props }: Props & { field: Field }) {
  const { t } = useTranslation();
  // Acts get no add button here, and other lists lose theirs once they hold max items. The only
  // item left can be removed if the list has acts or a max, otherwise it stays.
  const { fields, add, remove, acts, max, inherits = [] } = item!;
  const items = state[name] as FormState[];
  const { isListed } = useActs(acts);
  /** Sets the items, and moves the focus into the one at `index`. */
  function setAndFocus(next: FormState[], index: number) {
    // Looked up before the change, because the button that was pressed can vanish with its item,
    // and the focus with it.
    const form = document.activeElement?.closest('form');
    // Draws the new items at once. Without it, the search below would still see the old ones and
    // miss an item just added.
    flushSync(() => change({ [name]: next }));
    // Finds the first control of the item or, if the list is now empty, the add button, which
    // carries the list's own name.
    form?.querySelector<HTMLElement>(`[data-field^="${name}.${index}."], [data-field="${name}"]`)?.focus();
  }
  function append() {
    // The last item hands on the values of the fields listed in inherits. With an empty list there
    // is nothing to hand on, and the new item gets just its initial values.
    const inherited = Object.entries(items.at(-1) ?? {}).filter(([key]) => inherits.includes(key));
    const added = { ...emptyState(fields, { now: new Date() }), ...Object.fromEntries(inherited) };
    // The former length is the index of the new item: with two items, the third one has index 2.
    setAndFocus([...items, added], items.length);
  }
  return (
    <>
      {max && !items.length && (
        <Text c="dimmed" mb="xs">
          {t(label.key, label.french)}
        </Text>
      )}
      {items.map((values, index) => {
        // Labels count from 1, while paths and data-field count from 0.
        const number = index + 1;
        return (
          <fieldset key={index} className={classes.item}>
            <legend>
              {t(label.key, label.french, { number })}
              {acts && ` — ${values.code}`}
            </legend>
            {acts && isListed(values.code) && (
              <Text mb="sm" pr="lg">
                {values.label as string}
              </Text>
            )}
            <FieldList
              {...props}
              // Only an act that the nomenclature lacks needs a typed label.
              fields={acts && isListed(values.code) ? fields.filter(({ name }) => name !== 'label') : fields}
              path={`${name}.${index}.`}
              state={values}
              change={(changes) => change({ [name]: items.with(index, { ...values, ...changes }) })}
            />
            {(acts || max || items.length > 1) && (
              <CloseButton
                className={classes.remove}
                aria-label={t(remove.key, remove.french, { number })}
                onClick={() => setAndFocus(items.toSpliced(index, 1), Math.max(0, index - 1))}
              />
            )}
          </fieldset>
        );
      })}
      {!acts && items.length < (max ?? Infinity) && (
        <Button data-field={name} variant="default" leftSection={<IconPlus size={16} />} onClick={append}>
          {t(add.key, add.french)}
        </Button>
      )}
    </>
  );
}
