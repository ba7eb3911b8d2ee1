/*
 * Asks the user to confirm an appointment's new place in the agenda and then hands the change to
 * `changeAppointment`. A drop on another person is first checked for a block, and that person's
 * reasons are loaded. The hook then puts a question in its state, and the dialog drawn from it
 * answers through a callback that settles the promise on which the hook waits. Refusals and failed
 * requests, before or after the answer, end in the same notification.
 */
import { Button, Checkbox, Group, Paper, Select, Stack, Text } from '@mantine/core';
import i18next from 'i18next';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Appointment } from '#shared/agenda/appointment.ts';
import type { Times } from '#shared/agenda/grid/wall-clock.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { reasonDisplayText } from '#shared/agenda/reasons.ts';
import { fold } from '#shared/text.ts';
import { Refusal } from '../../data/bridge.ts';
import { notifyFailure } from '../../data/notifications.ts';
import { fetchAnswer } from '../../data/operations.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { appointmentFacts } from '../appointment-facts.ts';
import { changeAppointment } from '../change-appointment.ts';
import { timesText } from '../day-texts.ts';
import { getMoveBlockReason, refuseMove } from '../move-refusals.ts';

interface Drop {
  appointment: Appointment;
  from: CalendarPerson;
  to: CalendarPerson;
  times: Times;
}

interface Question extends Drop {
  /** The target person's reasons, when he doesn't offer the appointment's own. */
  reasons: readonly { id: number; name: string }[];
  canNotifyPatient: boolean;
  /**
   * Null means that the user gave up and nothing is saved. A null `reasonId` inside an answer is
   * different: the move goes on without a chosen reason.
   */
  answer(confirmed: { reasonId: number | null; notifyPatient: boolean } | null): void;
}

/** Confirms a drop and saves it. `move` resolves once the user has answered; the page shows `dialog`. */
export function useMove(): { move(drop: Drop): Promise<void>; dialog: ReactNode } {
  const [question, setQuestion] = useState<Question | null>(null);

  async function confirmAndSave(drop: Drop): Promise<void> {
    const { appointment, from, to, times } = drop;
    // A change of time under the same person skips the block check, the reasons and the offer to
    // notify the patient.
    const isToOther = from.id !== to.id;
    const blocked = isToOther && getMoveBlockReason(appointment, from, to);
    if (blocked) refuseMove(blocked);
    const { isNote } = appointmentFacts(appointment);
    // A note has no reason to match, so its move needs no request. A failed request throws here,
    // before the dialog opens.
    const offered = isToOther && !isNote ? await fetchReasons(to) : [];
    // The list is emptied when the target offers the same reason id, which leaves the user nothing
    // to choose. With reason 7, offered ids 3 and 7 give an empty list, while 3 and 5 both stay
    // and one must be picked.
    const reasons = offered.some(({ id }) => id === appointment.appointmentReasonId) ? [] : offered;
    // Only the online agenda reaches patients.
    const hasPatient = Boolean(appointment.patientId || appointment.patientTempId);
    const canNotifyPatient = isToOther && !isNote && hasPatient && from.practiceId !== undefined;
    // The promise's own resolver becomes `answer` in the state, so this function stops here until
    // the dialog calls it.
    const confirmed = await new Promise<Parameters<Question['answer']>[0]>((answer) =>
      setQuestion({ ...drop, reasons, canNotifyPatient, answer }),
    );
    // The dialog goes away before saving starts. This also unmounts it, so the next question
    // begins with fresh choices.
    setQuestion(null);
    if (!confirmed) return;
    // Another doctor's database doesn't know this reason.
    const changesReason = reasons.length > 0 || (from.doctorCode !== to.doctorCode && offered.length === 0);
    // Spreading `false` adds no field, so the appointment's reason is then left out of the change.
    // If the doctor code differs and nothing was offered, as for a note, the field is sent as
    // null. If the other doctor offers the same id, it isn't sent.
    const reason = changesReason && { appointmentReasonId: confirmed.reasonId };
    const { notifyPatient } = confirmed;
    // The save isn't awaited, because `move` has to resolve with the answer. It therefore needs
    // its own catch: the one around `confirmAndSave` no longer sees this failure.
    changeAppointment(from, appointment, { ...times, ...reason }, { to, notifyPatient }).catch(notifyRefused);
  }

  return {
    move: (drop) => confirmAndSave(drop).catch(notifyRefused),
    dialog: question && <MoveConfirmationDialog {...question} />,
  };
}

