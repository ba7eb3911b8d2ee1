/*
 * Builds a DICOM file around the JPEG 2000 codestream of a DBSWIN image. The descriptive elements
 * come from a dataset that the image's file carries, or else are made from DBSWIN's notes. What
 * describes the pixels is then laid over them from the codestream's own header, and the text
 * blocks are added. The codestream goes in as it is, as the single fragment of the pixel data.
 */
import { createHash } from 'node:crypto';
import type { DataSet } from 'dicom-parser';
import { iniLines, parseIni } from '#shared/ini.ts';
import { dbswinBlocks } from '../decoding/dbswin-states.ts';
import { parseDicomFile } from '../dicom/read.ts';
import { dicomFile, type Elements, UID_ROOT } from '../dicom/write.ts';
import type { DbswinImage } from './dbswin-image.ts';

const UTF_8 = 'ISO_IR 192';
const JPEG_2000 = '1.2.840.10008.1.2.4.90';
const COMPUTED_RADIOGRAPHY = '1.2.840.10008.5.1.4.1.1.1';
const INTRA_ORAL_XRAY = '1.2.840.10008.5.1.4.1.1.1.3';
const PHOTOGRAPH = '1.2.840.10008.5.1.4.1.1.77.1.4';

/** Packs an image as DICOM, without touching its pixels. DBSWIN's own notes go along in a private group. */
export function convertDbswinImageToDicom(image: DbswinImage): Buffer {
  const { codestream, blocks, vorgNr, value } = image;
  const { width, height, bits, components, isTransformed, bytes } = codestream;
  const isColour = components === 3;
  // A carried dataset replaces the one made from the notes as a whole; the two are never mixed.
  const dataset = carriedDataset(image) ?? datasetOf(image);
  const patientId = value('PatPNR');
  const isUtf8 = dataset['00080005 CS']?.toString().startsWith(UTF_8);
  // The blocks must match the character set that the dataset names. A carried dataset may name
  // another than UTF-8, or none, and then they are written as Latin-1 bytes.
  const inItsEncoding = (text: string) => (isUtf8 ? text : Buffer.from(text, 'latin1'));
  // Later entries win, so the size and depth of the codestream override what a carried dataset
  // says. An image of 12 bits gets 16 allocated, 12 stored and 11 as its highest bit.
  return dicomFile(
    {
      ...dataset,
      '00280002 US': components,
      '00280004 CS': isColour ? (isTransformed ? 'YBR_RCT' : 'RGB') : 'MONOCHROME2',
      ...(isColour && { '00280006 US': 0 }),
      '00280010 US': height,
      '00280011 US': width,
      '00280100 US': bits > 8 ? 16 : 8,
      '00280101 US': bits,
      '00280102 US': bits - 1,
      '00282110 CS': '00',
      '00710010 LO': 'VUZO DBSWIN',
      ...Object.fromEntries(
        dbswinBlocks.flatMap((name, index) =>
          blocks[name] ? [[`0071101${index} UT`, inItsEncoding(blocks[name])]] : [],
        ),
      ),
      '00711020 LO': vorgNr,
      ...(patientId && { '00711021 LO': patientId }),
      '7FE00010 OB': [bytes],
    },
    JPEG_2000,
  );
}

