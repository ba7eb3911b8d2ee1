/*
 * Tests the import of dental images from DBSWIN and Sidexis, from a group's folder on disk to the
 * arrivals, problems and refusals that come out. Each group is written to a new temporary folder
 * with its manifest, as the readers expect it. The first test also has the DICOM file checked by
 * `dcmdump` and `gdcmconv`, which must be installed. The last one checks the grey and orientation
 * steps on images of four pixels.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import codecs from 'dcmjs-codecs';
import { beforeAll, expect, test } from 'vitest';
import { decodeDicomImage } from '../decoding/decode.ts';
import { parseDicomFile, textOf } from '../dicom/read.ts';
import { dicomFile } from '../dicom/write.ts';
import { writeManifest } from '../inbox/manifest.ts';
import { codestream, tiff } from '../testing.ts';
import { toGrey8, upright } from './panorama.ts';
import { readDbswinGroup } from './read-dbswin.ts';
import { readSidexisGroup } from './read-sidexis.ts';

// The native codecs load asynchronously and must be ready before a test decodes an image.
beforeAll(() => codecs.NativeCodecs.initializeAsync());

/**
 * The keys that are already known: with none, nothing is skipped.
 */
const none: ReadonlySet<string> = new Set();

/** A group's folder with these files. */
function group(groupKey: string, files: Record<string, string | Uint8Array>): string {
  const folder = mkdtempSync(join(tmpdir(), 'group-'));
  // The manifest keeps the paths from the source computer, and the `sourcePath` of an arrival is
  // expected to be one of them.
  writeManifest(folder, { groupKey, originalPaths: Object.keys(files).map((name) => `X:\\Images\\${name}`) });
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), content);
  }
  return folder;
}

/**
 * The `\r` before each line break gives the line ends of Windows.
 */
const notes = `[ImageUserData]\r
PatNName=Müller\r
PatVName=Élise\r
PatBDateString=15/03/1985\r
PatPNR=guid-1\r
PatKNR=77\r
ImgCreateDateTimeString=24/12/2026 09:08:07\r
ImgTablename=XRAY\r
ImgKvolt=70\r
[ZoomGray]\r
Lower=1\r
Upper=4000\r
`;

test('a DBSWIN image becomes a DICOM file that other programs read, with its pixels unchanged', async () => {
  // 37 and 4096 have no common factor, so all 2500 values differ and a moved or swapped sample
  // would show.
  const samples = Array.from({ length: 2500 }, (_, at) => (at * 37) % 4096);
  // The codestream lies between other bytes, and the trailer begins with another end marker. The
  // notes are in Latin-1, so the accents test the decoding, and the endings differ in case.
  const folder = group('X1', {
    'X1.XTF': Buffer.concat([
      Buffer.from('some header'),
      codestream(samples),
      Buffer.from('\xff\xd9 and a trailer', 'latin1'),
    ]),
    'X1.im0': Buffer.from(notes, 'latin1'),
    'X1.imo': '[GraphicOverlay]\n1=Line dpm=25000\n',
    'broken.xtf': 'nothing',
    'broken.im0': '[ImageUserData]\nPatNName=Thill',
  });
  const { arrivals, problems } = await readDbswinGroup(folder, none);
  // The broken image doesn't stop the good one, and its reason names the patient from the notes
  // beside it.
  expect(problems).toEqual([{ name: 'broken.xtf', reason: 'format non reconnu — Thill' }]);
  expect(arrivals).toMatchObject([
    {
      keys: ['X1'],
      name: 'Radiographie — 2026-12-24.dcm',
      person: { surname: 'Müller', name: 'Élise', birthDateIso: '1985-03-15' },
      takenAt: '2026-12-24 09:08:07',
      sourcePath: 'X:\\Images\\X1.XTF',
    },
  ]);
  const path = join(folder, 'made.dcm');
  writeFileSync(path, arrivals[0]!.content as Uint8Array);
  // `dcmdump` writes its complaints to the error stream, so that is merged in. Such lines begin
  // with W: or E:.
  const dump = execFileSync('sh', ['-c', 'dcmdump "$1" 2>&1', 'sh', path], { encoding: 'utf8' });
  expect(dump).not.toMatch(/^[WE]:/m);
  expect(dump).toContain('DigitalIntraOralXRayImageStorageForPresentation');
  // 25000 dots per metre are 1000 / 25000 = 0.04 mm from pixel to pixel.
  expect(dump).toContain('0.040000\\0.040000');
  execFileSync('gdcmconv', ['--raw', path, `${path}.raw`]);
  const raw = parseDicomFile(readFileSync(`${path}.raw`))!.dataSet;
  const { dataOffset, length } = raw.elements.x7fe00010!;
  // The copy has a buffer of its own that holds just the pixels, so `pixels.buffer` can be viewed
  // as 16-bit samples.
  const pixels = Uint8Array.from(raw.byteArray.subarray(dataOffset, dataOffset + length));
  expect([...new Uint16Array(pixels.buffer)]).toEqual(samples);
  expect(textOf(raw, 'x00100010')).toBe('Müller^Élise');
  const { states, exposure } = decodeDicomImage(readFileSync(path)).header;
  expect(states).toMatchObject([{ key: 'imo' }, { key: 'im0', lower: 1, upper: 4000 }]);
  expect(exposure.kvp).toBe('70');
  // Known keys are skipped for both images, so the broken one isn't reported again.
  expect(await readDbswinGroup(folder, new Set(['X1', 'broken']))).toEqual({ arrivals: [], problems: [] });
});

