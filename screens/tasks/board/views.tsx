import { Alert, Button, Loader } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { useInfiniteQuery } from '@tanstack/react-query';
import { Fragment, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TaskRecord } from '#shared/tasks/task.ts';
import { type AnswerOf, makeRequest } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { moveFocus } from '../../ui/lists/arrow-keys.ts';
import { Empty, Failed, Loading } from '../../ui/pages/states.tsx';
import { type Board, keyOf } from '../data/board.ts';
import classes from './board.module.css';
import { isFiltered, type TaskFilters } from './filters.ts';
import { nearEnd } from './near-end.ts';
import { type CardProps, TaskListRow, TaskRowCard } from './task-card.tsx';
import { relativeDay } from './times.ts';

export interface ViewProps {
  tasks: readonly TaskRecord[];
  selected: ReadonlySet<string>;
  /** Everything that a task's card needs. */
  cardOf(task: TaskRecord): CardProps;
  /** Whether a search or filter hides some of the tasks. */
  isFiltered: boolean;
}

const PAGE = 50;

/** A filter that lets nothing pass doesn't mean that there is nothing. */
function NoTasks({ isFiltered, children }: { isFiltered: boolean; children: string }) {
  const { t } = useTranslation();
  return (
    <Empty>{isFiltered ? t('tasks.board.colEmptyFiltered', 'Rien ne correspond au filtre') : children}</Empty>
  );
}

/** The open tasks of the person at this screen. */
export function MineList({ tasks, cardOf, isFiltered }: ViewProps) {
  const { t } = useTranslation();
  if (!tasks.length)
    return (
      <NoTasks isFiltered={isFiltered}>
        {t('tasks.board.mineEmpty', 'Rien ne vous attend. Bonne journée !')}
      </NoTasks>
    );
  return <GrowingList tasks={tasks} show={(task) => <TaskRowCard key={keyOf(task)} {...cardOf(task)} />} />;
}

/** The tasks that are shown later, by day. */
export function PlannedList({ tasks, cardOf, isFiltered, now }: ViewProps & { now: number }) {
  const { t } = useTranslation();
  if (!tasks.length)
    return (
      <NoTasks isFiltered={isFiltered}>
        {t('tasks.board.plannedEmpty', 'Aucune tâche n’est prévue pour plus tard.')}
      </NoTasks>
    );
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
      onScroll={nearEnd(() => shown < tasks.length && setShown(shown + PAGE))}
    >
      {tasks.slice(0, shown).map((task, index) => show(task, tasks[index - 1]))}
    </div>
  );
}

type Done = AnswerOf<'list-done-tasks'>;
interface Asked {
  doctor: string;
  /** Where his next page begins. */
  after: Done['next'];
}
/** What the doctors who were asked for a page have answered. */
interface Page {
  answers: { doctor: string; answer: Done }[];
  failed: { doctor: string; error: unknown }[];
}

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
    initialPageParam: doctors.map((doctor): Asked => ({ doctor, after: null })),
    async queryFn({ pageParam: asked }) {
      const page: Page = { answers: [], failed: [] };
      await Promise.all(
        asked.map(async ({ doctor, after }) => {
          try {
            const answer = await makeRequest('list-done-tasks', { ...search, after }, doctor);
            page.answers.push({ doctor, answer });
          } catch (error) {
            page.failed.push({ doctor, error });
          }
        }),
      );
      if (page.failed[0] && !page.answers.length) throw page.failed[0].error;
      return page;
    },
    // Only the doctor whose tasks end first is asked for more: the others' older ones would stand before his.
    getNextPageParam(_, pages) {
      const next = furthest(pages);
      return next && [next];
    },
  });
  if (found.isPending) return <Loading />;
  if (found.isLoadingError) return <Failed error={found.error} retry={found.refetch} />;
  const { pages } = found.data;
  const end = furthest(pages)?.after?.doneAt ?? '';
  const all = pages.flatMap((page) => page.answers.flatMap(({ answer }) => answer.tasks));
  const tasks = [...new Map(all.map((task) => [keyOf(task), task])).values()]
    .filter(({ doneAt }) => doneAt! >= end)
    .sort((one, other) => (one.doneAt! < other.doneAt! ? 1 : -1));
  const failed = pages.flatMap((page) => page.failed);
  const showMore = () => {
    if (found.hasNextPage && !found.isFetching) void found.fetchNextPage();
  };
  return (
    <>
      {failed.map(({ doctor, error }) => (
        <Alert key={doctor} color="yellow" mb="sm">
          {t('tasks.board.missingDoctor', 'Les tâches de {{name}} manquent : {{why}}', {
            name: board.doctorOf(doctor)?.doctorName ?? doctor,
            why: errorText(error),
          })}{' '}
          <Button size="compact-sm" variant="subtle" onClick={() => void found.refetch()}>
            {t('ui.retry', 'Réessayer')}
          </Button>
        </Alert>
      ))}
      {tasks.length === 0 && !found.hasNextPage ? (
        !failed.length && (
          <NoTasks isFiltered={isFiltered(filters)}>
            {t('tasks.board.doneEmpty', 'Aucune tâche terminée.')}
          </NoTasks>
        )
      ) : (
        // biome-ignore lint/a11y/noStaticElementInteractions: the rows have the focus, the arrow keys move it.
        <div
          className={classes.list}
          data-fills-page
          onKeyDown={(event) => moveFocus(event, '[data-task]')}
          onScroll={nearEnd(showMore)}
        >
          {tasks.map((task) => (
            <TaskListRow key={keyOf(task)} when="done" {...cardOf(task)} />
          ))}
          {found.isFetchingNextPage ? (
            <Loader size="sm" />
          ) : (
            found.hasNextPage && (
              <Button variant="subtle" onClick={showMore}>
                {t('tasks.board.more', 'Plus anciennes')}
              </Button>
            )
          )}
        </div>
      )}
    </>
  );
}

/** Of the doctors who have more tasks, the one whose next task is the latest. Up to there, the list is complete. */
function furthest(pages: readonly Page[]): Asked | undefined {
  const last = new Map(
    pages.flatMap((page) => page.answers).map(({ doctor, answer }) => [doctor, answer.next]),
  );
  const open = [...last].flatMap(([doctor, after]) => (after ? { doctor, after } : []));
  return open.sort((one, other) => other.after.doneAt.localeCompare(one.after.doneAt))[0];
}
