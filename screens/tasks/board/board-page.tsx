/*
 * Shows the task board with its views, its filters, the open task and the actions on chosen tasks.
 * The address holds the view and the open task, while filters and selection live in the
 * component's state. Tasks are split by time into open and planned ones, then filtered, then
 * narrowed to the view, and the counts on the tabs come from the filtered lists. Changes from
 * columns and from the bar for chosen tasks run through one function, which reports failures,
 * tells what was done and often offers a way back.
 */
import { Button, Group, Tabs } from '@mantine/core';
import { useCallbackRef, useHotkeys, useWindowEvent } from '@mantine/hooks';
import { IconPlus } from '@tabler/icons-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useSearchParams } from 'react-router';
import { isShown, type TaskRecord } from '#shared/tasks/task.ts';
import type { TaskChangeInput } from '#shared/tasks/task-changes.ts';
import { compareText } from '#shared/text.ts';
import { Refusal } from '../../data/bridge.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { ListPage } from '../../ui/pages/layouts.tsx';
import { notifyWithAction } from '../../ui/pages/notify-with-action.tsx';
import { Answered, Loading } from '../../ui/pages/states.tsx';
import { attachFiles } from '../data/attach-files.ts';
import { type Board, keyOf, useBoard } from '../data/board.ts';
import type { ChangeOutcome } from '../data/change-tasks.ts';
import { useNow } from '../data/now.ts';
import { nameOf } from '../names.ts';
import { NewTaskDialog } from '../new-task/new-task-dialog.tsx';
import { ScanToTaskButton } from '../new-task/scan-to-task.tsx';
import { TaskPanel } from '../panel/task-panel.tsx';
import { avatarOfAssignee } from '../pickers/assignee.ts';
import { BoardColumns } from './board-columns.tsx';
import { BoardToolbar } from './board-toolbar.tsx';
import { BulkBar } from './bulk-bar.tsx';
import { filterTasks, isFiltered, noFilters } from './filters.ts';
import { MissingDoctors } from './missing-doctors.tsx';
import type { CardHandlers } from './task-card.tsx';
import { useTaskNotices } from './task-notices.ts';
import { avatarLabel } from './task-pieces.tsx';
import { DoneList, MineList, PlannedList } from './views.tsx';

export const TaskBoardPage = () => <BoardPage isPractice={false} />;
export const PracticeTaskBoardPage = () => <BoardPage isPractice />;

/**
 * The loading sign appears only while there are no tasks at all, so a board that already has some
 * stays visible while more are read. LoadedBoard reads the settings without a check and so has to
 * stay inside Answered.
 */
function BoardPage({ isPractice }: { isPractice: boolean }) {
  const board = useBoard({ isPractice });
  return (
    <Answered by={board.settings}>
      {() => (board.isLoading && !board.tasks.length ? <Loading /> : <LoadedBoard board={board} />)}
    </Answered>
  );
}

/** The views beside the boards themselves. */
const lists = ['mine', 'planned', 'done'] as const;

