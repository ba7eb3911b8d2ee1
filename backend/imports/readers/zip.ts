import type { Readable } from 'node:stream';
import { promisify } from 'node:util';
import { type Entry, type Options, open, type ZipFile } from 'yauzl';
import { unreadable } from './texts.ts';

/** No table or document unpacks to more. */
const LARGEST_ENTRY = 16 * 1024 ** 3;

interface ZipEntry {
  name: string;
  size: number;
  crc32: number;
  open(): Promise<Readable>;
}

/** Lists what is in a ZIP file, without unpacking it. Close it when all is read. */
export async function openZip(path: string): Promise<{ entries: ZipEntry[]; close(): void }> {
  const fail = (error: unknown) => unreadable(path, Object(error).code ?? 'cut-off');
  const zip = await promisify<string, Options, ZipFile>(open)(path, {
    autoClose: false,
    lazyEntries: true,
  }).catch(fail);
  const openEntry = promisify<Entry, Readable>(zip.openReadStream.bind(zip));
  const entries = await listEntries(zip).catch((error) => {
    zip.close();
    return fail(error);
  });
  return {
    close: () => zip.close(),
    entries: entries.map((entry) => ({
      name: entry.fileName,
      size: entry.uncompressedSize,
      crc32: entry.crc32,
      // The stream fails as soon as more arrives than the entry declares.
      open: async () =>
        entry.uncompressedSize > LARGEST_ENTRY
          ? unreadable(path, 'too-large')
          : await openEntry(entry).catch(fail),
    })),
  };
}

const listEntries = (zip: ZipFile): Promise<Entry[]> =>
  new Promise((resolve, reject) => {
    const entries: Entry[] = [];
    zip.on('entry', (entry: Entry) => {
      if (!entry.fileName.endsWith('/')) entries.push(entry);
      zip.readEntry();
    });
    zip.once('end', () => resolve(entries));
    zip.once('error', reject);
    zip.readEntry();
  });
