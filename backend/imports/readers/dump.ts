import { basename } from 'node:path';
import type { SourceTable } from '../source.ts';
import { openExportFile, readText, unreadable } from './texts.ts';

type Row = (string | null)[];

/**
 * The tables of a PostgreSQL dump, plain or as a tar file, in the order of their data. A table outside the schema
 * "public" has the schema before its name, with a dot.
 */
export async function* readDump(path: string): AsyncGenerator<SourceTable> {
  const kind = await kindOf(path);
  if (kind === 'custom') unreadable(path, 'custom-dump');
  if (kind === 'tar') yield* readTar(path);
  else yield* readPlain(path);
}

/** By its first bytes, or null if it is no dump. */
export async function kindOf(path: string): Promise<'plain' | 'tar' | 'custom'> {
  const file = await openExportFile(path);
  try {
    const start = Buffer.alloc(512);
    await file.read(start, 0, 512, 0);
    if (start.toString('latin1', 0, 5) === 'PGDMP') return 'custom';
    return start.toString('latin1', 257, 262) === 'ustar' ? 'tar' : 'plain';
  } finally {
    await file.close();
  }
}

async function* readPlain(path: string): AsyncGenerator<SourceTable> {
  const lines = new Lines(readText(path));
  let isComplete = false;
  try {
    for (let line = await lines.next(); line !== null; line = await lines.next()) {
      isComplete ||= line.startsWith('-- PostgreSQL database dump complete');
      const copy = copyOf(line);
      if (copy?.from !== 'stdin') continue;
      const rows = readCopied(lines, path);
      yield { ...copy, rows };
      // Whoever didn't want the rows must not find them as statements.
      for await (const _ of rows);
    }
  } finally {
    await lines.close();
  }
  if (!isComplete) unreadable(path, 'cut-off');
}

async function* readTar(path: string): AsyncGenerator<SourceTable> {
  const members = await tarMembers(path);
  const script = members.get('restore.sql') ?? unreadable(path, 'no-restore-sql');
  const statements = new Lines(readText(path, script.start, script.end));
  try {
    for (let line = await statements.next(); line !== null; line = await statements.next()) {
      const copy = copyOf(line);
      // Before each file, the script has the same statement without data.
      if (!copy || copy.from === 'stdin') continue;
      const data = members.get(basename(copy.from)) ?? unreadable(path, 'cut-off');
      const lines = new Lines(readText(path, data.start, data.end));
      try {
        yield { ...copy, rows: readCopied(lines, path) };
      } finally {
        await lines.close();
      }
    }
  } finally {
    await statements.close();
  }
}

/** `COPY schema.table (column, "Column") FROM stdin;`, or from the file of a tar dump. */
function copyOf(line: string): { name: string; columns: string[]; from: string } | null {
  const found = /^COPY (.+?) \((.*)\) FROM (?:'([^']+)'|stdin);/.exec(line);
  if (!found) return null;
  const names = (text: string) =>
    Array.from(text.matchAll(/"((?:[^"]|"")+)"|[^\s,."]+/g), ([plain, quoted]) =>
      quoted === undefined ? plain : quoted.replaceAll('""', '"'),
    );
  const name = names(found[1]!);
  return {
    name: (name[0] === 'public' ? name.slice(1) : name).join('.'),
    columns: names(found[2]!),
    from: found[3] ?? 'stdin',
  };
}

async function* readCopied(lines: Lines, path: string): AsyncGenerator<Row> {
  for (;;) {
    const line = await lines.next();
    if (line === null) unreadable(path, 'cut-off');
    if (line === '\\.') return;
    yield line!.split('\t').map(unescapeCell);
  }
}

const unescapeCell = (cell: string): string | null =>
  cell === '\\N'
    ? null
    : cell.includes('\\')
      ? cell.replace(/\\(?:([0-7]{1,3})|x([\da-f]{1,2})|(.))/gi, (_, octal, hex, sign) =>
          sign
            ? (escapes[sign] ?? sign)
            : String.fromCharCode(octal ? Number.parseInt(octal, 8) : Number.parseInt(hex, 16)),
        )
      : cell;

const escapes: Record<string, string> = { b: '\b', f: '\f', n: '\n', r: '\r', t: '\t', v: '\v' };

/** The lines of a text that comes in pieces. */
class Lines {
  #lines: string[] = [];
  #next = 0;
  #rest = '';
  #isOver = false;

  constructor(readonly text: AsyncGenerator<string>) {}

  /** Returns null after the last line. */
  async next(): Promise<string | null> {
    while (this.#next >= this.#lines.length) {
      if (this.#isOver) return null;
      const { done, value } = await this.text.next();
      this.#isOver = !!done;
      this.#lines = (this.#rest + (value ?? '')).split('\n');
      this.#rest = done ? '' : this.#lines.pop()!;
      this.#next = 0;
    }
    return this.#lines[this.#next++]!.replace(/\r$/, '');
  }

  /** Closes the file if the rest isn't wanted. */
  close(): Promise<unknown> {
    return this.text.return(undefined);
  }
}

/** Where each file of a tar archive begins and ends. */
async function tarMembers(path: string): Promise<Map<string, { start: number; end: number }>> {
  const members = new Map<string, { start: number; end: number }>();
  const file = await openExportFile(path);
  try {
    const { size } = await file.stat();
    const header = Buffer.alloc(512);
    for (let position = 0; position < size; ) {
      await file.read(header, 0, 512, position);
      if (!header[0]) break;
      const name = header.toString('utf8', 0, 100).replace(/\0.*$/s, '');
      const start = position + 512;
      const end = start + sizeIn(header);
      if (!(end <= size)) unreadable(path, 'cut-off');
      members.set(basename(name), { start, end });
      position = start + Math.ceil((end - start) / 512) * 512;
    }
  } finally {
    await file.close();
  }
  return members;
}

/** In octal digits; from 8 GB on, as a binary number whose first bit is set. */
const sizeIn = (header: Buffer): number =>
  header[124]! & 0x80
    ? Number(header.readBigUInt64BE(128))
    : Number.parseInt(header.toString('latin1', 124, 136), 8);
