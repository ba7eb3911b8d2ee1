import type { TaskAttachment, TaskRecord } from '#shared/tasks/task.ts';
import { notifyError } from '../../data/notifications.ts';
import { Observable, useSlice } from '../../data/observable.ts';
import { makeRequest } from '../../data/operations.ts';
import { NOTICE_MS } from '../../ui/notify-with-action.tsx';

interface Removal {
  timer: ReturnType<typeof setTimeout>;
  send(): void;
}

/** Attachments that this window doesn't show any more, and that are removed once nobody takes that back. */
class Removals extends Observable<{ waiting: ReadonlyMap<string, Removal> }> {
  constructor() {
    super({ waiting: new Map() });
    globalThis.addEventListener?.('pagehide', () => {
      for (const { timer, send } of this.state.waiting.values()) {
        clearTimeout(timer);
        send();
      }
    });
  }

  add({ uuid, doctorCode }: Pick<TaskRecord, 'uuid' | 'doctorCode'>, { id }: TaskAttachment): void {
    const key = keyOf(doctorCode, id);
    const send = () =>
      void makeRequest('remove-task-attachment', { uuid, attachmentId: id }, doctorCode).catch((error) => {
        this.undo(doctorCode, id);
        notifyError(error);
      });
    const removal = { send, timer: setTimeout(send, NOTICE_MS) };
    this.update({ waiting: new Map(this.state.waiting).set(key, removal) });
  }

  undo(doctorCode: string, id: number): void {
    const waiting = new Map(this.state.waiting);
    clearTimeout(waiting.get(keyOf(doctorCode, id))?.timer);
    waiting.delete(keyOf(doctorCode, id));
    this.update({ waiting });
  }
}

const keyOf = (doctorCode: string, id: number) => `${doctorCode}:${id}`;

export const removals = new Removals();

/** The attachments of a task that nobody has removed here. */
export function useRemaining({
  doctorCode,
  attachments,
}: {
  doctorCode: string;
  attachments: readonly TaskAttachment[];
}): readonly TaskAttachment[] {
  const waiting = useSlice(removals, (state) => state.waiting);
  return attachments.filter(({ id }) => !waiting.has(keyOf(doctorCode, id)));
}
