import { useMemo } from 'react';
import { groupBy } from '#shared/group-by.ts';
import type { TaskRecord } from '#shared/tasks/task.ts';
import type { TaskPatch } from '#shared/tasks/task-changes.ts';
import { Observable, useSlice } from '../../data/observable.ts';

interface OwnChange {
  id: number;
  doctorCode: string;
  uuid: string;
  patch: TaskPatch;
  /** The change number under which it is stored. Until the answer is there, none. */
  storedAs: number | null;
}

/**
 * What this window has changed, and no listing has brought yet. It lies over the listed tasks, so that a card moves at
 * once and doesn't jump back while an older listing is on its way.
 */
class OwnChanges extends Observable<{ changes: readonly OwnChange[] }> {
  #lastId = 0;

  constructor() {
    super({ changes: [] });
  }

  /** Returns the id by which the outcome is told. */
  add(tasks: readonly { task: TaskRecord; patch: TaskPatch }[]): number {
    const id = ++this.#lastId;
    const added = tasks.map(({ task, patch }) => ({
      id,
      doctorCode: task.doctorCode,
      uuid: task.uuid,
      patch,
      storedAs: null,
    }));
    this.update({ changes: [...this.state.changes, ...added] });
    return id;
  }

  stored(id: number, tasks: readonly TaskRecord[], changeNo: number): void {
    this.#replaceOf(id, tasks, (change) => ({ ...change, storedAs: changeNo }));
  }

  /** Takes a refused change off these tasks again. */
  refused(id: number, tasks: readonly TaskRecord[]): void {
    this.#replaceOf(id, tasks, () => null);
  }

  /** A listing has brought everything up to this change number. */
  forget(doctorCode: string, changeNo: number): void {
    const isListed = ({ doctorCode: of, storedAs }: OwnChange) =>
      of === doctorCode && storedAs !== null && storedAs <= changeNo;
    if (this.state.changes.some(isListed)) this.#replace((change) => (isListed(change) ? null : change));
  }

  #replaceOf(id: number, tasks: readonly TaskRecord[], by: (change: OwnChange) => OwnChange | null): void {
    const keys = new Set(tasks.map(keyOf));
    this.#replace((change) => (change.id === id && keys.has(keyOf(change)) ? by(change) : change));
  }

  #replace(by: (change: OwnChange) => OwnChange | null): void {
    this.update({ changes: this.state.changes.flatMap((change) => by(change) ?? []) });
  }
}

export const ownChanges = new OwnChanges();

export function useOwnChanges() {
  const changes = useSlice(ownChanges, (state) => state.changes);
  return useMemo(() => {
    const byTask = groupBy(changes, keyOf);
    return {
      /** The task as it will be, or nothing if it leaves the open ones. What the listing holds already isn't applied. */
      applyTo(task: TaskRecord, listed: number): TaskRecord[] {
        if (!changes.length) return [task];
        const own = byTask.get(keyOf(task))?.filter(({ storedAs }) => storedAs === null || storedAs > listed);
        if (!own?.length) return [task];
        const patch: TaskPatch = Object.assign({}, ...own.map((change) => change.patch));
        return patch.doneAt ? [] : [{ ...task, ...patch }];
      },
    };
  }, [changes]);
}

const keyOf = ({ doctorCode, uuid }: Pick<TaskRecord, 'doctorCode' | 'uuid'>) => `${doctorCode}:${uuid}`;
