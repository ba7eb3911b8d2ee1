/*
 * Draws one board as columns of cards and turns drags, Ctrl with an arrow key and the button in a
 * column's head into calls to its parent. It changes no task itself: a move goes out through
 * onMove, and the card changes its column once new tasks come in as props. The outer component
 * handles keys and drops for all columns, finding cards by their data-task and columns by their
 * element id. Each column draws its cards in portions, but counts and selects all its tasks, drawn
 * or not.
 */
import { ActionIcon, Text } from '@mantine/core';
import { IconCheck, IconMinus, IconSquare } from '@tabler/icons-react';
import { type KeyboardEvent, useDeferredValue, useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { groupBy } from '#shared/group-by.ts';
import type { TaskBoard, TaskColumn } from '#shared/tasks/settings.ts';
import type { TaskRecord } from '#shared/tasks/task.ts';
import { moveFocus } from '../../ui/lists/arrow-keys.ts';
import { keyOf } from '../data/board.ts';
import { nameOf } from '../names.ts';
import classes from './board.module.css';
import { nearEnd } from './near-end.ts';
import { TASK_DRAG, TaskCard } from './task-card.tsx';
import type { ViewProps } from './views.tsx';

interface Props extends ViewProps {
  board: TaskBoard;
  /**
   * Gets only tasks that are to change their column. It isn't called when a drop would move
   * nothing.
   */
  onMove(tasks: TaskRecord[], columnUuid: string): void;
  /**
   * Gets the whole new selection, not the difference from the old one.
   */
  onSelect(keys: ReadonlySet<string>): void;
}

/** The columns of one board. Cards are dragged, or moved with Ctrl and an arrow key. */
export function BoardColumns({ board, tasks, onMove, ...props }: Props) {
  const [over, setOver] = useState<string | null>(null);
  const area = useRef<HTMLDivElement>(null);
  /** A card that a key has moved is drawn anew in the other column, and keeps the focus there. */
  const moved = useRef<string | null>(null);
  // Waits for new tasks, since the card stands in its new column only then. The key is cleared
  // after one use, so that later updates of the tasks don't pull the focus back to this card.
  useEffect(() => {
    if (!moved.current) return;
    area.current?.querySelector<HTMLElement>(`[data-task="${CSS.escape(moved.current)}"]`)?.focus();
    moved.current = null;
  }, [tasks]);
  const byColumn = useMemo(() => groupBy(tasks, ({ columnUuid }) => columnUuid), [tasks]);

  /** Also between two cards and below the last one: only the place across the board counts. */
  const columnAt = (x: number) =>
    [...(area.current?.children ?? [])].find((column) => {
      // Each column reaches 6 pixels beyond its edges: one from 100 to 300 takes a pointer from 94
      // to 306. Where two overlap, the first one wins.
      const { left, right } = column.getBoundingClientRect();
      return x >= left - 6 && x <= right + 6;
    })?.id ?? null;

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    // Looks at the focused element itself, so a key pressed on something inside a card, such as a
    // button without data-task, does nothing here.
    const card = (event.target as HTMLElement).dataset.task;
    if (!card) return;
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    // Arrows without Ctrl, and keys other than left and right, go to moving the focus between
    // cards.
    if (!event.ctrlKey || !step) return moveFocus(event, '[data-task]');
    event.preventDefault();
    const task = tasks.find((each) => keyOf(each) === card);
    // From the first column, left gives place -1, and from the last one, right gives a place past
    // the end. Neither has a column, so the card stays.
    const place = board.columns.findIndex(({ uuid }) => uuid === task?.columnUuid);
    const column = board.columns[place + step];
    if (!task || !column) return;
    // Noted before the call, so that it is there when the new tasks arrive.
    moved.current = card;
    onMove([task], column.uuid);
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the cards have the focus, their keys are handled here.
    <div
      ref={area}
      className={classes.columns}
      data-fills-page
      onKeyDown={onKeyDown}
      onDragOver={(event) => {
        // While dragging, the browser tells only the types of the data, not the data itself.
        // Without preventDefault it would refuse the drop.
        if (!event.dataTransfer.types.includes(TASK_DRAG)) return;
        event.preventDefault();
        event.dataTransfer.dropEffect = 'move';
        setOver(columnAt(event.clientX));
      }}
      onDragEnd={() => setOver(null)}
      onDrop={(event) => {
        const key = event.dataTransfer.getData(TASK_DRAG);
        const column = columnAt(event.clientX);
        // Comes before the checks, so that the mark on the column goes away even when nothing is
        // moved.
        setOver(null);
        const dragged = tasks.filter((task) => keyOf(task) === key);
        if (!key || !column || !dragged.length) return;
        event.preventDefault();
        // Whoever drags one of several chosen cards means all of them.
        const chosen = props.selected.has(key)
          ? tasks.filter((task) => props.selected.has(keyOf(task)))
          : dragged;
        // With three chosen cards, one of them already in this column, two are moved.
        const moved = chosen.filter((task) => task.columnUuid !== column);
        if (moved.length) onMove(moved, column);
      }}
    >
      {board.columns.map((column) => (
        <BoardColumn
          key={column.uuid}
          {...props}
          column={column}
          tasks={byColumn.get(column.uuid) ?? none}
          isOver={over === column.uuid}
        />
      ))}
    </div>
  );
}