function datasetOf(image: DbswinImage): Elements {
  const { vorgNr, value, birthDate, isXray, isImport, takenAt } = image;
  const compact = (text: string | null | undefined) => text?.replace(/[-:]/g, '') ?? '';
  // DICOM writes days and times without separators: 09:08:07 becomes 090807. Without `takenAt` the
  // day is empty and the time undefined, and the spreads below leave both out.
  const [day, time] = (takenAt ?? '').split(' ').map(compact);
  const spacing = isXray && !isImport && pixelSpacingOf(image);
  // This element type takes whole numbers only, and the notes may have a decimal comma: "7,6"
  // becomes "8".
  const rounded = (name: string) => String(Math.round(Number.parseFloat(value(name).replace(',', '.'))));
  const sex = value('PatSex');
  return {
    '00080005 CS': UTF_8,
    '00080016 UI': isXray ? INTRA_ORAL_XRAY : PHOTOGRAPH,
    '00080018 UI': uidOf(vorgNr, 'sop'),
    '0020000D UI': uidOf(vorgNr, 'study'),
    '0020000E UI': uidOf(vorgNr, 'series'),
    '00080060 CS': isXray ? 'IO' : 'XC',
    '00080070 LO': 'DUERR DENTAL',
    '00100010 PN': `${value('PatNName')}^${value('PatVName')}`,
    '00100020 LO': value('PatKNR'),
    '00100030 DA': compact(birthDate),
    '00100040 CS': sex === '?' ? '' : sex,
    '00280103 US': 0,
    ...(day && { '00080020 DA': day, '00080021 DA': day, '00080023 DA': day }),
    ...(time && { '00080030 TM': time, '00080031 TM': time, '00080033 TM': time }),
    ...(value('ImgKvolt') && { '00180060 DS': value('ImgKvolt') }),
    ...(value('ImgMilliamp') && { '00181151 IS': rounded('ImgMilliamp') }),
    ...(value('Imgmsec') && { '00181150 IS': rounded('Imgmsec') }),
    ...(spacing && { '00280030 DS': `${spacing}\\${spacing}` }),
  };
}

/** The overlay notes dots per metre. The last value counts. */
function pixelSpacingOf({ blocks }: DbswinImage): string | undefined {
  // An `imo` block is used whenever there is one, even if it has no overlay; `im0` only stands in
  // for a missing one.
  const values = iniLines(parseIni(blocks.imo ?? blocks.im0 ?? ''), 'GraphicOverlay').flatMap(
    ({ name, value }) => {
      // Name and value are joined again, so that `dpm=` is found on either side of the first
      // equals sign. Without a match this is NaN, which fails the comparison and is dropped.
      const dots = Number.parseFloat(/dpm=([\d.]+)/.exec(`${name}=${value}`)?.[1] ?? '');
      return dots > 0 ? dots : [];
    },
  );
  const dots = values.at(-1);
  // DICOM wants millimetres between pixels: 25000 dots per metre give 1000 / 25000 = 0.040000.
  return dots ? (1000 / dots).toFixed(6) : undefined;
}

/** Some files carry a DICOM dataset of their own, without the preamble of a file. */
function carriedDataset({ file, vorgNr }: DbswinImage): Elements | null {
  const start = file.indexOf(Buffer.from([2, 0, 0, 0, 0x55, 0x4c, 4, 0]));
  if (start < 0) return null;
  // 128 bytes and the letters DICM complete the dataset to a file that the parser can read.
  const wrapped = Buffer.concat([Buffer.alloc(128), Buffer.from('DICM'), file.subarray(start)]);
  const dataSet = parseDicomFile(wrapped)?.dataSet;
  const elements = dataSet ? elementsOf(dataSet) : {};
  // With nothing to copy, the caller falls back to the notes.
  if (!Object.keys(elements).length) return null;
  // The first two are defaults, which the carried elements override.
  return { '00080016 UI': COMPUTED_RADIOGRAPHY, '00080018 UI': uidOf(vorgNr, 'sop'), ...elements };
}

/** The elements as they stand. Only those that name their type can be copied. */
function elementsOf(dataSet: DataSet): Elements {
  return Object.fromEntries(
    Object.values(dataSet.elements).flatMap(({ tag, vr, dataOffset, length, hadUndefinedLength }) => {
      const name = tag.slice(1).toUpperCase();
      // Group 0002 describes the file that the dataset came from, and the pixel data is replaced
      // by the codestream.
      if (!vr || name.startsWith('0002') || name === '7FE00010') return [];
      const bytes = dataSet.byteArray.subarray(dataOffset, dataOffset + length);
      return [[`${name} ${vr}`, hadUndefinedLength ? { open: bytes } : bytes]];
    }),
  );
}

/** The same image always gets the same identifiers. */
function uidOf(vorgNr: string, kind: 'sop' | 'study' | 'series'): string {
  // The kind is part of the hashed text, so that the three identifiers of one image differ.
  const hash = createHash('sha256').update(`${kind} ${vorgNr}`).digest('hex');
  // 14 hex digits are 56 bits, more than a plain number holds exactly, hence `BigInt`. Its decimal
  // form has no leading zero, which a UID forbids.
  return `${UID_ROOT}.${BigInt(`0x${hash.slice(0, 14)}`)}`;
}
