import type { DataSet } from 'dicom-parser';
import type { DisplayState } from '#shared/imaging/decoded-image.ts';
import { type Ini, iniLines, iniValue, parseIni } from '#shared/ini.ts';
import { textOf } from '../dicom/read.ts';

/** The blocks of text that DBSWIN keeps with an image, in the order of their private elements. */
export const dbswinBlocks = ['imo', 'im0', 'im1', 'im2', 'ima'] as const;
type Block = (typeof dbswinBlocks)[number];
export type DbswinBlocks = Partial<Record<Block, string>>;

/**
 * Reads the private blocks of a DBSWIN image. They are found by their content: earlier versions of this application
 * reserved the group under another name.
 */
export function readDbswinBlocks(dataSet: DataSet): DbswinBlocks {
  for (let block = 0x10; block <= 0xff; block++) {
    const prefix = `x0071${block.toString(16)}`;
    const texts = dbswinBlocks.map((name, index) => [name, textOf(dataSet, `${prefix}1${index}`)] as const);
    const found = texts.filter(([, text]) => text && /^\s*\[[^\]]+\]/m.test(text));
    if (found.length) return Object.fromEntries(found);
  }
  return {};
}

export function readDbswinDisplayStates(blocks: DbswinBlocks): DisplayState[] {
  return dbswinBlocks.flatMap((key) => {
    const text = key !== 'ima' && blocks[key];
    return text ? stateOf(key, parseIni(text)) : [];
  });
}

function stateOf(key: Block, ini: Ini): DisplayState {
  const operations = iniLines(ini, 'ImageOperations').map(({ value }) => value.trim());
  const number = (section: string, name: string) => {
    const value = Number.parseFloat(iniValue(ini, section, name) ?? '');
    return Number.isFinite(value) ? value : null;
  };
  const parameters = operations.map((text) => /ddipparam="([^"]*)"/i.exec(text)?.[1]).find(Boolean);
  const gamma = number('Luminance', 'Gamma');
  return {
    key,
    invert: operations.some((text) => text.startsWith('Invert')),
    filter: /Type=(\S+)/.exec(parameters ?? '')?.[1] ?? '',
    ...orientationOf(operations),
    lower: number('ZoomGray', 'Lower'),
    upper: number('ZoomGray', 'Upper'),
    gamma: gamma ? gamma / 20 : 1,
  };
}

/** Follows the turns and mirrorings in their order: a turn after a mirroring goes the other way. */
function orientationOf(operations: readonly string[]) {
  let rotation = 0;
  let isMirrored = false;
  for (const text of operations) {
    if (text.startsWith('Rotate')) {
      // In tenths of a degree.
      const tenths = /\bax10=(-?\d+)/.exec(text)?.[1];
      rotation += tenths ? Math.round(Number(tenths) / 900) * 90 : 90;
    }
    const mirroring = text.startsWith('Orient') && /\bor=([12])/.exec(text)?.[1];
    if (!mirroring) continue;
    isMirrored = !isMirrored;
    rotation = (mirroring === '2' ? 180 : 0) - rotation;
  }
  return { rotation: ((rotation % 360) + 360) % 360, isMirrored };
}

/** DBSWIN stores some 16-bit X-rays as the square root of their values. Returns the highest value of such an image. */
export function squareRangeOf({ ima }: DbswinBlocks): number | null {
  const [, highest] = /DDIP8To16Square[\s\S]*?HValue=(\d+)/.exec(ima ?? '') ?? [];
  return highest ? Number(highest) : null;
}
