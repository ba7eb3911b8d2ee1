/*
 * A row of buttons for what usually follows in a task's patient: an appointment, an e-mail, a chat
 * message, a note in the record, billing. What needs a doctor's account goes through
 * `useGoInAccount`, which opens the page at once or hands the window over first, and the details
 * travel as router state. On a practice board, mail and chat go to the practice pages instead.
 * Billing runs in place if the window has the task's doctor open; otherwise the code travels as
 * `taskAction` to the task's own board path, where `OwnBilling` picks it up.
 */
import { Button, Group } from '@mantine/core';
import { IconCalendarPlus, IconMail, IconMessageCircle, IconNotes, IconReceipt } from '@tabler/icons-react';
import type { TFunction } from 'i18next';
import { useEffect, useEffectEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation, useNavigate } from 'react-router';
import type { TaskDetail } from '#shared/tasks/task.ts';
import { useFastBilling } from '../../billing/entry/payment/fast-billing.ts';
import { notifyWarning } from '../../data/notifications.ts';
import { useAnswer } from '../../data/operations.ts';
import { usePermission } from '../../shell/context.ts';
import { displayName } from '../board/task-pieces.tsx';
import { boardPathOf } from '../board-state.ts';
import type { TaskBookingRequest } from '../booking/task-booking.tsx';
import { useGoInAccount, useIsOwn } from './own-task.ts';
import type { SectionProps } from './task-panel.tsx';

/**
 * `task.patient` may be null, so the caller checks it once and passes it separately; nothing below
 * has to check again.
 */
type Props = SectionProps & { patient: NonNullable<TaskDetail['patient']> };

/** What is often done next for the patient of a task. */
export function PatientActions({ board, task, patient, change }: Props) {
  const { t } = useTranslation();
  const goInAccount = useGoInAccount(task);
  const navigate = useNavigate();
  // `useFastBilling` takes no doctor, so `OwnBilling` is mounted only in the task's own account.
  // In another one the billing buttons just navigate.
  const isOwn = useIsOwn(task);
  const mayReadRecords = usePermission('patients.profile');
  // `consultationId` is also the state of the note button: null shows it unpressed and a click
  // sends `on: true`, an id shows it pressed and a click sends `on: false`.
  const { uuid, doctorCode, consultationId } = task;

  const book = () => {
    const patientName = displayName(patient);
    const taskBooking: TaskBookingRequest = { doctorCode, uuid, patientId: patient.id, patientName };
    goInAccount('/calendar', { taskBooking });
  };
  // The practice page isn't tied to one account, so the state has to name the doctor; in the other
  // case the account already tells whose mail it is.
  const write = (to: string) =>
    board.isPractice
      ? navigate('/practice/mail', { state: { mailTo: { to, doctorCode } } })
      : goInAccount('/mail', { mailTo: { to } });
  return (
    <Group gap="xs">
      <Button size="compact-sm" variant="default" leftSection={<IconCalendarPlus size={14} />} onClick={book}>
        {t('tasks.board.bookAppt', 'Rendez-vous')}
      </Button>
      {board.doctorOf(doctorCode)?.canMail && (
        <Button
          size="compact-sm"
          variant="default"
          leftSection={<IconMail size={14} />}
          disabled={!patient.email}
          title={
            patient.email
              ? t('tasks.board.mailTo', 'Écrire à {{email}}', { email: patient.email })
              : t('tasks.board.noMail', 'La fiche n’a pas d’adresse e-mail')
          }
          onClick={() => write(patient.email!)}
        >
          {t('tasks.board.mail', 'E-mail')}
        </Button>
      )}
      <ChatButton {...{ board, task, patient }} />
      {mayReadRecords && (
        <Button
          size="compact-sm"
          variant={consultationId ? 'light' : 'default'}
          leftSection={<IconNotes size={14} />}
          aria-pressed={consultationId !== null}
          title={
            consultationId
              ? t('tasks.board.noteOff', 'Retirer la note du dossier')
              : t('tasks.board.noteOn', 'Écrire la tâche comme note dans le dossier')
          }
          onClick={() => change({ kind: 'consultation', on: !consultationId })}
        >
          {t('tasks.board.note', 'Note au dossier')}
        </Button>
      )}
      {isOwn ? (
        <OwnBilling patientId={patient.id} />
      ) : (
        <BillingButtons onBill={(code) => goInAccount(boardPathOf(task), { taskAction: code })} />
      )}
    </Group>
  );
}

