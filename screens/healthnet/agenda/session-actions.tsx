/*
 * Offers the buttons that fit the state of a visit, for the queue and for the other agenda alike.
 * SessionActions goes through the cases in a fixed order: future day, cancelled, absent, session
 * held, billed otherwise, and last the open visit. The first that fits decides. The small
 * components below it each run their own action, so a button shows only its own waiting. What a
 * course allows comes from found, which useDayCourses made.
 */
import { Anchor, Button, Group, Text } from '@mantine/core';
import { IconCheck, IconPlus } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { timeOf } from '#shared/agenda/grid/wall-clock.ts';
import type { HealthNetSession, OrdonnanceRecord } from '#shared/healthnet/records.ts';
import type { Visit } from '../../agenda/visit-points.ts';
import { useAction } from '../../data/operations.ts';
import { NextStepButton } from '../course/course-summary.tsx';
import { useHealthNetModal } from '../modals.ts';
import type { DayCourses } from './day-courses.ts';

interface Props {
  found: DayCourses;
  visit: Visit;
  isCancelled?: boolean;
  isAbsent?: boolean;
  /** The patient was billed otherwise that day. */
  isInvoiced?: boolean;
  /**
   * Without these two callbacks the buttons for an absence aren't drawn.
   */
  onAbsent?(): void;
  onUndoAbsent?(): void;
  onBilled?(): void;
}

/** What can be done for a patient at his visit: record the session, bill it, or take the next step of a course. */
export function SessionActions(props: Props) {
  const { found, visit, isCancelled, isAbsent, isInvoiced, onAbsent, onUndoAbsent, onBilled } = props;
  const { t } = useTranslation();
  const { held, open, active, stateOf, today } = found;
  const { day, patientId } = visit;
  if (day > today) return null;
  // At 10:00 a visit of 14:30 today is later: no session can be recorded for it yet, nor an
  // absence.
  const isLater = day === today && visit.time > timeOf(new Date().toISOString());
  const indemnity = <IndemnityButton found={found} day={day} />;
  // Cancelled before its time, a visit costs nothing; the indemnity is offered once the time has
  // passed.
  if (isCancelled) return isLater ? null : indemnity;
  if (isAbsent)
    return (
      <>
        {onUndoAbsent && <Quiet onClick={onUndoAbsent}>{t('ui.cancel', 'Annuler')}</Quiet>}
        {indemnity}
      </>
    );
  // One button for each course that can take a session that day. When later it is false, which
  // React draws as nothing.
  const addButtons =
    !isLater && open.map((course) => <AddButton key={course.id} course={course} found={found} day={day} />);
  // Comes before the test for isInvoiced, so a recorded session can still be undone or billed.
  if (held.length)
    return (
      <>
        {held.map(({ course, session }) => (
          <HeldSession
            key={session.id}
            {...{ course, session, onBilled }}
            canBill={stateOf(course).billable.length > 0}
          />
        ))}
        {addButtons}
      </>
    );
  if (isInvoiced) return null;
  // An approved course is over when its state says it is due, any other when its sessions are used
  // up. With 8 of 8 it is over; with 0 of 0 it isn't, since nothing is allowed yet.
  const isOver = (course: OrdonnanceRecord) => {
    const { isDue, done, allowed } = stateOf(course);
    return course.status === 'ok' ? isDue : allowed > 0 && done >= allowed;
  };
  // Their next steps are offered only when no session can be recorded now. With none left, or no
  // active course at all, a new prescription is offered.
  const unfinished = active.filter((course) => !isOver(course));
  return (
    <>
      {!isLater && onAbsent && <Quiet onClick={onAbsent}>{t('healthNet.course.absent', 'Absent')}</Quiet>}
      {addButtons}
      {(isLater || !open.length) &&
        unfinished.map((course) => (
          <NextStepButton key={course.id} course={course} matricule={found.matricule} />
        ))}
      {!unfinished.length && <NewPrescriptionButton patientId={patientId} />}
    </>
  );
}

const Quiet = ({ onClick, children }: { onClick(): void; children: string }) => (
  <Button size="compact-sm" variant="subtle" color="gray" onClick={onClick}>
    {children}
  </Button>
);

