/*
 * Shows and edits what patients see of a person online: the practice, the last day for bookings,
 * whether the person can be found, the proposed reason and a message. The values belong to the
 * caller; OnlinePersonFields reports only the fields that changed, and the caller merges them.
 * Practices and reasons are stored as ids, so each part loads the lists to turn ids into names and
 * falls back to the number while a name isn't known.
 */
import { Select, Switch, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { OnlinePerson } from '#shared/agenda/persons.ts';
import { type AppointmentReason, reasonDisplayText } from '#shared/agenda/reasons.ts';
import { printedDay } from '#shared/dates.ts';
import { useAnswer } from '../../data/operations.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { TranslationsField } from '../fields/translations-field.tsx';

/**
 * A reason without a text in this language still gets a label: id 12 with 20 minutes reads "#12
 * (20 min)".
 */
const reasonLabel = (language: string, { id, reasonName, durationMinutes }: AppointmentReason) =>
  `${reasonDisplayText(reasonName, language) || `#${id}`} (${durationMinutes} min)`;

/** What a card says of it. */
export function OnlinePersonFacts({ person }: { person: Partial<OnlinePerson> }) {
  const { t, i18n } = useTranslation();
  const reasons = useAnswer('agenda-reasons', {});
  const { practiceId, practiceName, isSearchable, searchReasonId, bookingAllowedUntilDate: until } = person;
  // Undefined while the list is loading, or if no reason has this id. The card then says only that
  // the person is visible, without a reason.
  const reason = reasons.data?.find(({ id }) => id === searchReasonId);
  // The reason is shown only for a searchable person, and the line about bookings only if a last
  // day is set.
  return (
    <>
      <Text c="dimmed">{practiceName || `#${practiceId}`}</Text>
      <Text c="dimmed">
        {isSearchable
          ? t('calendarPersonSettings.persons.searchable', 'Visible dans l’application des patients')
          : t('calendarPersonSettings.persons.notSearchable', 'Invisible dans l’application des patients')}
        {isSearchable && reason && ` · ${reasonLabel(i18n.language, reason)}`}
      </Text>
      {until && (
        <Text c="dimmed">
          {t('calendarPersonSettings.persons.bookingUntil', 'Réservations jusqu’au {{day}}', {
            day: printedDay(until),
          })}
        </Text>
      )}
    </>
  );
}

/** How values of these fields read in a question about them. */
export function useShownOnlineValues(isOnline: boolean) {
  // Hooks must run at every render, so the caller can't skip this one when the agenda is offline;
  // `isOnline` disables its two requests instead.
  const { i18n } = useTranslation();
  const practices = useAnswer('agenda-practices', {}, { enabled: isOnline }).data;
  const reasons = useAnswer('agenda-reasons', {}, { enabled: isOnline }).data;
  // The keys are field names of OnlinePerson, by which PersonForm looks up how to show a value.
  // Fields without an entry here are left to its general description.
  return {
    // Three cases: a known practice gives its name, an id without a name gives "#7", and an unset
    // value gives a dash.
    practiceId: (value: unknown) =>
      practices?.find(({ id }) => id === value)?.practiceName || (value ? `#${value}` : '—'),
    // The same cases as for a practice, but a known reason is shown with its duration.
    searchReasonId(value: unknown) {
      const reason = reasons?.find(({ id }) => id === value);
      return reason ? reasonLabel(i18n.language, reason) : value ? `#${value}` : '—';
    },
    bookingAllowedUntilDate: (value: unknown) => (value ? printedDay(String(value)) : '—'),
  };
}

/** Where the person works, and whether and until when patients may book by themselves. */
export function OnlinePersonFields(props: {
  values: Partial<OnlinePerson>;
  /**
   * Receives a part, not the whole. One call can hold two fields: turning the search off also sets
   * searchReasonId to null, so no hidden reason stays behind.
   */
  onChange(changes: Partial<OnlinePerson>): void;
}) {
  const { values, onChange } = props;
  const { t, i18n } = useTranslation();
  const practices = useAnswer('agenda-practices', {});
  // Asked for at once, although the choice of a reason appears only when the person is searchable.
  const reasons = useAnswer('agenda-reasons', {});
  // Nothing can be edited before the practices are there. Select works with strings, so ids are
  // converted both ways: "7" becomes 7, while a cleared choice gives Number(null), which is 0, and
  // so becomes undefined for the practice and null for the reason.
  return (
    <Answered by={practices}>
      {(offered) => (
        <>
          <FormRow>
            <Select
              required
              searchable
              label={t('calendarPersonSettings.persons.fields.practice', 'Cabinet')}
              placeholder={t('doctorSettings.select', 'Choisir')}
              data={offered.map(({ id, practiceName }) => ({
                value: String(id),
                label: practiceName || `#${id}`,
              }))}
              value={values.practiceId ? String(values.practiceId) : null}
              onChange={(id) => onChange({ practiceId: Number(id) || undefined })}
            />
            <DateField
              means="next"
              label={t(
                'calendarPersonSettings.persons.fields.bookingAllowed',
                'Réservations autorisées jusqu’au',
              )}
              value={values.bookingAllowedUntilDate ?? null}
              onChange={(day) => onChange({ bookingAllowedUntilDate: day })}
            />
          </FormRow>
          <Switch
            label={t(
              'calendarPersonSettings.persons.fields.isSearchable',
              'Les patients trouvent cette personne dans l’application',
            )}
            checked={values.isSearchable ?? false}
            onChange={({ currentTarget: { checked } }) =>
              onChange({ isSearchable: checked, ...(!checked && { searchReasonId: null }) })
            }
          />
          {values.isSearchable && (
            <Answered by={reasons}>
              {(listed) => (
                <Select
                  required
                  searchable
                  clearable
                  label={t('calendarPersonSettings.persons.fields.searchReason', 'Motif proposé')}
                  placeholder={t('doctorSettings.select', 'Choisir')}
                  data={listed.map((reason) => ({
                    value: String(reason.id),
                    label: reasonLabel(i18n.language, reason),
                  }))}
                  value={values.searchReasonId ? String(values.searchReasonId) : null}
                  onChange={(id) => onChange({ searchReasonId: Number(id) || null })}
                />
              )}
            </Answered>
          )}
          <TranslationsField
            label={t('calendarPersonSettings.persons.fields.message', 'Message pour les patients')}
            value={values.message ?? {}}
            onChange={(message) => onChange({ message })}
          />
        </>
      )}
    </Answered>
  );
}
