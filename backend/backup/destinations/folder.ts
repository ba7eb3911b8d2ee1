import { createReadStream, existsSync, mkdirSync } from 'node:fs';
import { access, mkdir, readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { sha256Hex } from '../../core/data/sha256.ts';
import { askDisk } from '../../core/files/disk-answers.ts';
import { flushFolder } from '../../core/files/files.ts';
import { refuse } from '../../core/refusal.ts';
import type { Payload } from '../payload.ts';
import type { BackupSpace, RemoteBackupEntry } from './space.ts';

const TOP = 'vuzo-backups';

/** Restores read here in the back end's own process, which mustn't stop while a drive hangs. */
const isThere = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );
const namesIn = async (folder: string) => ((await isThere(folder)) ? readdir(folder) : []);

/** A hash: the key itself also opens the remote space, and drives get lost. */
const spaceName = (secretPublicKey: string) => sha256Hex(secretPublicKey).slice(0, 16);

/** Returns the root that holds a key's backups, if it is this folder, or the one above a chosen "vuzo-backups". */
export async function findBackupRoot(folder: string, secretPublicKey: string): Promise<string | null> {
  // The question waits once for all: each access to a drive that hangs would keep a thread.
  if ((await askDisk(folder)) === 'silent') return null;
  const root = basename(folder) === TOP ? dirname(folder) : folder;
  return (await isThere(join(root, TOP, spaceName(secretPublicKey)))) ? root : null;
}

/** A space in the backups folder or on a drive: "ROOT/vuzo-backups/SPACE/{databases,documents}". */
export function folderSpace(root: string, secretPublicKey: string): BackupSpace {
  const top = join(root, TOP, spaceName(secretPublicKey));
  const [databases, documents, unfinished] = ['databases', 'documents', 'unfinished'].map((name) =>
    join(top, name),
  ) as [string, string, string];
  const documentPath = (uuid: string) => join(documents, uuid.slice(0, 2), uuid);
  let cleaned: Promise<void> | undefined;

  /** Without this, a drive that was pulled or swapped would read as one that lacks the file. */
  const requireRoot = async () => (await isThere(top)) || refuse('backup_drive_missing');

  async function prepare(): Promise<void> {
    if (!existsSync(root)) refuse('backup_drive_missing');
    await rm(unfinished, { recursive: true, force: true });
    for (const folder of [unfinished, databases, documents]) await mkdir(folder, { recursive: true });
  }

  async function put(path: string, { bytes }: Payload): Promise<void> {
    cleaned ??= prepare();
    await cleaned;
    const partial = join(unfinished, basename(path));
    try {
      await writeFile(partial, bytes, { flush: true });
      // Not recursive: after a pulled drive, that would build the folders again in its mount point.
      if (!existsSync(dirname(path))) mkdirSync(dirname(path));
      await rename(partial, path);
    } catch (error) {
      await rm(partial, { force: true }).catch(() => {});
      await requireRoot();
      throw error;
    }
  }

  async function get(path: string) {
    await requireRoot();
    return (await isThere(path)) ? createReadStream(path, { highWaterMark: 2 ** 20 }) : null;
  }

  return {
    async listBackups() {
      const entries: RemoteBackupEntry[] = [];
      for (const machine of await namesIn(databases)) {
        const [, machineHashPrefix, machineUserName = null] = /^(\w+)-(.*)$/.exec(machine) ?? [];
        if (!machineHashPrefix) continue;
        for (const fileName of await namesIn(join(databases, machine))) {
          const [, day, time] = /^([\d-]{10})T([\d-]{8})Z\.zuv$/.exec(fileName) ?? [];
          if (!time) continue;
          const { size } = await stat(join(databases, machine, fileName));
          const createdAt = `${day}T${time.replaceAll('-', ':')}.000Z`;
          entries.push({
            id: `${machine}/${fileName}`,
            createdAt,
            size,
            fileName,
            machineHashPrefix,
            machineUserName,
          });
        }
      }
      return entries.sort((a, b) => b.createdAt.localeCompare(a.createdAt));
    },
    async putBackup(id, payload) {
      await put(join(databases, id), payload);
      // Older backups are removed next, so this one must survive a power cut.
      flushFolder(dirname(join(databases, id)));
    },
    getBackup: (id) => get(join(databases, id)),
    removeBackup: (id) => rm(join(databases, id), { force: true }),
    async listDocuments() {
      if (!(await isThere(root))) refuse('backup_drive_missing');
      const folders = (await namesIn(documents)).filter((name) => /^[\da-f]{2}$/.test(name));
      const sizes = new Map<string, number>();
      for (const folder of folders)
        await Promise.all(
          (await readdir(join(documents, folder))).map(async (uuid) =>
            sizes.set(uuid, (await stat(documentPath(uuid))).size),
          ),
        );
      return sizes;
    },
    putDocument: (uuid, payload) => put(documentPath(uuid), payload),
    getDocument: (uuid) => get(documentPath(uuid)),
  };
}