test('a DICOM dataset that a DBSWIN file carries is kept', async () => {
  const own = dicomFile({
    '00080005 CS': 'ISO_IR 192',
    '00080018 UI': '1.2.3',
    '00081030 LO': 'Contrôle',
    '00180060 DS': '65',
  });
  // Without the first 132 bytes, the preamble of 128 and the four letters DICM, the dataset looks
  // as it does inside a DBSWIN file.
  const file = Buffer.concat([codestream(Array(2500).fill(5)), own.subarray(132)]);
  const { arrivals } = await readDbswinGroup(group('X2', { 'X2.xtf': file, 'X2.im0': notes }), none);
  const { dataSet } = parseDicomFile(arrivals[0]!.content as Buffer)!;
  // The identifier and the description are the carried ones although there are notes too. The 12
  // bits come from the codestream, since the carried dataset doesn't tell them.
  expect([dataSet.string('x00080018'), textOf(dataSet, 'x00081030'), dataSet.uint16('x00280101')]).toEqual([
    '1.2.3',
    'Contrôle',
    12,
  ]);
});

/**
 * The document name holds surname, first name and birth date, parted by @.
 */
const panorama = { documentName: 'Thill@Jos@1962:11:07', dateTime: '2026:12:24 10:00:00' };

test('a Sidexis exam gives its panoramic image', async () => {
  const key = 'exams/7/PAN';
  // 40 by 20 is wide enough for a panorama, and the odd case of the name mustn't matter.
  const wide = group(key, { 'pan.TIF': tiff(40, 20, panorama) });
  expect(await readSidexisGroup(wide, none)).toMatchObject({
    arrivals: [
      {
        keys: [key],
        name: 'Radiographie panoramique — 2026-12-24.jpg',
        person: { surname: 'Thill', name: 'Jos', birthDateIso: '1962-11-07' },
        takenAt: '2026-12-24 10:00:00',
        sourcePath: 'X:\\Images\\pan.TIF',
      },
    ],
  });
  expect(await readSidexisGroup(wide, new Set([key]))).toEqual({ arrivals: [], problems: [] });

  // A square image with nothing beside it is refused under its key, which is not an error.
  const tall = { 'PAN.tif': tiff(20, 20, panorama) };
  expect(await readSidexisGroup(group(key, tall), none)).toMatchObject({
    arrivals: [],
    refused: [{ keys: [key] }],
  });
  // 400 bytes are 200 samples of two bytes, which at the height of 10 in the properties makes a
  // width of 20.
  const volume = { 'B_1.bin': Buffer.alloc(20 * 10 * 2), 'B_0.bin': Buffer.alloc(30) };
  const properties = Buffer.from('<a name="NGProjectionType" value="Pan"/>ProjSizeY&gt;10&lt;', 'utf16le');
  const exam = group(key, { ...tall, ...volume, 'Properties.xml': properties });
  expect((await readSidexisGroup(exam, none)).arrivals).toHaveLength(1);
  // Raw data without its properties rejects the whole group instead of refusing it.
  await expect(readSidexisGroup(group(key, { ...tall, ...volume }), none)).rejects.toThrow(
    'without Properties.xml',
  );
  await expect(readSidexisGroup(group(key, {}), none)).rejects.toThrow('no PAN.tif in group');
});

test('greys of 16 bits are stretched over what is used, and an image is turned upright', () => {
  const image = { width: 2, height: 2, bits: 16, photometric: 1, orientation: 4 };
  const grey = (samples: number[], photometric = 1) => [
    ...toGrey8({ ...image, photometric, pixels: Buffer.from(Uint16Array.from(samples).buffer) }),
  ];
  // 100 to 300 is stretched to 0 to 255, so 200 gives 127.5, rounded to 128. The order stays, as
  // turning is left to `upright`.
  expect(grey([100, 200, 300, 100])).toEqual([0, 128, 255, 0]);
  // Photometric 0 means that 0 is white, so the greys are inverted: 255 - 128 = 127.
  expect(grey([100, 200, 300, 100], 0)).toEqual([255, 127, 0, 255]);
  // A single grey leaves no range to divide by, and gives 0.
  expect(grey([7, 7, 7, 7])).toEqual([0, 0, 0, 0]);
  const turned = (orientation: number) => [
    ...upright(Uint8Array.of(1, 2, 3, 4), { ...image, orientation, pixels: Buffer.alloc(0) }),
  ];
  // The rows are 1 2 and 3 4. Orientation 2 mirrors left and right, 3 is a half turn, and 4 swaps
  // top and bottom.
  expect([1, 2, 3, 4].map(turned)).toEqual([
    [1, 2, 3, 4],
    [2, 1, 4, 3],
    [4, 3, 2, 1],
    [3, 4, 1, 2],
  ]);
});
