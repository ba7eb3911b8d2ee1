/*
 * Asks for a folder and writes the given PDFs into it, one after another. Each gets a free name
 * first, and the paths written are returned in the order of the documents.
 */
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { fileNameFor } from '#shared/files/file-types.ts';
import type { Language } from '#shared/languages.ts';
import { isThere, requireAnswer } from '../../core/files/disk-answers.ts';
import { desktop } from '../../core/processes/desktop.ts';
import { writeCopy } from '../../files/files.ts';

export interface SavedPdf {
  fileName: string;
  data: Buffer;
}

const folderTitles: Record<Language, string> = {
  fr: 'Choisissez le dossier où enregistrer les PDF.',
  de: 'Wählen Sie den Ordner, in dem die PDF gespeichert werden.',
  en: 'Choose the folder in which to save the PDFs.',
  lb: 'Wielt den Dossier, an deem d’PDFen gespäichert ginn.',
};

/** Saves the copies of one document in a folder that the user chooses. What lies there already is kept. */
export async function saveCnsOriginalPdfs(documents: readonly SavedPdf[], language: Language) {
  const folder = await desktop().dialogs.folder({ title: folderTitles[language] });
  if (folder) await requireAnswer(folder);
  const filePaths: string[] = [];
  // Without a folder the loop runs over nothing, and the result is success false with no paths.
  for (const { fileName, data } of folder ? documents : []) {
    // The name is sought only after the previous copy is written, so two documents of the same
    // name get different paths.
    const path = await freePath(folder!, fileNameFor(fileName, 'pdf'));
    await writeCopy({ isUntrusted: false, open: () => Readable.from([data]) }, path);
    filePaths.push(path);
  }
  return { success: folder !== null, filePaths };
}

async function freePath(folder: string, name: string): Promise<string> {
  let path = join(folder, name);
  // Each try starts from the given name, so suffixes don't pile up: a.pdf, a (2).pdf, a (3).pdf.
  // `$&` puts the matched extension back as it was written.
  for (let number = 2; await isThere(path); number++)
    path = join(folder, name.replace(/\.pdf$/i, ` (${number})$&`));
  return path;
}