function LoadedBoard({ board }: { board: Board }) {
  const { t } = useTranslation();
  const now = useNow();
  const { settings } = board.settings.data!;
  const [query, setQuery] = useSearchParams();
  // With view=mine, list is "mine" and there is no current board. A missing view, or one that
  // matches neither a board nor a list, leads to the first board.
  const asked = query.get('view') ?? '';
  const shown = settings.boards.find(({ uuid }) => uuid === asked);
  const list = lists.find((each) => each === asked);
  const current = shown ?? (list ? undefined : settings.boards[0]);
  const openKey = query.get('task');
  // An empty value takes the parameter out of the address. Because entries are replaced, the
  // browser's back button leaves the board instead of stepping through each task and view that was
  // opened.
  const setParam = (name: string, value: string | null) =>
    setQuery(
      (params) => {
        if (value) params.set(name, value);
        else params.delete(name);
        return params;
      },
      { replace: true },
    );

  // Read from the address at the first drawing only. Later changes to the filters don't go back
  // into the address.
  const [filters, setFilters] = useState(() => {
    // A link may lead to the tasks of somebody, or of the AI.
    const person = query.get('people');
    return person ? { ...noFilters, people: [person] } : noFilters;
  });
  const [selected, setSelected] = useState<ReadonlySet<string>>(new Set());
  const [isNew, setIsNew] = useState(false);

  // Part of the dependencies below, so that a planned task moves over to the open ones when its
  // time has come, even if the tasks themselves haven't changed.
  const iso = new Date(now).toISOString();
  // Sorting works in place, which is fine on the new array that filter returns but would reorder
  // board.tasks without it. A task due on 3 March comes before one due on 5 March, both before
  // those without a date, and among these abnormal results come before the rest.
  const open = useMemo(() => inOrder(board.tasks.filter((task) => isShown(task, iso))), [board.tasks, iso]);
  // Counts on every task that isn't shown yet having a showAt. The earliest comes first.
  const planned = useMemo(
    () =>
      board.tasks
        .filter((task) => !isShown(task, iso))
        .sort((one, other) => (one.showAt! < other.showAt! ? -1 : 1)),
    [board.tasks, iso],
  );
  const passing = useMemo(() => filterTasks(open, filters), [open, filters]);
  const later = useMemo(() => filterTasks(planned, filters), [planned, filters]);
  const mine = useMemo(() => passing.filter(board.isMine), [passing, board.doctors]);
  // The planned and done lists have no current board, so no task with a board matches and this
  // stays empty there. Selecting everything with the keyboard then selects nothing, and those two
  // views get their tasks in another way.
  const tasks = useMemo(
    () => (list === 'mine' ? mine : passing.filter(({ boardUuid }) => boardUuid === current?.uuid)),
    [passing, mine, list, current?.uuid],
  );
  // A link with a filter leads to the first view that has such a task.
  const isLinked = query.has('people') && !asked && !board.isLoading;
  // Setting the view makes isLinked false, so this runs once per link. Boards are tried in the
  // order of the settings. If none has a matching task, the planned list is next, provided it has
  // one, and otherwise the first board.
  useEffect(() => {
    if (!isLinked) return;
    const found = settings.boards.find(({ uuid }) => passing.some(({ boardUuid }) => boardUuid === uuid));
    setParam('view', found?.uuid ?? (later.length ? 'planned' : settings.boards[0]!.uuid));
  }, [isLinked]);
  // Only these are changed by the bar. If three tasks are chosen and the search hides one, the bar
  // works on two, while the cards still count as being selected.
  const chosen = selected.size ? tasks.filter((task) => selected.has(keyOf(task))) : [];
  // A chosen task that the search hides counts, and one that has left the view doesn't.
  const isSelecting =
    selected.size > 0 &&
    open.some(
      (task) =>
        selected.has(keyOf(task)) &&
        (list === 'mine' ? board.isMine(task) : task.boardUuid === current?.uuid),
    );

  // Keeps its identity across drawings, which the handlers for the cards below rely on.
  const openTask = useCallbackRef((task: Pick<TaskRecord, 'doctorCode' | 'uuid'>) =>
    setParam('task', keyOf(task)),
  );
  // The card is looked up before the address changes, because afterwards none counts as open. This
  // way the keyboard goes on from the card whose panel was closed.
  const leaveTask = () => {
    document.querySelector<HTMLElement>('[data-task][data-open]')?.focus();
    setParam('task', null);
  };
  useTaskNotices(board, openTask);
  const isOwnKey = useKeyIsOwn();
  // Escape works in two steps: it first clears a selection and, when there is none, closes the
  // open task. Selecting everything takes only the tasks that pass the filters, and replaces what
  // was chosen before.
  useHotkeys([
    ['mod+A', () => isOwnKey() && setSelected(new Set(tasks.map(keyOf)))],
    ['Escape', () => isOwnKey() && (isSelecting ? setSelected(new Set()) : leaveTask())],
    ['N', () => isOwnKey() && setIsNew(true)],
  ]);

  // The same for good, so that only the cards are drawn anew that change.
  const handlers = useMemo<CardHandlers>(
    () => ({
      open: openTask,
      enter: () => document.querySelector<HTMLElement>('aside [data-autofocus]')?.focus(),
      // Works from the state it is handed instead of the selection of this drawing, so the
      // handlers needn't be built anew with each click.
      toggle: (task) =>
        setSelected((before) => {
          const after = new Set(before);
          // Deleting returns false if the key wasn't there, and only then is it added.
          if (!after.delete(keyOf(task))) after.add(keyOf(task));
          return after;
        }),
      attach: (task, files) => void attachFiles(task, files),
    }),
    [openTask],
  );
  // A name is needed only where tasks of several doctors stand side by side. A doctor who isn't
  // found is shown by code.
  const doctorNameOf = (task: TaskRecord) =>
    board.doctors.length > 1 ? (board.doctorOf(task.doctorCode)?.doctorShortName ?? task.doctorCode) : '';
  const cardOf = (task: TaskRecord) => ({
    task,
    settings,
    now,
    handlers,
    doctorName: doctorNameOf(task),
    isSelected: selected.has(keyOf(task)),
    isOpen: keyOf(task) === openKey,
    isSelecting,
  });

  // Some tasks may succeed while others fail, so both outcomes are told. Failures come first, and
  // if nothing was done it ends there. A move to another column gets no message of success, since
  // the card itself shows it.
  async function change(changed: readonly TaskRecord[], what: TaskChangeInput) {
    const { done, failed } = await board.change(changed, what);
    tellFailed(failed);
    if (!done.length) return;
    if (what.kind === 'done') {
      if (changed.some((task) => keyOf(task) === openKey)) setParam('task', null);
      // Only finished tasks leave the selection. Those that failed stay chosen, and so do others
      // that weren't part of this change.
      const finished = new Set(done.map(keyOf));
      setSelected((before) => new Set([...before].filter((key) => !finished.has(key))));
      notifyWithAction(
        t('tasks.board.toastBulkDone', {
          count: done.length,
          defaultValue_one: 'Tâche terminée',
          defaultValue_other: '{{count}} tâches terminées',
        }),
        {
          label: t('tasks.board.undo', 'Annuler'),
          // Reopens just the tasks that were really finished, and reports those that can't be
          // reopened.
          run: async () => tellFailed((await board.change(done, { kind: 'reopen' })).failed),
        },
      );
    } else if (what.kind === 'assignee') {
      const avatar = avatarOfAssignee(what.assignee, board.people);
      const who = avatarLabel(avatar, t);
      notifySuccess(
        t('tasks.board.toastBulkAssigned', {
          count: done.length,
          // Within a sentence, "Personne" would be somebody's name.
          who: avatar.kind === 'none' ? who.toLowerCase() : who,
          defaultValue_one: 'Tâche confiée à {{who}}',
          defaultValue_other: '{{count}} tâches confiées à {{who}}',
        }),
      );
    } else if (what.kind === 'labels') {
      tellLabelled(done, what);
    }
  }

  /** The way back changes only those tasks that the click has changed. */
  function tellLabelled(
    done: TaskRecord[],
    { add = [], remove = [] }: { add?: string[]; remove?: string[] },
  ) {
    // If a label is added to three tasks and one has it already, two are counted, and undoing
    // takes it off those two only. This holds as long as the tasks in done still carry their
    // labels from before the change.
    const changed = done.filter(
      ({ labels }) =>
        add.some((label) => !labels.includes(label)) || remove.some((label) => labels.includes(label)),
    );
    // The names follow the order of the settings, not the order in which they were picked.
    const { labels } = board.settings.data!.settings;
    const about = {
      count: changed.length,
      label: labels
        .filter(({ uuid }) => [...add, ...remove].includes(uuid))
        .map(nameOf)
        .join(', '),
    };
    // If labels were both added and removed, the message speaks of adding.
    notifyWithAction(
      add.length
        ? t('tasks.board.toastLabelled', {
            ...about,
            defaultValue_one: 'Étiquette « {{label}} » ajoutée à la tâche',
            defaultValue_other: 'Étiquette « {{label}} » ajoutée à {{count}} tâches',
          })
        : t('tasks.board.toastUnlabelled', {
            ...about,
            defaultValue_one: 'Étiquette « {{label}} » retirée de la tâche',
            defaultValue_other: 'Étiquette « {{label}} » retirée de {{count}} tâches',
          }),
      {
        label: t('tasks.board.undo', 'Annuler'),
        // The same change with both lists swapped: what was added is removed, and what was removed
        // comes back.
        run: async () =>
          tellFailed((await board.change(changed, { kind: 'labels', add: remove, remove: add })).failed),
      },
    );
  }

  // Shared by the board, the own tasks and the planned ones. The planned list replaces the tasks
  // in it with its own.
  const view = { tasks, selected, cardOf, isFiltered: isFiltered(filters) };
  return (
    <ListPage
      actions={
        <Group gap="sm">
          <BoardToolbar {...{ board, filters }} onFilters={setFilters} />
          {board.doctors.length > 0 && <ScanToTaskButton board={board} boardUuid={current?.uuid} />}
        </Group>
      }
      mainAction={
        <Button
          // An open task has the next step.
          variant={openKey ? 'default' : 'filled'}
          leftSection={<IconPlus size={16} />}
          onClick={() => setIsNew(true)}
        >
          {t('tasks.board.newTask', 'Nouvelle tâche')}
        </Button>
      }
      toolbar={
        <Tabs
          variant="pills"
          value={current?.uuid ?? list ?? null}
          onChange={(value) => {
            // Cleared with each change of view, so that nothing chosen in the old one is still
            // chosen on coming back.
            setSelected(new Set());
            setParam('view', value);
          }}
        >
          <Tabs.List>
            {settings.boards.map((each) => (
              <Tabs.Tab key={each.uuid} value={each.uuid}>
                {nameOf(each)} {passing.filter(({ boardUuid }) => boardUuid === each.uuid).length || ''}
              </Tabs.Tab>
            ))}
            {board.people.length > 0 && (
              <Tabs.Tab value="mine">
                {t('tasks.board.mine', 'Pour moi')} {mine.length || ''}
              </Tabs.Tab>
            )}
            <Tabs.Tab value="planned">
              {t('tasks.board.planned', 'Plus tard')} {later.length || ''}
            </Tabs.Tab>
            <Tabs.Tab value="done">{t('tasks.board.done', 'Terminées')}</Tabs.Tab>
          </Tabs.List>
        </Tabs>
      }
      panel={
        openKey && (
          <TaskPanel
            key={openKey}
            board={board}
            taskKey={openKey}
            onOpen={openTask}
            onClose={() => setParam('task', null)}
            onShowBoard={
              list && ((task) => setQuery({ view: task.boardUuid, task: keyOf(task) }, { replace: true }))
            }
          />
        )
      }
    >
      <MissingDoctors board={board} />
      {list === 'mine' && <MineList {...view} />}
      {list === 'planned' && <PlannedList {...view} tasks={later} now={now} />}
      {list === 'done' && <DoneList {...{ board, filters, cardOf }} />}
      {current && (
        <BoardColumns
          {...view}
          board={current}
          onSelect={setSelected}
          onMove={(moved, columnUuid) =>
            void change(moved, { kind: 'column', boardUuid: current.uuid, columnUuid })
          }
        />
      )}
      {chosen.length > 0 && (
        <BulkBar
          board={board}
          shown={current}
          tasks={chosen}
          total={tasks.length}
          onSelectAll={() => setSelected(new Set(tasks.map(keyOf)))}
          onClear={() => setSelected(new Set())}
          onChange={(what) => void change(chosen, what)}
        />
      )}
      {isNew && (
        <NewTaskDialog
          board={board}
          given={{ boardUuid: current?.uuid }}
          onClose={() => setIsNew(false)}
          onCreated={openTask}
        />
      )}
    </ListPage>
  );
}

