/*
 * Holds the parts of a task's display that cards and notices share. Plain functions settle what to
 * say, such as whom a task is about, which title it shows and who has it, and the components draw
 * their answers, so that a task reads the same wherever it appears. Labels and places are stored
 * on the task as uuids and looked up in the settings passed in; uuids that aren't found there are
 * skipped.
 */
import { Avatar, Badge, Group, Text } from '@mantine/core';
import { IconMessage, IconPaperclip, IconSparkles, IconUser, IconUserQuestion } from '@tabler/icons-react';
import type { TFunction } from 'i18next';
import { useTranslation } from 'react-i18next';
import { fullName } from '#shared/documents/people.ts';
import type { TaskLabel } from '#shared/tasks/settings.ts';
import type { LabSummary, TaskRecord } from '#shared/tasks/task.ts';
import { colon } from '../../data/text.ts';
import { PersonAvatar } from '../../ui/person-avatar.tsx';
import type { TaskSettings } from '../data/board.ts';
import { LabelChip } from '../labels/label-chip.tsx';
import { personName } from '../names.ts';
import classes from './board.module.css';
import { dueState, relativeTime } from './times.ts';

/**
 * Gives an empty string for nobody, so that callers can fall back with `||`.
 */
export const displayName = (person: Parameters<typeof fullName>[0] | null): string =>
  person ? fullName(person) : '';

/** For whom a task is: a patient, somebody whom a result names, or nobody yet. Tasks without a document need nobody. */
export function personOf(task: TaskRecord): { kind: 'patient' | 'absent' | 'none'; name: string } | null {
  // The patient comes first, even if the result names somebody too; that name counts only while no
  // patient is set.
  if (task.patient) return { kind: 'patient', name: displayName(task.patient) };
  if (task.labSummary?.who) return { kind: 'absent', name: displayName(task.labSummary.who) };
  // The empty name is for callers to replace: `PersonLine` writes its own words for this kind, and
  // others fall back to the title.
  return task.document ? { kind: 'none', name: '' } : null;
}

/** A lab result that nobody has named says what was analysed, rather than what its file is called. */
export function shownTitle({ title, document }: Pick<TaskRecord, 'title' | 'document'>): string {
  // If the title "a.pdf" is also the document's name and its lab titles are TSH and CRP, this
  // gives "TSH, CRP". Without lab titles the joined text is empty and the title stands, as it does
  // for a task without a document.
  return (title === document?.name && document.labTitles.join(', ')) || title;
}

/**
 * Orange marks both cases that lack a patient: a name that isn't linked to one, and no name at
 * all.
 */
export function PersonLine({ task }: { task: TaskRecord }) {
  const { t } = useTranslation();
  const person = personOf(task);
  if (!person) return null;
  return (
    <Text
      fw={600}
      lineClamp={2}
      c={person.kind === 'patient' ? undefined : 'var(--mantine-color-orange-text)'}
    >
      {person.kind === 'none' ? t('tasks.board.noPatient', 'Sans patient') : person.name}
      {person.kind === 'absent' && (
        <Text span size="xs" c="dimmed">
          {' '}
          {t('tasks.board.notInBase', 'non classé')}
        </Text>
      )}
    </Text>
  );
}

/**
 * Keeps the order of the task's labels, not that of the settings. The empty array makes `flatMap`
 * drop a uuid that has no label there.
 */
export const labelsOf = (task: TaskRecord, settings: TaskSettings): TaskLabel[] =>
  task.labels.flatMap((uuid) => settings.labels.find((label) => label.uuid === uuid) ?? []);

export function TaskLabels({ task, settings }: { task: TaskRecord; settings: TaskSettings }) {
  return labelsOf(task, settings).map((label) => <LabelChip key={label.uuid} label={label} isOnCard />);
}

export function DueBadge({ task, now }: { task: TaskRecord; now: number }) {
  const { t } = useTranslation();
  if (!task.dueAt) return null;
  // The keys have to match the states that `dueState` returns.
  const colors = { over: 'red', today: 'orange', later: 'gray' };
  // The tooltip takes the default wording, while the badge asks for one without the time to stay
  // short.
  const due = relativeTime(task.dueAt, now, t);
  return (
    <Badge
      size="sm"
      color={colors[dueState(task.dueAt, now)]}
      title={t('tasks.board.dueTitle', 'À faire pour {{d}}', { d: due })}
    >
      {relativeTime(task.dueAt, now, t, { withTime: false })}
    </Badge>
  );
}

