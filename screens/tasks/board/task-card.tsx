/*
 * Draws a task in three shapes: a card in a column, a wide card in a list, and a row for planned
 * or done tasks. Each puts its content inside `Frame`, which turns clicks, keys, dragging, the
 * check box and dropped files into calls on `CardHandlers`. The three are memoized, so a parent
 * that builds a new `handlers` object on every render makes all its cards draw again.
 */
import { Badge, Checkbox, Text } from '@mantine/core';
import { IconRepeat } from '@tabler/icons-react';
import { memo, type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TaskRecord } from '#shared/tasks/task.ts';
import { dateInWords } from '../../data/date-words.ts';
import { keyOf, type TaskSettings } from '../data/board.ts';
import { nameOf } from '../names.ts';
import classes from './board.module.css';
import {
  AbnormalValues,
  avatarLabel,
  avatarOf,
  DueBadge,
  labelsOf,
  PersonLine,
  personOf,
  placeName,
  shownTitle,
  TaskAvatar,
  TaskCounters,
  TaskLabels,
} from './task-pieces.tsx';
import { ageOf, dayAndMonth, repetitionInWords } from './times.ts';
import { useFileDrop } from './use-file-drop.ts';

/** The kind of data that a dragged card carries, so that dropped texts and links are left alone. */
export const TASK_DRAG = 'application/x-task';

/**
 * The callbacks that concern a task receive it as an argument, so one object can serve all cards
 * and keep its identity.
 */
export interface CardHandlers {
  open(task: TaskRecord): void;
  /** Moves the focus to the details of the open task. */
  enter(): void;
  /**
   * Called by the check box and by the space bar. The box is controlled, so it changes only once
   * `isSelected` comes back changed.
   */
  toggle(task: TaskRecord): void;
  attach(task: TaskRecord, files: File[]): void;
}

export interface CardProps {
  task: TaskRecord;
  settings: TaskSettings;
  /**
   * The present in milliseconds, passed in so that ages and due dates are all measured from the
   * same moment.
   */
  now: number;
  /** Empty on the board of a single doctor. */
  doctorName: string;
  handlers: CardHandlers;
  isSelected: boolean;
  /**
   * Also decides what Enter does: it opens a closed card, and moves the focus on from an open one.
   */
  isOpen: boolean;
  /** Tasks are being chosen, so that every card shows its check box. */
  isSelecting: boolean;
}

/** A card in a column of the board. */
export const TaskCard = memo(function TaskCard(props: CardProps) {
  const { task, settings, now, doctorName } = props;
  const { t } = useTranslation();
  // Null when the task has no patient, no named person and no document. `CardHead` then shows the
  // title as its strong line, and the second title below is left out so that it doesn't appear
  // twice.
  const person = personOf(task);
  return (
    <Frame {...props} isDraggable>
      <CardHead {...{ task, doctorName }} />
      {person && <CardTitle task={task} isQuiet={!!task.document && person.kind !== 'none'} />}
      <AbnormalValues summary={task.labSummary} />
      <div className={classes.cardFoot}>
        <TaskLabels {...{ task, settings }} />
        <DueBadge {...{ task, now }} />
        <TaskCounters task={task} />
        <span className={classes.cardEnd}>
          <Age {...{ task, now }} />
          <TaskAvatar {...avatarOf(task)} />
        </span>
      </div>
      <span hidden>{avatarLabel(avatarOf(task), t)}</span>
    </Frame>
  );
});

/** Whom the task is about, or else what is to be done, and whose board it is on. */
function CardHead({
  task,
  doctorName,
  children,
}: Pick<CardProps, 'task' | 'doctorName'> & { children?: ReactNode }) {
  return (
    <div className={classes.cardHead}>
      {personOf(task) ? <PersonLine task={task} /> : <CardTitle task={task} isStrong />}
      {children}
      {doctorName && (
        <Badge size="sm" color="gray" flex="none">
          {doctorName}
        </Badge>
      )}
    </div>
  );
}

/** A wide card in the list of one's own tasks. */
export const TaskRowCard = memo(function TaskRowCard(props: CardProps) {
  const { task, settings, now, doctorName } = props;
  // Follows the same rule as on the board card, but here the title under a person is always dimmed
  // and cut to one line.
  const person = personOf(task);
  return (
    <Frame {...props}>
      <div className={classes.row}>
        <div className={classes.rowMain}>
          <CardHead {...{ task, doctorName }}>
            <TaskCounters task={task} />
          </CardHead>
          {person && <CardTitle task={task} isQuiet />}
          <AbnormalValues summary={task.labSummary} />
        </div>
        <div className={classes.rowLabels}>
          <TaskLabels {...{ task, settings }} />
        </div>
        <DueBadge {...{ task, now }} />
        <Age {...{ task, now }} />
      </div>
    </Frame>
  );
});

