/*
 * Shows one line about the AI that a task is assigned to, and nothing once the task or the AI's
 * part in it is done. The executor comes from the task's instruction, or else is the main one.
 * Only executors of kind `api` get a button: stop while working, start while waiting unless they
 * run automatically.
 */
import { Button, Group, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { MAIN_EXECUTOR } from '#shared/tasks/main-executor.ts';
import { AI_CLAIM_STALE_MS } from '#shared/tasks/task.ts';
import { useAction } from '../../data/operations.ts';
import { TaskAvatar } from '../board/task-pieces.tsx';
import { nameOf } from '../names.ts';
import type { SectionProps } from '../panel/task-panel.tsx';
import { StopAiButton } from './stop-button.tsx';

/** Which AI has the task, and whether it works at it now. The practice's own can be started and stopped here. */
export function TaskAiLine({ board, task, now }: SectionProps) {
  const { t } = useTranslation();
  const run = useAction('run-ai-helper');
  // The settings must have been loaded before this is drawn.
  const { settings } = board.settings.data!;
  if (!task.assigneeAi || task.doneAt || task.aiState === 'done') return null;
  // A claim that is too old no longer counts as work. Without a claim time, `Date.parse` gives
  // NaN, the comparison is false, and the task is shown as waiting.
  const isWorking =
    task.aiState === 'running' && now - Date.parse(task.aiClaimedAt ?? '') < AI_CLAIM_STALE_MS;
  const instruction = settings.instructions.find(({ uuid }) => uuid === task.instructionUuid);
  const wanted = instruction?.executorUuid ?? MAIN_EXECUTOR;
  // May find nothing. The line then uses a general name and offers no button.
  const executor = settings.executors.find(({ uuid }) => uuid === wanted);
  const helper = executor ? nameOf(executor) : t('tasks.board.aiFull', 'Assistant IA');
  const input = { executor: wanted, task: { doctorCode: task.doctorCode, uuid: task.uuid } };
  return (
    <Group gap="sm">
      <TaskAvatar kind="ai" size={20} />
      <Text size="sm">
        {isWorking
          ? t('tasks.board.aiLineWorking', '{{helper}} travaille à cette tâche.', { helper })
          : t('tasks.board.aiLineWaiting', 'La tâche attend {{helper}}.', { helper })}
      </Text>
      {executor?.kind === 'api' && isWorking && <StopAiButton {...input} />}
      {executor?.kind === 'api' && !isWorking && executor.mode !== 'auto' && (
        <Button size="compact-sm" variant="light" loading={run.isPending} onClick={() => run.mutate(input)}>
          {t('tasks.board.aiApiRunTask', 'Commencer maintenant')}
        </Button>
      )}
    </Group>
  );
}
