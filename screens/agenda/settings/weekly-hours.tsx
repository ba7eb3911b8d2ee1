/*
 * Shows a person's working hours as a chart of the week and gives ScheduleSection what it needs to
 * list, add, change and delete them. The chart measures all ranges on one scale, taken from the
 * week itself, so the days can be compared. One form serves new and existing ranges: a new one is
 * sent once for each chosen day, one after another, while an existing one has a single day. The
 * form keeps times as text; only the chart turns them into minutes.
 */
import { Badge, Chip, Group, Input, Text } from '@mantine/core';
import { Fragment, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { minuteOfTime } from '#shared/agenda/grid/wall-clock.ts';
import type { CalendarPerson, WorkingHours } from '#shared/agenda/persons.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { useAction, useAnswer, useRequest } from '../../data/operations.ts';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { TimeField } from '../../ui/forms/time-field.tsx';
import { weekdayText } from '../day-texts.ts';
import { ScheduleSection } from './schedule-section.tsx';
import classes from './settings.module.css';

/**
 * The same numbers as a range's dayOfWeek, in the order in which they are drawn.
 */
const weekdays = [1, 2, 3, 4, 5, 6, 7];
/**
 * Cuts a time to hours and minutes: '08:00:00' becomes '08:00', and '08:00' stays as it is.
 */
const short = (time: string) => time.slice(0, 5);

/**
 * From here on `person` is the id, which is what the requests expect under that name.
 */
export function WeeklyHours({ person: { id: person, name } }: { person: CalendarPerson }) {
  const { t } = useTranslation();
  const hours = useAnswer('agenda-working-hours', { person });
  const remove = useAction('delete-working-hours', {
    done: t('calendarPersonSettings.workingHours.deleted', 'Horaire supprimé'),
  });
  return (
    <ScheduleSection<WorkingHours>
      rows={hours}
      texts={{
        title: t('calendarPersonSettings.workingHours.title', 'Horaires de travail'),
        dialog: `${t('calendarPersonSettings.workingHoursModal.title', 'Gestion des horaires')} — ${name}`,
        empty: t('calendarPersonSettings.workingHours.empty', 'Aucun horaire défini'),
        addTitle: t('calendarPersonSettings.workingHours.addTitle', 'Ajouter un horaire'),
        editTitle: t('calendarPersonSettings.workingHours.editTitle', 'Modifier l’horaire'),
      }}
      firstColumn={t('calendarPersonSettings.workingHours.day', 'Jour')}
      overview={(week) => <Timetable week={week} />}
      cells={({ dayOfWeek, startTime, endTime }) => [
        <Badge key="day">{weekdayText(dayOfWeek, 'long')}</Badge>,
        short(startTime),
        short(endTime),
      ]}
      form={(range, close) => <RangeForm person={person} range={range} onClose={close} />}
      onDelete={({ id }) => remove.mutate({ person, id })}
    />
  );
}

/** One bar per weekday, from the week's earliest start to its latest end. */
function Timetable({ week }: { week: readonly WorkingHours[] }) {
  // For 08:00–12:00 and 09:00–18:00, `first` is 480 and `span` 600, so the second bar starts at
  // 10% and is 90% wide. The week must have a range, as the minimum of nothing is Infinity.
  const first = Math.min(...week.map(({ startTime }) => minuteOfTime(startTime)));
  // At least an hour, so that the division has no zero and a lone 08:00–08:30 fills half of the
  // bar, not all of it.
  const span = Math.max(60, ...week.map(({ endTime }) => minuteOfTime(endTime) - first));
  const percent = (minutes: number) => `${(minutes / span) * 100}%`;
  return (
    <div className={classes.week}>
      {weekdays.map((day) => (
        <Fragment key={day}>
          <Text size="xs">{weekdayText(day, 'short')}</Text>
          <div className={classes.day}>
            {week
              .filter(({ dayOfWeek }) => dayOfWeek === day)
              .map(({ id, startTime, endTime }) => {
                const times = `${short(startTime)}–${short(endTime)}`;
                const left = percent(minuteOfTime(startTime) - first);
                const width = percent(minuteOfTime(endTime) - minuteOfTime(startTime));
                return (
                  <div key={id} className={classes.range} style={{ left, width }} title={times}>
                    {times}
                  </div>
                );
              })}
          </div>
        </Fragment>
      ))}
    </div>
  );
}

interface FormProps {
  person: number;
  range: WorkingHours | null;
  onClose(): void;
}

/** A new range can be given to several days at once. */
function RangeForm({ person, range, onClose }: FormProps) {
  const { t } = useTranslation();
  const [days, setDays] = useState([range?.dayOfWeek ?? 1]);
  // Whether a day has been clicked; until then a new range's Monday is only a proposal.
  const [isChosen, setIsChosen] = useState(false);
  const [startTime, setStart] = useState(short(range?.startTime ?? '08:00'));
  const [endTime, setEnd] = useState(short(range?.endTime ?? '18:00'));
  const request = useRequest();
  // Has no notice of its own, since `submit` gives a single one for all the days.
  const add = useAction('add-working-hours', {
    onStored: ({ id }, stored) => request('update-working-hours', { ...stored, id }),
  });
  // Can close the form itself, because a change is one request; adding has to wait for the last
  // day.
  const update = useAction('update-working-hours', {
    done: t('calendarPersonSettings.workingHours.updated', 'Horaire modifié'),
    onSuccess: onClose,
  });
  // Comparing text gives the order of time as long as both are padded to HH:MM, which `short` sees
  // to for the initial values. Equal times count as reversed, so a range is never empty and can't
  // run past midnight.
  const isReversed = endTime <= startTime;
  const submit = async () => {
    // `days` holds exactly one day for an existing range, since `toggle` then replaces it.
    if (range) return update.mutateAsync({ person, id: range.id, dayOfWeek: days[0]!, startTime, endTime });
    // Runs over the days as they were when sent, whatever setDays does meanwhile. If [1, 2, 3]
    // fails at 2, day 1 is stored and [2, 3] stays chosen for another try.
    for (const dayOfWeek of days) {
      await add.mutateAsync({ person, dayOfWeek, startTime, endTime });
      // If the next one fails, only what is missing stays chosen.
      setDays((left) => left.filter((day) => day !== dayOfWeek));
    }
    // Reached only when all days are stored; a failure above skips the notice and leaves the form
    // open.
    notifySuccess(t('calendarPersonSettings.workingHours.added', 'Horaire ajouté'));
    onClose();
  };
  // For a new range, clicking 3 gives [3], then 5 gives [3, 5], and 3 again gives [5]. Taking away
  // the last one leaves an empty list, with which the form isn't complete.
  const toggle = (day: number) => {
    // The first day that is chosen replaces the proposed one.
    if (range || !isChosen) setDays([day]);
    else setDays(days.includes(day) ? days.filter((each) => each !== day) : [...days, day]);
    setIsChosen(true);
  };
  // While the times are reversed, submitting sends nothing and the end field shows why.
  return (
    <Form
      submit={t('ui.save', 'Enregistrer')}
      isComplete={days.length > 0}
      onSubmit={() => !isReversed && submit()}
      onCancel={onClose}
    >
      <Input.Wrapper labelElement="div" label={t('calendarPersonSettings.workingHours.day', 'Jour')}>
        <Group gap="xs">
          {weekdays.map((day) => (
            <Chip
              key={day}
              data-autofocus={days[0] === day || undefined}
              type={range ? 'radio' : 'checkbox'}
              name="day"
              value={day}
              checked={days.includes(day)}
              onChange={() => toggle(day)}
            >
              {weekdayText(day, 'short')}
            </Chip>
          ))}
        </Group>
      </Input.Wrapper>
      <FormRow>
        <TimeField
          name="startTime"
          label={t('calendarPersonSettings.workingHours.startTime', 'Heure de début')}
          value={startTime}
          onChange={setStart}
        />
        <TimeField
          name="endTime"
          label={t('calendarPersonSettings.workingHours.endTime', 'Heure de fin')}
          error={isReversed && t('calendar.validation.endAfterStart', 'Doit suivre le début')}
          value={endTime}
          onChange={setEnd}
        />
      </FormRow>
    </Form>
  );
}