/**
 * Shared by all empty columns, so that their tasks stay the same array from one drawing to the
 * next.
 */
const none: TaskRecord[] = [];
/** A column draws so many cards at first, and as many more whenever its end comes near. */
const PAGE = 30;
/** These fit on most screens, and are painted before the others. */
const FIRST = 10;

function BoardColumn({
  column,
  tasks,
  isOver,
  isFiltered,
  onSelect,
  ...props
}: Omit<Props, 'board' | 'onMove'> & { column: TaskColumn; isOver: boolean }) {
  const { t } = useTranslation();
  const [shown, setShown] = useState(PAGE);
  // The first drawing has 10 cards and the next, less urgent one 30. With 70 tasks, shown grows to
  // 60 and then 90, where it stops because it is no longer below 70.
  const drawn = useDeferredValue(shown, FIRST);
  const { selected, cardOf } = props;
  // The selection can hold cards of other columns, so only the keys found in this one count.
  const chosen = selected.size ? tasks.filter((task) => selected.has(keyOf(task))).length : 0;
  const isAll = chosen > 0 && chosen === tasks.length;
  // Cards chosen in other columns stay chosen. With one of three cards chosen here and two
  // elsewhere, the first click gives five keys and the second leaves the two from elsewhere.
  const toggle = () => {
    const keys = tasks.map(keyOf);
    const others = [...selected].filter((key) => !keys.includes(key));
    onSelect(new Set(isAll ? others : [...others, ...keys]));
  };
  const name = nameOf(column);
  return (
    <section id={column.uuid} className={classes.column} data-over={isOver || undefined} aria-label={name}>
      <div className={classes.columnHead}>
        <Text fw={600}>
          {name}{' '}
          <Text span c="dimmed">
            {tasks.length}
          </Text>
        </Text>
        {tasks.length > 0 && (
          <ActionIcon
            size="sm"
            variant="subtle"
            color="gray"
            title={t('tasks.board.selectColumn', 'Choisir toute la colonne')}
            aria-pressed={isAll}
            onClick={toggle}
          >
            {isAll ? <IconCheck size={16} /> : chosen ? <IconMinus size={16} /> : <IconSquare size={14} />}
          </ActionIcon>
        )}
      </div>
      <div className={classes.cards} onScroll={nearEnd(() => shown < tasks.length && setShown(shown + PAGE))}>
        {tasks.length === 0 && (
          <div className={classes.noCards}>
            {isFiltered
              ? t('tasks.board.colEmptyFiltered', 'Rien ne correspond au filtre')
              : t('tasks.board.colEmpty', 'Rien ici')}
          </div>
        )}
        {tasks.slice(0, drawn).map((task) => (
          <TaskCard key={keyOf(task)} {...cardOf(task)} />
        ))}
      </div>
    </section>
  );
}
