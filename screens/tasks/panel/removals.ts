import type { TaskAttachment, TaskRecord } from '#shared/tasks/task.ts';
import { notifyError } from '../../data/notifications.ts';
import { Observable, useSlice } from '../../data/observable.ts';
import { makeRequest } from '../../data/operations.ts';
import { NOTICE_MS } from '../../ui/pages/notify-with-action.tsx';
import { saveBeforeClose } from '../../ui/pages/save-before-close.ts';

interface Removal {
  uuid: string;
  timer: ReturnType<typeof setTimeout>;
  /** Sends it once, however often it is called. */
  send(): Promise<void>;
}

/** Attachments that this window doesn't show any more, and that are removed once nobody takes that back. */
class Removals extends Observable<{ waiting: ReadonlyMap<string, Removal> }> {
  constructor() {
    super({ waiting: new Map() });
    const sendAll = () => Promise.all([...this.state.waiting.values()].map(({ send }) => send()));
    saveBeforeClose(sendAll);
    globalThis.addEventListener?.('pagehide', sendAll);
  }

  /** `onSent` withdraws the offer to take it back. */
  add(
    { uuid, doctorCode }: Pick<TaskRecord, 'uuid' | 'doctorCode'>,
    { id }: Pick<TaskAttachment, 'id'>,
    onSent: () => void,
  ): void {
    let sent: Promise<void> | undefined;
    const request = async () => {
      clearTimeout(timer);
      onSent();
      try {
        await makeRequest('remove-task-attachment', { uuid, attachmentId: id }, doctorCode);
      } catch (error) {
        this.undo(doctorCode, id);
        notifyError(error);
      }
    };
    const send = () => (sent ??= request());
    const timer = setTimeout(send, NOTICE_MS);
    this.update({ waiting: new Map(this.state.waiting).set(keyOf(doctorCode, id), { uuid, timer, send }) });
  }

  /** Before a task is deleted, or goes to another doctor, who would get the removed files with it. */
  async finish(uuid: string): Promise<void> {
    const ofTask = [...this.state.waiting.values()].filter((removal) => removal.uuid === uuid);
    await Promise.all(ofTask.map(({ send }) => send()));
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
