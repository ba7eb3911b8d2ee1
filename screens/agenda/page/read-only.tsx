/*
 * Works out which agendas can't be changed at the moment, tells the rest of the agenda through the
 * view store, and explains it to the user. The hook derives a reason per doctor from the practice
 * status and writes it to `readOnly`; the chip reads it from there. An appointment placed in the
 * store as `reading` opens in a dialog without editing, from which the patient's record can be
 * reached.
 */
import { Badge, Button, Group, Stack, Text, Tooltip } from '@mantine/core';
import { IconCloudOff, IconCloudUp } from '@tabler/icons-react';
import i18next from 'i18next';
import { useEffect, useLayoutEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { timeRangeOf } from '#shared/agenda/grid/wall-clock.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import type { CalendarPracticeStatus } from '#shared/agenda/status.ts';
import { localDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { notifyError } from '../../data/notifications.ts';
import { useAnswers } from '../../data/operations.ts';
import { useDoctorName } from '../../shell/context.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { appointmentFacts } from '../appointment-facts.ts';
import { dayText } from '../day-texts.ts';
import { useOpenDoctorDossier } from '../open-dossier.ts';
import { type ReadOnly, useAgendaView, useViewSlice } from '../view-store.ts';

/** Tells the view store which agendas can't be changed. One doctor may use the online agenda, and another not. */
export function useReadOnlyAgendas(persons: readonly CalendarPerson[]): void {
  const agenda = useAgendaView();
  // The status belongs to a doctor, not to a person, so persons sharing a doctor need one request.
  const doctors = [...new Set(persons.map(({ doctorCode }) => doctorCode))];
  const statuses = useAnswers(
    'agenda-practice-status',
    doctors.map((doctor) => ({ input: {}, doctor })),
  );
  // Only read-only doctors get an entry; for the others flatMap drops the empty array. Readers can
  // thus test `readOnly[doctorCode]` for truth alone.
  const readOnly = Object.fromEntries(
    doctors.flatMap((doctor, index) => {
      // The statuses stand in the order of the doctors. While one has no data the state is null,
      // so that doctor counts as writable for now.
      const state = readOnlyState(statuses[index]!.data);
      return state ? [[doctor, state]] : [];
    }),
  );
  // The object is new on each render, so the effect depends on its JSON text and writes to the
  // store only when the content changes. As a layout effect it does so before the browser paints.
  useLayoutEffect(() => agenda.set({ readOnly }), [agenda, JSON.stringify(readOnly)]);
}

function readOnlyState(status: CalendarPracticeStatus | undefined): ReadOnly | null {
  // Checked first, so a running transfer takes precedence over a copy. It has no time of saving.
  if (status?.doctorMode === 'transferring') return { reason: 'transferring', savedAt: null };
  // The connection state counts only for doctors who aren't in offline mode.
  const isCopy = status && status.doctorMode !== 'offline' && status.connection.state === 'copy';
  return isCopy ? { reason: 'copy', savedAt: status.connection.savedAt } : null;
}

/** Says why some of the shown agendas can't be changed, and how old the copy is. */
export function ReadOnlyChip({ shown }: { shown: readonly CalendarPerson[] }) {
  const { t } = useTranslation();
  const doctorName = useDoctorName();
  const readOnly = useViewSlice((state) => state.readOnly);
  const doctors = [...new Set(shown.map(({ doctorCode }) => doctorCode))];
  // Keeps the order of the shown doctors and leaves out read-only doctors who aren't shown.
  const affected = doctors.filter((doctor) => readOnly[doctor]);
  if (!affected[0]) return null;
  const { reason, savedAt } = readOnly[affected[0]]!;
  const isCopy = reason === 'copy';
  const Sign = isCopy ? IconCloudOff : IconCloudUp;
  const transferring = t('calendar.transferring', 'Passage en ligne : lecture seule');
  const text = isCopy ? copyText(savedAt) : transferring;
  // Beside the button for the other agendas there is only room for the sign.
  const whose =
    affected.length < doctors.length ? joined(' · ', text, affected.map(doctorName).join(', ')) : null;
  const about = isCopy
    ? t(
        'calendar.offlineCopy.about',
        'L’agenda en ligne ne répond pas. Vous voyez sa copie ; elle se mettra à jour toute seule.',
      )
    : null;
  // With one of two doctors affected, the badge shrinks to the sign, and the text with the
  // doctor's name moves to the tooltip and the accessible name. With both affected, the badge
  // carries the text itself. The tooltip is off when there is nothing to add, as when all shown
  // agendas are being transferred.
  return (
    <Tooltip multiline maw="20rem" disabled={!about && !whose} label={joined('. ', whose, about)}>
      <Badge
        size="lg"
        color={isCopy ? 'orange' : 'blue'}
        c="var(--mantine-color-text)"
        leftSection={!whose && <Sign size={14} />}
        data-testid={isCopy ? 'calendar-offline-copy-chip' : undefined}
        role="status"
        aria-label={whose ?? undefined}
      >
        {whose ? <Sign size={16} style={{ display: 'block' }} /> : text}
      </Badge>
    </Tooltip>
  );
}

/** Says of a shown or printed agenda that it is a copy, and how old. */
export const copyText = (savedAt: string | null): string =>
  savedAt
    ? i18next.t('calendar.offlineCopy.chip', 'Hors ligne : copie de {{time}}', { time: savedText(savedAt) })
    : i18next.t('calendar.offlineCopy.chipNoTime', 'Hors ligne : copie');

/** "09:30" today, and with the date before. */
function savedText(savedAt: string): string {
  const saved = new Date(savedAt);
  const time = saved.toLocaleTimeString('fr', { hour: '2-digit', minute: '2-digit' });
  const day = localDay(saved);
  // Compares calendar days, not elapsed hours: a copy saved at 23:50 is shown with its date ten
  // minutes after midnight.
  return day === localDay() ? time : `${dayText(day, { dateStyle: 'short' })} ${time}`;
}

/** The details of an appointment that can't be changed now. */
export function ReadOnlyEventModal() {
  const { t } = useTranslation();
  const agenda = useAgendaView();
  const reading = useViewSlice((state) => state.reading);
  const openDossier = useOpenDoctorDossier();
  // Clears the appointment when the page is left. It is held in the view store rather than in this
  // component, so it could otherwise open again on the next visit. The hook stands before the
  // early return because hooks must run on each render.
  useEffect(() => () => agenda.set({ reading: null }), [agenda]);
  if (!reading) return null;
  const { appointment, person } = reading;
  const facts = appointmentFacts(appointment);
  // Without a patient id, or for a note, there is no record to open and the button is left out.
  const { externalPatientId: patientId } = appointment;
  // Used by the dialog and also once the record has opened. If opening fails, the error is
  // reported and the details stay on screen.
  const close = () => agenda.set({ reading: null });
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
