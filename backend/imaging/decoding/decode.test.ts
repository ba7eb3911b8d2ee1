/*
 * Checks the decoder from whole DICOM files to what a user would see. Each test builds a small
 * file in memory by adding elements to a plain grey image, then decodes it. Grey results go
 * through the viewer's own table, so those tests cover the header's scale and window together with
 * the samples; colours are compared byte by byte.
 */
import codecs from 'dcmjs-codecs';
import { beforeAll, expect, test } from 'vitest';
import { greyTable, viewOfFile } from '#shared/imaging/grey-table.ts';
import { dicomFile } from '../dicom/write.ts';
import { greyImage } from '../testing.ts';
import { decodeDicomImage } from './decode.ts';

beforeAll(() => codecs.NativeCodecs.initializeAsync());

/** What the viewer shows: the brightness of each pixel. */
function shownGreys(file: Buffer) {
  // Needs a grey image: `header.grey` is null for colours, and the bytes would then not be 16-bit
  // samples.
  const { header, pixels } = decodeDicomImage(file);
  const table = greyTable(header.grey!, viewOfFile(header.grey!));
  return [...new Uint16Array(pixels.buffer)].map((sample) => table[sample]);
}

// Each row gives a name, the raw samples, the elements to change and the greys expected. In the
// last row only the low 12 bits count, so 0xf800 is 2048, the middle of 0 to 4095.
test.each([
  ['all of its values', [100, 200, 300], {}, [0, 128, 255]],
  ['its own window', [0, 150, 999], { '00281050 DS': '150', '00281051 DS': '100' }, [0, 128, 255]],
  ['signed values', [0xffff, 0, 1], { '00280103 US': 1 }, [0, 128, 255]],
  [
    'rescaled values',
    [0, 5, 10],
    { '00281052 DS': '-10', '00281053 DS': '2', '00281050 DS': '0', '00281051 DS': '10' },
    [0, 128, 255],
  ],
  ['a film, where low is bright', [0, 50, 100], { '00280004 CS': 'MONOCHROME1' }, [255, 128, 0]],
  [
    'other data in the unused bits',
    [0xf000, 0xf800, 0xffff],
    { '00280101 US': 12, '00280102 US': 11 },
    [0, 128, 255],
  ],
])('shows greys by %s', (_, samples, others, expected) => {
  expect(shownGreys(dicomFile(greyImage(3, samples, others)))).toEqual(expected);
});

test('shows colours, of a segmented palette too', () => {
  const words = (...numbers: number[]) => new Uint8Array(Uint16Array.from(numbers).buffer);
  // Black, then a line of 255 steps to full brightness.
  const ramp = words(0, 1, 0, 1, 255, 0xffff);
  // Only red gets the ramp; green and blue run from 0 to 0. Sample 128 reads 65535 * 128 / 255 =
  // 32896, whose high byte is 128.
  const palette = {
    '00280004 CS': 'PALETTE COLOR',
    ...Object.fromEntries(
      [1, 2, 3].flatMap((index) => [
        [`0028110${index} US`, words(256, 0, 16)],
        [`0028122${index} OW`, index === 1 ? ramp : words(0, 1, 0, 1, 255, 0)],
      ]),
    ),
  };
  const { header, pixels } = decodeDicomImage(dicomFile(greyImage(3, [0, 128, 255], palette)));
  expect(header.grey).toBeNull();
  expect([...pixels]).toEqual([0, 0, 0, 255, 128, 0, 0, 255, 255, 0, 0, 255]);
});

test('shows colours that two pixels share, and what the device has drawn over the image', () => {
  // Two brightnesses, 100 and 50, then the blue and red differences that both pixels use. Blue is
  // neutral at 128 and red is 100 above it, so the first red is 100 + 140.2, rounded to 240.
  const pairs = {
    '00280002 US': 3,
    '00280004 CS': 'YBR_FULL_422',
    '00280100 US': 8,
    '00280101 US': 8,
    '00280102 US': 7,
    '7FE00010 OB': Uint8Array.of(100, 50, 128, 228),
  };
  // Bits count from the lowest, so 0b10 marks the second pixel of the row.
  const drawing = { '60000010 US': 1, '60000011 US': 2, '60003000 OW': Uint8Array.of(0b10, 0) };
  // Takes out the 16-bit pixel data that `greyImage` writes, which leaves the bytes above as the
  // only pixel data.
  const { '7FE00010 OW': _, ...image } = greyImage(2, [0, 0], pairs);
  expect([...decodeDicomImage(dicomFile(image)).pixels]).toEqual([240, 29, 100, 255, 190, 0, 50, 255]);
  const { pixels } = decodeDicomImage(dicomFile({ ...image, ...drawing }));
  expect([...pixels].slice(4)).toEqual([255, 255, 255, 255]);
  // On this inverted film the sample 65535 gives way to the drawing by becoming 65534 and still
  // shows black, while 30000 shows as 138.
  const marked = dicomFile(
    greyImage(2, [65_535, 0, 30_000, 1], { ...drawing, '00280004 CS': 'MONOCHROME1' }),
  );
  expect(shownGreys(marked)).toEqual([0, 255, 138, 255]);
});

test('says what is wrong with a file', () => {
  const whole = dicomFile(greyImage(2, [1, 2, 3, 4]));
  expect(decodeDicomImage(whole).header.isIncomplete).toBe(false);
  // Losing the last sample is no error: the image is still decoded, and only the flag tells.
  expect(decodeDicomImage(whole.subarray(0, -2)).header.isIncomplete).toBe(true);
  expect(() => decodeDicomImage(Buffer.alloc(200))).toThrow('notDicom');
  expect(() => decodeDicomImage(dicomFile({ '00100010 PN': 'Weber^Anna' }))).toThrow('noPixels');
  const film = dicomFile(
    greyImage(2, [1, 2], { '7FE00010 OW': [Buffer.alloc(8)] }),
    '1.2.840.10008.1.2.4.102',
  );
  expect(() => decodeDicomImage(film)).toThrow('unsupported');
});

test('reads the display states of a DBSWIN image, and its square root samples', () => {
  // Another name holds block 0x30 of the group, so the texts lie at 0x3010 onwards and must be
  // found by their content.
  const states = {
    '00710030 LO': 'AN EARLIER NAME',
    '00713010 UT': '[ImageOperations]\n1=Rotate ax10=900\n2=Orient or=1\n[Luminance]\nGamma=30',
    '00713011 UT':
      '[ImageOperations]\r\n1=Invert\r\n2=DDIP ddipparam="Type=Sharpen Level=3"\r\n[ZoomGray]\r\nLower=10\r\nUpper=4000',
    '00713014 UT': '[Raw]\n1=DDIP8To16Square HValue=4095',
  };
  const { header, pixels } = decodeDicomImage(dicomFile(greyImage(2, [255, 128], states)));
  // 128 becomes (128 / 255)² * 4095 = 1031.8, rounded down.
  expect([...new Uint16Array(pixels.buffer)]).toEqual([4095, 1031]);
  // The turn by 90 comes before the mirroring, which makes it -90, hence 270. Gamma 30 is divided
  // by 20. The `ima` block yields no state.
  expect(header.states).toEqual([
    {
      key: 'imo',
      invert: false,
      filter: '',
      rotation: 270,
      isMirrored: true,
      lower: null,
      upper: null,
      gamma: 1.5,
    },
    {
      key: 'im0',
      invert: true,
      filter: 'Sharpen',
      rotation: 0,
      isMirrored: false,
      lower: 10,
      upper: 4000,
      gamma: 1,
    },
  ]);
});
