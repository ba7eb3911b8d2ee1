/*
 * Draws the fields of the agenda editor for an appointment or a note and keeps no draft itself:
 * `values` comes in from the caller, and each change goes back up as a complete new set. The
 * appointment type decides which fields appear and, for appointments, which of two reason lists is
 * offered. Stored reasons and statuses stay selectable even if they would not be offered for a new
 * entry. Below the times, a summary compares the slot with the working hours and with the day's
 * other entries; it warns but blocks nothing.
 */
import { Text, Textarea } from '@mantine/core';
import { type ComponentProps, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import type { Appointment, AppointmentStatus } from '#shared/agenda/appointment.ts';
import { isOffAt, meantTime } from '#shared/agenda/grid/off-hours.ts';
import { dayOf, minuteOn, type Times, timeRangeOf } from '#shared/agenda/grid/wall-clock.ts';
import { type CalendarPerson, hasDoctenaCalendar } from '#shared/agenda/persons.ts';
import { type AppointmentReason, reasonDisplayText } from '#shared/agenda/reasons.ts';
import { ChoiceField } from '../../ui/forms/choice-field.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { Failed, type QueryState } from '../../ui/pages/states.tsx';
import { appointmentFacts, statusLooks } from '../appointment-facts.ts';
import { useAppointments } from '../appointments.ts';
import { dayText, longDay, otherLastDay } from '../day-texts.ts';
import { ColourDot } from '../fields/colours.tsx';
import { PeriodFields } from '../fields/period-fields.tsx';
import { useOffHours } from '../off-hours.ts';
import {
  type DoctenaReason,
  type EditorValues,
  isPatientOf,
  withReason,
  withStart,
  withType,
} from './editor-values.ts';
import { NoteTypeField } from './note-type-field.tsx';
import { SimplePatientSelector } from './patient-selector.tsx';

interface Props {
  person: CalendarPerson;
  values: EditorValues;
  /**
   * Both lists come as query states, so the fields can tell "still loading" from "loaded and
   * empty".
   */
  reasons: QueryState<readonly AppointmentReason[]>;
  doctenaReasons: QueryState<readonly DoctenaReason[]>;
  /** The entry that is being edited; null for a new one. */
  stored: Appointment | null;
  /** The persons to choose from, for a linked appointment. */
  childPersons: readonly CalendarPerson[] | null;
  /** The user has tried to save. */
  isChecked: boolean;
  /**
   * Gets the whole set of values, not just the field that changed.
   */
  onChange(values: EditorValues): void;
  /**
   * Separate from `onChange` because the person is passed beside the values, not inside them.
   */
  onPersonChange(person: CalendarPerson): void;
}

/** The fields of an appointment or a note. */
export function EventEditorForm(props: Props) {
  const { person, values, stored, childPersons, isChecked, onChange } = props;
  const { t } = useTranslation();
  // Builds on the `values` of this render. Two calls in the same event would both start from them
  // and the second would undo the first, so fields that change together must go into one call.
  const change = (changed: Partial<EditorValues>) => onChange({ ...values, ...changed });
  const isNote = values.appointmentType === 'note';
  const day = dayOf(values.startAt);
  // One day goes in, so the first result is the one for that day. The memo keeps the array
  // identical until the day changes; otherwise the hook would get a new array on each render.
  const offHours = useOffHours(
    person,
    useMemo(() => [day], [day]),
  )[0]!;
  // Looks at the start alone: with a break from 12:00, an appointment from 11:50 to 12:20 doesn't
  // count as closed.
  const isClosed = isOffAt(offHours, minuteOn(day, values.startAt));
  // Props that the two text areas share. The key is at once the field's name, the value it reads
  // and the value it writes.
  const text = (key: 'noteText' | 'doctorNote') => ({
    name: key,
    autosize: true,
    minRows: 2,
    maxRows: 8,
    maxLength: 20_000,
    value: values[key],
    onChange: (event: { currentTarget: HTMLTextAreaElement }) => change({ [key]: event.currentTarget.value }),
  });
  // The type can be switched only while the entry is new, and not at all for a linked appointment.
  // The Doctena segment also stays when it is the current value, even if the person has no
  // calendar there, as the control would otherwise show no selection. Type and start go through
  // `withType` and `withStart` instead of `change`, which leaves it to those helpers what else
  // moves along. An end picked here is marked with `endBy: 'hand'`.
  return (
    <>
      {!childPersons && (
        <SegmentedControl<EditorValues['appointmentType']>
          aria-label={t('calendar.editor.mode', 'Rendez-vous ou note')}
          disabled={stored !== null}
          data={[
            { value: 'Arvelo', label: t('calendar.editor.modePatient', 'Patient') },
            ...(values.appointmentType === 'doctena' || hasDoctenaCalendar(person)
              ? [{ value: 'doctena' as const, label: t('calendar.editor.modeDoctena', 'Patient et Doctena') }]
              : []),
            { value: 'note', label: t('calendar.editor.modeNote', 'Note') },
          ]}
          value={values.appointmentType}
          onChange={(appointmentType) => onChange(withType(values, appointmentType))}
        />
      )}
      {isNote ? (
        <>
          <NoteTypeField
            value={values.noteTypeId}
            isChecked={isChecked}
            onChange={(noteTypeId) => change({ noteTypeId })}
          />
          <Textarea
            data-autofocus
            label={t('calendar.editor.noteTextLabel', 'Texte')}
            placeholder={t('calendar.editor.noteTextPlaceholder', 'Ce qui s’affiche dans l’agenda')}
            {...text('noteText')}
          />
        </>
      ) : (
        <AppointmentFields {...props} />
      )}
      <div>
        <PeriodFields
          value={values}
          meantStart={(time, typed) => meantTime(time, typed, offHours)}
          onStartChange={(startAt) => onChange(withStart(values, startAt))}
          onEndChange={(endAt) => change({ endAt, endBy: 'hand' })}
        />
        <SlotSummary
          person={person}
          times={values}
          ownId={stored?.id}
          isNote={isNote}
          isClosed={!isNote && isClosed}
        />
      </div>
      {!isNote && (
        <Textarea
          label={t('calendar.editor.doctorNoteLabel', 'Note interne')}
          placeholder={t('calendar.editor.doctorNotePlaceholder', 'Visible seulement au cabinet')}
          {...text('doctorNote')}
        />
      )}
    </>
  );
}

/**
 * Offered for each appointment, in this order; any other status appears only if the stored entry
 * has it already.
 */
const usualStatuses: AppointmentStatus[] = ['approved', 'in_progress', 'finished', 'no_show'];

function AppointmentFields(props: Props) {
  const { person, values, stored, childPersons, isChecked, onChange, onPersonChange } = props;
  const { t } = useTranslation();
  // Used only for the error and its retry button below; the two choice components read their own
  // list from the props.
  const reasons = values.appointmentType === 'doctena' ? props.doctenaReasons : props.reasons;
  // The set drops duplicates: a stored 'finished' leaves the four usual ones, a stored 'rejected'
  // is added as a fifth, and a new entry falls back to 'approved', which is in the list anyway.
  const statuses = [...new Set([...usualStatuses, stored?.appointmentStatus ?? 'approved'])];
  // Choosing a patient also sets `sendInvite` back to true, so an earlier "no" doesn't carry over
  // to someone else. With `childPersons` the person field takes the focus in place of the patient
  // field. Its options carry ids as strings, hence `Number(id)`; the person is found for sure
  // because the options come from the same list.
  return (
    <>
      <SimplePatientSelector
        required={!stored || !isPatientOf(stored, null)}
        doctenaPerson={values.appointmentType === 'doctena' && hasDoctenaCalendar(person) ? person.id : null}
        isOnline={person.practiceId !== undefined}
        hasFocus={!childPersons}
        isChecked={isChecked}
        value={values.patient}
        onChange={(patient) => onChange({ ...values, patient, sendInvite: true })}
      />
      {childPersons && (
        <Choice
          name="person"
          autoFocus
          label={t('calendar.editor.personLabel', 'Chez')}
          nothingFoundMessage={t('calendar.editor.personEmpty', 'Personne de ce nom')}
          data={childPersons.map(({ id, name }) => ({ value: String(id), label: name }))}
          value={String(person.id)}
          onChoose={(id) => onPersonChange(childPersons.find((each) => each.id === Number(id))!)}
        />
      )}
      {reasons.error && (
        <Failed error={reasons.error} retry={reasons.refetch} retrying={reasons.isFetching} />
      )}
      <FormRow>
        {values.appointmentType === 'doctena' ? (
          <DoctenaReasonChoice {...props} />
        ) : (
          <ReasonChoice {...props} />
        )}
        <Choice
          name="status"
          label={t('calendar.editor.statusLabel', 'Statut')}
          data={statuses.map((value) => {
            const { key, french } = statusLooks[value].label;
            return { value, label: t(key, french) };
          })}
          value={values.appointmentStatus}
          onChoose={(status) => onChange({ ...values, appointmentStatus: status as AppointmentStatus })}
        />
      </FormRow>
    </>
  );
}

function ReasonChoice({ values, reasons, stored, onChange }: Props) {
  const { t, i18n } = useTranslation();
  // Until the list arrives this is empty. The stored reason is then added below as an extra
  // option, so the field shows its name during loading too.
  const offered = reasons.data ?? [];
  const options = offered.map(({ id, reasonName }) => ({
    value: String(id),
    label: reasonDisplayText(reasonName, i18n.language),
  }));
  // A reason that the person no longer offers, and an unusual status, can be saved as they are.
  if (stored?.appointmentReasonId && !offered.some(({ id }) => id === stored.appointmentReasonId)) {
    options.push({
      value: String(stored.appointmentReasonId),
      label: appointmentFacts(stored).reason ?? '?',
    });
  }
  // Without the check for `undefined`, the field would be disabled with an error while the list is
  // loading. A stored reason that was added above also keeps the field usable.
  const hasNoReason = reasons.data !== undefined && options.length === 0;
  // Takes option values as well as ids: "12" becomes 12, and `undefined` becomes NaN, which equals
  // no id. It finds offered reasons only, so the added stored one has no colour, description or
  // duration.
  const reasonOf = (id: unknown) => offered.find((reason) => reason.id === Number(id));
  return (
    <Choice
      name="reason"
      label={t('calendar.editor.reasonLabel', 'Motif')}
      data-required-message={t('calendar.validation.reasonRequired', 'Choisissez un motif')}
      nothingFoundMessage={t('calendar.editor.reasonNothingFound', 'Aucun motif de ce nom')}
      disabled={hasNoReason}
      error={
        hasNoReason &&
        t('calendar.editor.reasonEmpty', 'Attribuez d’abord un motif à cette personne, dans les réglages.')
      }
      leftSection={<ColourDot colour={reasonOf(values.appointmentReasonId)?.color} />}
      data={options}
      renderOption={({ option }) => (
        <>
          <ColourDot colour={reasonOf(option.value)?.color} />
          <div style={{ flex: 1, minWidth: 0 }}>
            <Text>{option.label}</Text>
            <Text size="xs">
              {reasonDisplayText(reasonOf(option.value)?.descriptionMessage, i18n.language)}
            </Text>
          </div>
          {reasonOf(option.value) && <Text size="xs">{reasonOf(option.value)!.durationMinutes} min</Text>}
        </>
      )}
      value={values.appointmentReasonId?.toString() ?? null}
      onChoose={(id) => {
        const reason = reasonOf(id);
        // An offered reason is applied by `withReason`. For the added stored reason there is no
        // reason object to apply, so only its id is written.
        onChange(reason ? withReason(values, reason) : { ...values, appointmentReasonId: Number(id) });
      }}
    />
  );
}

/** Doctena's own reasons, for an appointment that is also booked there. */
function DoctenaReasonChoice({ person, values, doctenaReasons, stored, onChange }: Props) {
  const { t } = useTranslation();
  // Ids become strings because the choice field works with string values; `onChoose` turns them
  // back into numbers.
  const options = (doctenaReasons.data ?? []).map(({ doctenaVisitReasonId, name }) => ({
    value: String(doctenaVisitReasonId),
    label: name,
  }));
  const storedId = stored?.doctenaVisitReasonId?.toString();
  // Keeps the stored reason selectable when the list lacks it, which includes the time before the
  // list has loaded.
  if (storedId && !options.some(({ value }) => value === storedId))
    options.push({ value: storedId, label: stored?.doctenaReasonName ?? '?' });
  // True only once the list has loaded and there is no stored reason to fall back on.
  const hasNoReason = doctenaReasons.data !== undefined && options.length === 0;
  // `required` is passed on purpose: `Choice` sets it by default but spreads the given props
  // afterwards. So an appointment of type 'doctena' can go without a reason if its person has no
  // Doctena calendar. Choosing writes the id alone and leaves the other values as they are.
  return (
    <Choice
      name="doctenaReason"
      label={t('calendar.editor.doctenaReasonLabel', 'Motif chez Doctena')}
      data-required-message={t('calendar.validation.reasonRequired', 'Choisissez un motif')}
      nothingFoundMessage={t('calendar.editor.reasonNothingFound', 'Aucun motif de ce nom')}
      required={hasDoctenaCalendar(person)}
      disabled={hasNoReason}
      error={
        hasNoReason && t('calendar.editor.doctenaReasonEmpty', 'Aucun motif chez Doctena : ajoutez-en un.')
      }
      data={options}
      value={values.doctenaVisitReasonId?.toString() ?? null}
      onChoose={(id) => onChange({ ...values, doctenaVisitReasonId: Number(id) })}
    />
  );
}

/** Goes on with the keyboard from field to field, without a list that opens over the next one. */
const Choice = ({ name, ...choice }: ComponentProps<typeof ChoiceField>) => (
  <ChoiceField required openOnFocus={false} data-field={name} {...choice} />
);

interface Slot {
  person: CalendarPerson;
  times: Times;
  /**
   * Keeps the edited entry from being reported as overlapping itself; `undefined` for a new entry,
   * which equals no id.
   */
  ownId: number | undefined;
  /**
   * Only decides the colour of a differing last day: plain for a note, orange for an appointment.
   */
  isNote: boolean;
  /** The person doesn't work at the start. */
  isClosed: boolean;
}

/** The weekday, and what speaks against the slot: the dialog hides the grid. All of it is allowed. */
function SlotSummary({ person, times, ownId, isNote, isClosed }: Slot) {
  const { t } = useTranslation();
  const day = dayOf(times.startAt);
  const lastDay = otherLastDay(times);
  // Asks for the day of the start only. Until the answer is there, the empty default means that no
  // overlap is shown.
  const { data = [] } = useAppointments(person, { first: day, last: day });
  // Two entries overlap if each starts before the other ends. Both comparisons are strict, so
  // neighbours don't count: next to a slot from 9:00 to 9:30, an entry from 9:30 to 10:00 is left
  // out, but one from 9:15 to 9:45 is listed. The times are parsed first, so instants are compared
  // and not their spelling.
  const overlapped = data
    .filter(({ id, appointmentStatus }) => id !== ownId && appointmentStatus !== 'cancelled')
    .filter(
      ({ startAt, endAt }) =>
        Date.parse(startAt) < Date.parse(times.endAt) && Date.parse(endAt) > Date.parse(times.startAt),
    )
    .map((entry) => `${appointmentFacts(entry).title} (${timeRangeOf(entry)})`);
  // The role 'status' lets screen readers announce the line when a change of the times alters it.
  return (
    <Text role="status" c="dimmed" mt="lg" truncate>
      {longDay(day)}
      {lastDay && (
        // Holidays last for days, but an appointment hardly does.
        <Text span c={isNote ? undefined : 'var(--mantine-color-orange-light-color)'}>
          {' – '}
          {dayText(lastDay, { dateStyle: 'full' })}
        </Text>
      )}
      {isClosed && (
        <Text span c="var(--mantine-color-orange-light-color)">
          {' · '}
          {t('calendar.editor.closed', 'Fermé à cette heure')}
        </Text>
      )}
      {overlapped.length > 0 && (
        <Text span c="var(--mantine-color-orange-light-color)">
          {' · '}
          {t('calendar.editor.overlaps', 'En même temps : {{entries}}', { entries: overlapped.join(', ') })}
        </Text>
      )}
    </Text>
  );
}
