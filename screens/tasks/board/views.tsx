import { Button, Loader } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { useInfiniteQuery } from '@tanstack/react-query';
import { Fragment, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TaskRecord } from '#shared/tasks/task.ts';
import { type AnswerOf, makeRequest } from '../../data/operations.ts';
import { moveFocus } from '../../ui/arrow-keys.ts';
import { Empty, Failed, Loading } from '../../ui/states.tsx';
import { type Board, keyOf } from '../data/board.ts';
import classes from './board.module.css';
import type { TaskFilters } from './filters.ts';
import { type CardProps, TaskListRow, TaskRowCard } from './task-card.tsx';
import { relativeDay } from './times.ts';

export interface ViewProps {
  tasks: readonly TaskRecord[];
  selected: ReadonlySet<string>;
  /** Everything that a task's card needs. */
  cardOf(task: TaskRecord): CardProps;
}

const PAGE = 50;

/** The open tasks of the person at this screen. */
export function MineList({ tasks, cardOf }: ViewProps) {
  const { t } = useTranslation();
  if (!tasks.length)
    return <Empty>{t('tasks.board.mineEmpty', 'Rien ne vous attend. Bonne journée !')}</Empty>;
  return <GrowingList tasks={tasks} show={(task) => <TaskRowCard key={keyOf(task)} {...cardOf(task)} />} />;
}

/** The tasks that are shown later, by day. */
export function PlannedList({ tasks, cardOf, now }: ViewProps & { now: number }) {
  const { t } = useTranslation();
  if (!tasks.length)
    return <Empty>{t('tasks.board.plannedEmpty', 'Aucune tâche n’est prévue pour plus tard.')}</Empty>;
  const dayOf = (task: TaskRecord) => new Date(task.showAt!).toDateString();
  return (
    <GrowingList
      tasks={tasks}
      show={(task, before) => (
        <Fragment key={keyOf(task)}>
          {(!before || dayOf(before) !== dayOf(task)) && (
            <h2 className={classes.day}>{relativeDay(new Date(task.showAt!), now, t)}</h2>
          )}
          <TaskListRow when="planned" {...cardOf(task)} />
        </Fragment>
      )}
    />
  );
}

/** Draws a page of rows, and the next one when its end comes into view. */
function GrowingList({
  tasks,
  show,
}: {
  tasks: readonly TaskRecord[];
  show(task: TaskRecord, before: TaskRecord | undefined): React.ReactNode;
}) {
  const [shown, setShown] = useState(PAGE);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the rows have the focus, the arrow keys move it.
    <div
      className={classes.list}
      data-fills-page
      onKeyDown={(event) => moveFocus(event, '[data-task]')}
      onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
        if (scrollTop + clientHeight > scrollHeight - 400 && shown < tasks.length) setShown(shown + PAGE);
      }}
    >
      {tasks.slice(0, shown).map((task, index) => show(task, tasks[index - 1]))}
    </div>
  );
}

type Page = Record<string, AnswerOf<'list-done-tasks'>>;

/** The done tasks of all doctors, the last one first. The back end searches them, a page at a time. */
export function DoneList({
  board,
  filters,
  cardOf,
}: { board: Board; filters: TaskFilters } & Pick<ViewProps, 'cardOf'>) {
  const { t } = useTranslation();
  const [query] = useDebouncedValue(filters.query.trim(), 250);
  const doctors = board.doctors.map(({ doctorCode }) => doctorCode);
  const search = { query, labels: filters.labels, people: filters.people };
  const found = useInfiniteQuery({
    // Named like the operation, so that it is refetched after the same changes.
    queryKey: ['list-done-tasks', { search, doctors }, null],
    initialPageParam: null as Page | null,
    queryFn: async ({ pageParam: last }): Promise<Page> => {
      const asked = doctors.filter((doctor) => !last || last[doctor]?.next);
      const answers = await Promise.all(
        asked.map((doctor) =>
          makeRequest('list-done-tasks', { ...search, after: last?.[doctor]?.next ?? null }, doctor),
        ),
      );
      return Object.fromEntries(asked.map((doctor, index) => [doctor, answers[index]!]));
    },
    getNextPageParam: (last) => (Object.values(last).some(({ next }) => next) ? last : undefined),
  });
  if (found.isPending) return <Loading />;
  if (found.error) return <Failed error={found.error} retry={found.refetch} />;
  const tasks = found.data.pages
    .flatMap((page) => Object.values(page).flatMap((answer) => answer.tasks))
    .sort((one, other) => (one.doneAt! < other.doneAt! ? 1 : -1));
  if (!tasks.length) return <Empty>{t('tasks.board.doneEmpty', 'Aucune tâche terminée.')}</Empty>;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the rows have the focus, the arrow keys move it.
    <div className={classes.list} data-fills-page onKeyDown={(event) => moveFocus(event, '[data-task]')}>
      {tasks.map((task) => (
        <TaskListRow key={keyOf(task)} when="done" {...cardOf(task)} />
      ))}
      {found.isFetchingNextPage ? (
        <Loader size="sm" />
      ) : (
        found.hasNextPage && (
          <Button variant="subtle" onClick={() => void found.fetchNextPage()}>
            {t('tasks.board.more', 'Plus anciennes')}
          </Button>
        )
      )}
    </div>
  );
}
