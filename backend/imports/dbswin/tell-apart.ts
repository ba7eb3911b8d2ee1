import type { Database } from '../../core/database.ts';
import {
  type DbswinItem,
  dbswinPlace,
  dbswinSister,
  listDbswinPlaces,
  listKnownKeys,
} from '../../imaging/imaging.ts';
import { ownerKey } from './find-owners.ts';

export interface KeyedImage extends DbswinItem {
  /** By which it is remembered: its number or, if another image has that, its folder and number. */
  key: string;
  /** It came before. */
  isKnown: boolean;
}

/** Finds which files are images of their own, though some have the same number, and which of them came before. */
export function tellApart(
  db: Database,
  items: readonly DbswinItem[],
): { images: KeyedImage[]; copies: DbswinItem[] } {
  const known = listKnownKeys(db, 'dbswin');
  const stored = listDbswinPlaces(db);
  const isHere = ({ path }: DbswinItem) => known.has(dbswinPlace(path)) || stored.has(dbswinPlace(path));
  const keys = new Map<DbswinItem, string>();
  for (const [number, files] of Map.groupBy(items, ({ vorgNr }) => vorgNr)) {
    const images = [...Map.groupBy(files, contentOf).values()].map(
      (copies) => copies.find(isHere) ?? copies[0]!,
    );
    // One of them may have the number alone as its key. Where a folder was moved or renamed since, that is the first.
    const others = images.filter(({ path }) => !known.has(dbswinPlace(path)));
    const isSisters = (sister: string | null) => sister !== null && stored.has(sister) && !known.has(sister);
    const holder = others.find(isHere) ?? others.find(({ path }) => !isSisters(dbswinSister(path)));
    for (const image of images) keys.set(image, image === holder ? number : dbswinPlace(image.path));
  }
  return {
    images: items.flatMap((item) => {
      const key = keys.get(item);
      const isKnown = known.has(key ?? '') || stored.has(dbswinPlace(item.path));
      return key === undefined ? [] : { ...item, key, isKnown };
    }),
    copies: items.filter((item) => !keys.has(item)),
  };
}

const contentOf = (item: DbswinItem): string => `${ownerKey(item)} ${item.digest}`;
