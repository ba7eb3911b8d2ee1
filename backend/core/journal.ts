import { readdirSync, rmSync } from 'node:fs';
import { readJson, writeJson } from './files.ts';
import { userDataFile } from './installation.ts';

/**
 * Work that goes on after a database has committed, in other databases or at another service. Calling it writes
 * the entry down, before the commit; what it answers does the work. What a killed process left undone is done at
 * the next start, so the work has to bear being repeated.
 */
export function journalled<Entry, Result>(
  kind: string,
  work: (entry: Entry) => Result,
): (entry: Entry) => () => Result {
  works.set(kind, work as (entry: unknown) => unknown);
  return (entry) => {
    const file = userDataFile('journal', `${Date.now()}-${String(++written).padStart(9, '0')}.json`);
    writeJson(file, { kind, entry });
    return () => {
      const result = work(entry);
      rmSync(file, { force: true });
      return result;
    };
  };
}

const works = new Map<string, (entry: unknown) => unknown>();
/** Keeps entries of the same moment in their order. */
let written = 0;

/** At the start of the back end: finishes what the last run had written down and not done. `only` names one kind. */
export async function replayJournal(only?: string): Promise<void> {
  for (const name of entriesLeft()) {
    const file = userDataFile('journal', name);
    try {
      const { kind, entry } = readJson(file) as { kind: string; entry: unknown };
      if (only && kind !== only) continue;
      await works.get(kind)?.(entry);
      rmSync(file);
    } catch (error) {
      console.error(`[journal] ${name} is tried again at the next start:`, error);
    }
  }
}

function entriesLeft(): string[] {
  try {
    return readdirSync(userDataFile('journal'))
      .filter((name) => name.endsWith('.json'))
      .sort();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}
