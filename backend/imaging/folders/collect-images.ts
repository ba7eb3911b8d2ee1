import { createReadStream, createWriteStream, type Stats } from 'node:fs';
import { mkdir, rm, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { localDay } from '#shared/dates.ts';
import { readJson, writeJson } from '../../core/files/files.ts';
import { signatureOf, touchedAt } from '../../core/files/settled-files.ts';
import type { Problem } from '../../core/processes/rounds.ts';
import { type FoundImage, findImages } from './find-images.ts';
import type { ImagingFolder } from './settings.ts';

export interface ImageRound {
  folders: ImagingFolder[];
  /** For the ledgers and the spool file. */
  workFolder: string;
  session: string;
}

export interface ImageFields {
  type: string;
  groupKey: string;
  originalPaths: string[];
  fileNames: string[];
  fileSizes: number[];
}

/** What the watcher asks of its back end. A refusal is thrown as an error with its `code`. */
export interface ImageTaker {
  knownKeys(doctor: string): Promise<Record<string, string[]>>;
  deliver(doctor: string, fields: ImageFields, spoolPath: string): Promise<void>;
}

/** The images of one doctor that needn't be looked at again: "stored", or the day before which one was found too old. */
interface Ledger {
  session: string;
  entries: Record<string, string>;
  /** What lay last under a name that is used again, by its path, and the key under which it was sent. */
  versions: Record<string, { signature: string; key: string }>;
  /** The last round over each folder. */
  rounds: Record<string, FolderRound>;
}

interface FolderRound {
  /** Of the last one that was complete. */
  startedAt: number;
  /** The images that it left, by their path, and since when their files are as they are. */
  pending: Record<string, { signature: string; since: number }>;
}

/** An imaging program writes several files for an image, one after the other. */
const SETTLE_MS = 5000;
/** These refusals concern one image. After any other, the doctor's remaining ones would fail too. */
const ownFaults = ['too_large', 'invalid_input', 'no_images', 'fault'];

/** One round over the watched folders: hands every new image to the back end. It changes nothing in them. */
export async function collectImages(round: ImageRound, taker: ImageTaker): Promise<Problem[]> {
  const problems: Problem[] = [];
  await mkdir(round.workFolder, { recursive: true });
  for (const [doctor, folders] of Map.groupBy(round.folders, ({ doctor }) => doctor)) {
    const path = join(round.workFolder, `${doctor}.json`);
    const ledger = readLedger(path);
    try {
      if (ledger.session !== round.session) await renewLedger(ledger, round.session, doctor, taker);
      for (const folder of folders) problems.push(...(await collectFolder(folder, ledger, round, taker)));
    } catch (error) {
      problems.push({ path: folders[0]!.path, code: codeOf(error) });
    }
    writeJson(path, ledger);
  }
  return problems;
}

async function collectFolder(
  folder: ImagingFolder,
  { entries, versions, rounds }: Ledger,
  { workFolder }: ImageRound,
  taker: ImageTaker,
): Promise<Problem[]> {
  const { doctor, type, startFrom } = folder;
  const problems: Problem[] = [];
  const startedAt = Date.now();
  const found = await findImages(folder).catch((error) => {
    problems.push({ path: folder.path, code: codeOf(error) });
    return null;
  });
  if (!found) return problems;
  const watched = JSON.stringify([type, folder.path, startFrom]);
  const last = rounds[watched] ?? { startedAt: 0, pending: {} };
  const round: FolderRound = { startedAt: last.startedAt, pending: {} };
  rounds[watched] = round;
  for (const image of found) {
    try {
      const version = image.isReplaced ? await versionOf(image, versions[image.paths[0]!]) : null;
      // The number of a DBSWIN image counts for the first one that comes. The second one has its folder in its key.
      const isSecond =
        image.sister && !entries[`${NUMBERED} ${image.place}`] && entries[`${NUMBERED} ${image.sister}`];
      const key = version?.key ?? (isSecond ? image.place : image.key);
      const entry = `${type} ${key}`;
      const tooOld = `${type} ${version?.key ?? image.place}`;
      const isDone = entries[entry] === STORED || (startFrom && entries[tooOld] === startFrom);
      if (isDone && version) versions[image.paths[0]!] = version;
      if (isDone) continue;
      const files = await statAll(image);
      if (startFrom && files.every((file) => dayOf(file) < startFrom)) {
        entries[tooOld] = startFrom;
        continue;
      }
      const pending = pendingImage(files, last);
      round.pending[image.paths[0]!] = pending;
      if (Date.now() - pending.since < SETTLE_MS) continue;
      const spoolPath = join(workFolder, 'image.part');
      if (!(await copyUnchanged(files, spoolPath))) continue;
      const fields = {
        type,
        groupKey: key,
        originalPaths: image.paths,
        fileNames: image.paths.map((path) => basename(path)),
        fileSizes: files.map(({ stats }) => stats.size),
      };
      await taker.deliver(doctor, fields, spoolPath).finally(() => rm(spoolPath, { force: true }));
      entries[entry] = STORED;
      delete round.pending[image.paths[0]!];
      if (image.sister && !isSecond) entries[`${NUMBERED} ${image.place}`] = 'sent';
      if (version) versions[image.paths[0]!] = version;
    } catch (error) {
      problems.push({ path: image.paths[0]!, code: codeOf(error) });
      if (!ownFaults.includes(codeOf(error))) throw error;
    }
  }
  // One that a fault cuts short hasn't seen all images.
  round.startedAt = startedAt;
  return problems;
}

/**
 * The clock of the computer that writes the files may be wrong. It is if their time lies in the future, or before the last
 * round, which didn't find them: then they count as new.
 */
function pendingImage(files: readonly FoundFile[], last: FolderRound): FolderRound['pending'][string] {
  const now = Date.now();
  const signature = files.map(({ stats }) => signatureOf(stats)).join();
  const known = last.pending[files[0]!.path];
  if (known?.signature === signature && known.since <= now) return known;
  const touched = Math.max(...files.map(touchedAt));
  return { signature, since: touched <= now && touched >= last.startedAt ? touched : now };
}

/** An image that has replaced another one has the time in its key, so that it isn't taken for that. */
async function versionOf(
  { key, paths }: FoundImage,
  last: Ledger['versions'][string] | undefined,
): Promise<Ledger['versions'][string]> {
  const stats = await stat(paths[0]!);
  const signature = signatureOf(stats);
  if (last?.signature === signature) return last;
  return { signature, key: last ? `${Math.round(stats.mtimeMs)}/${key}` : key };
}

const STORED = 'stored';
/** Before the place of a DBSWIN image that is known by its number alone. */
const NUMBERED = 'dbswinPlaces';

interface FoundFile {
  path: string;
  stats: Stats;
}

const statAll = ({ paths }: FoundImage): Promise<FoundFile[]> =>
  Promise.all(paths.map(async (path) => ({ path, stats: await stat(path) })));

/** By the modification time, which a copy keeps: an archive that is moved here later isn't new. */
const dayOf = ({ stats }: FoundFile) => localDay(stats.mtime);

/** Copies the files one after the other. Returns false if one of them changes meanwhile. */
async function copyUnchanged(files: readonly FoundFile[], target: string): Promise<boolean> {
  for (const [index, { path }] of files.entries())
    await pipeline(
      createReadStream(path),
      createWriteStream(target, { flags: index ? 'a' : 'w', mode: 0o600 }),
    );
  const now = await Promise.all(files.map(({ path }) => stat(path)));
  return files.every(({ stats }, index) => signatureOf(stats) === signatureOf(now[index]!));
}

/** A database may have been restored since the last start, so what it holds counts. */
async function renewLedger(
  ledger: Ledger,
  session: string,
  doctor: string,
  taker: ImageTaker,
): Promise<void> {
  const known = await taker.knownKeys(doctor);
  ledger.entries = Object.fromEntries([
    ...Object.entries(ledger.entries).filter(([, state]) => state !== STORED),
    ...Object.entries(known).flatMap(([type, keys]) => keys.map((key) => [`${type} ${key}`, STORED])),
  ]);
  ledger.session = session;
}

/** The ledger is only a cache. */
function readLedger(path: string): Ledger {
  const empty = { session: '', entries: {}, versions: {}, rounds: {} };
  try {
    return { ...empty, ...(readJson(path) as Ledger | undefined) };
  } catch {
    return empty;
  }
}

const codeOf = (error: unknown) => (error as { code?: string }).code ?? 'fault';
