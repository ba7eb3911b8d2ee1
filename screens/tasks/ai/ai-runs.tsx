/*
 * Lists the runs of the AI at a task and lets each be opened down to its single steps.
 * `TaskAiRuns` fetches the runs of one task, and `AiRunRow` draws a run with its status, figures
 * and error. The steps aren't taken from that list: opening a row mounts `Steps`, which asks the
 * same operation again for that one run. `Step` then draws each entry according to its kind, with
 * small helpers that leave out whatever is missing.
 */
import { Badge, Code, Group, Stack, Text } from '@mantine/core';
import i18next, { type TFunction } from 'i18next';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { AiRun, AiRunStep } from '#shared/tasks/ai-run.ts';
import type { TaskDetail } from '#shared/tasks/task.ts';
import { formatNumber, numberLocale } from '../../data/numbers.ts';
import { useAnswer } from '../../data/operations.ts';
import { Answered } from '../../ui/pages/states.tsx';
import { relativeTime } from '../board/times.ts';
import { aiReadSummaryText, aiRunErrorText, toolName } from './ai-texts.ts';

/** How the AI has worked at a task, with all that it read and wrote. */
export function TaskAiRuns({ task, now }: { task: TaskDetail; now: number }) {
  const { t } = useTranslation();
  const answer = useAnswer('list-ai-runs', { uuid: task.uuid });
  // While the answer is pending or has failed, the list is empty and the whole section stays away,
  // heading included.
  const runs = answer.data?.runs ?? [];
  if (!runs.length) return null;
  return (
    <section>
      <Text component="h3" size="sm" fw={600}>
        {t('tasks.board.aiRuns', 'Travail de l’IA')}
      </Text>
      {runs.map((run) => (
        <AiRunRow key={run.id} run={run} now={now} />
      ))}
    </section>
  );
}

/** One run, whose steps open below it. With `withTask`, it names the task. */
export function AiRunRow({ run, now, withTask }: { run: AiRun; now: number; withTask?: boolean }) {
  const { t } = useTranslation();
  // Follows the `details` element, which opens and closes by itself. Its content is in the page
  // even when closed, so without this state every row would fetch its steps at once.
  const [isOpen, setIsOpen] = useState(false);
  const tokens = tokensText(run.tokensInput, run.tokensOutput, t);
  // The time must stay first, because the summary takes `meta[0]` when it doesn't name the task.
  // Tokens and cost may be null and are filtered out before joining.
  const meta = [
    relativeTime(run.startedAt, now, t),
    run.client,
    t('tasks.board.aiRunSteps', {
      count: run.tools.length,
      defaultValue_one: '{{count}} étape',
      defaultValue_other: '{{count}} étapes',
    }),
    tokens,
    costText(run.costUsd),
  ];
  return (
    <details onToggle={({ currentTarget }) => setIsOpen(currentTarget.open)}>
      <summary>
        <Group component="span" display="inline-flex" gap="xs">
          <Badge size="sm" color={colors[run.status]}>
            {statusText(run.status, t)}
          </Badge>
          <Text span size="sm">
            {withTask ? (run.taskTitle ?? '—') : meta[0]}
          </Text>
        </Group>
      </summary>
      <Stack gap="xs" py="xs">
        <Text size="xs" c="dimmed">
          {meta.filter(Boolean).join(' · ')}
        </Text>
        {run.error && <Text size="sm">{aiRunErrorText(run.error, t)}</Text>}
        {isOpen && run.hasSteps && <Steps run={run} />}
      </Stack>
    </details>
  );
}

const colors = { running: 'petrol', done: 'green', released: 'gray', failed: 'red' } as const;

/**
 * A table of functions, so that only the text of the given status is translated. A new status
 * needs an entry here and in `colors`.
 */
function statusText(status: AiRun['status'], t: TFunction): string {
  return {
    running: () => t('tasks.board.aiRun_running', 'En cours'),
    done: () => t('tasks.board.aiRun_done', 'Terminé'),
    released: () => t('tasks.board.aiRun_released', 'Rendu'),
    failed: () => t('tasks.board.aiRun_failed', 'Échoué'),
  }[status]();
}

/**
 * Null means that no cost is known and shows nothing, whereas 0 is shown as an amount. Four
 * decimals keep small sums visible: 0.01234 appears as 0.0123, not as 0.01.
 */
