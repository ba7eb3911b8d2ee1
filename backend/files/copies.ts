import { execFile } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';
import { fileNameFor, NEUTRAL_EXTENSION, safePatientFileExtension } from '#shared/files/file-types.ts';
import { sourceRules } from '#shared/files/sources.ts';
import type { Language } from '#shared/languages.ts';
import { desktop } from '../core/desktop.ts';
import { rowId, shortText } from '../core/fields.ts';
import { userDataFile } from '../core/installation.ts';
import { type Call, operation } from '../core/operation.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { documentUpload, fileOperations } from './operations.ts';

/** A document on its way out of the application. */
interface Copy {
  name: string;
  isUntrusted: boolean;
  open(): Readable | Promise<Readable>;
}

const needs = 'patients.profile';
const heldBytes = { name: shortText.optional(), type: shortText };

/** Copies for other programs are made on the user's own computer, wherever the document is stored. */
export const copyOperations = {
  'open-file-with-system': operation('desktop', {
    needs: 'delegated',
    input: { fileId: rowId },
    run: async ({ fileId }, call) => openWithSystem(await copyOfStored(call, fileId)),
  }),

  'download-file': operation('desktop', {
    needs: 'delegated',
    input: { fileId: rowId },
    run: async ({ fileId }, call) => saveAs(await copyOfStored(call, fileId), call.language),
  }),

  /** For bytes that a window holds, such as a mail's attachment. They count as a stranger's. */
  'open-bytes-with-system': operation('desktop', {
    needs,
    upload: documentUpload,
    input: heldBytes,
    run: ({ name, type }, { upload }) =>
      openWithSystem({
        name: fileNameFor(name, safePatientFileExtension(type)),
        isUntrusted: true,
        open: () => upload,
      }),
  }),

  'save-bytes': operation('desktop', {
    needs,
    upload: documentUpload,
    input: heldBytes,
    run: ({ name, type }, { upload, language }) =>
      saveAs({ name: fileNameFor(name, type), isUntrusted: true, open: () => upload }, language),
  }),
};

async function copyOfStored(call: Call, fileId: number): Promise<Copy> {
  const { title, name, source } = await call.ask(fileOperations['get-file'], { fileId });
  const type = await call.ask(fileOperations['get-file-type'], { fileId });
  return {
    name: fileNameFor(title || name || String(fileId), type),
    isUntrusted: sourceRules(source).isUntrusted === true,
    open: async () => (await call.ask(fileOperations['read-file'], { fileId })).open().body,
  };
}

const temporaryFolder = () => userDataFile('opened-documents');

/** Another program may still hold a copy open. It is then removed at a later start. */
export const removeTemporaryCopies = (): Promise<void> =>
  rm(temporaryFolder(), { recursive: true, force: true }).catch(() => {});

async function openWithSystem(copy: Copy): Promise<void> {
  if (copy.isUntrusted && copy.name.endsWith(`.${NEUTRAL_EXTENSION}`)) refuse('patient_file_blocked');
  const path = join(temporaryFolder(), randomUUID(), copy.name);
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  await writeCopy(copy, path);
  await desktop()
    .shell.openPath(path)
    .catch((error: Error) => {
      console.error('open_path_failed', error.message);
      refuse('file_not_opened');
    });
}

const saveTitles: Record<Language, string> = {
  fr: 'Télécharger',
  de: 'Herunterladen',
  en: 'Download',
  lb: 'Eroflueden',
};

export async function saveAs(copy: Copy, language: Language) {
  const filePath = await desktop().dialogs.save({ title: saveTitles[language], name: copy.name });
  if (!filePath) return { success: false as const };
  await writeCopy(copy, filePath);
  return { success: true as const, filePath };
}

/** A transfer that breaks off leaves no half file, and doesn't damage one that it would have replaced. */
export async function writeCopy(copy: Omit<Copy, 'name'>, path: string): Promise<void> {
  const partial = `${path}.${process.pid}.part`;
  const bytes = await copy.open();
  try {
    await pipeline(bytes, createWriteStream(partial));
    await rename(partial, path);
  } catch (error) {
    await rm(partial, { force: true }).catch(() => {});
    if (error instanceof Refusal) throw error;
    const { code } = error as NodeJS.ErrnoException;
    console.error('save_patient_file_failed', code);
    refuse(code === 'ENOSPC' ? 'disk_full' : 'write_failed', { code });
  }
  if (copy.isUntrusted)
    await markAsDownloaded(path).catch((error) => console.warn('[files] not marked:', error));
}

/** Office programs open a file with this mark in their protected view. Linux has no such mark. */
async function markAsDownloaded(path: string): Promise<void> {
  if (process.platform === 'win32')
    await writeFile(`${path}:Zone.Identifier`, '[ZoneTransfer]\r\nZoneId=3\r\n');
  if (process.platform === 'darwin')
    await promisify(execFile)('xattr', ['-w', 'com.apple.quarantine', '0081;00000000;Vuzo;', path]);
}
