import {
  closeSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  type WriteStream,
  writeFileSync,
} from 'node:fs';
import { basename, dirname } from 'node:path';

/** Writes a file atomically: a killed process leaves the old content. */
export function writeFileAtomic(path: string, content: string | Uint8Array, mode = 0o600): void {
  mkdirSync(dirname(path), { recursive: true });
  const part = `${path}.${process.pid}.tmp`;
  try {
    const handle = openSync(part, 'w', mode);
    try {
      writeFileSync(handle, content);
      fsyncSync(handle);
    } finally {
      closeSync(handle);
    }
    renameSync(part, path);
  } catch (error) {
    rmSync(part, { force: true });
    throw error;
  }
  flushFolder(dirname(path));
}

/** A rename survives a power cut only once its folder is flushed. */
export function flushFolder(folder: string): void {
  try {
    const handle = openSync(folder, 'r');
    try {
      fsyncSync(handle);
    } finally {
      closeSync(handle);
    }
  } catch (error) {
    // Windows and some network drives can't flush a folder. The file itself is in place.
    const { code = '' } = error as NodeJS.ErrnoException;
    if (!['EPERM', 'EISDIR', 'EINVAL', 'ENOTSUP', 'EACCES', 'EBADF'].includes(code)) throw error;
  }
}

export function writeJson(path: string, value: unknown): void {
  writeFileAtomic(path, JSON.stringify(value, null, 2));
}

/** Returns the file's JSON value, or undefined if it doesn't exist. Throws if it can't be read. */
export function readJson(path: string): unknown {
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
  return JSON.parse(text.replace(/^\uFEFF/, ''));
}

/** For what can be had again or done without: a damaged file counts as missing. */
export function readJsonIfWhole(path: string): unknown {
  try {
    return readJson(path);
  } catch {
    // The parser's message would quote what the file says.
    console.warn(`[files] ${basename(path)} can't be read and is passed over`);
    return undefined;
  }
}

/** Await this before a half-written file is removed: while the stream is still opening it, it would come back. */
export async function closed(file: WriteStream | undefined): Promise<void> {
  if (file && !file.closed) await new Promise((resolve) => file.once('close', resolve));
}

/** Returns the names of the sub-folders, or an empty list if the folder doesn't exist. */
export function foldersIn(path: string): string[] {
  try {
    return readdirSync(path, { withFileTypes: true }).flatMap((entry) =>
      entry.isDirectory() ? entry.name : [],
    );
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return [];
    throw error;
  }
}
