import { randomUUID } from 'node:crypto';
import { copyFile, mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { announce } from '../core/events.ts';
import { readJsonIfWhole, writeJson } from '../core/files/files.ts';
import { signatureOf } from '../core/files/settled-files.ts';
import { isService, serverFolder } from '../core/processes/service-mode.ts';
import { refuse } from '../core/refusal.ts';

/**
 * Copies that another program has open, each in a folder of its own. What is saved there is offered to the user, also
 * after a restart, because the folder is removed in the end.
 */
export interface OpenedCopy {
  /** In whose window it was opened: only his windows tell of changes. */
  doctor: DoctorCode;
  /** The stored document that it was made from. Null for a mail's attachment. */
  document: StoredOriginal | null;
  isUntrusted: boolean;
}

interface StoredOriginal {
  doctor: DoctorCode;
  fileId: number;
  /** Of the database in which the account was open, if known: in another one, the id is somebody else's document. */
  installId?: string;
}

interface Entry extends OpenedCopy {
  /** When it was opened, or when somebody last answered. */
  at: number;
  /** The name of the copy itself. Any other file was added. */
  name: string;
  /** The files that need no answer, each as it was then. */
  settled: Record<string, string>;
}

export interface EditedFile {
  copyId: string;
  name: string;
  isNew: boolean;
  signature: string;
}

const DAY = 24 * 60 * 60 * 1000;

const entries = new Map<string, Entry>();
let edited: EditedFile[] = [];
let lastSeen = new Map<string, string>();

/** Where the windows find them again, also once the practice was handed over to a service. */
const place = (...names: string[]) => join(serverFolder(), 'opened-documents', ...names);
const save = (id: string) => writeJson(place(`${id}.json`), entries.get(id));

/** Makes the copy with `write`, and returns its path. */
export async function addCopy(
  copy: OpenedCopy,
  name: string,
  write: (path: string) => Promise<void>,
): Promise<string> {
  const id = randomUUID();
  const path = place(id, name);
  await mkdir(place(id), { recursive: true, mode: 0o700 });
  await write(path);
  entries.set(id, { ...copy, at: Date.now(), name, settled: { [name]: signatureOf(await stat(path)) } });
  save(id);
  return path;
}

/** Takes over the copies of the last run. */
export async function takeOverCopies(): Promise<void> {
  if (isService()) return;
  entries.clear();
  [edited, lastSeen] = [[], new Map()];
  const names = await readdir(place()).catch(() => []);
  for (const id of new Set(names.map((name) => name.replace(/\.json$/, '')))) {
    const entry = readJsonIfWhole(place(`${id}.json`)) as Entry | undefined;
    if (entry) entries.set(id, entry);
    else await remove(id);
  }
  await removeOldCopies(DAY);
}

/** One that was changed stays until somebody has answered, and any other for some time, since it may still be open. */
export async function removeOldCopies(age = 7 * DAY): Promise<void> {
  for (const [id, entry] of entries) {
    if (Date.now() - entry.at < age || edited.some(({ copyId }) => copyId === id)) continue;
    if (!(await findUnsettled(id, entry)).length && (await remove(id))) entries.delete(id);
  }
}

/** Windows refuses to remove what another program still holds open. */
async function remove(id: string): Promise<boolean> {
  const isRemoved = await rm(place(id), { recursive: true, force: true }).then(succeeded, failed);
  if (isRemoved) await rm(place(`${id}.json`), { force: true }).catch(failed);
  return isRemoved;
}
const [succeeded, failed] = [() => true, () => false];

/** Programs keep these beside a document while it is open, or write them before they replace it. */
const passing =
  /^[.~]|~$|^(thumbs\.db|desktop\.ini|[\dA-F]{8})$|\.(te?mp|part|partial|crdownload|sw[op]|lo?ck|bak|asd|wbk)$/i;

/** Lists the files of a copy's folder that were changed or added. */
async function findUnsettled(id: string, { name: own, settled }: Entry): Promise<EditedFile[]> {
  const files = await readdir(place(id), { withFileTypes: true }).catch(() => []);
  const found: EditedFile[] = [];
  for (const { name } of files.filter((file) => file.isFile())) {
    if (name !== own && passing.test(name)) continue;
    const stats = await stat(place(id, name)).catch(() => null);
    if (stats?.size && settled[name] !== signatureOf(stats))
      found.push({ copyId: id, name, isNew: name !== own, signature: signatureOf(stats) });
  }
  return found;
}

/** Looks for what was saved since, and has been at rest from one look to the next. */
export async function findEditedCopies(): Promise<void> {
  const seen = new Map<string, string>();
  const found: EditedFile[] = [];
  for (const [id, entry] of entries)
    for (const file of await findUnsettled(id, entry)) {
      const path = join(id, file.name);
      seen.set(path, file.signature);
      const shown = edited.find(({ copyId, name }) => copyId === id && name === file.name);
      if (lastSeen.get(path) === file.signature) found.push(file);
      else if (shown) found.push(shown);
    }
  lastSeen = seen;
  show(found.filter(({ copyId, name, signature }) => entries.get(copyId)?.settled[name] !== signature));
}

function show(files: EditedFile[]): void {
  const doctorsOf = (list: EditedFile[]) => list.map(({ copyId }) => entries.get(copyId)!.doctor);
  const isSame = JSON.stringify(files) === JSON.stringify(edited);
  const concerned = new Set([...doctorsOf(edited), ...doctorsOf(files)]);
  edited = files;
  if (!isSame) for (const doctor of concerned) announce('edited-copies', doctor);
}

export const listEditedCopies = (doctor: DoctorCode): (EditedFile & OpenedCopy)[] =>
  edited.flatMap((file) => {
    const { document, isUntrusted, ...entry } = entries.get(file.copyId)!;
    return entry.doctor === doctor ? { ...file, doctor, document, isUntrusted } : [];
  });

/** The user needs no notice of this file any more, unless it is changed again. */
export function settleEditedCopy({ copyId, name }: EditedFile, signature: string): void {
  const entry = entries.get(copyId)!;
  entries.set(copyId, { ...entry, at: Date.now(), settled: { ...entry.settled, [name]: signature } });
  save(copyId);
  show(edited.filter((file) => file.copyId !== copyId || file.name !== name));
}

/** Its document has been deleted, so it can only be saved elsewhere. */
export function detachCopy(copyId: string): void {
  const { doctor } = entries.get(copyId)!;
  entries.set(copyId, { ...entries.get(copyId)!, document: null });
  save(copyId);
  announce('edited-copies', doctor);
}

/** Gives `use` the file as it is now, on a path where no other program writes. */
export async function withSnapshot<Result>(
  file: EditedFile,
  use: (snapshot: Snapshot) => Promise<Result>,
): Promise<Result> {
  const path = place(`${randomUUID()}.part`);
  try {
    return await use(await takeSnapshot(file, path));
  } finally {
    await rm(path, { force: true }).catch(() => {});
  }
}

interface Snapshot {
  path: string;
  savedAt: Date;
  signature: string;
}

async function takeSnapshot({ copyId, name }: EditedFile, path: string): Promise<Snapshot> {
  const source = place(copyId, name);
  try {
    const stats = await stat(source);
    await copyFile(source, path);
    const signature = signatureOf(stats);
    // A file that was copied here keeps its old modification time.
    const savedAt = new Date(Math.max(stats.mtimeMs, stats.birthtimeMs));
    if (signatureOf(await stat(source)) === signature) return { path, savedAt, signature };
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === 'ENOSPC') refuse('disk_full');
    console.warn('[files] an edited copy could not be read:', code);
  }
  return refuse('edited_copy_busy');
}
