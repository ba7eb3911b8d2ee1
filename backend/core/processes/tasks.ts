import { Refusal } from '../refusal.ts';

/** The functions that a worker thread or a child process offers, by name. */
export type Tasks = Record<string, (...input: never[]) => unknown>;
export type Asked<Program extends Tasks> = {
  [Task in keyof Program]: (
    ...input: Parameters<Program[Task]>
  ) => Promise<Awaited<ReturnType<Program[Task]>>>;
};

/** The functions that a task may call back, given as its last input. They run where the task was asked for. */
type Callbacks = Record<string, (...input: unknown[]) => unknown>;

interface Question {
  id: number;
  task: string;
  input: unknown[];
  hasCallbacks: boolean;
}
interface Answer {
  id: number;
  value?: unknown;
  error?: { message: string; stack?: string; code?: string; detail?: Refusal['detail'] };
}
/** A task calls back, or gets the answer to such a call. */
interface CallbackQuestion {
  of: number;
  id: number;
  name: string;
  input: unknown[];
}
export type FromTasks = Answer | CallbackQuestion;
export type ToTasks = Question | Answer;
type Send<Message> = (message: Message, transfer?: ArrayBuffer[]) => void;

/** The asking end of the channel to a worker thread or a child process. */
export class TaskChannel {
  readonly #waiting = new Map<
    number,
    { resolve(value: unknown): void; reject(error: Error): void; callbacks: Callbacks | undefined }
  >();
  #lastId = 0;
  /** The number of callbacks that are running. */
  runningCallbacks = 0;

  constructor(readonly send: Send<ToTasks>) {}

  get isIdle(): boolean {
    return this.#waiting.size === 0;
  }

  ask(task: string, input: unknown[]): Promise<unknown> {
    const callbacks = callbacksIn(input.at(-1));
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { resolve, reject, callbacks });
      this.send({ id, task, input: callbacks ? input.slice(0, -1) : input, hasCallbacks: !!callbacks });
    });
  }

  receive(message: FromTasks): void {
    if ('of' in message) {
      void this.#callBack(message);
      return;
    }
    const question = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    if (message.error) question?.reject(errorOf(message.error));
    else question?.resolve(message.value);
  }

  /** Rejects what is still open. */
  fail(error: Error): void {
    for (const { reject } of this.#waiting.values()) reject(error);
    this.#waiting.clear();
  }

  async #callBack({ of, id, name, input }: CallbackQuestion): Promise<void> {
    this.runningCallbacks++;
    await answer(this.send, id, () => this.#waiting.get(of)?.callbacks?.[name]?.(...input));
    this.runningCallbacks--;
  }
}

/** Makes the tasks callable like local functions that return promises. */
export const askedTasks = <Program extends Tasks>(
  ask: (task: string, input: unknown[]) => Promise<unknown>,
): Asked<Program> =>
  new Proxy({} as Asked<Program>, {
    get: (own, task: string) => Reflect.get(own, task) ?? ((...input: unknown[]) => ask(task, input)),
  });

/** The answering end: returns what handles each message. */
export function answerTasks(tasks: Tasks, send: Send<FromTasks>): (message: ToTasks) => void {
  const waiting = new Map<number, (answer: Answer) => void>();
  let lastId = 0;
  const callbacksOf = (of: number) =>
    askedTasks(async (name, input) => {
      const id = ++lastId;
      const { error, value } = await new Promise<Answer>((resolve) => {
        waiting.set(id, resolve);
        send({ of, id, name, input });
      });
      if (error) throw errorOf(error);
      return value;
    });

  return (message) => {
    if (!('task' in message)) {
      waiting.get(message.id)?.(message);
      waiting.delete(message.id);
      return;
    }
    const { id, task, hasCallbacks } = message;
    const input = hasCallbacks ? [...message.input, callbacksOf(id)] : message.input;
    void answer(send, id, () => tasks[task]!(...(input as never[])));
  };
}

async function answer(send: Send<Answer>, id: number, run: () => unknown): Promise<void> {
  try {
    const value = await run();
    send({ id, value }, value instanceof Uint8Array ? [value.buffer as ArrayBuffer] : []);
  } catch (thrown) {
    const { message, stack, code } = thrown as NodeJS.ErrnoException;
    const detail = thrown instanceof Refusal ? thrown.detail : undefined;
    send({ id, error: { message, stack, code, detail } });
  }
}

/** Only a refusal has a detail. */
const errorOf = ({ code, detail, message, stack }: NonNullable<Answer['error']>): Error =>
  detail ? new Refusal(code as Refusal['code'], detail) : Object.assign(new Error(message), { stack, code });

function callbacksIn(input: unknown): Callbacks | undefined {
  const isPlain = typeof input === 'object' && input && Object.getPrototypeOf(input) === Object.prototype;
  const values = isPlain ? Object.values(input) : [];
  return values.length && values.every((value) => typeof value === 'function')
    ? (input as Callbacks)
    : undefined;
}
