import { useEffect, useMemo } from 'react';
import type { TaskCounts, TaskRecord } from '#shared/tasks/task.ts';
import {
  type AnswerOf,
  isListing,
  type KeptList,
  readKeptListAhead,
  useKeptLists,
} from '../../data/operations.ts';
import { ownChanges, useOwnChanges } from './own-changes.ts';

/** A doctor's open tasks as this window last heard of them. */
export interface OpenTasks {
  tasks: ReadonlyMap<string, TaskRecord>;
  changeNo: number;
  /** Of the doctor's database, in which the change number counts. */
  opening: string;
  counts: TaskCounts;
}

/** What a listing brought. A task without a `before` is new. */
export interface TaskDelta {
  doctorCode: string;
  /** False if it happened before the page was opened. */
  isNews: boolean;
  changed: { task: TaskRecord; before: TaskRecord | undefined }[];
  removed: string[];
}

type Listener = (delta: TaskDelta) => void;
const listeners = new Set<Listener>();

/** Returns an unsubscribe function. */
export function onTaskDelta(listener: Listener): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

const openTasks: KeptList<'list-open-tasks', OpenTasks> = {
  name: 'list-open-tasks',
  ask: (state) => ({
    since: state?.changeNo ?? null,
    opening: state?.opening,
    withNotificationTime: !!state,
  }),
  merge: mergeOpenTasks,
};

export const readOpenTasksAhead = (doctor: string): Promise<void> => readKeptListAhead(openTasks, doctor);

/** The doctors whose next listing brings a page up to date that was opened meanwhile. */
const catchingUp = new Set<string>();

/**
 * The open tasks of several doctors, with this window's own changes shown before their answer is there. Each entry
 * tells whether its doctor's tasks are loaded, and why not.
 */
export function useOpenTasks(doctors: readonly string[]) {
  const answers = useKeptLists(openTasks, doctors);
  useEffect(() => {
    for (const doctor of doctors) if (isListing(openTasks, doctor)) catchingUp.add(doctor);
  }, [doctors]);
  const own = useOwnChanges();
  const states = answers.map(({ data }) => data);
  // React compares dependencies only as far as both lists go, and a doctor may have been added or left out.
  const seen = [states.length, ...states];
  const tasks = useMemo(
    () =>
      states.flatMap((state) =>
        state ? [...state.tasks.values()].flatMap((task) => own.applyTo(task, state.changeNo)) : [],
      ),
    [own, ...seen],
  );
  useEffect(() => {
    for (const [index, state] of states.entries())
      if (state) ownChanges.forget(doctors[index]!, state.changeNo);
  }, seen);
  return {
    tasks,
    doctors: answers.map(({ data, error, isPending, refetch }, index) => ({
      doctor: doctors[index]!,
      counts: data?.counts,
      error,
      isPending,
      refetch,
    })),
  };
}

function mergeOpenTasks(
  state: OpenTasks | undefined,
  answer: AnswerOf<'list-open-tasks'>,
  doctorCode: string,
): OpenTasks {
  const tasks = new Map(answer.full ? [] : state?.tasks);
  for (const task of answer.tasks) tasks.set(task.uuid, task);
  for (const uuid of answer.removed) tasks.delete(uuid);
  const delta: TaskDelta = {
    doctorCode,
    isNews: !catchingUp.delete(doctorCode) && !!state,
    changed: answer.tasks.map((task) => ({ task, before: state?.tasks.get(task.uuid) })),
    removed: answer.removed,
  };
  for (const listener of listeners) {
    try {
      listener(delta);
    } catch (error) {
      console.error('[tasks] delta listener failed', error);
    }
  }
  const { changeNo, opening, counts } = answer;
  return { tasks, changeNo, opening, counts };
}
