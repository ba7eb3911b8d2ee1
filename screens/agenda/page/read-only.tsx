import { Badge, Button, Group, Stack, Text, Tooltip } from '@mantine/core';
import { IconCloudOff, IconCloudUp } from '@tabler/icons-react';
import { useEffect, useLayoutEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { timeRangeOf } from '#shared/agenda/grid/wall-clock.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { localDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { notifyError } from '../../data/notifications.ts';
import { useAnswer } from '../../data/operations.ts';
import { Dialog } from '../../ui/dialog.tsx';
import { appointmentFacts } from '../appointment-facts.ts';
import { dayText } from '../day-texts.ts';
import { useOpenDoctorDossier } from '../open-dossier.ts';
import { useAgendaView, useViewSlice } from '../view-store.ts';

export interface ReadOnly {
  reason: 'copy' | 'transferring';
  /** When the copy was last complete. */
  savedAt: string | null;
}

/** Whether the agenda can only be read at the moment. The view store keeps it for the gestures. */
export function useReadOnly([first]: readonly CalendarPerson[]): ReadOnly | null {
  const agenda = useAgendaView();
  const status = useAnswer('agenda-practice-status', {}, { doctor: first!.doctorCode }).data;
  const isOffline = status?.doctorMode === 'offline' || status?.doctorMode === 'transferring';
  const isCopy = !isOffline && status?.connection.state === 'copy';
  const reason = status?.doctorMode === 'transferring' ? 'transferring' : isCopy ? 'copy' : null;
  useLayoutEffect(() => {
    agenda.set({ readOnly: reason });
  }, [agenda, reason]);
  return reason && { reason, savedAt: status!.connection.savedAt };
}

/** Says why nothing can be changed, and how old the copy is. */
export function ReadOnlyChip({ reason, savedAt }: ReadOnly) {
  const { t } = useTranslation();
  if (reason === 'transferring')
    return (
      <Badge size="lg" color="blue" leftSection={<IconCloudUp size={14} />}>
        {t('calendar.transferring', 'Passage en ligne : lecture seule')}
      </Badge>
    );
  return (
    <Tooltip
      multiline
      w="20rem"
      label={t(
        'calendar.offlineCopy.about',
        'L’agenda en ligne ne répond pas. Vous voyez sa copie ; elle se mettra à jour toute seule.',
      )}
    >
      <Badge
        size="lg"
        color="orange"
        c="var(--mantine-color-text)"
        leftSection={<IconCloudOff size={14} />}
        data-testid="calendar-offline-copy-chip"
        role="status"
      >
        {savedAt
          ? t('calendar.offlineCopy.chip', 'Hors ligne : copie de {{time}}', { time: savedText(savedAt) })
          : t('calendar.offlineCopy.chipNoTime', 'Hors ligne : copie')}
      </Badge>
    </Tooltip>
  );
}

/** "09:30" today, and with the date before. */
function savedText(savedAt: string): string {
  const saved = new Date(savedAt);
  const time = saved.toLocaleTimeString('fr', { hour: '2-digit', minute: '2-digit' });
  const day = localDay(saved);
  return day === localDay() ? time : `${dayText(day, { dateStyle: 'short' })} ${time}`;
}

/** The details of an appointment that can't be changed now. */
export function ReadOnlyEventModal() {
  const { t } = useTranslation();
  const agenda = useAgendaView();
  const editing = useViewSlice((state) => state.editing);
  const openDossier = useOpenDoctorDossier();
  useEffect(() => () => agenda.set({ editing: null }), [agenda]);
  if (editing?.kind !== 'existing') return null;
  const { appointment, person } = editing;
  const facts = appointmentFacts(appointment);
  const { externalPatientId: patientId } = appointment;
  const close = () => agenda.set({ editing: null });
  return (
    <Dialog title={facts.title} onClose={close}>
      <Stack gap="sm">
        <Text c="dimmed">{joined(' · ', timeRangeOf(appointment), facts.reason)}</Text>
        {facts.phone && <Text>{facts.phone}</Text>}
        {(facts.doctorNote || facts.patientNote) && (
          <Text>{joined(' · ', facts.doctorNote, facts.patientNote)}</Text>
        )}
        {patientId && !facts.isNote && (
          <Group justify="end">
            <Button
              data-autofocus
              onClick={() => openDossier(person.doctorCode, patientId).then(close, notifyError)}
            >
              {t('patientsPage.openDossier', 'Ouvrir le dossier')}
            </Button>
          </Group>
        )}
      </Stack>
    </Dialog>
  );
}
