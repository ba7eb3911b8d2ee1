import { askedTasks, TaskChannel } from '#backend/core/processes/tasks.ts';
import type { Page } from './page.ts';
import type { backEndTasks } from './worker.ts';

/** The way from the page to the back end in its worker. */
const worker = new Worker(new URL('./worker.ts', import.meta.url), { type: 'module' });
const channel = new TaskChannel((message) => worker.postMessage(message));
worker.onmessage = ({ data }) => channel.receive(data);
export const backEnd = askedTasks<typeof backEndTasks>((task, input) => channel.ask(task, input));

/** The bridge that the screens have open. */
let open: { onmessage?(event: { data: string }): void } = {};
export const receive = (data: string) => open.onmessage?.({ data });

/** What `screens/data/bridge.ts` needs of a WebSocket. It connects once, and for as long as the page is open. */
export class WorkerSocket {
  readyState: number = WebSocket.CONNECTING;
  onopen?(): void;
  onmessage?(event: { data: string }): void;
  onclose?(): void;

  constructor() {
    open = this;
    queueMicrotask(() => {
      this.readyState = WebSocket.OPEN;
      this.onopen?.();
    });
  }

  send(frame: string): void {
    void backEnd.answerFrame(frame).then((answer) => answer && this.onmessage?.({ data: answer }));
  }
}

/** Resolves when the back end can be asked. It calls the page back as long as it runs. */
export const startBackEnd = (page: Omit<Page, 'ready' | 'receive'>): Promise<void> =>
  new Promise((ready, fail) => {
    void backEnd.start({ ...page, ready, receive } as never).catch(fail);
    // Its file didn't load. What fails inside it later comes with a message.
    worker.onerror = (event) => event instanceof ErrorEvent || fail(event);
  });
