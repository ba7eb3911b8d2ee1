/*
 * Lets a doctor show the appointments of another agenda in this one, by the address of its
 * calendar feed. The section appears only where the calendar page exists and the user may change
 * settings. There is no common save button: each field sends its own value through its own action.
 * The reading interval and the switch appear only once the registration reports a feed.
 */
import { Select, Switch } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Refusal } from '../data/bridge.ts';
import { useAction, useAnswer } from '../data/operations.ts';
import { errorText, isSealedElsewhere } from '../data/refusals.ts';
import { useHasPage, usePermission } from '../shell/context.ts';
import { mainPages } from '../shell/pages/main-page.tsx';
import { AutosaveInput } from '../ui/forms/autosave-input.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Failed } from '../ui/pages/states.tsx';

export function CalendarIcsSection() {
  const { t } = useTranslation();
  // Read before the condition, because `||` would skip this hook when the page is missing, and
  // React needs the same hooks at each render.
  const maySet = usePermission('settings.access');
  if (!useHasPage(mainPages.calendar) || !maySet) return null;
  // The settings are a component of their own, so none of their reads start for a user who doesn't
  // see the section.
  return (
    <Section title={t('interfacePage.calendarIcs', 'Autre agenda')}>
      <CalendarIcsSettings />
    </Section>
  );
}

/** The appointments that the doctor takes in another agenda, shown in this one. */
function CalendarIcsSettings() {
  const { t } = useTranslation();
  const url = useAnswer('get-calendar-ics-url', {});
  // The select works with strings, so 15 is shown as '15' and saved as 15 again.
  const refresh = useAnswer('get-calendar-ics-refresh', {});
  // Null means off. Switching on saves 'full', and any stored value shows as on.
  const both = useAnswer('get-calendar-ics-lite-and-full', {});
  // The demo has a feed without an address.
  const hasFeed = useAnswer('agenda-registration', {}).data?.hasIcsLink;
  // The failure is shown at the field through `saveUrl.error`, so there is nothing to do here.
  const saveUrl = useAction('save-calendar-ics-url', { onError: () => {} });
  const saveRefresh = useAction('save-calendar-ics-refresh');
  const saveBoth = useAction('save-calendar-ics-lite-and-full');
  const isInvalid = saveUrl.error instanceof Refusal && saveUrl.error.code === 'invalid_input';
  // This read error leaves the form in place, so that an address can be entered again; any other
  // replaces it with a retry. A failed save takes precedence over it beside the field.
  const isLost = isSealedElsewhere(url.error);
  if (url.error && !isLost) return <Failed error={url.error} retry={url.refetch} />;
  return (
    <>
      <AutosaveInput
        id="interface-calendar-ics-url"
        label={t('interfacePage.calendarIcsUrl', 'Adresse du calendrier (ICS)')}
        placeholder="https://…"
        value={url.data ?? ''}
        error={
          isInvalid
            ? t('interfacePage.calendarIcsUrlInvalid', 'Il faut une adresse en https://.')
            : (saveUrl.error || isLost) && errorText(saveUrl.error ?? url.error)
        }
        onSave={(value) => saveUrl.mutate({ value })}
      />
      {hasFeed && (
        <>
          <Select
            id="interface-calendar-ics-refresh"
            label={t('interfacePage.calendarIcsRefresh', 'Lire le calendrier toutes les')}
            data={[1, 5, 15, 30, 60].map((minutes) => ({
              value: String(minutes),
              label: t('interfacePage.minutes', '{{minutes}} min', { minutes }),
            }))}
            value={String(refresh.data ?? '')}
            allowDeselect={false}
            onChange={(value) => saveRefresh.mutate({ value: Number(value) })}
          />
          <Switch
            id="interface-calendar-ics-lite-and-full"
            label={t('interfacePage.calendarIcsLiteAndFull', 'Garder aussi l’agenda de Vuzo')}
            checked={both.data != null}
            onChange={(event) => saveBoth.mutate({ value: event.currentTarget.checked ? 'full' : null })}
          />
        </>
      )}
    </>
  );
}
