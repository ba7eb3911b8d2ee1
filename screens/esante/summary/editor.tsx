/*
 * Edits the adult patient summary as a form built from `summarySections`, so fields are added
 * there and not here. The dialog waits for patient, doctor and stored summary, and `SummaryEditor`
 * then holds the whole form as one flat object. Sections, lines and inputs keep no values of their
 * own: each reports its changes as a partial form, which `change` merges. Saving sends the
 * complete form together with the patient's id.
 */
import { ActionIcon, Button, Group, Select, TextInput, Title } from '@mantine/core';
import { IconEraser, IconPlus, IconTrash } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { fullName } from '#shared/documents/people.ts';
import {
  newSummaryForm,
  type SummaryCards,
  type SummaryField,
  type SummaryForm,
  type SummarySection,
  summarySections,
} from '#shared/esante/summary/fields.ts';
import { asArray, asObject } from '#shared/json.ts';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';
import { useEdit } from '../../ui/edit/use-edit.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { useDescription } from './description.ts';

/** The patient summary as a form. What the doctor's and the patient's cards say isn't asked again. */
export function AdultPatientSummaryEditor({ patientId, onClose }: { patientId: number; onClose(): void }) {
  const { t } = useTranslation();
  const patient = useAnswer('get-patient', { id: patientId });
  const doctor = useAnswer('get-doctor', {});
  const stored = useAnswer('get-adult-patient-summary', { patientId });
  const name = patient.data ? fullName(patient.data) : '';
  // Null is an answer too: no summary is stored yet, and the form opens empty. Only null is turned
  // into {}, so data that haven't arrived stay undefined and aren't taken for an empty summary.
  return (
    <Dialog
      size="wide"
      title={t('adultPatientSummary.editorTitle', 'Résumé patient adulte : {{name}}', { name })}
      onClose={onClose}
    >
      <Answered by={patient}>
        {(card) => (
          <Answered by={doctor}>
            {(doctor) => (
              <Answered by={{ ...stored, data: stored.data === null ? {} : stored.data }}>
                {(form) => (
                  <SummaryEditor
                    patientId={patientId}
                    cards={{ patient: card, doctor } as unknown as SummaryCards}
                    stored={form}
                    onClose={onClose}
                  />
                )}
              </Answered>
            )}
          </Answered>
        )}
      </Answered>
    </Dialog>
  );
}

interface EditorProps {
  patientId: number;
  cards: SummaryCards;
  stored: NonNullable<AnswerOf<'get-adult-patient-summary'>>;
  onClose(): void;
}

function SummaryEditor({ patientId, cards, stored, onClose }: EditorProps) {
  const { t } = useTranslation();
  // The stored values come last and win over the defaults, which fill only the keys that are
  // missing. This runs once, so an answer that arrives later doesn't overwrite what is being
  // typed.
  const [form, setForm] = useState<SummaryForm>(() => ({ ...newSummaryForm(), ...stored }));
  // `stored` is given as the state this edit began with, and `useDescription` puts names to fields
  // that somebody else has changed since.
  const save = useAction('save-adult-patient-summary', {
    mutationFn: useEdit('save-adult-patient-summary', {
      loaded: { data: stored },
      describe: useDescription(),
    }),
    onSuccess: onClose,
  });
  // Merges into the latest form and not into that of the render, so two changes in quick
  // succession both survive.
  const change = (changes: SummaryForm) =>
    setForm((before) => {
      // The rule below runs on every change, whichever field it came from. Going from '7' to '3'
      // empties `otherSpecify`, and going back to '7' doesn't restore it. The comparison is with a
      // text, which is what the select hands over.
      const next = { ...before, ...changes };
      // Only another depositary is named.
      return next.patientSummaryDepositary === '7' ? next : { ...next, otherSpecify: '' };
    });
  return (
    <Form
      submit={t('ui.save', 'Enregistrer')}
      onSubmit={() => save.mutateAsync({ patientId, data: form })}
      onCancel={onClose}
    >
      {summarySections.map((section) => (
        <Section key={section.title.key} {...{ section, form, cards }} onChange={change} />
      ))}
    </Form>
  );
}

interface SectionProps {
  section: SummarySection;
  form: SummaryForm;
  cards: SummaryCards;
  onChange(changes: SummaryForm): void;
}