/** How many people have written, and how many files there are. */
export function TaskCounters({ task }: { task: TaskRecord }) {
  const { t } = useTranslation();
  const { commentsCount, attachmentsCount } = task;
  return (
    <>
      {commentsCount > 0 && (
        <Group gap={2} title={t('tasks.board.comments', 'Commentaires')} wrap="nowrap">
          <IconMessage size={14} />
          {commentsCount}
        </Group>
      )}
      {attachmentsCount > 0 && (
        <Group gap={2} title={t('tasks.board.attachments', 'Fichiers joints')} wrap="nowrap">
          <IconPaperclip size={14} />
          {attachmentsCount}
        </Group>
      )}
    </>
  );
}

const marks: Record<string, string> = { high: '↑', low: '↓' };
/**
 * A high CRP of 48 mg/l becomes "↑ CRP 48 mg/l". Flags other than high and low get "!", and an
 * empty unit leaves no trailing space.
 */
const valueInWords = ({ flag, name, value, unit }: LabSummary['first'][number]) =>
  [marks[flag] ?? '!', name, value, unit].filter(Boolean).join(' ');

export const abnormalValues = ({ first }: LabSummary): string => first.map(valueInWords).join(', ');

/** The values that the laboratory marks as abnormal. */
export function AbnormalValues({ summary }: { summary: LabSummary | null }) {
  const { t } = useTranslation();
  // The badge shows `summary.count`, which is not taken from the length of `first`. The line names
  // at most three values of `first`, and the tooltip all of them.
  if (!summary || summary.count <= 0) return null;
  const title = t('tasks.board.flaggedN', {
    count: summary.count,
    defaultValue_one: '{{count}} valeur anormale',
    defaultValue_other: '{{count}} valeurs anormales',
  });
  return (
    <Group gap="xs" wrap="nowrap" title={`${title}${colon()} ${abnormalValues(summary)}`}>
      <Badge size="sm" color="red" flex="none">
        {summary.count}
      </Badge>
      <Text size="sm" truncate c="var(--mantine-color-red-text)">
        {summary.first.slice(0, 3).map(valueInWords).join(' · ')}
      </Text>
    </Group>
  );
}

/**
 * Only the kinds without a person can be busy. A person's name may be null, in which case a plain
 * icon takes the place of the named avatar.
 */
export type AvatarKind =
  { kind: 'ai' | 'none'; name?: undefined; isBusy?: boolean } | { kind: 'person'; name: string | null };

export const avatarOf = (task: TaskRecord): AvatarKind => {
  // The AI is tested before the assignee, so it wins if both are set. A done task is never busy,
  // even if its `aiState` still says running.
  if (task.assigneeAi) return { kind: 'ai', isBusy: !task.doneAt && task.aiState === 'running' };
  return task.assigneeUuid ? { kind: 'person', name: task.assigneeName } : { kind: 'none' };
};

/**
 * The icons take 60 % of the avatar, so the default of 22 gives 13.2 pixels.
 */
export function TaskAvatar({ size = 22, ...shown }: AvatarKind & { size?: number }) {
  const { t } = useTranslation();
  const label = avatarLabel(shown, t);
  if (shown.kind === 'person') {
    return (
      <span title={label || undefined}>
        {shown.name ? (
          <PersonAvatar name={shown.name} size={size} />
        ) : (
          <Avatar size={size}>
            <IconUser size={size * 0.6} />
          </Avatar>
        )}
      </span>
    );
  }
  return (
    <Avatar
      size={size}
      color={shown.kind === 'ai' ? 'violet' : 'gray'}
      variant="light"
      alt={label}
      className={shown.isBusy ? classes.busy : undefined}
    >
      {shown.kind === 'ai' ? <IconSparkles size={size * 0.6} /> : <IconUserQuestion size={size * 0.6} />}
    </Avatar>
  );
}

/**
 * Takes `t` as an argument instead of calling the hook, so it can be used inside another
 * component's markup, as the board card does for its hidden text.
 */
export function avatarLabel(shown: AvatarKind, t: TFunction): string {
  if (shown.kind === 'ai') return t('tasks.board.aiFull', 'Assistant IA');
  return shown.kind === 'none' ? t('tasks.board.unassigned', 'Personne') : personName(shown.name, t);
}

export function placeName(
  { boardUuid, columnUuid }: TaskRecord,
  settings: TaskSettings,
  nameOf: (item: { name: string | null; nameKey?: string }) => string,
): string {
  // Columns are looked up within the board found here, so an unknown board gives an empty string
  // even if the column exists elsewhere. An unknown column leaves the board's name alone.
  const board = settings.boards.find(({ uuid }) => uuid === boardUuid);
  const column = board?.columns.find(({ uuid }) => uuid === columnUuid);
  return [board, column].flatMap((item) => (item ? nameOf(item) : [])).join(' · ');
}
