import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { valueText } from '#shared/imports/values.ts';
import type { Database } from '../../core/database.ts';
import { findDocument } from '../documents.ts';
import { fileNameIn } from '../named-files.ts';
import type { LeftOut } from '../source.ts';
import { type DocumentContent, readDocument } from './contents.ts';
import { filesOfDocument } from './layout.ts';

/** The name of the file that a document's text stands for, in lower case, or null for a text to read. */
export function referencedFile(text: string): string | null {
  if (text.length > LONGEST_PATH) return null;
  const [, name, extension] = /^(?:.*[\\/])?([^\s\\/]{1,120}?)(\.\w{2,4})?$/.exec(text.trim()) ?? [];
  if (!name) return null;
  if (!extension) return /^x[tp]\d/i.test(name) ? `${name}.dsf`.toLowerCase() : null;
  return /^\.(dsf|pdf|jpe?g|png|tiff?|bmp|docx?|rtf|txt|xml)$/i.test(extension)
    ? `${name}${extension}`.toLowerCase()
    : null;
}

const LONGEST_PATH = 260;

/** The same with its folders, if the text has any. */
export function referencedPath(text: string): string | null {
  const file = referencedFile(text);
  return (
    file &&
    text
      .trim()
      .toLowerCase()
      .replace(/[^\\/]*$/, file)
  );
}

type Found = { name: string; content: DocumentContent };

/** Reads the file that a document of this patient names, or says why it stays behind. */
export function openDocument(db: Database, path: string, patient: string | null): Found | LeftOut {
  const name = fileNameIn(path);
  const found = findDocument(db, [path], patient);
  if (typeof found === 'string') return { kind: 'left-out', because: found, what: name };
  try {
    return { name: found.file.name, content: readDocument(found.file) };
  } catch (error) {
    // A drive that was pulled out stops the import.
    if (!('path' in found.file && existsSync(dirname(found.file.path)))) throw error;
    return { kind: 'left-out', because: 'unreadable', what: name };
  }
}

/** The file that is named after the document itself, unless another row names it. */
export function ownFileOf(db: Database, uid: string | null | undefined): string | null {
  const names = valueText(uid) ? filesOfDocument(valueText(uid)) : [];
  return (
    names.find(
      (name) =>
        typeof findDocument(db, [name], null) !== 'string' &&
        !db.value`SELECT 1 FROM own_files WHERE file = ${name.toLowerCase()}`,
    ) ?? null
  );
}
