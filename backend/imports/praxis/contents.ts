import { closeSync, openSync, readFileSync, readSync } from 'node:fs';
import { extensionOfBytes, SIGNATURE_BYTES } from '#shared/files/file-types.ts';
import { textOrRtf } from '#shared/imports/values.ts';
import { decodeText } from '#shared/text.ts';
import type { ImportFile } from '../source.ts';
import { pictureTypes } from './layout.ts';

/** A cell that holds a text in one row, and a picture in the next. */
export type Content = string | number | Uint8Array | null | undefined;

/** The text of a cell or file; empty if it holds none, or something else. */
export function blobText(content: Content): string {
  if (!(content instanceof Uint8Array)) return String(content ?? '').replaceAll('\0', '');
  const bytes = content.subarray(0, content.findLastIndex((byte) => byte !== 0) + 1);
  const isWide = (bytes[0] === 0xff && bytes[1] === 0xfe) || (bytes[0] === 0xfe && bytes[1] === 0xff);
  return isWide || !bytes.some(isControl) ? decodeText(bytes) : '';
}

/** Texts have tabs, line breaks, page breaks and an end mark of older programs, and nothing else below a blank. */
const isControl = (byte: number): boolean => byte < 32 && ![9, 10, 12, 13, 26].includes(byte);

export const looksLikeXml = (text: string): boolean => /<\?xml|<File>/.test(text);

/** A laboratory's XML without what stands before it, or null. */
export function labXmlOf(content: Content): string | null {
  const text = blobText(content);
  return /<File[\s>]/.test(text) ? text.slice(text.search(/<\?xml|<File[\s>]/)) : null;
}

/** A document's text as it is read, without the program's formats. */
export const documentPlainText = (content: Content): string => {
  const text = blobText(content);
  const start = text.indexOf('{\\rtf');
  return textOrRtf(start < 0 ? text : text.slice(start));
};

interface Picture {
  extension: string;
  /** Where the file begins, behind the name of its kind and its length. */
  start: number;
}

/** Recognises a PDF or picture, as it is or behind the name of its kind, by its first bytes. */
export function pictureIn(bytes: Uint8Array): Picture | null {
  const length = bytes[0] ?? 0;
  if (length > 0 && length < 32) {
    const extension = pictureTypes[String.fromCharCode(...bytes.subarray(1, 1 + length))];
    return extension ? { extension, start: 1 + length + 4 } : null;
  }
  const extension = bytes[0] === 0x42 && bytes[1] === 0x4d ? 'bmp' : extensionOfBytes(bytes);
  return extension ? { extension, start: 0 } : null;
}

export type DocumentContent = { text: string } | { labXml: string } | { file: ImportFile };

/** What a file of the documents folder holds, whatever its ending says. */
export function readDocument(found: ImportFile): DocumentContent {
  const stem = found.name.replace(/\.\w+$/, '');
  if ('bytes' in found || found.entry !== undefined) return { file: found };
  const start = firstBytes(found.path);
  const picture = pictureIn(start);
  if (picture)
    return {
      file: {
        ...found,
        name: `${stem}.${picture.extension}`,
        ...(picture.start && { start: picture.start }),
      },
    };
  if (found.size > LONGEST_TEXT)
    return { file: start.includes('{\\rtf') ? { ...found, name: `${stem}.rtf` } : found };
  const bytes = readFileSync(found.path);
  const labXml = labXmlOf(bytes);
  if (labXml) return { labXml };
  const text = documentPlainText(bytes);
  return text ? { text } : { file: found };
}

/** Reading a longer one would hold up everybody. It has pictures in it, and is kept as a file. */
const LONGEST_TEXT = 2_000_000;

function firstBytes(path: string): Buffer {
  const file = openSync(path, 'r');
  try {
    const bytes = Buffer.alloc(SIGNATURE_BYTES);
    return bytes.subarray(0, readSync(file, bytes));
  } finally {
    closeSync(file);
  }
}