/**
 * The button bears the act that comes next in the course.
 */
function AddButton({ course, found, day }: { course: OrdonnanceRecord; found: DayCourses; day: string }) {
  const add = useAction('add-healthnet-session');
  return (
    <Button
      size="compact-sm"
      variant="light"
      leftSection={<IconPlus size={14} />}
      loading={add.isPending}
      onClick={() => add.mutate({ ordonnanceId: course.id, date: day })}
    >
      {found.stateOf(course).nextAct}
    </Button>
  );
}

/** What the patient owes for an appointment that he missed or cancelled too late. */
function IndemnityButton({ found, day }: { found: DayCourses; day: string }) {
  const add = useAction('add-healthnet-indemnity');
  // The first active course bears the indemnity, or else the first of all. It must still be open
  // by its state, or nothing is shown.
  const course = found.active[0] ?? found.courses[0];
  // Only the first code of the configuration is used; without one there is no button.
  const [code] = found.config.indemnities;
  if (!course || !code || !found.stateOf(course).isOpen) return null;
  // Once it is recorded, a tick stands in place of the button, so it isn't added twice.
  const isRecorded = course.sessions.some(({ date, acte }) => date === day && acte === code);
  const name = found.config.labels.indemnities[code];
  if (isRecorded)
    return (
      <Text span title={name}>
        <IconCheck size={14} color="var(--mantine-color-green-light-color)" /> {code}
      </Text>
    );
  return (
    <Button
      size="compact-sm"
      variant="light"
      title={name}
      leftSection={<IconPlus size={14} />}
      loading={add.isPending}
      onClick={() => add.mutate({ ordonnanceId: course.id, code, date: day })}
    >
      {code}
    </Button>
  );
}

interface HeldProps {
  course: OrdonnanceRecord;
  session: HealthNetSession;
  canBill: boolean;
  /**
   * Handed on to the invoice window, which gets it as onMemoCreated.
   */
  onBilled?(): void;
}

/**
 * A session on a memo leads to that memo, and one on a private invoice only says so. Just a
 * session with neither can be undone or billed.
 */
function HeldSession({ course, session, canBill, onBilled }: HeldProps) {
  const { t } = useTranslation();
  const openModal = useHealthNetModal();
  const remove = useAction('delete-healthnet-session');
  const { id, memoId, memoNumber, privateInvoiceId } = session;
  const { patientId } = course;
  if (memoId) {
    return (
      <Anchor component="button" type="button" onClick={() => openModal('memo', { patientId, memoId })}>
        {t('healthNet.memo.number', 'Mémoire n° {{number}}', { number: memoNumber })}
      </Anchor>
    );
  }
  if (privateInvoiceId) return <Text span>{t('healthNet.sessions.invoiced', 'Facturée au patient')}</Text>;
  // The quiet button doesn't show that it waits, so a second click during the deletion is dropped
  // here.
  return (
    <Group gap="xs">
      <Quiet onClick={() => !remove.isPending && remove.mutate({ id })}>{t('ui.cancel', 'Annuler')}</Quiet>
      {canBill && (
        <Button
          size="compact-sm"
          variant="light"
          onClick={() =>
            openModal('invoice', { patientId, ordonnanceId: course.id, onMemoCreated: onBilled })
          }
        >
          {t('healthNet.memo.create', 'Créer le mémoire')}
        </Button>
      )}
    </Group>
  );
}

function NewPrescriptionButton({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const openModal = useHealthNetModal();
  const create = useAction('create-healthnet-ordonnance', {
    // The window needs the id of the new record, so it opens only after the record has been
    // created.
    onSuccess: ({ id }) => openModal('ordonnance', { patientId, ordonnanceId: id, isNew: true }),
  });
  return (
    <Button
      size="compact-sm"
      variant="light"
      leftSection={<IconPlus size={14} />}
      loading={create.isPending}
      onClick={() => create.mutate({ patientId })}
    >
      {t('healthNet.list.newOrdonnance', 'Nouvelle ordonnance')}
    </Button>
  );
}
