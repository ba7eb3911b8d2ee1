/*
 * Handles entries that the agenda already holds: one button takes an entry away, an alert reports
 * one that was booked by an earlier attempt, and a list names the entries linked to it. Removal
 * runs through a single mutation, whose success leads to a notice and then to `onRemoved`, so the
 * caller decides what happens to the editor. The linked entries are first gathered from parent and
 * children and then drawn by a list that needs no more than times and a name.
 */
import { Alert, Button, Group, Stack, Text } from '@mantine/core';
import { IconAlertTriangle, IconLink } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { useTranslation } from 'react-i18next';
import type { Appointment } from '#shared/agenda/appointment.ts';
import type { Times } from '#shared/agenda/grid/wall-clock.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { makeRequest } from '../../data/operations.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { appointmentFacts } from '../appointment-facts.ts';
import { changeAppointment } from '../change-appointment.ts';
import { timesText } from '../day-texts.ts';

/** Deletes a note, or cancels an appointment after asking. */
export function RemoveButton(props: { person: CalendarPerson; entry: Appointment; onRemoved(): void }) {
  const { person, entry } = props;
  const { t } = useTranslation();
  const { isNote, title } = appointmentFacts(entry);
  // Both cases share one mutation, so the button has one loading state. A note goes out as a
  // delete request; an appointment only gets the status 'rejected'.
  const remove = useMutation({
    async mutationFn() {
      if (isNote) await makeRequest('delete-agenda-note', { id: entry.id }, person.doctorCode);
      else await changeAppointment(person, entry, { appointmentStatus: 'rejected' });
    },
    onError: notifyError,
    onSuccess() {
      notifySuccess(
        isNote
          ? t('calendar.editor.noteDeleted', 'Note supprimée')
          : t('calendar.editor.cancelled', 'Rendez-vous annulé'),
      );
      props.onRemoved();
    },
  });
  const cancel = t('calendar.cancelAppointmentConfirm.confirm', 'Annuler le rendez-vous');
  // Only reached for an appointment: in `onClick` below, `isNote ||` skips the question for a
  // note, and a "no" stops before `mutate`.
  const ask = () =>
    confirm({
      title: t('calendar.cancelAppointmentConfirm.title', 'Annuler ce rendez-vous ?'),
      message: `${title} · ${timesText(entry)}`,
      yes: cancel,
      no: t('calendar.cancelAppointmentConfirm.cancel', 'Le garder'),
    });
  // Nothing is left to cancel here. The return has to stay below the hooks, which React needs in
  // the same order on each render.
  if (entry.appointmentStatus === 'rejected') return null;
  return (
    <Button
      variant="subtle"
      color="red"
      mr="auto"
      loading={remove.isPending}
      onClick={async () => (isNote || (await ask())) && remove.mutate()}
    >
      {isNote ? t('calendar.editor.deleteNote', 'Supprimer la note') : cancel}
    </Button>
  );
}

/** Above what the user has changed since an attempt whose answer was lost. */
export function BookedEarlier({ entry }: { entry: Appointment }) {
  const { t } = useTranslation();
  return (
    <Alert
      color="orange"
      icon={<IconAlertTriangle />}
      role="alert"
      title={t('calendar.editor.bookedEarlier', 'Le premier essai avait abouti')}
    >
      <Text fw={600}>
        {appointmentFacts(entry).title} · {entry.personFullName} · {timesText(entry)}
      </Text>
      {t('calendar.editor.changedSince', 'Ce que vous avez changé depuis n’est pas encore enregistré.')}
    </Alert>
  );
}

export function StoredEntryLinks({ entry }: { entry: Appointment }) {
  // Puts the parent, if there is one, before the children in one flat list: parent P with children
  // A and B gives [P, A, B], and no parent gives [A, B].
  const linked = [entry.parentAppointment ?? [], entry.childAppointments].flat();
  const entries = linked.filter(({ status }) => status !== 'rejected');
  return entries.length > 0 && <LinkedEntries entries={entries} />;
}

/**
 * The index can serve as key because the rows hold no state of their own.
 */
export function LinkedEntries({ entries }: { entries: readonly (Times & { personFullName: string })[] }) {
  const { t } = useTranslation();
  return (
    <Stack gap="xs" data-linked-entries>
      {entries.map((entry, index) => (
        <Group key={index} gap="sm" c="dimmed" wrap="nowrap">
          <IconLink size={16} />
          <Text>
            {t('calendar.editor.linkedTo', 'Lié à {{person}} : {{times}}', {
              person: entry.personFullName,
              times: timesText(entry),
            })}
          </Text>
        </Group>
      ))}
    </Stack>
  );
}
