import { expect, test, vi } from 'vitest';
import { makeRequest, upload } from '../../data/operations.ts';

/**
 * Hoisted above the imports together with the mocks, whose factories use it.
 */
const session = vi.hoisted(() => {
  const stored = new Map<string, string>();
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: stored.set.bind(stored),
  });
  const leave: (() => void)[] = [];
  vi.stubGlobal('addEventListener', (_: 'pagehide', listener: () => void) => leave.push(listener));
  return { me: 'anna', leave };
});
vi.mock('../../data/operations.ts', () => ({
  makeRequest: vi.fn(async () => ({})),
  upload: vi.fn(async () => ({})),
  // Reads the person at each call, so a test can switch who is signed in by setting session.me.
  knownAnswer: () => ({ me: { uuid: session.me } }),
}));
const { CommentDrafts } = await import('./comment-drafts.ts');

const task = { uuid: 'task', doctorCode: '90000034', title: 'Rappeler' };
const sent = () => vi.mocked(makeRequest).mock.calls.map(([, input]) => (input as { text: string }).text);

test('a task that is finished waits for its comment on the way, and sends what was typed after it', async () => {
  const drafts = new CommentDrafts();
  const answers: (() => void)[] = [];
  vi.mocked(makeRequest).mockImplementation(
    () => new Promise((done) => answers.push(() => done({} as never))),
  );
  drafts.write(task, { text: 'Sans réponse.' });
  const first = drafts.send(task);
  // The request must be on its way before more is typed, otherwise both texts would go out as one.
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  drafts.write(task, { text: 'Sans réponse. Messagerie pleine.' });
  const finishing = drafts.send(task);
  answers[0]!();
  // The second send starts only after the first has ended and has cut its text off the draft.
  await first;
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  answers[1]!();
  await finishing;
  expect(sent()).toEqual(['Sans réponse.', 'Messagerie pleine.']);
  expect(drafts.of(task).text).toBe('');
});

test('a comment that fails stays, is sent again as the same one, and only by its author', async () => {
  const drafts = new CommentDrafts();
  const file = new File(['x'], 'lettre.pdf');
  drafts.write(task, { text: 'Voir la lettre', files: [file] });
  vi.mocked(upload).mockRejectedValueOnce(new Error('lost'));
  await expect(drafts.send(task)).rejects.toThrow('lost');
  session.me = 'paul';
  // Sends nothing, because drafts are filed under task and person, and Paul has none for this
  // task.
  await drafts.send(task);
  expect(drafts.of(task).text).toBe('');
  session.me = 'anna';
  expect(drafts.of(task)).toMatchObject({ text: 'Voir la lettre', files: [file] });
  await drafts.send(task);
  const keys = vi.mocked(upload).mock.calls.map(([, , , options]) => options!.key);
  expect(keys).toHaveLength(2);
  // The key changes only when the draft is written, so the repeated upload carries the same one.
  expect(keys[0]).toBe(keys[1]);
});

test('after a reload the text is there, without its file', async () => {
  const drafts = new CommentDrafts();
  drafts.write(task, { text: 'Voir la lettre', files: [new File(['x'], 'lettre.pdf')] });
  // Runs the pagehide listener that was added last, as a reload would.
  session.leave.at(-1)!();
  expect(new CommentDrafts().of(task)).toMatchObject({ text: 'Voir la lettre', files: [] });
});