/** Returns whether the last key was the board's, and not that of an open dialog or picker. */
function useKeyIsOwn(): () => boolean {
  // A ref, since noting each key needn't draw the page anew. The returned function reads it when
  // it is called, after the key has been looked at.
  const isOwn = useRef(true);
  // By the time that the board hears of it, Escape has closed the picker. A closed one stays in the page, hidden.
  const look = () => {
    const layers = document.querySelectorAll('[role=dialog], [role=listbox], [role=menu]');
    isOwn.current = ![...layers].some((layer) => layer.checkVisibility());
  };
  // The capture phase comes before the handlers on the elements themselves, so an open layer is
  // still visible when it is looked for. Otherwise the Escape that closes a picker would also
  // clear the selection or close the task.
  useWindowEvent('keydown', look, { capture: true });
  return () => isOwn.current;
}

/**
 * A task without a summary of results counts as having none.
 */
const isTop = ({ labSummary }: TaskRecord) => (labSummary?.count ?? 0) > 0;

/** What is due first, then abnormal results, then the oldest. */
const inOrder = (tasks: TaskRecord[]): TaskRecord[] =>
  tasks.sort(
    (one, other) =>
      Number(!one.dueAt) - Number(!other.dueAt) ||
      compareText(one.dueAt ?? '', other.dueAt ?? '') ||
      Number(isTop(other)) - Number(isTop(one)) ||
      compareText(one.createdAt, other.createdAt),
  );

/**
 * One message is enough for a change of many tasks, so only the first failure is told. A plain
 * code is wrapped in a Refusal, and other errors are passed on as they are.
 */
function tellFailed(failed: ChangeOutcome['failed']): void {
  const error = failed[0]?.error;
  if (error) notifyError(typeof error === 'string' ? new Refusal(error as never) : error);
}
