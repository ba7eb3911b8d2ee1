/*
 * Shows one person's exceptions to the working hours and lets them be added, changed and deleted.
 * HoursExceptions loads the rows and hands ScheduleSection the functions that draw its overview,
 * its cells and its form. The form's state is an ExceptionPeriod, what was proposed and what was
 * typed, not finished times: timesOf derives the times at each render, and changeTimes records an
 * edit. Whether an exception was handed in decides between updating and adding, and the form
 * closes when the action succeeds.
 */
import { Badge, Group, NativeSelect, Stack, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { dayOf, timeOf } from '#shared/agenda/grid/wall-clock.ts';
import type { CalendarPerson, WorkingHoursException } from '#shared/agenda/persons.ts';
import { printedDay } from '#shared/dates.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { text } from '../../data/text.ts';
import { Form } from '../../ui/forms/form.tsx';
import { isReversed, PeriodFields } from '../fields/period-fields.tsx';
import { changeTimes, newPeriod, storedPeriod, timesOf } from './exception-period.ts';
import { ScheduleSection } from './schedule-section.tsx';

type Status = WorkingHoursException['status'];

/**
 * The keys are the status values that are sent, and their order is the order of the choices in the
 * form. The labels are translated where they are shown, since `t` exists only inside a component.
 */
const statuses = {
  unavailable: {
    colour: 'red',
    label: text('calendarPersonSettings.exceptions.badges.unavailable', 'Indisponible'),
  },
  available: {
    colour: 'green',
    label: text('calendarPersonSettings.exceptions.badges.available', 'Disponible'),
  },
};

const momentText = (instant: string) => `${printedDay(dayOf(instant))} ${timeOf(instant)}`;

/** A person's leaves and extra duties, the latest first. */
export function HoursExceptions({ person: { id: person, name } }: { person: CalendarPerson }) {
  const { t } = useTranslation();
  const exceptions = useAnswer('agenda-hours-exceptions', { person });
  const remove = useAction('delete-hours-exception', {
    done: t('calendarPersonSettings.exceptions.deleted', 'Exception supprimée'),
  });
  const badge = (status: Status) => {
    const { colour, label } = statuses[status];
    return <Badge color={colour}>{t(label.key, label.french)}</Badge>;
  };
  // toReversed makes a copy, so the order of the answer's own array stays as it is. Without data
  // the rows stay undefined, which differs from an empty list of exceptions.
  return (
    <ScheduleSection<WorkingHoursException>
      rows={{ ...exceptions, data: exceptions.data?.toReversed() }}
      texts={{
        title: t('calendarPersonSettings.exceptions.title', 'Exceptions (congés, permanences)'),
        dialog: `${t('calendarPersonSettings.exceptionsModal.title', 'Gestion des exceptions')} — ${name}`,
        empty: t('calendarPersonSettings.exceptions.empty', 'Aucune exception définie'),
        addTitle: t('calendarPersonSettings.exceptions.addTitle', 'Ajouter une exception'),
        editTitle: t('calendarPersonSettings.exceptions.editTitle', 'Modifier l’exception'),
      }}
      firstColumn={t('calendar.editor.statusLabel', 'Statut')}
      overview={(rows) => (
        <Stack gap="xs">
          {rows.map(({ id, status, startAt, endAt }) => (
            <Group key={id} gap="xs">
              {badge(status)}
              <Text size="xs">
                {momentText(startAt)} – {dayOf(endAt) === dayOf(startAt) ? timeOf(endAt) : momentText(endAt)}
              </Text>
            </Group>
          ))}
        </Stack>
      )}
      cells={({ status, startAt, endAt }) => [badge(status), momentText(startAt), momentText(endAt)]}
      form={(exception, close) => <ExceptionForm person={person} exception={exception} onClose={close} />}
      onDelete={({ id }) => remove.mutate({ person, id })}
    />
  );
}

function ExceptionForm(props: { person: number; exception: WorkingHoursException | null; onClose(): void }) {
  const { person, exception, onClose } = props;
  const { t } = useTranslation();
  // The function runs only when the form mounts, so the hour proposed for a new exception stays
  // put however long the form is open.
  const [period, setPeriod] = useState(() => (exception ? storedPeriod(exception) : newPeriod()));
  // Derived anew, so a change of status can change the times too. Proposed 10:00 to 18:00 with
  // only the start's day moved to the next one, a leave becomes 00:00 to 23:59 of that day, while
  // extra hours stay 10:00 to 18:00.
  const values = { status: period.status, ...timesOf(period) };
  const add = useAction('add-hours-exception', {
    done: t('calendarPersonSettings.exceptions.added', 'Exception ajoutée'),
    onSuccess: onClose,
  });
  const update = useAction('update-hours-exception', {
    done: t('calendarPersonSettings.exceptions.updated', 'Exception modifiée'),
    onSuccess: onClose,
  });
  // Returns the action's promise to the Form. The derived times are sent, not the parts that were
  // typed.
  const submit = () =>
    exception
      ? update.mutateAsync({ ...values, person, id: exception.id })
      : add.mutateAsync({ ...values, person });
  // A reversed period makes onSubmit return false before any request is made, and the form stays
  // open.
  return (
    <Form
      submit={t('ui.save', 'Enregistrer')}
      onSubmit={() => !isReversed(values) && submit()}
      onCancel={onClose}
    >
      <NativeSelect
        data-autofocus
        label={t('calendar.editor.statusLabel', 'Statut')}
        data={Object.entries(statuses).map(([value, { label }]) => ({
          value,
          label: t(label.key, label.french),
        }))}
        value={values.status}
        onChange={(event) => setPeriod({ ...period, status: event.currentTarget.value as Status })}
      />
      <PeriodFields
        value={values}
        onStartChange={(startAt) => setPeriod(changeTimes(period, { startAt }))}
        onEndChange={(endAt) => setPeriod(changeTimes(period, { endAt }))}
        tellsSameEnd
      />
    </Form>
  );
}