/**
 * Runs outside any component, hence `i18next` directly and not the hook.
 */
const notifyRefused = (error: unknown) =>
  notifyFailure(i18next.t('calendar.movePerson.errorTitle', 'Déplacement'), error);

/**
 * The request runs under the target's doctor code, not the source's. Whatever goes wrong with it
 * becomes one of two refusals, so the caller never gets an empty list in place of an error.
 */
async function fetchReasons({ id, doctorCode }: CalendarPerson): Promise<Question['reasons']> {
  const reasons = await fetchAnswer('agenda-person-reasons', { person: id }, doctorCode).catch((error) => {
    // The pattern matches anywhere in the code, so a code such as `token_expired` would count as
    // denied. An error that isn't a `Refusal` counts as unavailable.
    const isDenied = error instanceof Refusal && /password|token|denied|unauthorized/.test(error.code);
    return refuseMove(isDenied ? 'target_doctor_unauthorized' : 'reasons_unavailable');
  });
  return reasons.map(({ id, reasonName }) => ({ id, name: reasonDisplayText(reasonName, i18next.language) }));
}

function MoveConfirmationDialog(question: Question) {
  const { appointment, from, to, times, reasons, canNotifyPatient, answer } = question;
  const { t } = useTranslation();
  const { title, reason } = appointmentFacts(appointment);
  // Ids can't help here, as a list with the appointment's own id never reaches the dialog. A
  // reason with the same folded name is preselected, and null means that the user must choose.
  const [reasonId, setReasonId] = useState(
    () => reasons.find(({ name }) => fold(name) === fold(reason ?? ''))?.id ?? null,
  );
  const [notifyPatient, setNotifyPatient] = useState(true);
  // Fixed at the first render. Otherwise the autofocus mark would jump from the list to the
  // confirm button as soon as a reason is picked.
  const [startsInReason] = useState(reasons.length > 0 && reasonId === null);
  // The new side is recognised by identity: `at` is the very `times` object there, while the old
  // side passes the appointment itself. Names appear only when the person changes.
  const side = (id: string, label: string, person: CalendarPerson, at: Times) => (
    <Paper p="sm" data-testid={id} bg={at === times ? 'var(--accent-ground)' : undefined}>
      <Text size="xs" c="dimmed">
        {label}
      </Text>
      {from.id !== to.id && <Text fw={600}>{person.name}</Text>}
      <Text>{timesText(at)}</Text>
    </Paper>
  );
  // Closing and cancelling both answer null. Confirming stays disabled while a list is shown
  // without a choice, so a null reason gets through only when there was no list.
  return (
    <Dialog
      title={t('calendar.moveAppointmentConfirm.title', 'Déplacer le rendez-vous')}
      onClose={() => answer(null)}
    >
      <Stack gap="sm" data-testid="move-appointment-confirm">
        <Text>{t('calendar.moveAppointmentConfirm.message', 'Déplacer « {{title}} » ?', { title })}</Text>
        {side('move-appointment-from', t('calendar.moveAppointmentConfirm.from', 'Avant'), from, appointment)}
        {side('move-appointment-to', t('calendar.moveAppointmentConfirm.to', 'Après'), to, times)}
        {reasons.length > 0 && (
          <Select
            required
            allowDeselect={false}
            data-testid="move-appointment-reason"
            data-autofocus={startsInReason || undefined}
            label={t('calendar.moveAppointmentConfirm.reason', 'Raison de la visite')}
            data={reasons.map(({ id, name }) => ({ value: String(id), label: name }))}
            value={reasonId === null ? null : String(reasonId)}
            onChange={(value) => setReasonId(Number(value))}
          />
        )}
        {canNotifyPatient && (
          <Checkbox
            data-testid="move-appointment-notify-patient"
            label={t('calendar.moveAppointmentConfirm.notifyPatient', 'Prévenir le patient')}
            checked={notifyPatient}
            onChange={(event) => setNotifyPatient(event.currentTarget.checked)}
          />
        )}
        <Group justify="flex-end" gap="sm" mt="sm">
          <Button variant="default" onClick={() => answer(null)}>
            {t('ui.cancel', 'Annuler')}
          </Button>
          <Button
            data-autofocus={!startsInReason || undefined}
            disabled={reasons.length > 0 && reasonId === null}
            onClick={() => answer({ reasonId, notifyPatient })}
          >
            {t('calendar.moveAppointmentConfirm.confirm', 'Déplacer')}
          </Button>
        </Group>
      </Stack>
    </Dialog>
  );
}
