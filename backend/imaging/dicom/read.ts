import dicomParser, { type DataSet } from 'dicom-parser';

export interface ParsedFile {
  dataSet: DataSet;
  /** The file ends in the middle of an element. */
  isCutOff: boolean;
}

/** Reads a DICOM file's elements. Texts and pixels stay where they are in `bytes`. Null for any other file. */
export function parseDicomFile(bytes: Uint8Array): ParsedFile | null {
  if (Buffer.from(bytes.buffer, bytes.byteOffset + 128, 4).toString('latin1') !== 'DICM') return null;
  try {
    return { dataSet: dicomParser.parseDicom(bytes), isCutOff: false };
  } catch (error) {
    // The parser throws what it had read of a file that was cut off.
    const { dataSet } = error as { dataSet?: DataSet };
    return dataSet?.elements ? { dataSet, isCutOff: true } : null;
  }
}

/** The encodings of names and texts, by the value of Specific Character Set. Without one it is ASCII. */
const encodings: Record<string, string> = {
  '100': 'windows-1252',
  '101': 'iso-8859-2',
  '109': 'iso-8859-3',
  '110': 'iso-8859-4',
  '126': 'iso-8859-7',
  '127': 'iso-8859-6',
  '138': 'iso-8859-8',
  '144': 'iso-8859-5',
  '148': 'windows-1254',
  '192': 'utf-8',
  '203': 'iso-8859-15',
};

/** An element's text in its own encoding, or null. Devices that name no encoding mostly write Latin-1. */
export function textOf(dataSet: DataSet, tag: string): string | null {
  const element = dataSet.elements[tag];
  if (!element?.length) return null;
  const set = dataSet.string('x00080005') ?? '';
  const label = /GB18030|GBK/.test(set) ? 'gb18030' : encodings[/\d+$/.exec(set)?.[0] ?? ''];
  const bytes = dataSet.byteArray.subarray(element.dataOffset, element.dataOffset + element.length);
  const text = new TextDecoder(label ?? 'windows-1252').decode(bytes);
  return text.replace(/[\0\s]+$/, '') || null;
}
