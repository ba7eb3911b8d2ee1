import './tiff-inflate.ts';
import { decode, decodeImage, type IFD, toRGBA8 } from 'utif2';

/* Decoding a page of colour takes a second or more, so it has a thread of its own. */

export type TiffQuestion = { file: ArrayBuffer } | { number: number; pixelWidth: number };

let file: ArrayBuffer;
let pages: IFD[] = [];

self.addEventListener('message', ({ data, ports: [port] }: MessageEvent<TiffQuestion>) => {
  try {
    const answer = 'file' in data ? open(data.file) : draw(pages[data.number - 1]!, data.pixelWidth);
    port!.postMessage({ answer }, typeof answer === 'number' ? [] : [answer]);
  } catch (error) {
    port!.postMessage({ error });
  }
});

/** Returns the number of pages. */
function open(bytes: ArrayBuffer): number {
  refuseEndless(bytes);
  file = bytes;
  pages = decode(file).filter((page) => page[tags.width] && !isThumbnail(page));
  if (!pages.length) throw new Error('The TIFF file has no page');
  return pages.length;
}

const tags = {
  kind: 't254',
  width: 't256',
  orientation: 't274',
  acrossPerInch: 't282',
  downPerInch: 't283',
};
const isThumbnail = (page: IFD) => (Number((page[tags.kind] as number[] | undefined)?.[0]) & 1) === 1;

/** A resolution is stored as a fraction. */
function resolution(page: IFD, tag: string): number {
  const [[above, below] = [1, 1]] = (page[tag] ?? []) as unknown as [number, number][];
  return above / below || 1;
}

/** Each page names the next. The decoder would follow a damaged chain that leads back for ever. */
function refuseEndless(file: ArrayBuffer): void {
  const bytes = new DataView(file);
  const isLittleEndian = bytes.getUint8(0) === 0x49;
  const seen = new Set<number>();
  for (let page = bytes.getUint32(4, isLittleEndian); page !== 0; ) {
    if (seen.has(page)) throw new Error('The pages of the TIFF file run in a circle');
    seen.add(page);
    const next =
      page + 2 < file.byteLength ? page + 2 + 12 * bytes.getUint16(page, isLittleEndian) : Infinity;
    page = next + 4 <= file.byteLength ? bytes.getUint32(next, isLittleEndian) : 0;
  }
}

function draw(page: IFD, pixelWidth: number): ImageBitmap {
  // A copy, so that the decoded page doesn't stay in memory.
  const decoded = { ...page };
  decodeImage(file, decoded);
  const { width, height } = decoded;
  const whole = new OffscreenCanvas(width, height);
  const pixels = new ImageData(new Uint8ClampedArray(toRGBA8(decoded)), width, height);
  // The decoder leaves a page blank whose kind of colour it doesn't know.
  if (!hasOpaquePixel(pixels)) throw new Error('The page of the TIFF file can’t be decoded');
  whole.getContext('2d')!.putImageData(pixels, 0, 0);
  // A fax of normal quality has half as many dots down as across.
  const stretch = resolution(page, tags.acrossPerInch) / resolution(page, tags.downPerInch);
  const turn = Number((page[tags.orientation] as number[] | undefined)?.[0]);
  const isOnItsSide = turn >= 5 && turn <= 8;
  const scale = pixelWidth / (isOnItsSide ? height * stretch : width);
  const [across, down] = [width * scale, height * stretch * scale];
  const scaled = isOnItsSide ? new OffscreenCanvas(down, across) : new OffscreenCanvas(across, down);
  const context = scaled.getContext('2d')!;
  context.imageSmoothingQuality = 'high';
  context.setTransform(...uprightTransform(turn, across, down));
  context.drawImage(whole, 0, 0, across, down);
  return scaled.transferToImageBitmap();
}

const hasOpaquePixel = ({ data }: ImageData): boolean => {
  for (let alpha = 3; alpha < data.length; alpha += 4) if (data[alpha]) return true;
  return false;
};

/** Sets a page upright that was scanned turned or mirrored, as its orientation tag says. */
function uprightTransform(
  turn: number,
  across: number,
  down: number,
): [number, number, number, number, number, number] {
  switch (turn) {
    case 2:
      return [-1, 0, 0, 1, across, 0];
    case 3:
      return [-1, 0, 0, -1, across, down];
    case 4:
      return [1, 0, 0, -1, 0, down];
    case 5:
      return [0, 1, 1, 0, 0, 0];
    case 6:
      return [0, 1, -1, 0, down, 0];
    case 7:
      return [0, -1, -1, 0, down, across];
    case 8:
      return [0, -1, 1, 0, 0, across];
    default:
      return [1, 0, 0, 1, 0, 0];
  }
}