function Section({ section: { title, rows, extra }, form, cards, onChange }: SectionProps) {
  const { t } = useTranslation();
  // Leaves out fields that are filled from the cards and those whose condition doesn't hold for
  // the present form, then rows with nothing left. It is worked out on each render, so an answer
  // in one section can show or hide fields in another. A hidden field keeps its value in the form.
  const asked = rows
    .map(({ label, fields }) => ({
      label,
      fields: fields.filter(({ from, shownIf }) => !from && (!shownIf || shownIf(form, cards))),
    }))
    .filter(({ fields }) => fields.length > 0);
  if (!asked.length) return null;
  // The added lines are stored as a list of objects under one key of the form, apart from the
  // fixed rows, which have a key for each field.
  const extras = extra ? asArray(form[extra.name]).map(asObject) : [];
  // True when the fixed rows bear no labels and more lines can be added, so that both look like
  // one list. The fixed rows can then be emptied but not removed, because their fields are part of
  // the form.
  const isList = extra !== undefined && !rows.some(({ label }) => label);
  // Clearing sets all fields of the row in a single change. It relies on each of them having a
  // `name`; a box known only by its `choice` would be written under the key "undefined".
  return (
    <section>
      <Title order={3} size="h5" mb="xs">
        {t(title.key, title.french)}
      </Title>
      {asked.map(({ label, fields }) => (
        <Line
          key={fields[0]!.id}
          clear={
            isList ? () => onChange(Object.fromEntries(fields.map(({ name }) => [name!, '']))) : undefined
          }
        >
          {inputsOf(fields).map((input) => (
            <Input
              key={input.fields[0]!.id}
              group={label && t(label.key, label.french)}
              {...{ input, form, onChange }}
            />
          ))}
        </Line>
      ))}
      {extra &&
        extras.map((line, index) => {
          const keep = (lines: object[]) => onChange({ [extra.name]: lines });
          return (
            <Line key={index} remove={() => keep(extras.filter((_, other) => other !== index))}>
              {extra.fields.map(({ name, label, isDate }) => (
                <Value
                  key={name}
                  label={t(label.key, label.french)}
                  isDate={isDate}
                  value={line[name]}
                  onChange={(value) =>
                    keep(extras.map((each, at) => (at === index ? { ...each, [name]: value } : each)))
                  }
                />
              ))}
            </Line>
          );
        })}
      {extra && (
        <Button
          mt="xs"
          size="xs"
          variant="subtle"
          leftSection={<IconPlus size={14} />}
          onClick={() => onChange({ [extra.name]: [...extras, {}] })}
        >
          {t('adultPatientSummary.addLine', 'Ajouter une ligne')}
        </Button>
      )}
    </section>
  );
}

function Line(props: { clear?(): void; remove?(): void; children: React.ReactNode }) {
  const { t } = useTranslation();
  const { clear, remove, children } = props;
  // `clear` goes before `remove`, and label and icon follow the same choice. With neither there is
  // no button, as in ordinary sections.
  const action = clear ?? remove;
  const label = clear
    ? t('adultPatientSummary.clearLine', 'Vider la ligne')
    : t('adultPatientSummary.removeLine', 'Retirer la ligne');
  return (
    <Group gap="xs" align="end" wrap="nowrap" mb="xs">
      <div style={{ flex: 1 }}>
        <FormRow>{children}</FormRow>
      </div>
      {action && (
        <ActionIcon size="input-sm" variant="subtle" aria-label={label} title={label} onClick={action}>
          {clear ? <IconEraser size={16} /> : <IconTrash size={16} />}
        </ActionIcon>
      )}
    </Group>
  );
}

/** The boxes of a choice are one input. */
function inputsOf(fields: readonly SummaryField[]): { name: string; fields: SummaryField[] }[] {
  // A map keeps the order of insertion, so an input stands where its first field stood, even if
  // other fields lie between its boxes.
  const inputs = new Map<string, SummaryField[]>();
  for (const field of fields) {
    // Every field must have a `name` or a `choice`. Three boxes with the same `choice` end up in
    // one entry with three fields, while a text field gets an entry of its own.
    const name = field.name ?? field.choice!;
    inputs.set(name, [...(inputs.get(name) ?? []), field]);
  }
  return [...inputs].map(([name, fields]) => ({ name, fields }));
}

interface InputProps {
  input: { name: string; fields: SummaryField[] };
  group?: string;
  form: SummaryForm;
  onChange(changes: SummaryForm): void;
}

function Input({ input: { name, fields }, group, form, onChange }: InputProps) {
  const { t } = useTranslation();
  // The first field decides for the whole input. The cast holds because `inputsOf` makes no entry
  // without a field.
  const [{ label, choice, isDate }] = fields as [SummaryField];
  const words = t(label.key, label.french);
  // A field in a labelled row bears both texts: group "Contact" and field "Nom" give "Contact :
  // nom".
  if (!choice)
    return (
      <Value
        label={group ? `${group} : ${words.toLowerCase()}` : words}
        isDate={isDate}
        value={form[name]}
        onChange={(value) => onChange({ [name]: value })}
      />
    );
  // The ids of the boxes are the values, turned into texts because the select compares texts. A
  // stored 2 therefore selects the box with id 2. Clearing gives null, which is stored as '' like
  // any other empty field.
  return (
    <Select
      clearable
      label={group ?? words}
      data={fields.map(({ id, label }) => ({ value: String(id), label: t(label.key, label.french) }))}
      value={form[name] ? String(form[name]) : null}
      onChange={(value) => onChange({ [name]: value ?? '' })}
    />
  );
}

interface ValueProps {
  label: string;
  isDate?: boolean;
  value: unknown;
  onChange(value: string): void;
}

function Value({ label, isDate, value, onChange }: ValueProps) {
  // Anything but a text, such as the missing value of a line just added, is shown as empty, which
  // keeps the input controlled from the start.
  const text = typeof value === 'string' ? value : '';
  // Only the start has to look like a day: "2021-03-04T10:00" gives "2021-03-04", while "mars
  // 2021" gives null.
  const day = /^\d{4}-\d{2}-\d{2}/.exec(text)?.[0] ?? null;
  // A date that was typed in words elsewhere stays a text.
  if (isDate && (day || !text))
    return (
      <DateField means="lifetime" label={label} value={day} onChange={(chosen) => onChange(chosen ?? '')} />
    );
  // Also reached by a date field that holds words. Once its text is emptied, the test above lets
  // the date field take over.
  return <TextInput label={label} value={text} onChange={(event) => onChange(event.currentTarget.value)} />;
}
