/*
 * Shows one task in a dialog over the record and lets the reader move on to another task without
 * closing it. TaskDetails is drawn once the board's settings have been answered, and gets the
 * board and a key, not the task object.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import type { TaskRecord } from '#shared/tasks/task.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { boardPathOf } from '../board-state.ts';
import { keyOf, useBoard } from '../data/board.ts';
import { TaskDetails } from '../panel/task-panel.tsx';

/** A task over the record of its patient. */
export function TaskWindow({ task, onClose }: { task: TaskRecord; onClose(): void }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const board = useBoard({ withTasks: false });
  // Only the first `task` sets this; later changes of the prop are ignored, and onOpen replaces
  // the key. It is also the React key, so another task gets a fresh TaskDetails without the local
  // state of the previous one.
  const [taskKey, setTaskKey] = useState(keyOf(task));
  return (
    <Dialog
      size="form"
      withCloseButton={false}
      aria-label={t('tasks.board.task', 'Tâche')}
      // Its texts save themselves, and a comment stays as a draft.
      isChanged={false}
      onClose={onClose}
    >
      <Answered by={board.settings}>
        {() => (
          <TaskDetails
            key={taskKey}
            {...{ board, taskKey, onClose }}
            onOpen={(other) => setTaskKey(keyOf(other))}
            onShowBoard={(shown) => navigate(boardPathOf(shown))}
          />
        )}
      </Answered>
    </Dialog>
  );
}
