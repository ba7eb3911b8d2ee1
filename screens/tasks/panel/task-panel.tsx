/*
 * Shows one task with its sections and the actions on the whole of it: finish, reopen, delete,
 * follow up. `TaskDetails` takes the key apart, loads the task and sets its doctor for everything
 * inside; `OpenTask` then hands the same `section` props to the parts. Their edits come back
 * through `change`, which sends them as one request and answers with the task or false. Comment
 * drafts and waiting file removals are kept outside the components, so finishing has to send the
 * draft first, and deleting has to send the removals first.
 */
import { ActionIcon, Button, Group, Menu, Stack, Text } from '@mantine/core';
import { IconCheck, IconDots, IconRotate, IconX } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { LONGEST_DESCRIPTION, LONGEST_TITLE, type TaskDetail, type TaskRecord } from '#shared/tasks/task.ts';
import type { TaskChangeInput } from '#shared/tasks/task-changes.ts';
import { Refusal } from '../../data/bridge.ts';
import { notifyError } from '../../data/notifications.ts';
import { useAction, useAnswer, WindowDoctor } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import { Slots } from '../../shell/extensions.tsx';
import { AutosaveInput } from '../../ui/forms/autosave-input.tsx';
import { confirm } from '../../ui/pages/confirm.tsx';
import { SidePanel } from '../../ui/pages/layouts.tsx';
import { notifyWithAction } from '../../ui/pages/notify-with-action.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { TaskAiLine } from '../ai/ai-line.tsx';
import { TaskAiRuns } from '../ai/ai-runs.tsx';
import { displayName, placeName, shownTitle } from '../board/task-pieces.tsx';
import { useFileDrop } from '../board/use-file-drop.ts';
import type { Board } from '../data/board.ts';
import { commentDrafts } from '../data/comment-drafts.ts';
import { useNow } from '../data/now.ts';
import { taskPanelActions } from '../extension-points.ts';
import { nameOf } from '../names.ts';
import { NewTaskDialog } from '../new-task/new-task-dialog.tsx';
import { TaskAttachments } from './attachments.tsx';
import { TaskComments } from './comments.tsx';
import { DoctorMenu } from './doctor-menu.tsx';
import { TaskDocumentSection } from './document-section.tsx';
import { TaskFields } from './fields.tsx';
import { TaskHistory } from './history.tsx';
import classes from './panel.module.css';
import { usePanelWidth } from './panel-width.tsx';
import { notifyNoteStays, PatientActions } from './patient-actions.tsx';
import { PatientSection } from './patient-section.tsx';
import { removals } from './removals.ts';

interface Props {
  board: Board;
  /** "10000001:…": the doctor and the task's uuid. */
  taskKey: string;
  onOpen(task: Pick<TaskRecord, 'doctorCode' | 'uuid'>): void;
  /**
   * Also called by the panel itself, once the task is finished or deleted.
   */
  onClose(): void;
  /** Leads to the task on its board, from elsewhere. */
  onShowBoard?(task: TaskRecord): void;
}

/** One task beside the board. */
export function TaskPanel(props: Props) {
  const { t } = useTranslation();
  // `edge` has to stay directly before the panel: dragging it measures its next sibling to work
  // out the width.
  const { edge, style } = usePanelWidth();
  return (
    <>
      {edge}
      <SidePanel aria-label={t('tasks.board.task', 'Tâche')} className={classes.panel} style={style}>
        <TaskDetails {...props} />
      </SidePanel>
    </>
  );
}

/** One task with all that belongs to it. What is in it belongs to the doctor of the task. */
export function TaskDetails({ taskKey, ...props }: Props) {
  // “10000001:abc” gives doctor 10000001 and uuid abc. A missing half becomes an empty string, so
  // both are strings in any case.
  const [doctor = '', uuid = ''] = taskKey.split(':');
  // The previous answer stays on screen while the task of another key loads, so the panel doesn't
  // go blank in between.
  const detail = useAnswer('get-task', { uuid }, { doctor, placeholderData: (before) => before });
  // `OpenTask` has to be inside `WindowDoctor`, since its own `update-task` and `delete-task` name
  // no doctor.
  return (
    <WindowDoctor value={doctor}>
      <Answered by={detail}>{(task) => <OpenTask {...props} task={task} />}</Answered>
    </WindowDoctor>
  );
}

/**
 * What `OpenTask` spreads into its sections; some of them get a prop or two more.
 */
export interface SectionProps {
  board: Board;
  task: TaskDetail;
  /**
   * One reading of the clock, shared by the sections so that they agree with each other.
   */
  now: number;
  /** Returns the changed task, or false after telling why it couldn't be changed. */
  change(...changes: TaskChangeInput[]): Promise<TaskRecord | false>;
  onOpen(task: Pick<TaskRecord, 'doctorCode' | 'uuid'>): void;
}

