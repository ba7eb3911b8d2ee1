import type { FileHandle } from 'node:fs/promises';
import { openExportFile, unreadable } from './texts.ts';

/** Opens a table's file, and closes it whatever becomes of `use`. */
export async function withExportFile<Result>(
  path: string,
  use: (file: FileHandle) => Promise<Result>,
): Promise<Result> {
  const file = await openExportFile(path);
  try {
    return await use(file);
  } finally {
    await file.close();
  }
}

/** Fills `bytes` from a place of the file, which is cut off if it ends before. */
export async function readFully(
  path: string,
  file: FileHandle,
  bytes: Buffer,
  position: number,
): Promise<Buffer> {
  const { bytesRead } = await file
    .read(bytes, 0, bytes.length, position)
    .catch((error) => unreadable(path, error.code));
  return bytesRead === bytes.length ? bytes : unreadable(path, 'cut-off');
}
