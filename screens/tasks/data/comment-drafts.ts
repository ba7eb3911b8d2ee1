import i18next from 'i18next';
import type { TaskRecord } from '#shared/tasks/task.ts';
import { KeptObservable } from '../../data/kept-observable.ts';
import { useSlice } from '../../data/observable.ts';
import { fetchAnswer, knownAnswer, makeRequest, upload } from '../../data/operations.ts';
import { askBeforeClose, askBeforeFilesAreLost } from '../../ui/pages/unsaved.ts';

interface Draft {
  text: string;
  files: File[];
  /** Of the task, for whoever closes the window on it. */
  title: string;
  /** Renewed with each change, so that only the same comment counts as a repeated one. */
  sendId: string;
}
const empty: Draft = { text: '', files: [], title: '', sendId: '' };

type Task = Pick<TaskRecord, 'uuid' | 'doctorCode'> & Partial<Pick<TaskRecord, 'title'>>;

/** The comments that are being written. The texts survive a reload, the chosen files can't. */
export class CommentDrafts extends KeptObservable<{ drafts: Readonly<Record<string, Draft>> }> {
  readonly #sending = new Map<string, Promise<void>>();

  constructor() {
    super('task-comments', { drafts: {} });
    const kept = Object.entries(this.state.drafts).filter(([, { text }]) => text);
    this.update({ drafts: Object.fromEntries(kept.map(([key, draft]) => [key, { ...draft, files: [] }])) });
  }

  of(task: Task): Draft {
    return this.state.drafts[keyOf(task)] ?? empty;
  }

  write(task: Task, changes: Partial<Pick<Draft, 'text' | 'files'>>): void {
    const { [keyOf(task)]: draft = empty, ...others } = this.state.drafts;
    const { title = draft.title } = task;
    const changed = { ...draft, ...changes, title, sendId: crypto.randomUUID() };
    const isEmpty = !changed.text && !changed.files.length;
    this.update({ drafts: isEmpty ? others : { ...others, [keyOf(task)]: changed } });
  }

  /** The task has another id at its new doctor if he had one of the same exam. */
  moveTo(moved: Task, from: Task): void {
    const { text, files } = this.of(from);
    if (keyOf(moved) === keyOf(from) || !(text || files.length)) return;
    this.write(from, empty);
    this.write(moved, { text, files });
  }

  /** Sends what is written for a task, after what is on its way. Call it before the task is finished. */
  async send(task: Task): Promise<void> {
    if (!Object.keys(this.state.drafts).some((key) => key.startsWith(task.uuid))) return;
    await askPerson(task);
    const key = keyOf(task);
    const before = this.#sending.get(key);
    const sending = (async () => {
      await before;
      await this.#sendNow(task);
    })();
    this.#sending.set(key, sending);
    try {
      await sending;
    } finally {
      if (this.#sending.get(key) === sending) this.#sending.delete(key);
    }
  }

  async #sendNow(task: Task): Promise<void> {
    const { text, files, sendId: key } = this.of(task);
    if (!text.trim() && !files.length) return;
    const { uuid, doctorCode: doctor } = task;
    const input = { uuid, text, files: files.map(({ name, size }) => ({ name, size })) };
    if (files.length) await upload('comment-task', input, files, { doctor, key });
    else await makeRequest('comment-task', input, doctor, key);
    // What was typed meanwhile stays.
    const present = this.of(task);
    this.write(task, {
      text: present.text.startsWith(text) ? present.text.slice(text.length).trimStart() : present.text,
      files: present.files.filter((file) => !files.includes(file)),
    });
  }
}

/** Whoever signs in after somebody else neither sees nor sends what that person has written. */
const keyOf = ({ uuid, doctorCode }: Task): string =>
  `${uuid} ${knownAnswer('get-task-context', {}, doctorCode)?.me?.uuid ?? ''}`;
const askPerson = async ({ doctorCode }: Task) =>
  knownAnswer('get-task-context', {}, doctorCode) ?? (await fetchAnswer('get-task-context', {}, doctorCode));

export const commentDrafts = new CommentDrafts();
export const useCommentDraft = (task: Task): Draft =>
  useSlice(commentDrafts, ({ drafts }) => drafts[keyOf(task)] ?? empty);

const written = () => Object.values(commentDrafts.state.drafts);
askBeforeClose(() => {
  const titles = written().flatMap(({ text, title }) => (text.trim() ? `« ${title} »` : []));
  return (
    titles.length > 0 &&
    i18next.t('tasks.board.commentsUnsent', 'Commentaire pas encore envoyé : {{titles}}', {
      titles: titles.join(', '),
    })
  );
});
askBeforeFilesAreLost(() => written().flatMap(({ files }) => files.map(({ name }) => name)));
