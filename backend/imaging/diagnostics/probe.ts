import { literal, recordsOf, runPowerShell } from '../../core/processes/programs.ts';
import { type DentalLists, looksDental, readDentalLists } from './dental-lists.ts';

/** A question about this computer, and its section of the report. */
export interface Probe<Value, Clues = void> {
  title: string;
  /** Rejects with the reason that the report lists. */
  run(machine: Machine, clues: Clues): Promise<Value>;
  /** Gets undefined from a probe that failed. */
  write(value: Value | undefined): string[];
}

export type Row = Record<string, unknown>;
interface ScriptOptions {
  timeoutMs: number;
  bitness?: 32 | 64;
  isSingleThreaded?: boolean;
}

/** What the probes see of a computer. Tests replay one. */
export interface Machine {
  isWindows: boolean;
  lists: DentalLists;
  /** Runs a script that writes JSON, and returns its objects. */
  ask(script: string, options: ScriptOptions): Promise<Row[]>;
}

export const thisMachine = (): Machine => ({
  isWindows: process.platform === 'win32',
  lists: readDentalLists(),
  ask: askPowerShell,
});

async function askPowerShell(script: string, options: ScriptOptions): Promise<Row[]> {
  if (process.platform !== 'win32')
    throw new Error(`PowerShell is only available on Windows (current platform: ${process.platform})`);
  const begin = Date.now();
  const outcome = await runPowerShell(script, options);
  try {
    return recordsOf(outcome);
  } catch (error) {
    const { message } = error as Error;
    const reason =
      error instanceof SyntaxError ? `failed to parse JSON from PowerShell: ${message}` : message;
    console.error('[xray-diag] powershell failed', reason, `${Date.now() - begin} ms`);
    throw new Error(reason);
  }
}

interface ListDefinition<Item> {
  title: string;
  /** Writes a JSON object for each item. */
  script: string;
  timeoutMs: number;
  read(row: Row): Item;
  /** The texts by which a dental product is recognised. */
  about(item: Item): (string | null)[];
  write(items: (Item & { looksDental: boolean })[]): string[];
}

/** A probe for a list that only Windows has. */
export const listProbe = <Item extends object>({
  title,
  script,
  timeoutMs,
  read,
  about,
  write,
}: ListDefinition<Item>): Probe<(Item & { looksDental: boolean })[]> => ({
  title,
  async run({ isWindows, lists, ask }) {
    if (!isWindows) return [];
    const items = (await ask(script, { timeoutMs })).map(read);
    return items.map((item) => ({ ...item, looksDental: looksDental(lists, ...about(item)) }));
  },
  write: (items = []) => write(items),
});

/** The answer of a script that writes one object. */
export function only([row]: Row[], failure: string): Row {
  if (!row) throw new Error(failure);
  return row;
}

export const textIn = (value: unknown): string => (value == null ? '' : String(value).trim());
export const textOrNull = (value: unknown): string | null => textIn(value) || null;
export const rowsOf = (value: unknown): Row[] => [value].flat().filter(Boolean) as Row[];
export const textsOf = (value: unknown): string[] => [value].flat().map(textIn).filter(Boolean);

/** A value from a file or a window as one line of a script. */
export const lineLiteral = (text: string): string => literal(text.replace(/[\r\n]+/g, ' '));

export const mark = (isThere: boolean): string => (isThere ? '[+]' : '[-]');
export const dentalMark = (item: { looksDental: boolean }): string => (item.looksDental ? '[DENTAL] ' : '');
export const yesNo = (isTrue: boolean): string => (isTrue ? 'YES' : 'no');

export const MOST_ROWS = 150;

/** Keeps a long list readable, and says what it leaves out. */
export const limited = (lines: string[]): string[] =>
  lines.length > MOST_ROWS
    ? [...lines.slice(0, MOST_ROWS), `  … ${lines.length - MOST_ROWS} more not shown`]
    : lines;

/** Sorts by the first criterion that differs. What is true comes first. */
export const by =
  <Item>(...criteria: ((item: Item) => boolean | string)[]) =>
  (one: Item, other: Item): number => {
    for (const criterion of criteria) {
      const [left, right] = [criterion(one), criterion(other)];
      if (left === right) continue;
      return typeof left === 'string' ? left.localeCompare(right as string) : left ? -1 : 1;
    }
    return 0;
  };