/** For a patient who uses the app, at a doctor whose chat this person may use. */
function ChatButton({ board, task, patient }: Pick<Props, 'board' | 'task' | 'patient'>) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const goInAccount = useGoInAccount(task);
  const { doctorCode } = task;
  const account = useAnswer(
    'get-chat-account',
    { patientId: patient.id },
    { doctor: doctorCode, retry: false },
  );
  // Loading, a refusal and an empty answer all end here, so the button appears late rather than
  // disabled. Without retries a refusal settles this at once.
  if (!account.data) return null;
  const asked = { chatWith: { patientId: patient.id, doctorCode } };
  return (
    <Button
      size="compact-sm"
      variant="default"
      leftSection={<IconMessageCircle size={14} />}
      title={t('tasks.board.chatWith', 'Écrire à {{name}} dans son application', {
        name: displayName(patient),
      })}
      onClick={() =>
        board.isPractice ? void navigate('/practice/chat', { state: asked }) : goInAccount('/chat', asked)
      }
    >
      {t('tasks.board.chatShort', 'Message')}
    </Button>
  );
}

/** Also bills what a window with another account has handed over. */
function OwnBilling({ patientId }: { patientId: number }) {
  const { bill, isReady, paymentModal } = useFastBilling(patientId);
  const { state, pathname, search } = useLocation();
  const navigate = useNavigate();
  // Only a code from `codes` counts. Other state, or none, gives undefined and bills nothing.
  const handedOver = codes.find((code) => code === state?.taskAction);
  // Replacing the entry with the same address but no state drops `taskAction` before billing
  // starts; otherwise a reload or a way back to this entry would bill once more. As an effect
  // event it reads the current address and `bill` without making the effect depend on them.
  const billHandedOver = useEffectEvent(async (code: string) => {
    await navigate(pathname + search, { replace: true });
    bill(code);
  });
  // Runs again when `isReady` turns true, so a code that arrives before billing is ready waits
  // here.
  useEffect(() => {
    if (handedOver && isReady) void billHandedOver(handedOver);
  }, [handedOver, isReady]);
  return (
    <>
      <BillingButtons isReady={isReady} onBill={bill} />
      {paymentModal}
    </>
  );
}

/**
 * The order of the buttons, and also the list a handed over code is checked against.
 */
const codes = ['WTS11', 'WTS12'];

/**
 * `isReady` defaults to true because buttons that only navigate have nothing to wait for; the
 * waiting is done in `OwnBilling` after the hand over.
 */
function BillingButtons({ isReady = true, onBill }: { isReady?: boolean; onBill(code: string): void }) {
  const { t } = useTranslation();
  return codes.map((code) => (
    <Button
      key={code}
      size="compact-sm"
      variant="default"
      leftSection={<IconReceipt size={14} />}
      title={t('notificationsPage.bill', 'Facturer {{code}}', { code })}
      disabled={!isReady}
      onClick={() => onBill(code)}
    >
      {code}
    </Button>
  ));
}

/** Somebody has written into the note that the task had made. */
export function notifyNoteStays(t: TFunction): void {
  // A warning and not an error: `OpenTask` calls this when the change itself went through and only
  // the note was left behind.
  notifyWarning(
    t(
      'tasks.board.noteStays',
      'La note de cette tâche a été complétée depuis : elle reste dans le dossier du patient précédent.',
    ),
  );
}
