import { readdirSync, readFileSync } from 'node:fs';
import { basename, dirname, extname, join } from 'node:path';
import { iniLines, iniValue, parseIni } from '#shared/ini.ts';
import { type DbswinBlocks, dbswinBlocks } from '../decoding/dbswin-states.ts';
import { type Codestream, findCodestream } from './codestream.ts';
import { isoDay } from './iso-day.ts';
import { tiffCompressionOf } from './tiff.ts';

/** An image of DBSWIN with what the program noted about it. */
export interface DbswinImage {
  /** The file's name without its ending, which is the image's number. */
  vorgNr: string;
  file: Buffer;
  blocks: DbswinBlocks;
  codestream: Codestream;
  /** A value of the section `ImageUserData`, trimmed. */
  value(name: string): string;
  birthDate: string | null;
  takenAt: string | null;
  isXray: boolean;
  /** It was imported into DBSWIN, so its scale isn't known. */
  isImport: boolean;
}

const OLD_JPEG = 6;

/** Reads an image and the blocks of text that lie beside it. An error says what was found, and whose image it is. */
export function readDbswinImage(path: string): DbswinImage {
  const file = readFileSync(path);
  const blocks = readBlocks(path);
  const notes = parseIni(blocks.im0 ?? '');
  const value = (name: string) => iniValue(notes, 'ImageUserData', name) ?? '';
  const takenOn = value('ImgCreateDateTimeString');
  const about = [`${value('PatNName')} ${value('PatVName')}`.trim(), takenOn.slice(0, 10)].filter(Boolean);
  const fail = (reason: string) => new Error(about.length ? `${reason} — ${about.join(', ')}` : reason);
  if (tiffCompressionOf(file) === OLD_JPEG) throw fail('format TIFF/JPEG obsolète');
  const codestream = findCodestream(file);
  if (!codestream) throw fail('format non reconnu');
  const [, day, month, year, time] = /^(\d\d)\/(\d\d)\/(\d{4}) (\d\d:\d\d:\d\d)/.exec(takenOn) ?? [];
  return {
    ...{ vorgNr: stemOf(path), file, blocks, codestream, value },
    birthDate: isoDay(value('PatBDateString')),
    takenAt: day ? `${year}-${month}-${day} ${time}` : null,
    isXray: value('ImgTablename') === 'XRAY',
    isImport: iniLines(notes, 'CREATION').some(({ name }) => name === 'Import'),
  };
}

/** The images of a folder: X-rays by their ending, and camera pictures by the notes beside them. */
export function listDbswinImages(folder: string): string[] {
  const names = readdirSync(folder, { withFileTypes: true }).flatMap((entry) =>
    entry.isFile() ? entry.name : [],
  );
  return dbswinImagesAmong(names).map((name) => join(folder, name));
}

export function dbswinImagesAmong(names: readonly string[]): string[] {
  const noted = new Set(names.filter(isBlock).map((name) => stemOf(name).toLowerCase()));
  return names
    .filter((name) => !isBlock(name) && (/\.xtf$/i.test(name) || noted.has(stemOf(name).toLowerCase())))
    .sort();
}

/** The files that belong to an image, among the names of its folder. */
export const filesOfDbswinImage = (image: string, names: readonly string[]): string[] => [
  image,
  ...names.filter((name) => isBlock(name) && stemOf(name).toLowerCase() === stemOf(image).toLowerCase()),
];

export const stemOf = (path: string): string => basename(path, extname(path));

const isBlock = (name: string) =>
  (dbswinBlocks as readonly string[]).includes(extname(name).slice(1).toLowerCase());

/** DBSWIN writes in the encoding of western Windows. */
function readBlocks(path: string): DbswinBlocks {
  const folder = dirname(path);
  const files = filesOfDbswinImage(basename(path), readdirSync(folder)).slice(1);
  return Object.fromEntries(
    files.map((name) => [
      extname(name).slice(1).toLowerCase(),
      new TextDecoder('windows-1252').decode(readFileSync(join(folder, name))),
    ]),
  );
}
