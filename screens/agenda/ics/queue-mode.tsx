/*
 * Works out which agenda a doctor with an outside feed sees, and supplies the control that
 * switches between the two. The hook hands back a view name together with a ready-made switch; the
 * panel below it has a button that saves the wish to keep both agendas. Until such a choice is
 * stored, switching lives in component state and is lost on unmount.
 */
import { Button } from '@mantine/core';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction, useAnswer, WindowDoctor } from '../../data/operations.ts';
import { usePermission } from '../../shell/context.ts';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { Empty } from '../../ui/pages/states.tsx';

/**
 * Which agenda the page shows to a doctor with a feed: that one ("lite"), or the application's own ("full"). The choice
 * is stored only for a doctor who keeps both; to any other, "full" is the "offer" to do so.
 */
export function useQueueMode() {
  const { t } = useTranslation();
  const enabled = use(WindowDoctor) !== undefined;
  const { data } = useAnswer('agenda-registration', { openCalendar: true }, { enabled });
  const save = useAction('save-agenda-queue-mode');
  const [local, setLocal] = useState('lite');
  // An answer that isn't there yet counts like a doctor without a feed: the application's agenda
  // shows, without a switch.
  if (!data?.hasIcsLink) return { shows: 'full', modeSwitch: null } as const;
  const stored = data.icsLiteAndFull;
  // The stored mode wins, so `local` counts only while nothing is stored: then a local 'full'
  // makes `isLite` false and ends in 'offer' below.
  const isLite = (stored ?? local) === 'lite';
  const modeSwitch = (
    <SegmentedControl
      size="xs"
      flex="none"
      mr="auto"
      mt="auto"
      aria-label={t('icsQueue.mode', 'Agenda affiché')}
      data={[
        { value: 'lite', label: t('icsQueue.modeLite', 'Autre agenda') },
        { value: 'full', label: t('icsQueue.modeFull', 'Agenda du cabinet') },
      ]}
      value={isLite ? 'lite' : 'full'}
      onChange={(value) => (stored ? save.mutate({ value: value as 'lite' | 'full' }) : setLocal(value))}
    />
  );
  if (isLite) return { shows: 'lite', modeSwitch } as const;
  return { shows: stored ? 'full' : 'offer', modeSwitch } as const;
}

export function OwnAgendaOffer() {
  const { t } = useTranslation();
  const keepBoth = useAction('save-calendar-ics-lite-and-full');
  // Without the permission this is false, and the panel keeps its text but has no button.
  const button = usePermission('settings.access') && (
    <Button loading={keepBoth.isPending} onClick={() => keepBoth.mutate({ value: 'full' })}>
      {t('interfacePage.calendarIcsLiteAndFull', 'Garder aussi l’agenda de Vuzo')}
    </Button>
  );
  return (
    <Empty action={button}>
      {t(
        'icsQueue.offer',
        'Vos rendez-vous viennent d’un autre agenda. Celui du cabinet peut être tenu à côté.',
      )}
    </Empty>
  );
}
