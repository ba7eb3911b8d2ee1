/*
 * Shows the form for a new task and sends it to the doctor chosen in it. The draft starts from
 * what the caller gives and from the doctor remembered on this computer, and lives in one set of
 * fields. Some fields depend on others: another board clears the column, another doctor may clear
 * the assignee, and a task that isn't put off has no repetition. On saving, the draft is turned
 * into the input of `create-task`; only after that has succeeded is the doctor remembered, the
 * dialog closed and the new task handed to the caller.
 */
import { Button, Group, Select, Textarea, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { LONGEST_DESCRIPTION, LONGEST_TITLE, type RepeatRule, type TaskRecord } from '#shared/tasks/task.ts';
import type { Assignee } from '#shared/tasks/task-changes.ts';
import { type InputOf, useAction } from '../../data/operations.ts';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { useFields } from '../../ui/forms/use-fields.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { TaskAvatar } from '../board/task-pieces.tsx';
import type { Board } from '../data/board.ts';
import { nameOf } from '../names.ts';
import { assigneeText, avatarOfAssignee } from '../pickers/assignee.ts';
import { AssigneePicker } from '../pickers/assignee-picker.tsx';
import { LabelsField } from '../pickers/labels-field.tsx';
import { type ChosenCard, cardAt, TaskPatientField } from '../pickers/task-patient.tsx';
import { DueField, LaterField } from '../pickers/task-times.tsx';
import { lastNewTask, onlyOrLastDoctor } from './last-choices.ts';

/**
 * What the caller knows beforehand. A given doctor or patient is fixed: the doctor's field is left
 * out, and the patient's is disabled. A given board is only the first choice and can be changed.
 */
export interface GivenTask {
  doctorCode?: string;
  /** A card of that doctor. The task is then about this patient. */
  patientId?: number;
  /**
   * Without it, the first board of the settings is preselected.
   */
  boardUuid?: string;
  /**
   * Doesn't appear in the form; it is passed on unchanged when the task is created.
   */
  linkedFromUuid?: string;
}

/**
 * Cancelling calls `onClose` alone. After a successful save both are called, `onClose` first.
 */
interface Props {
  board: Board;
  given: GivenTask;
  onClose(): void;
  onCreated(task: TaskRecord): void;
}

/** Creates a task by hand. */
export function NewTaskDialog({ board, given, onClose, onCreated }: Props) {
  const { t } = useTranslation();
  // The settings must be loaded before this dialog is rendered, and must hold at least one board
  // if none is given: the initial fields rely on both.
  const { settings } = board.settings.data!;
  // With several doctors, only the user knows whose task it is.
  const [startDoctor] = useState(
    () => given.doctorCode ?? onlyOrLastDoctor(board, lastNewTask.read().doctorCode),
  );
  // A `columnUuid` of null means that nobody has picked a column. The form then shows the first
  // one of the board, but none is sent. The patient is kept together with the doctor whose card it
  // is, because the doctor can still change while the dialog is open.
  const [task, field, change] = useFields(() => ({
    doctor: startDoctor,
    title: '',
    description: '',
    patient: (given.patientId
      ? { doctor: startDoctor, patientId: given.patientId }
      : null) as ChosenCard | null,
    boardUuid: given.boardUuid ?? settings.boards[0]!.uuid,
    columnUuid: null as string | null,
    assignee: null as Assignee,
    labels: [] as string[],
    dueAt: null as string | null,
    showAt: null as string | null,
    repeat: null as RepeatRule | null,
  }));
  // Taken once, so that the time fields reckon from the same moment in every render. Saving asks
  // the clock again.
  const [now] = useState(Date.now);
  // Follows the doctor's field, so the task is created at the doctor who is selected when the form
  // is submitted, not at the one it opened with.
  const create = useAction('create-task', { doctor: task.doctor });
  // Undefined as long as no doctor is chosen. The assignee can't be picked then, as there are no
  // people to offer.
  const doctor = board.doctorOf(task.doctor);
  // Empty if the board isn't among the settings, for example if a given one is gone.
  const columns = settings.boards.find(({ uuid }) => uuid === task.boardUuid)?.columns ?? [];
  // Only a person is looked at here, since people belong to a doctor. Instructions come from the
  // settings, which are the same for all doctors in this dialog, so an assigned instruction
  // outlasts a change of doctor.
  const assignee = task.assignee && 'person' in task.assignee ? task.assignee.person : null;
  // Decides the task's source and locks the patient's field.
  const isAboutPatient = given.patientId !== undefined;

  // If finding the card or creating the task fails, the lines after it don't run: the dialog stays
  // open, and what was typed is kept.
  async function save() {
    // A time that has passed meanwhile is no time to wait for.
    const showAt = task.showAt && Date.parse(task.showAt) > Date.now() ? task.showAt : null;
    // A repetition is sent only with a time to wait for. A task put off until 9:00 and submitted
    // at 9:05 goes out with both `showAt` and `repeat` null, and so counts as one for now. An
    // unpicked column is left out by way of `undefined`.
    const input: InputOf<'create-task'> = {
      source: isAboutPatient ? 'dossier' : 'manual',
      title: task.title,
      description: task.description,
      patientId: await cardAt(task.patient, task.doctor),
      boardUuid: task.boardUuid,
      columnUuid: task.columnUuid ?? undefined,
      assignee: task.assignee,
      labels: task.labels,
      dueAt: task.dueAt,
      showAt,
      repeat: showAt ? task.repeat : null,
      linkedFromUuid: given.linkedFromUuid,
    };
    // Everything below depends on this having succeeded.
    const created = await create.mutateAsync(input);
    // Remembered only if the doctor was open to choice. A task started for a given doctor would
    // otherwise change what the next free one begins with.
    if (!given.doctorCode) lastNewTask.write({ doctorCode: task.doctor });
    // Closes first, so that whatever the caller opens for the new task doesn't compete with this
    // dialog.
    onClose();
    onCreated(created.task);
  }

  return (
    <Dialog size="form" title={t('tasks.board.newTask', 'Nouvelle tâche')} onClose={onClose}>
      <Form submit={t('tasks.board.create', 'Créer')} onSubmit={save} onCancel={onClose}>
        <TextInput
          required
          data-autofocus
          label={t('tasks.board.title', 'Titre')}
          maxLength={LONGEST_TITLE}
          {...field('title')}
        />
        {board.doctors.length > 1 && !given.doctorCode && (
          <Select
            required
            label={t('tasks.board.doctorField', 'Médecin')}
            allowDeselect={false}
            value={task.doctor || null}
            data={board.doctors.map(({ doctorCode, doctorName }) => ({
              value: doctorCode,
              label: doctorName,
            }))}
            onChange={(chosen) => {
              // The same person may work for both doctors and then stays assigned. Without an
              // assigned person this finds nobody, and the next line leaves the field alone.
              const isThere = board.doctorOf(chosen!)?.people.some(({ uuid }) => uuid === assignee);
              // Spreading `false` or null adds no field, so `assignee` is overwritten only if its
              // person is missing at the new doctor. Both fields change in one step, so no render
              // shows the new doctor with a person who isn't there. The patient stays as chosen;
              // `cardAt` gets it together with the new doctor on saving.
              change({ doctor: chosen!, ...(assignee && !isThere && { assignee: null }) });
            }}
          />
        )}
        <TaskPatientField
          label={t('tasks.board.patient', 'Patient')}
          doctor={task.doctor}
          disabled={isAboutPatient || !task.doctor}
          value={task.patient}
          onChange={(patient) => change({ patient })}
        />
        <Textarea
          label={t('tasks.board.description', 'Description')}
          autosize
          minRows={2}
          maxRows={10}
          maxLength={LONGEST_DESCRIPTION}
          {...field('description')}
        />
        <FormRow spans={[6, 6]}>
          <Select
            label={t('tasks.board.board', 'Tableau')}
            allowDeselect={false}
            value={task.boardUuid}
            data={settings.boards.map((each) => ({ value: each.uuid, label: nameOf(each) }))}
            onChange={(boardUuid) => change({ boardUuid: boardUuid!, columnUuid: null })}
          />
          <Select
            label={t('tasks.board.column', 'Colonne')}
            allowDeselect={false}
            value={task.columnUuid ?? columns[0]?.uuid ?? null}
            data={columns.map((each) => ({ value: each.uuid, label: nameOf(each) }))}
            onChange={(columnUuid) => change({ columnUuid })}
          />
        </FormRow>
        <Group gap="sm">
          {doctor && doctor.people.length + settings.instructions.length > 0 && (
            <AssigneePicker
              people={doctor.people}
              me={doctor.me}
              instructions={settings.instructions}
              value={task.assignee}
              onPick={(picked) => change({ assignee: picked })}
              target={(open) => (
                <Button
                  variant="default"
                  leftSection={<TaskAvatar {...avatarOfAssignee(task.assignee, doctor.people)} size={18} />}
                  onClick={open}
                >
                  {assigneeText(task.assignee, doctor.people, settings, t)}
                </Button>
              )}
            />
          )}
          <DueField value={task.dueAt} now={now} onChange={(dueAt) => change({ dueAt })} />
          <LaterField
            value={task.showAt}
            repeat={task.repeat}
            now={now}
            onChange={({ showAt, repeat = task.repeat }) =>
              change({ showAt, repeat: showAt ? repeat : null })
            }
          />
          <LabelsField settings={settings} value={task.labels} onChange={(labels) => change({ labels })} />
        </Group>
      </Form>
    </Dialog>
  );
}
