/*
 * Lets the user scan paper and makes a task of the stored document. The button opens a scanner
 * window, which gets the task's own fields, the rule for when saving is allowed, the title and a
 * function to call once the file is stored. That function then creates the task from the file's id
 * and the current choices. Doctor, board and assignee start from the last scan on this computer,
 * and each is checked against what exists now before it is used.
 */
import { Button, Select } from '@mantine/core';
import { IconScan } from '@tabler/icons-react';
import { lazy, Suspense, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { localDay, printedDay } from '#shared/dates.ts';
import type { Assignee } from '#shared/tasks/task-changes.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { useAnswer, useCreate, WindowDoctor } from '../../data/operations.ts';
import { useCanScan } from '../../scanning/scan-buttons.tsx';
import { TaskAvatar } from '../board/task-pieces.tsx';
import type { Board } from '../data/board.ts';
import { nameOf } from '../names.ts';
import { assigneeText, avatarOfAssignee } from '../pickers/assignee.ts';
import { AssigneePicker } from '../pickers/assignee-picker.tsx';
import { LabelsField } from '../pickers/labels-field.tsx';
import { lastScan, onlyOrLastDoctor } from './last-choices.ts';

/**
 * `lazy` wants a module with a default export, hence the renaming. It has to stand outside the
 * components: made anew in each render, it would be a different component each time and lose its
 * state.
 */
const ScannerModal = lazy(async () => ({
  default: (await import('../../scanning/scanner-modal.tsx')).ScannerModal,
}));

interface Props {
  board: Board;
  /** The board that is being looked at. */
  boardUuid: string | undefined;
}

/** Scans paper into a document and the task about it. Only where this computer has a scanner. */
export function ScanToTaskButton(props: Props) {
  // All hooks come before the early return, so their order is the same whether or not there is a
  // scanner.
  const { t } = useTranslation();
  const [isOpen, setIsOpen] = useState(false);
  if (!useCanScan()) return null;
  // `ScanToTask` is mounted only while open. Each opening therefore reads the last choices again
  // and begins without labels.
  return (
    <>
      <Button variant="default" leftSection={<IconScan size={16} />} onClick={() => setIsOpen(true)}>
        {t('tasks.board.scan', 'Scanner')}
      </Button>
      {isOpen && <ScanToTask {...props} onClose={() => setIsOpen(false)} />}
    </>
  );
}

/**
 * Holds the choices while the scanner window shows them. The assignee on screen is derived in each
 * render and not stored, because it depends on the doctor and on an answer that may come later.
 */
function ScanToTask({ board, boardUuid, onClose }: Props & { onClose(): void }) {
  const { t } = useTranslation();
  const { doctors } = board;
  // The settings must be loaded, with at least one board.
  const { settings } = board.settings.data!;
  const { boards, instructions } = settings;
  // Any part may be missing or out of date, for instance a board that was deleted since.
  const [last] = useState(lastScan.read);
  // Empty if there are several doctors and none was remembered. Saving is then blocked until one
  // is chosen.
  const [doctorCode, setDoctorCode] = useState(() => onlyOrLastDoctor(board, last.doctorCode));
  // The board of the last scan goes before the one being looked at; the first board is the last
  // resort.
  const [place, setPlace] = useState(
    () => boards.find(({ uuid }) => uuid === last.boardUuid)?.uuid ?? boardUuid ?? boards[0]!.uuid,
  );
  // The raw choice, possibly of somebody who isn't at this doctor. It is kept all the same:
  // switching to another doctor and back brings the chosen person back.
  const [chosen, setChosen] = useState(last.assignee ?? null);
  const [labels, setLabels] = useState<string[]>([]);

  const doctor = board.doctorOf(doctorCode);
  const people = doctor?.people ?? [];
  // Not asked as long as the doctor has no people. Such a query stays pending for good, which is
  // why `canSave` below waits for it only if there are people.
  const routing = useAnswer('get-results-routing', {}, { doctor: doctorCode, enabled: people.length > 0 });
  // Unless somebody is chosen, the task goes where the doctor's new results go.
  const { effective } = routing.data ?? {};
  // An assignee names either an instruction or a person. An instruction fits every doctor here, a
  // person only the selected one.
  const isThere = (assignee: Assignee) =>
    !!assignee &&
    ('ai' in assignee
      ? instructions.some(({ uuid }) => uuid === assignee.ai)
      : people.some(({ uuid }) => uuid === assignee.person));
  // In order of preference: the user's choice, the destination of new results, the first person.
  // If the chosen person isn't at this doctor and results go to an existing instruction, that
  // instruction is taken; if it is gone too, the first person is. Until the routing has arrived
  // the second place is null, and saving waits so that the first person doesn't slip in.
  const candidates: Assignee[] = [
    chosen,
    effective && (effective.kind === 'ai' ? { ai: effective.instructionUuid } : { person: effective.uuid }),
    people[0] ? { person: people[0].uuid } : null,
  ].map((candidate) => candidate ?? null);
  // Null only if no candidate exists, which can't happen while the doctor has people. So the
  // picker offers "nobody" only without people: otherwise that choice would fall through to a
  // default at once.
  const assignee = candidates.find(isThere) ?? null;
  const who = assigneeText(assignee, people, settings, t);
  const create = useCreate(doctorCode);

  // Runs after the file is stored. A failure is reported here and not passed on, as the scan
  // itself has succeeded.
  async function createTask(fileId: number) {
    // Writes the choice and not the assignee in use. If a default were stored, it would count as a
    // choice next time and hide a later change of the routing. It is written before the task is
    // created, so it is remembered even if that fails.
    lastScan.write({ doctorCode, boardUuid: place, assignee: chosen });
    try {
      await create('create-task', { source: 'scan', fileId, boardUuid: place, assignee, labels });
      notifySuccess(
        assignee
          ? t('tasks.board.toastScanSaved', 'Le scan est une tâche de {{who}}.', { who })
          : t('tasks.board.toastScanSavedUnassigned', 'Le scan est sur le tableau.'),
      );
    } catch (error) {
      // The document is stored, and listed among the new ones.
      notifyError(error);
    }
  }
  // Built here and shown inside the scanner window, so the state stays with the code that creates
  // the task.
  const fields = (
    <>
      {doctors.length > 1 && (
        <Select
          required
          data-autofocus
          label={t('tasks.board.doctorField', 'Médecin')}
          allowDeselect={false}
          value={doctorCode || null}
          data={doctors.map((each) => ({ value: each.doctorCode, label: each.doctorName }))}
          onChange={(chosenDoctor) => setDoctorCode(chosenDoctor!)}
        />
      )}
      <Select
        label={t('tasks.board.board', 'Tableau')}
        allowDeselect={false}
        value={place}
        data={boards.map((each) => ({ value: each.uuid, label: nameOf(each) }))}
        onChange={(uuid) => setPlace(uuid!)}
      />
      {doctor && people.length + instructions.length > 0 && (
        <AssigneePicker
          people={people}
          me={doctor.me}
          instructions={instructions}
          value={assignee}
          allowsNobody={!people.length}
          onPick={setChosen}
          target={(open) => (
            <Button
              variant="default"
              justify="start"
              leftSection={<TaskAvatar {...avatarOfAssignee(assignee, people)} size={18} />}
              onClick={open}
            >
              {who}
            </Button>
          )}
        />
      )}
      <LabelsField settings={board.settings.data!.settings} value={labels} onChange={setLabels} />
    </>
  );
  // A doctor is needed here even before one is chosen, so the first stands in; `canSave` keeps
  // anything from being saved meanwhile. Until the scanner's code is loaded, `Suspense` shows
  // nothing.
  return (
    <WindowDoctor value={doctorCode || doctors[0]!.doctorCode}>
      <Suspense>
        <ScannerModal
          patientId={null}
          onClose={onClose}
          taskSave={{
            fields,
            saveLabel: t('tasks.board.scanSave', 'Créer la tâche'),
            discardLabel: t('tasks.board.discard', 'Jeter le scan'),
            canSave: doctorCode !== '' && !(people.length > 0 && routing.isPending),
            // `count` selects the form of the text: one page gives only the day, three pages add
            // "(3 pages)".
            titleOf: (count) =>
              t('tasks.board.scanTitle', {
                count,
                d: printedDay(localDay()),
                defaultValue_one: 'Scan du {{d}}',
                defaultValue_other: 'Scan du {{d}} ({{count}} pages)',
              }),
            onStored: createTask,
          }}
        />
      </Suspense>
    </WindowDoctor>
  );
}