function OpenTask({
  board,
  task,
  onOpen,
  onClose,
  onShowBoard,
}: { task: TaskDetail } & Omit<Props, 'taskKey'>) {
  const { t } = useTranslation();
  const now = useNow();
  const { uuid } = task;
  // The settings must have been loaded before a task is opened; without them this line throws.
  const { settings } = board.settings.data!;
  const [isFollowUp, setIsFollowUp] = useState(false);
  /** Whom the text of the document names. */
  const [proposedId, setProposedId] = useState<number | null>(null);
  // Files dropped anywhere on the task join the draft of the next comment, after those already in
  // it. `isFileOver` is taken out because the rest is spread onto the `Stack`, and goes to the
  // comments instead.
  const { isFileOver, ...fileDrop } = useFileDrop((files) =>
    commentDrafts.write(task, { files: [...commentDrafts.of(task).files, ...files] }),
  );
  // Failures are told here, so whoever calls `change` must not report them again.
  const update = useAction('update-task', {
    // Two people edited one text: what was typed stays in the field.
    onError: (error) =>
      notifyError(
        error instanceof Refusal && error.code === 'changed_meanwhile'
          ? new ExplainedError(
              t(
                'tasks.board.errors.textChanged',
                'Quelqu’un d’autre a changé ce texte. Comparez, puis enregistrez de nouveau.',
              ),
            )
          : error,
      ),
  });
  const remove = useAction('delete-task', {
    onSuccess() {
      // The draft would otherwise outlive its task.
      commentDrafts.write(task, { text: '', files: [] });
      onClose();
    },
  });
  // All the changes given go into one request. A failure becomes false, after `onError` has told
  // it, so callers test the result and need no `catch`.
  const change = (...changes: TaskChangeInput[]) =>
    update.mutateAsync({ uuid, changes }).then(
      ({ task: changed, leavesNote }) => {
        if (leavesNote) notifyNoteStays(t);
        return changed;
      },
      () => false as const,
    );
  const [isFinishing, setIsFinishing] = useState(false);
  const finish = async () => {
    setIsFinishing(true);
    // The order matters: the comment is sent while the task is still open. If sending fails,
    // `notifyError` runs, the task isn't marked as done and the panel stays; a false from `change`
    // ends the same way.
    const isDone = await commentDrafts.send(task).then(
      () => change({ kind: 'done' }),
      (error) => notifyError(error),
    );
    setIsFinishing(false);
    if (!isDone) return;
    onClose();
    // The patient's name says more in the notice; the title is used if there is none.
    const title = displayName(task.patient) || shownTitle(task);
    notifyWithAction(t('tasks.board.toastDone', 'Tâche terminée : {{title}}', { title }), {
      label: t('tasks.board.undo', 'Annuler'),
      // The notice is still there when the panel has closed, and its undo works through the
      // `change` of this render.
      run: () => change({ kind: 'reopen' }),
    });
  };
  const reopen = async () => {
    // Without `onShowBoard` there is nowhere to lead, so reopening then goes without a notice.
    if (!(await change({ kind: 'reopen' })) || !onShowBoard) return;
    // If the task's board is no longer in the settings, the first one is named. There has to be at
    // least one.
    const b = settings.boards.find((each) => each.uuid === task.boardUuid) ?? settings.boards[0]!;
    notifyWithAction(
      t('tasks.board.toastRestored', 'La tâche est de nouveau ouverte : {{b}}', { b: nameOf(b) }),
      { label: t('tasks.board.openBoard', 'Voir sur le tableau'), run: () => onShowBoard(task) },
    );
  };
  const askRemoval = async () => {
    // A document without a patient is in no record and is lost with the task, so the question
    // names it. With a patient, the question only gives the title.
    const hasDocument = task.document && !task.patient;
    const isSure = await confirm({
      title: t('tasks.board.confirmDeleteTask', 'Supprimer cette tâche ?'),
      message: hasDocument
        ? t(
            'tasks.board.confirmDeleteTaskDoc',
            'Le document « {{name}} », qui n’est dans aucun dossier, est supprimé avec elle.',
            {
              name: task.document!.name,
            },
          )
        : t('tasks.board.confirmDeleteTaskText', '« {{title}} » disparaît pour tout le cabinet.', {
            title: task.title,
          }),
      yes: t('tasks.board.delete', 'Supprimer'),
    });
    if (!isSure) return;
    // Files already hidden here may still be waiting for their timer, so their removal is sent and
    // awaited before the task goes. A removal that fails is reported by `removals` itself and
    // doesn't stop the deletion.
    await removals.finish(uuid);
    remove.mutate({ uuid });
  };
  const section: SectionProps = { board, task, now, change, onOpen };

  // The title field starts with `shownTitle`, which may differ from the stored title. If typing
  // began from the shown one, `was` is therefore sent as `task.title`; otherwise the comparison
  // would take the difference for somebody else's edit. The patient that the document section
  // finds goes through `proposedId` up to the patient section.
  return (
    <Stack gap="md" {...fileDrop}>
      {/* The focus begins here, so that a second Enter doesn't finish the task. */}
      <Group className={classes.head} gap="xs" wrap="nowrap" tabIndex={-1} data-autofocus>
        {task.doneAt ? (
          <Button variant="default" leftSection={<IconRotate size={16} />} onClick={reopen}>
            {t('tasks.board.reopen', 'Rouvrir')}
          </Button>
        ) : (
          // Never disabled: the click that ends typing starts the text's own save, and would be lost.
          <Button leftSection={<IconCheck size={16} />} loading={isFinishing} onClick={finish}>
            {t('tasks.board.doneBtn', 'Terminer')}
          </Button>
        )}
        <Slots point={taskPanelActions} props={{ task }} />
        <Menu position="bottom-end">
          <Menu.Target>
            <ActionIcon aria-label={t('tasks.board.menu', 'Autres actions')} ml="auto">
              <IconDots size={18} />
            </ActionIcon>
          </Menu.Target>
          <Menu.Dropdown>
            {onShowBoard && (
              <Menu.Item onClick={() => onShowBoard(task)}>
                {t('tasks.board.openBoard', 'Voir sur le tableau')}
              </Menu.Item>
            )}
            <Menu.Item onClick={() => setIsFollowUp(true)}>
              {t('tasks.board.followUp', 'Nouvelle tâche à la suite…')}
            </Menu.Item>
            <Menu.Item color="red" onClick={askRemoval}>
              {t('tasks.board.delete', 'Supprimer')}
            </Menu.Item>
          </Menu.Dropdown>
        </Menu>
        <ActionIcon aria-label={t('ui.close', 'Fermer')} onClick={onClose}>
          <IconX size={18} />
        </ActionIcon>
      </Group>
      <Group justify="space-between" wrap="nowrap">
        <Text size="sm" c="dimmed" truncate>
          {placeName(task, settings, (item) => nameOf(item))}
        </Text>
        {board.colleagues.some(({ doctorCode }) => doctorCode !== task.doctorCode) && (
          <DoctorMenu {...section} />
        )}
      </Group>

      <PatientSection {...section} proposedId={proposedId} />
      {task.document && <TaskDocumentSection {...section} onPatientFound={setProposedId} />}
      <AutosaveInput
        aria-label={t('tasks.board.title', 'Titre')}
        value={shownTitle(task)}
        maxLength={LONGEST_TITLE}
        isNeeded
        onSave={(title, was) =>
          change({ kind: 'title', title, was: was === shownTitle(task) ? task.title : was })
        }
      />
      <AutosaveInput
        isLong
        aria-label={t('tasks.board.description', 'Description')}
        placeholder={t('tasks.board.descPh', 'Que faut-il savoir ou faire ?')}
        value={task.description}
        maxLength={LONGEST_DESCRIPTION}
        onSave={(description, was) => change({ kind: 'description', description, was })}
      />
      <TaskAiLine {...section} />
      <TaskFields {...section} />
      {task.patient && <PatientActions {...section} patient={task.patient} />}
      <TaskAttachments {...section} />
      <TaskComments {...section} isFileOver={isFileOver} />
      <TaskAiRuns {...section} />
      <LinkedTasks {...section} />
      <TaskHistory {...section} />
      {isFollowUp && (
        <NewTaskDialog
          board={board}
          given={{
            doctorCode: task.doctorCode,
            patientId: task.patient?.id,
            boardUuid: task.boardUuid,
            linkedFromUuid: uuid,
          }}
          onClose={() => setIsFollowUp(false)}
          onCreated={onOpen}
        />
      )}
    </Stack>
  );
}

function LinkedTasks({ task, onOpen }: SectionProps) {
  const { t } = useTranslation();
  // The task this one came from is first, then those linked to it: from A, with B and C, gives A,
  // B, C. With neither, the section is left out.
  const linked = [...(task.linkedFrom ? [task.linkedFrom] : []), ...task.linked];
  if (!linked.length) return null;
  return (
    <section>
      <Text component="h3" size="sm" fw={600}>
        {t('tasks.board.linked', 'Tâches liées')}
      </Text>
      {linked.map(({ uuid, title, doneAt }) => (
        <Button
          key={uuid}
          variant="subtle"
          size="compact-sm"
          justify="start"
          fullWidth
          leftSection={doneAt && <IconCheck size={14} />}
          onClick={() => onOpen({ uuid, doctorCode: task.doctorCode })}
        >
          {title}
        </Button>
      ))}
    </section>
  );
}