/** A row of the planned tasks, which begins with their time, or of the done ones, with their day. */
export const TaskListRow = memo(function TaskListRow({
  when,
  ...props
}: CardProps & { when: 'planned' | 'done' }) {
  // A planned task needs `showAt` and a done one `doneAt`, as the matching time is read below
  // without a check.
  const { task, settings, now, doctorName } = props;
  const { t } = useTranslation();
  // With a person in the head, the title moves to the second line, before the place; without one,
  // that line holds the place alone.
  const person = personOf(task);
  const place = placeName(task, settings, (item) => nameOf(item));
  return (
    <Frame {...props} hasNoBox>
      <div className={classes.listRow}>
        <Text fw={600} c={when === 'done' ? 'dimmed' : undefined} className={classes.when}>
          {when === 'planned'
            ? dateInWords(new Date(task.showAt!), { hour: '2-digit', minute: '2-digit' })
            : dayAndMonth(task.doneAt!, now)}
          {when === 'planned' && task.repeat && (
            <IconRepeat size={14} aria-label={repetitionInWords(task.repeat, t)} />
          )}
        </Text>
        <div className={classes.rowMain}>
          <CardHead {...{ task, doctorName }} />
          <Text size="sm" truncate>
            {person && `${shownTitle(task)} `}
            <Text span c="dimmed">
              {person && '· '}
              {place}
            </Text>
          </Text>
        </div>
        <div className={classes.rowLabels}>
          <TaskLabels {...{ task, settings }} />
        </div>
        <TaskAvatar {...avatarOf(task)} />
      </div>
    </Frame>
  );
});

/** What all cards do: open, be chosen, be dragged, and take files. */
function Frame({
  task,
  settings,
  handlers,
  isSelected,
  isOpen,
  isSelecting,
  isDraggable = false,
  hasNoBox = false,
  children,
}: CardProps & { isDraggable?: boolean; hasNoBox?: boolean; children: ReactNode }) {
  const { t } = useTranslation();
  const [isDragged, setIsDragged] = useState(false);
  // What remains after taking out `isFileOver` is spread on the article after the drag handlers,
  // so a property of the same name would replace theirs.
  const { isFileOver, ...fileDrop } = useFileDrop((files) => handlers.attach(task, files));
  // The first label marked `top`, in the order of the task's own labels, colours the leading edge.
  // Further ones have no effect on it.
  const top = labelsOf(task, settings).find((label) => label.top);
  // An empty name drops out, so a document without a patient is announced by its title alone, with
  // no stray comma.
  const name = [personOf(task)?.name, task.title].filter(Boolean).join(', ');
  return (
    // Not a button, which couldn't hold the check box.
    <article
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys lead from card to card, Enter opens one.
      tabIndex={0}
      aria-label={name}
      aria-current={isOpen || undefined}
      data-task={keyOf(task)}
      data-selected={isSelected || undefined}
      data-open={isOpen || undefined}
      data-dragged={isDragged || undefined}
      data-files={isFileOver || undefined}
      data-selecting={isSelecting || undefined}
      className={classes.card}
      style={top && { borderInlineStart: `3px solid var(--mantine-color-${top.color}-filled)` }}
      draggable={isDraggable}
      onClick={() => handlers.open(task)}
      onKeyDown={(event) => {
        // Keys pressed in the check box bubble up to here. Without this test, a space there would
        // be handled by the card as well as by the box.
        if (event.target !== event.currentTarget) return;
        // Space is left to the browser in rows without a check box, since nothing there would show
        // the choice.
        if (event.key === 'Enter') isOpen ? handlers.enter() : handlers.open(task);
        else if (event.key === ' ' && !hasNoBox) handlers.toggle(task);
        else return;
        // Reached only for the keys handled above, so that Space doesn't scroll the page while
        // other keys, such as Tab, keep working.
        event.preventDefault();
      }}
      onDragStart={(event) => {
        // Only the key travels with the drag, so whoever takes the drop has to find the task again
        // by it.
        event.dataTransfer.setData(TASK_DRAG, keyOf(task));
        event.dataTransfer.effectAllowed = 'move';
        // The picture that follows the pointer is taken first, undimmed.
        requestAnimationFrame(() => setIsDragged(true));
      }}
      onDragEnd={() => setIsDragged(false)}
      {...fileDrop}
    >
      {!hasNoBox && (
        <Checkbox
          className={classes.box}
          size="xs"
          tabIndex={-1}
          aria-label={t('tasks.board.select', 'Choisir : {{name}}', { name })}
          checked={isSelected}
          onClick={(event) => event.stopPropagation()}
          onChange={() => handlers.toggle(task)}
        />
      )}
      {children}
      {isFileOver && (
        <div className={classes.fileDrop}>{t('tasks.board.fileDropCard', 'Joindre à cette tâche')}</div>
      )}
    </article>
  );
}

/**
 * A quiet title gets one line, any other two. The tooltip holds the whole title, because the clamp
 * may cut it.
 */
function CardTitle({ task, isStrong, isQuiet }: { task: TaskRecord; isStrong?: boolean; isQuiet?: boolean }) {
  return (
    <Text
      size={isStrong ? undefined : 'sm'}
      fw={isStrong ? 600 : undefined}
      c={isQuiet ? 'dimmed' : undefined}
      title={shownTitle(task)}
      lineClamp={isQuiet ? 1 : 2}
    >
      {shownTitle(task)}
    </Text>
  );
}

/**
 * Shows the age in short form, with the full date and time of creation in the tooltip.
 */
function Age({ task, now }: { task: TaskRecord; now: number }) {
  const { t } = useTranslation();
  const d = dateInWords(new Date(task.createdAt), { dateStyle: 'long', timeStyle: 'short' });
  // Any source but these three counts as arrived from elsewhere, so a newly added source reads as
  // received unless it is listed here.
  const hasArrived = task.source !== 'manual' && task.source !== 'dossier' && task.source !== 'followup';
  return (
    <Text
      size="xs"
      c="dimmed"
      flex="none"
      title={
        hasArrived
          ? t('tasks.board.receivedAt', 'Reçu le {{d}}', { d })
          : t('tasks.board.createdAt', 'Créée le {{d}}', { d })
      }
    >
      {ageOf(task.createdAt, now, t)}
    </Text>
  );
}
