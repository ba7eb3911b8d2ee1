import './globals.ts';
import { unzipSync } from 'fflate';
import { answerTasks } from '#backend/core/processes/tasks.ts';
import type { FileRequest } from './file-call.ts';
import { mkdirSync, writeFileSync } from './node/fs.ts';
import { dirname } from './node/path.ts';
import type { Page } from './page.ts';

/** The whole back end in a worker of the page, on a practice that starts afresh with each visit. */
const backEnd = (async () => {
  const practice = await fetch('/practice.zip');
  for (const [path, bytes] of Object.entries(unzipSync(new Uint8Array(await practice.arrayBuffer())))) {
    mkdirSync(dirname(`/${path}`), { recursive: true });
    if (!path.endsWith('/')) writeFileSync(`/${path}`, bytes);
  }
  mkdirSync('/tmp', { recursive: true });
  // Its modules read files while they load.
  return import('./back-end.ts');
})();

/** The screens load meanwhile, and ask at once. */
const started = Promise.withResolvers<void>();

export const backEndTasks = {
  /** Runs as long as the page, which it calls back. */
  async start(page: Page): Promise<never> {
    await (await backEnd).start(page);
    started.resolve();
    void page.ready();
    return new Promise(() => {});
  },
  async answerFrame(frame: string) {
    await started.promise;
    return (await backEnd).answerFrame(frame);
  },
  answerFile: async (request: FileRequest) => (await backEnd).answerFile(request),
};

globalThis.onmessage = (
  (answer) => (event: MessageEvent) =>
    answer(event.data)
)(answerTasks(backEndTasks, (message) => globalThis.postMessage(message)));
