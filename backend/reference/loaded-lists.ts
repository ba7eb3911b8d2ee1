import { readFileSync } from 'node:fs';
import { z } from 'zod';
import { utcMoment } from '#shared/dates.ts';
import { type ListProblem, type LoadableList, loadableLists } from '#shared/reference/entries.ts';
import { defineSetting, userDataFile } from '../core/data/installation.ts';
import { announce } from '../core/events.ts';
import { SerialQueue } from '../core/processes/queue.ts';
import { askWorker } from '../core/processes/worker.ts';
import type { listTasks } from './lists.worker.ts';

const loadedList = z.object({
  id: z.string(),
  fileName: z.string(),
  entries: z.number(),
  loadedAt: z.string(),
});

/** The lists that the practice has loaded. They serve every doctor of this computer. */
const [getLoadedLists, setLoadedLists] = defineSetting(
  'referenceLists',
  z.partialRecord(z.enum(loadableLists), loadedList),
  {},
);

/** Returns what is known of a loaded list, or undefined while the sample is in use. `id` differs with each load. */
export const loadedListOf = (list: LoadableList) => getLoadedLists()[list];

const fileOf = (list: LoadableList) => userDataFile('reference', `${list}.json`);

/** The entries of a loaded list, as the bytes of a JSON array. */
export const readLoadedList = (list: LoadableList): Buffer => readFileSync(fileOf(list));

export const listWorker = askWorker<typeof listTasks>('reference-lists');
const loads = new SerialQueue();

/** Replaces a list by the content of a file. A file with problems changes nothing, and they are returned. */
export function loadList(
  list: LoadableList,
  fileName: string,
  bytes: Uint8Array,
): Promise<{ problems: ListProblem[] }> {
  return loads.run(list, async () => {
    const { entries, problems } = await listWorker.convert(list, bytes, fileOf(list));
    if (!problems.length) {
      setLoadedLists({
        ...getLoadedLists(),
        [list]: { id: crypto.randomUUID(), fileName, entries, loadedAt: utcMoment() },
      });
      announce('reference', null);
    }
    return { problems };
  });
}
