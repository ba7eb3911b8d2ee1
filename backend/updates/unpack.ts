import {
  closeSync,
  fstatSync,
  mkdirSync,
  openSync,
  readSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { inflateRawSync } from 'node:zlib';

/** Unpacks the folder of one version from a package. A killed process leaves no folder of that name. */
export function unpackVersion(archive: string, version: string, folder: string): void {
  const part = `${folder}.part`;
  rmSync(part, { recursive: true, force: true });
  const handle = openSync(archive, 'r');
  try {
    const marker = `/versions/${version}/`;
    const folders = new Set<string>();
    for (const entry of entriesOf(handle)) {
      const start = entry.name.indexOf(marker);
      const path = entry.name.slice(start + marker.length);
      if (start < 0 || !path || path.endsWith('/')) continue;
      if (path.split(/[\\/]/).includes('..')) throw new Error(`${path} leads out of its folder`);
      const file = join(part, path);
      if (!folders.has(dirname(file))) mkdirSync(dirname(file), { recursive: true });
      folders.add(dirname(file));
      writeFileSync(file, contentOf(handle, entry), { mode: entry.isProgram ? 0o755 : 0o644 });
    }
    if (!folders.size) throw new Error(`the package does not hold the version ${version}`);
    renameSync(part, folder);
  } finally {
    closeSync(handle);
    rmSync(part, { recursive: true, force: true });
  }
}

interface Entry {
  name: string;
  isCompressed: boolean;
  compressedSize: number;
  size: number;
  isProgram: boolean;
  /** Where its own header begins. */
  offset: number;
}

const END_OF_LIST = 0x06054b50;
const LONGEST_END = 65_557;

/** The list at the end of a ZIP. Ours are below 4 GB, so the extension for larger ones isn't read. */
function* entriesOf(handle: number): Generator<Entry> {
  const { size } = fstatSync(handle);
  const tail = read(handle, Math.max(0, size - LONGEST_END), Math.min(size, LONGEST_END));
  let end = tail.length - 22;
  while (end >= 0 && tail.readUInt32LE(end) !== END_OF_LIST) end--;
  if (end < 0) throw new Error('the package is no ZIP');
  const list = read(handle, tail.readUInt32LE(end + 16), tail.readUInt32LE(end + 12));
  for (let at = 0; at < list.length; ) {
    const nameLength = list.readUInt16LE(at + 28);
    yield {
      name: list.toString('utf8', at + 46, at + 46 + nameLength),
      isCompressed: list.readUInt16LE(at + 10) !== 0,
      compressedSize: list.readUInt32LE(at + 20),
      size: list.readUInt32LE(at + 24),
      // The upper half holds the permissions of Unix systems.
      isProgram: (list.readUInt16LE(at + 40) & 0o111) !== 0,
      offset: list.readUInt32LE(at + 42),
    };
    at += 46 + nameLength + list.readUInt16LE(at + 30) + list.readUInt16LE(at + 32);
  }
}

function contentOf(handle: number, { offset, isCompressed, compressedSize, size }: Entry): Buffer {
  const header = read(handle, offset, 30);
  const start = offset + 30 + header.readUInt16LE(26) + header.readUInt16LE(28);
  const stored = read(handle, start, compressedSize);
  return isCompressed ? inflateRawSync(stored, { maxOutputLength: Math.max(size, 1) }) : stored;
}

function read(handle: number, position: number, length: number): Buffer {
  const bytes = Buffer.allocUnsafe(length);
  if (readSync(handle, bytes, 0, length, position) !== length) throw new Error('the package ends too early');
  return bytes;
}
