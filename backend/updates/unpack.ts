import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { inflateRaw, inflateRawSync } from 'node:zlib';

const inflateAside = promisify(inflateRaw);

/** Larger files, Node.js above all, are inflated on threads of their own while this one writes the thousands of others. */
const LARGE = 1_000_000;

/** Unpacks the folder of one version from a package. A killed process leaves no folder of that name. */
export async function unpackVersion(archive: string, version: string, folder: string): Promise<void> {
  const part = `${folder}.part`;
  rmSync(part, { recursive: true, force: true });
  const zip = readFileSync(archive);
  try {
    const marker = `/versions/${version}/`;
    const folders = new Set<string>();
    const large: Promise<void>[] = [];
    for (const entry of entriesOf(zip)) {
      const start = entry.name.indexOf(marker);
      const path = entry.name.slice(start + marker.length);
      if (start < 0 || !path || path.endsWith('/')) continue;
      if (path.split(/[\\/]/).includes('..')) throw new Error(`${path} leads out of its folder`);
      const file = join(part, path);
      if (!folders.has(dirname(file))) mkdirSync(dirname(file), { recursive: true });
      folders.add(dirname(file));
      const mode = entry.isProgram ? 0o755 : 0o644;
      const stored = storedBytes(zip, entry);
      // In one chunk, which zlib then needn't put together. It takes none below 64 bytes.
      const chunkSize = Math.max(entry.size, 64);
      const options = { chunkSize, maxOutputLength: chunkSize };
      if (!entry.isCompressed) writeFileSync(file, stored, { mode });
      else if (entry.size < LARGE) writeFileSync(file, inflateRawSync(stored, options), { mode });
      else large.push(inflateAside(stored, options).then((content) => writeFile(file, content, { mode })));
    }
    await Promise.all(large);
    if (!folders.size) throw new Error(`the package does not hold the version ${version}`);
    renameSync(part, folder);
  } finally {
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

const END_OF_LIST = Buffer.from('PK\x05\x06');

/** The list at the end of a ZIP. Ours are below 4 GB, so the extension for larger ones isn't read. */
function* entriesOf(zip: Buffer): Generator<Entry> {
  const end = zip.lastIndexOf(END_OF_LIST);
  if (end < 0) throw new Error('the package is no ZIP');
  let at = zip.readUInt32LE(end + 16);
  for (let left = zip.readUInt16LE(end + 10); left > 0; left--) {
    const nameLength = zip.readUInt16LE(at + 28);
    yield {
      name: zip.toString('utf8', at + 46, at + 46 + nameLength),
      isCompressed: zip.readUInt16LE(at + 10) !== 0,
      compressedSize: zip.readUInt32LE(at + 20),
      size: zip.readUInt32LE(at + 24),
      // The upper half holds the permissions of Unix systems.
      isProgram: (zip.readUInt16LE(at + 40) & 0o111) !== 0,
      offset: zip.readUInt32LE(at + 42),
    };
    at += 46 + nameLength + zip.readUInt16LE(at + 30) + zip.readUInt16LE(at + 32);
  }
}

function storedBytes(zip: Buffer, { offset, compressedSize }: Entry): Buffer {
  const start = offset + 30 + zip.readUInt16LE(offset + 26) + zip.readUInt16LE(offset + 28);
  return zip.subarray(start, start + compressedSize);
}
