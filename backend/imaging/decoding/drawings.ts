import type { DataSet } from 'dicom-parser';
import type { Frame } from './frame.ts';

/**
 * Returns the places of the pixels that are covered by what the device has drawn over the image, such as the side of the
 * body or a measurement. Each drawing is a bitmap in a group of its own.
 */
export function drawnPixels(dataSet: DataSet, { width, height }: Frame, index: number): number[] {
  const drawn: number[] = [];
  for (let group = 0x6000; group <= 0x601e; group += 2) {
    const tag = (element: string) => `x${group.toString(16)}${element}`;
    const bits = dataSet.elements[tag('3000')];
    const [rows = 0, columns = 0] = [dataSet.uint16(tag('0010')), dataSet.uint16(tag('0011'))];
    if (!bits || !rows || !columns) continue;
    const [top, left] = [0, 1].map((at) => (dataSet.int16(tag('0050'), at) ?? 1) - 1) as [number, number];
    const frames = dataSet.intString(tag('0015')) || 1;
    const frame = frames > 1 ? index + 1 - (dataSet.uint16(tag('0051')) || 1) : 0;
    if (frame < 0 || frame >= frames) continue;
    for (let at = 0; at < rows * columns; at++) {
      const bit = frame * rows * columns + at;
      if (bit >= bits.length * 8) break;
      if (!((dataSet.byteArray[bits.dataOffset + (bit >> 3)]! >> (bit & 7)) & 1)) continue;
      const [x, y] = [left + (at % columns), top + Math.floor(at / columns)];
      if (x >= 0 && x < width && y >= 0 && y < height) drawn.push(y * width + x);
    }
  }
  return drawn;
}
