/*
 * Adds a person to the agenda or edits one, in a dialog. The fields live in one `values` state,
 * which starts from the person or from defaults; the online fields join in once the agenda is
 * known to be online. A new person is sent whole through `add`. An edit goes through
 * useRecordEdit, which gets functions to read the record, to write only what changed, and to
 * describe a field with the same names and values that the form shows.
 */
import { NativeSelect, Switch, TextInput } from '@mantine/core';
import { type ChangeEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { useAction } from '../../data/operations.ts';
import { changedFields, useRecordEdit } from '../../ui/edit/use-record-edit.ts';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { describeText } from '../fields/describe-text.ts';
import { useIsAgendaOnline } from './online.ts';
import { OnlinePersonFields, useShownOnlineValues } from './online-person-fields.tsx';

/**
 * The id and the doctor's code aren't editable; an edit adds the id again when it is written.
 */
type Values = Omit<CalendarPerson, 'id' | 'doctorCode'>;

/**
 * Has none of the online fields, so these stay undefined for a new person until they are filled
 * in, apart from the practice that the form proposes.
 */
const empty = {
  name: '',
  role: 1,
  showSchoolHolidays: false,
  isSelectableAsParent: true,
  isSelectableAsChild: false,
} satisfies Values;

/** Most doctors have one practice. */
function onlyPracticeOf(persons: readonly CalendarPerson[]): number | undefined {
  // The Set drops repeated ids: practices 3 and 3 give 3, while 3 and 5 give undefined. A person
  // without a practice counts as a value of its own, so 3 and none give undefined as well, and so
  // does an empty list.
  const [only, ...others] = new Set(persons.map(({ practiceId }) => practiceId));
  return others.length ? undefined : only;
}

/** `others` are the persons so far. */
export function PersonForm(props: {
  person: CalendarPerson | null;
  others: readonly CalendarPerson[];
  onClose(): void;
}) {
  const { person, others, onClose } = props;
  const { t } = useTranslation();
  const isOnline = useIsAgendaOnline();
  // Read once when the form mounts; persons that arrive later don't overwrite what has been typed.
  const [values, setValues] = useState<Values>(
    () => person ?? { ...empty, practiceId: onlyPracticeOf(others) },
  );
  // Merges into the newest state, so changes that follow each other before a render don't undo one
  // another.
  const change = (changes: Partial<Values>) => setValues((before) => ({ ...before, ...changes }));
  const add = useAction('add-agenda-person', {
    done: t('calendarPersonSettings.feedback.personCreated', 'Personne ajoutée · {{total}} au total', {
      total: others.length + 1,
    }),
    onSuccess: onClose,
  });
  // The person as the form was opened. It stays the record to compare with, and decides between
  // editing and adding, even if the prop changes meanwhile.
  const [begun] = useState(person);
  // Keyed by field name, because `describe` looks a field up here. Some of them are also the
  // labels of the inputs below.
  const names: Record<string, string> = {
    name: t('calendarPersonSettings.persons.fields.name', 'Nom'),
    role: t('calendarPersonSettings.persons.fields.role', 'Rôle'),
    showSchoolHolidays: t('calendarPersonSettings.persons.fields.schoolHolidays', 'Vacances scolaires'),
    isSelectableAsParent: t(
      'calendarPersonSettings.persons.fields.parent',
      'Ses rendez-vous peuvent avoir un rendez-vous lié',
    ),
    isSelectableAsChild: t('calendarPersonSettings.persons.fields.child', 'Peut recevoir un rendez-vous lié'),
    practiceId: t('calendarPersonSettings.persons.fields.practice', 'Cabinet'),
    bookingAllowedUntilDate: t(
      'calendarPersonSettings.persons.fields.bookingAllowed',
      'Réservations autorisées jusqu’au',
    ),
    isSearchable: t(
      'calendarPersonSettings.persons.fields.isSearchable',
      'Les patients trouvent cette personne dans l’application',
    ),
    searchReasonId: t('calendarPersonSettings.persons.fields.searchReason', 'Motif proposé'),
    message: t('calendarPersonSettings.persons.fields.message', 'Message pour les patients'),
  };
  // The keys are the stored numbers. As object keys they turn into the strings "1" and "2", which
  // the choice of a role uses as its values.
  const roles = {
    1: t('calendar.role.doctor', 'Médecin'),
    2: t('calendar.role.assistant', 'Assistant'),
  };
  // How a stored value reads, for instance role 2 as the assistant's label. The online fields
  // bring their own functions.
  const shown: Record<string, (value: unknown) => string | undefined> = {
    role: (role) => roles[role as keyof typeof roles],
    ...useShownOnlineValues(isOnline),
  };
  const update = useRecordEdit('update-agenda-person', {
    record: begun,
    // Drops the two fields that Values leaves out, so a record has the same shape as what the form
    // edits.
    read: ({ id: _, doctorCode: __, ...values }: CalendarPerson): Values => values,
    // Sends the changed fields and the id, not the whole person. `begun` can't be null here, since
    // the form calls `update` only when it is set.
    write: (values, start) => ({ ...changedFields(values, start), id: begun!.id }),
    // Takes the general description of the field and replaces how its value is shown if `shown`
    // has a function for it.
    describe: (field) => {
      const text = describeText(field, names);
      return { ...text, show: shown[field] ?? text.show };
    },
  });
  // The order matters: if the update fails, its error skips the notice and the closing, and what
  // was typed stays in the form.
  const saveEdit = async () => {
    await update(values);
    notifySuccess(t('calendarPersonSettings.feedback.personUpdated', 'Personne modifiée'));
    onClose();
  };
  // The props that a switch needs for one of the three yes-or-no fields, to be spread into it.
  const flag = (key: 'showSchoolHolidays' | 'isSelectableAsParent' | 'isSelectableAsChild') => ({
    checked: values[key],
    onChange: (event: ChangeEvent<HTMLInputElement>) =>
      setValues({ ...values, [key]: event.currentTarget.checked }),
  });
  // Any role other than "2" is taken as 1, which keeps the value within the two known roles. The
  // online fields are missing until the registration is answered and may therefore appear shortly
  // after the dialog opens.
  return (
    <Dialog
      size="form"
      title={
        person
          ? t('calendarPersonSettings.persons.editTitle', 'Modifier la personne')
          : t('calendarPersonSettings.persons.add', 'Ajouter une personne')
      }
      onClose={onClose}
    >
      <Form
        submit={t('ui.save', 'Enregistrer')}
        onSubmit={() => (begun ? saveEdit() : add.mutateAsync(values))}
        onCancel={onClose}
      >
        <FormRow spans={[8, 4]}>
          <TextInput
            data-autofocus
            required
            name="name"
            maxLength={200}
            autoComplete="off"
            label={names.name}
            placeholder={t(
              'calendarPersonSettings.persons.fields.namePlaceholder',
              'Tel qu’il s’affiche dans l’agenda',
            )}
            value={values.name}
            onChange={(event) => setValues({ ...values, name: event.currentTarget.value })}
          />
          <NativeSelect
            required
            label={names.role}
            data={Object.entries(roles).map(([value, label]) => ({ value, label }))}
            value={String(values.role)}
            onChange={(event) => setValues({ ...values, role: event.currentTarget.value === '2' ? 2 : 1 })}
          />
        </FormRow>
        {isOnline && <OnlinePersonFields values={values} onChange={change} />}
        <Switch
          label={names.showSchoolHolidays}
          description={t(
            'calendarPersonSettings.persons.fields.schoolHolidaysDescription',
            'Les signaler dans l’agenda de cette personne',
          )}
          {...flag('showSchoolHolidays')}
        />
        <Switch label={names.isSelectableAsParent} {...flag('isSelectableAsParent')} />
        <Switch label={names.isSelectableAsChild} {...flag('isSelectableAsChild')} />
      </Form>
    </Dialog>
  );
}
