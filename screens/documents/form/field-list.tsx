import { Button, Checkbox, CloseButton, Group, Radio, Text, Textarea, TextInput } from '@mantine/core';
import { IconPlus } from '@tabler/icons-react';
import { Fragment, type MouseEvent } from 'react';
import { flushSync } from 'react-dom';
import { useTranslation } from 'react-i18next';
import type { Field, FormState, Message, Problem } from '#shared/documents/forms/form-def.ts';
import { emptyState, isActive } from '#shared/documents/forms/form-state.ts';
import { DateField } from '../../ui/date-field.tsx';
import { DiagnosisField } from '../diagnosis/diagnosis-field.tsx';
import classes from './form.module.css';

interface Props {
  state: FormState;
  change(changes: FormState): void;
  problems: readonly Problem[];
  /** The fields whose text doesn't fit on the page, by their names in the body. */
  tooLong: readonly string[];
  /** Inside a list, the path of the item: "medicaments.0.". */
  path?: string;
}

/** Draws a form's fields in a grid of two columns. */
export function FieldList({ fields, ...props }: Props & { fields: readonly Field[] }) {
  const { t } = useTranslation();
  const shown = fields.filter(({ type, shownIf }) => type !== 'hidden' && (!shownIf || shownIf(props.state)));
  return (
    <div className={classes.grid}>
      {shown.map((field, index) => {
        const note = field.note?.(props.state);
        return (
          <Fragment key={field.name}>
            {field.heading && <h3>{t(field.heading.key, field.heading.french)}</h3>}
            <div
              data-type={field.type}
              data-half={field.isHalf || shown[index - 1]?.isHalf || undefined}
              data-nested={(field.isNested && !shown[index - 1]?.isHalf) || undefined}
            >
              <Control field={field} {...props} />
            </div>
            {note && (
              <Text size="xs" c="dimmed" className={classes.note}>
                {t(note.text.key, note.text.french, note.values ?? {})}
              </Text>
            )}
          </Fragment>
        );
      })}
    </div>
  );
}

function Control({ field, ...props }: Props & { field: Field }) {
  const { t } = useTranslation();
  const { state, change, problems, tooLong, path = '' } = props;
  const { name, sentAs = name, type, placeholder } = field;
  if (type === 'list') return <Items field={field} {...props} />;

  const say = ({ text, values = {} }: Message) => t(text.key, text.french, values);
  const problem = problems.find((each) => each.field === path + name && each.message)?.message;
  const isTooLong = !problem && tooLong.includes(path + sentAs);
  const value = String(state[name]);
  const set = (next: string | boolean) => change({ [name]: next });
  const common = {
    label: say({ text: field.label }),
    disabled: !isActive(field, state),
    'data-field': path + name,
  };
  const input = {
    ...common,
    required: field.isRequired && !common.disabled,
    error: problem ? say(problem) : isTooLong && t('recordForms.tooLong', 'Trop long pour la page'),
    'data-too-long': isTooLong || undefined,
  };
  switch (type) {
    case 'flag':
      return (
        <Checkbox
          {...common}
          checked={state[name] === true}
          onChange={(event) => set(event.currentTarget.checked)}
        />
      );
    case 'issued':
    case 'day':
      return (
        <DateField
          {...input}
          data-issued={type === 'issued' || undefined}
          past={field.past}
          after={field.after && String(state[field.after])}
          value={value || null}
          onChange={(day) => set(day ?? '')}
        />
      );
    case 'choice':
      return (
        <Radio.Group label={input.label} required={input.required} value={value} onChange={set}>
          <Group gap="xs" mt={4} style={{ columnGap: 'var(--mantine-spacing-lg)' }}>
            {field.options?.map((option) => (
              <Radio
                key={option.value}
                value={option.value}
                label={say({ text: option.label })}
                data-field={common['data-field']}
              />
            ))}
          </Group>
        </Radio.Group>
      );
    case 'diagnosis':
      return (
        <DiagnosisField
          {...input}
          value={{ icd10: value, diagnosisCode: String(state.codeDiagnostic) }}
          onChange={({ icd10, diagnosisCode }) => change({ [name]: icd10, codeDiagnostic: diagnosisCode })}
        />
      );
    case 'area':
      return (
        <Textarea
          {...input}
          autosize
          minRows={2}
          maxRows={6}
          maxLength={10_000}
          value={value}
          onChange={(event) => set(event.currentTarget.value)}
        />
      );
    default:
      return (
        <TextInput
          {...input}
          autoComplete="off"
          placeholder={placeholder}
          maxLength={1000}
          value={value}
          onChange={(event) => set(event.currentTarget.value)}
        />
      );
  }
}

function Items({ field: { name, label, item }, state, change, ...props }: Props & { field: Field }) {
  const { t } = useTranslation();
  const { fields, add, remove } = item!;
  const items = state[name] as FormState[];
  /** Sets the items, and moves the focus into the one at `index`. */
  function setAndFocus(
    { currentTarget: { form } }: MouseEvent<HTMLButtonElement>,
    next: FormState[],
    index: number,
  ) {
    flushSync(() => change({ [name]: next }));
    form?.querySelector<HTMLElement>(`[data-field^="${name}.${index}."]`)?.focus();
  }
  return (
    <>
      {items.map((values, index) => {
        const number = index + 1;
        return (
          <fieldset key={index} className={classes.item}>
            <legend>{t(label.key, label.french, { number })}</legend>
            <FieldList
              {...props}
              fields={fields}
              path={`${name}.${index}.`}
              state={values}
              change={(changes) => change({ [name]: items.with(index, { ...values, ...changes }) })}
            />
            {items.length > 1 && (
              <CloseButton
                className={classes.remove}
                aria-label={t(remove.key, remove.french, { number })}
                onClick={(event) => setAndFocus(event, items.toSpliced(index, 1), Math.max(0, index - 1))}
              />
            )}
          </fieldset>
        );
      })}
      <Button
        variant="default"
        leftSection={<IconPlus size={16} />}
        onClick={(event) =>
          setAndFocus(event, [...items, emptyState(fields, { now: new Date() })], items.length)
        }
      >
        {t(add.key, add.french)}
      </Button>
    </>
  );
}
