import type { Stats } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { localDay } from '#shared/dates.ts';
import { isReplacedByAuto, providerCodesIn } from '#shared/labs/folders.ts';
import { IMAGING_LABEL, LAB_RESULT_LABEL } from '#shared/labs/type-words.ts';
import { stemOf } from '../inbox/scope.ts';
import type { RegiboxConfig } from './settings.ts';

export interface WatchedFolder {
  path: string;
  /** The label that the folder fixes, or 0. */
  contentType: number;
  startFrom: string | null;
}

export interface FoundFile {
  path: string;
  stats: Stats;
}

/** The files of one name in one folder. */
export interface FoundDelivery {
  watched: WatchedFolder;
  folder: string;
  document?: FoundFile;
  xml?: FoundFile;
}

export const filesOf = ({ xml, document }: FoundDelivery): FoundFile[] => [xml ?? [], document ?? []].flat();

export const subFoldersOf = async (path: string): Promise<string[]> =>
  (await readdir(path, { withFileTypes: true })).flatMap((entry) => (entry.isFile() ? [] : entry.name));

const labelOfType = { auto: 0, lab: LAB_RESULT_LABEL, img: IMAGING_LABEL };

/** A doctor's further folders, then those among the main folder's that bear his code. */
export function watchedFoldersOf(doctor: string, config: RegiboxConfig, inMain: string[]): WatchedFolder[] {
  const further = config.rows.filter((row) => row.doctor === doctor && !isReplacedByAuto(row, config.rows));
  const startFrom = config.doctorStartFrom[doctor] ?? config.startFrom;
  return [
    ...further.flatMap(({ type, path, active, startFrom }) =>
      type && active && path.trim() ? { path: path.trim(), contentType: labelOfType[type], startFrom } : [],
    ),
    ...inMain
      .filter((name) => providerCodesIn(name).includes(doctor))
      .map((name) => ({ path: join(config.path, name), contentType: 0, startFrom })),
  ];
}

/** Any other ending is a temporary file or the delivery program's own. The first type found pairs with the XML. */
const documentTypes = ['pdf', 'jpg', 'jpeg', 'png', 'tif', 'tiff', 'docx', 'doc', 'rtf', 'txt'];
export const typeOf = (path: string): string => extname(path).slice(1).toLowerCase();

/** Lists the deliveries in a watched folder and below it. Links are not followed. */
export async function findDeliveries(
  watched: WatchedFolder,
  onError: (path: string, error: unknown) => void,
  folder = watched.path,
): Promise<FoundDelivery[]> {
  const listed = await readdir(folder, { withFileTypes: true }).catch((error) => onError(folder, error));
  const entries = (listed ?? []).filter(({ name }) => !/^[.~]/.test(name));
  const paths = entries.flatMap((entry) => (entry.isFile() ? join(folder, entry.name) : []));
  const statAll = async (...types: string[]) => {
    const wanted = types.flatMap((type) => paths.filter((path) => typeOf(path) === type));
    // A file may have been renamed since the listing.
    const found = await Promise.all(
      wanted.map((path) =>
        stat(path).then(
          (stats) => ({ path, stats }),
          () => [],
        ),
      ),
    );
    return found.flat();
  };
  const stem = ({ path }: FoundFile) => stemOf(basename(path));
  const xmlFiles = new Map((await statAll('xml')).map((file) => [stem(file), file]));
  const deliveries: FoundDelivery[] = [];
  for (const document of await statAll(...documentTypes)) {
    deliveries.push({ watched, folder, document, xml: xmlFiles.get(stem(document)) });
    xmlFiles.delete(stem(document));
  }
  for (const xml of xmlFiles.values()) deliveries.push({ watched, folder, xml });

  let found = deliveries.filter((delivery) =>
    filesOf(delivery).some((file) => isSince(file, watched.startFrom)),
  );
  for (const entry of entries)
    if (entry.isDirectory())
      found = found.concat(await findDeliveries(watched, onError, join(folder, entry.name)));
  return found;
}

/** Some file systems have no creation time. */
export const arrivalOf = ({ stats }: FoundFile): Date => (stats.birthtimeMs ? stats.birthtime : stats.mtime);

const isSince = (file: FoundFile, day: string | null) =>
  !day || localDay(arrivalOf(file)) >= day || localDay(file.stats.mtime) >= day;
