import { useTranslation } from 'react-i18next';
import { meantEnd } from '#shared/agenda/grid/off-hours.ts';
import { mondayOf } from '#shared/agenda/grid/periods.ts';
import { dayOf, type Times, timeOf } from '#shared/agenda/grid/wall-clock.ts';
import { localDay } from '#shared/dates.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { TimeField } from '../../ui/forms/time-field.tsx';

interface Props {
  value: Times;
  /** What a typed time of the start stands for, if not for itself. */
  meantStart?(time: string, typed: string): string;
  onStartChange(startAt: string): void;
  onEndChange(endAt: string): void;
  /** Calls `onEndChange` also if the end's present day is typed again. */
  tellsSameEnd?: boolean;
}

export const isReversed = ({ startAt, endAt }: Times): boolean => Date.parse(endAt) <= Date.parse(startAt);

/** A start and an end, each a day and a time. None of the four can be cleared. */
export function PeriodFields(props: Props) {
  const { value, meantStart = (time) => time, onStartChange, onEndChange, tellsSameEnd } = props;
  const { t } = useTranslation();
  const { startAt, endAt } = value;
  const at = (day: string, time: string) => new Date(`${day}T${time}`).toISOString();
  const error = isReversed(value);
  return (
    <FormRow spans={[4, 2, 4, 2]}>
      <DateField
        means="next"
        name="startDay"
        label={t('calendar.editor.startLabel', 'Début')}
        // "4" or "4/1" is the next such day. Only what lies in the past already is counted from there.
        after={dayOf(startAt) < localDay() ? mondayOf(dayOf(startAt)) : localDay()}
        value={dayOf(startAt)}
        error={error && t('calendar.validation.startBeforeEnd', 'Doit précéder la fin')}
        onChange={(day) => day && onStartChange(at(day, timeOf(startAt)))}
      />
      <TimeField
        name="startTime"
        label={t('calendar.editor.timeLabel', 'Heure')}
        aria-label={t('calendarPersonSettings.workingHours.startTime', 'Heure de début')}
        value={timeOf(startAt)}
        error={error}
        onChange={(time, typed) => onStartChange(at(dayOf(startAt), meantStart(time, typed)))}
      />
      <DateField
        means="next"
        name="endDay"
        label={t('calendar.editor.endLabel', 'Fin')}
        after={dayOf(startAt)}
        tellsSameDay={tellsSameEnd}
        value={dayOf(endAt)}
        error={error && t('calendar.validation.endAfterStart', 'Doit suivre le début')}
        onChange={(day) => day && onEndChange(at(day, timeOf(endAt)))}
      />
      <TimeField
        name="endTime"
        label={t('calendar.editor.timeLabel', 'Heure')}
        aria-label={t('calendarPersonSettings.workingHours.endTime', 'Heure de fin')}
        value={timeOf(endAt)}
        error={error}
        onChange={(time, typed) => {
          const isSameDay = dayOf(startAt) === dayOf(endAt);
          onEndChange(at(dayOf(endAt), isSameDay ? meantEnd(time, typed, timeOf(startAt)) : time));
        }}
      />
    </FormRow>
  );
}