const costText = (usd: number | null) =>
  usd === null
    ? null
    : usd.toLocaleString(numberLocale(), { style: 'currency', currency: 'USD', maximumFractionDigits: 4 });

/**
 * Gives nothing when both counts are null or 0. If just one is missing it is written as 0, so 1200
 * and null become 1200 read and 0 written.
 */
const tokensText = (input: number | null, output: number | null, t: TFunction) =>
  input || output
    ? t('tasks.board.aiTokens', '{{input}} jetons lus, {{output}} écrits', {
        input: formatNumber(input ?? 0),
        output: formatNumber(output ?? 0),
      })
    : null;

/**
 * Asks with the run's own `doctorCode`. The answer is again a list of runs, of which the first is
 * used; if it is empty, no steps appear.
 */
function Steps({ run }: { run: AiRun }) {
  const answer = useAnswer('list-ai-runs', { runId: run.id }, { doctor: run.doctorCode });
  return (
    <Answered by={answer}>
      {({ runs }) => (
        <Stack component="ol" gap="sm" m={0} pl="md">
          {runs[0]?.steps.map((step, index) => (
            <li key={index}>
              <Step step={step} />
            </li>
          ))}
        </Stack>
      )}
    </Answered>
  );
}

/**
 * The kind of the step decides which fields exist, so each case reads its own. All share `head`
 * for the title with the time, and `line` for a text that may be missing.
 */
function Step({ step }: { step: AiRunStep }) {
  const { t } = useTranslation();
  const time = new Date(step.at).toLocaleTimeString(i18next.language);
  // Callers may pass null for a detail they don't have: it is dropped together with its separator.
  const head = (title: string, ...more: (string | null)[]) => (
    <Text size="sm" fw={600}>
      {title}{' '}
      <Text span size="xs" c="dimmed">
        {[time, ...more].filter(Boolean).join(' · ')}
      </Text>
    </Text>
  );
  const line = (text: string | null) => text && <Text size="sm">{text}</Text>;
  // Takes milliseconds: 1500 is handed on as 1.5 and gets the unit after it.
  const seconds = (ms: number) => `${formatNumber(ms / 1000, 1)} s`;
  switch (step.kind) {
    case 'start':
      return (
        <>
          {head(t('tasks.board.aiStepStart', 'Début'), step.model)}
          {line(step.task)}
          {line(step.instruction)}
        </>
      );
    // One answer of the model: how long it took, its tokens, its text and the names of the tools
    // it asked for.
    case 'turn':
      return (
        <>
          {head(
            t('tasks.board.aiShort', 'IA'),
            seconds(step.ms),
            tokensText(step.tokensIn, step.tokensOut, t),
          )}
          {line(step.text)}
          {step.tools.length > 0 &&
            line(
              t('tasks.board.aiStepAsked', 'Demande : {{names}}', {
                names: step.tools.map((name) => toolName(name, t)).join(', '),
              }),
            )}
        </>
      );
    // One call of a tool. Arguments stand one per line: strings as they are, so that their line
    // breaks survive, other values as JSON, such as `pages: [1,2]`. An image without a page is
    // listed as a dash, and a long result scrolls within its own box.
    case 'tool':
      return (
        <>
          {head(
            toolName(step.name, t),
            seconds(step.ms),
            step.ok ? null : t('tasks.board.aiStepError', 'refusé'),
          )}
          {Object.keys(step.args).length > 0 && (
            <Code block>
              {Object.entries(step.args)
                .map(
                  ([name, value]) => `${name}: ${typeof value === 'string' ? value : JSON.stringify(value)}`,
                )
                .join('\n')}
            </Code>
          )}
          {step.read && line(aiReadSummaryText(step.read, t))}
          {step.images.length > 0 &&
            line(
              t('tasks.board.aiStepImages', 'Images de pages données : {{pages}}', {
                pages: step.images.map((page) => page ?? '—').join(', '),
              }),
            )}
          {step.result && (
            <Code block mah="16rem" style={{ overflow: 'auto' }}>
              {step.result}
            </Code>
          )}
        </>
      );
    // Closes the run with its token counts and cost. Error and summary each take a line only if
    // there is a text for them.
    case 'end':
      return (
        <>
          {head(
            t('tasks.board.aiStepEnd', 'Fin'),
            tokensText(step.tokensIn, step.tokensOut, t),
            costText(step.costUsd),
          )}
          {line(aiRunErrorText(step.error, t))}
          {line(step.summary)}
        </>
      );
  }
}
