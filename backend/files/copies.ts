/*
 * Takes documents out of the application, to open them in another program or save them at a chosen
 * place, and brings back what was edited there. Both ways out end in `writeCopy`. Only opened
 * copies are registered by `addCopy`, with the doctor and, where there is one, the stored
 * document. The operations for edited copies find them again by copy id and name, and settle them
 * once they are added, saved or ignored.
 */
import { execFile } from 'node:child_process';
import { createReadStream, createWriteStream } from 'node:fs';
import { rename, rm, writeFile } from 'node:fs/promises';
import { dirname, parse } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';
import { localMoment } from '#shared/dates.ts';
import {
  extensionOfName,
  fileNameFor,
  isKnownExtension,
  NEUTRAL_EXTENSION,
  safePatientFileExtension,
} from '#shared/files/file-types.ts';
import { sourceRules } from '#shared/files/sources.ts';
import { documentTitle } from '#shared/labs/titles.ts';
import type { Language } from '#shared/languages.ts';
import { rowId, shortText } from '../core/calls/fields.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { requireAnswer } from '../core/files/disk-answers.ts';
import { closed } from '../core/files/files.ts';
import { type Call, operation } from '../core/operation.ts';
import { desktop } from '../core/processes/desktop.ts';
import { SerialQueue } from '../core/processes/queue.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { sessionOf } from '../sessions/sessions.ts';
import {
  addCopy,
  detachCopy,
  type EditedFile,
  listEditedCopies,
  type OpenedCopy,
  settleEditedCopy,
  withSnapshot,
} from './opened-copies.ts';
import { documentUpload, fileOperations } from './operations.ts';

/** A document on its way out of the application. */
interface Copy {
  name: string;
  isUntrusted: boolean;
  /**
   * `writeCopy` calls this after the folder has answered, so a blocked type or a cancelled dialog
   * costs no reading.
   */
  open(): Readable | Promise<Readable>;
}

const needs = 'patients.profile';
const editedCopy = { copyId: shortText, name: shortText };
const heldBytes = { name: shortText.optional(), type: shortText };

/** Copies for other programs are made on the user's own computer, wherever the document is stored. */
export const copyOperations = {
  'open-file-with-system': operation('desktop', {
    needs: 'delegated',
    input: { fileId: rowId },
    run: async ({ fileId }, call) =>
      openWithSystem(call, await copyOfStored(call, fileId), {
        ...{ doctor: call.doctor, fileId },
        installId: installIdAt(call),
      }),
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
    // No document is passed, so the copy has null there: `list-edited-copies` gives it no
    // `fileId`, and `add-edited-copy` refuses it with not_found.
    run: ({ name, type }, call) =>
      openWithSystem(call, {
        name: fileNameFor(name, safePatientFileExtension(type)),
        isUntrusted: true,
        open: () => call.upload,
      }),
  }),

  'save-bytes': operation('desktop', {
    needs,
    upload: documentUpload,
    input: heldBytes,
    run: ({ name, type }, { upload, language }) =>
      saveAs({ name: fileNameFor(name, type), isUntrusted: true, open: () => upload }, language),
  }),

  /** What was saved in another program and isn't in a record yet. */
  'list-edited-copies': operation('desktop', {
    needs,
    reads: 'edited-copies',
    run: (_, call) =>
      listEditedCopies(call.doctor).map(({ copyId, name, isNew, document }) => ({
        ...{ copyId, name, isNew },
        /** Of the stored document beside which it can be added. A colleague's and a mail's attachment are saved elsewhere. */
        fileId: isInAccount(document, call) ? document.fileId : null,
      })),
  }),

  'add-edited-copy': operation('desktop', {
    needs,
    input: editedCopy,
    async run(input, call) {
      // Refuses a copy that is unknown from the start. One that disappears while the call waits in
      // the queue is no error, which is why `addEdited` looks it up again.
      findEdited(input, call.doctor);
      await adding.run(`${input.copyId}/${input.name}`, () => addEdited(input, call));
    },
  }),

  'save-edited-copy': operation('desktop', {
    needs,
    input: editedCopy,
    async run(input, { doctor, language }) {
      const file = findEdited(input, doctor);
      const { name, isUntrusted } = file;
      return withSnapshot(file, async ({ path, signature }) => {
        const saved = await saveAs({ name, isUntrusted, open: () => createReadStream(path) }, language);
        // A cancelled dialog settles nothing, so the edited copy can still be added or saved
        // later.
        if (saved.success) settleEditedCopy(file, signature);
        return saved;
      });
    },
  }),

  'ignore-edited-copy': operation('desktop', {
    needs,
    input: editedCopy,
    run(input, { doctor }) {
      const file = findEdited(input, doctor);
      settleEditedCopy(file, file.signature);
    },
  }),
};

/** Two windows may offer the same copy. */
const adding = new SerialQueue();

async function addEdited(input: EditedInput, call: Call): Promise<void> {
  const file = listEditedCopies(call.doctor).find((each) => isAsked(each, input));
  // It was added from another window meanwhile.
  if (!file) return;
  const { document, name, isNew } = file;
  if (!isInAccount(document, call)) refuse('not_found');
  await withSnapshot(file, async ({ path, savedAt, signature }) => {
    // Only a new file gets a title, its name without the last extension: "report.v2.docx" gives
    // "report.v2".
    const added = {
      fileId: document.fileId,
      fileName: name,
      title: isNew ? parse(name).name : undefined,
      createdAt: localMoment(savedAt),
    };
    const bytes = { upload: createReadStream(path) };
    await call.ask(fileOperations['add-edited-file'], added, call.doctor, undefined, bytes).catch((error) => {
      // If the document or its patient no longer exists, another attempt would fail the same way,
      // so the copy is detached from it. The error is thrown on in either case, which skips the
      // settling below. `Object` keeps the check from failing on a thrown null.
      const isGone = ['File not found', 'patient_missing'].includes(Object(error).code);
      if (isGone) detachCopy(file.copyId);
      throw error;
    });
    // This is the signature that came with the snapshot just sent, not `file.signature`, which was
    // read before it.
    settleEditedCopy(file, signature);
  });
}

type Document = OpenedCopy['document'];

/**
 * The doctor must match. The installations are compared only if both are known: a copy registered
 * without one passes for the same doctor.
 */
function isInAccount(document: Document, call: Call): document is NonNullable<Document> {
  if (document?.doctor !== call.doctor) return false;
  const installId = installIdAt(call);
  return !installId || !document.installId || document.installId === installId;
}

/** The database that the window's account is open in, unless the call is to a colleague. */
function installIdAt({ doctor, window }: Call): string | undefined {
  const { account } = sessionOf(window ?? '');
  return account?.doctor === doctor ? account.installId : undefined;
}

/**
 * Refuses instead of returning undefined, so callers can use the result without a check.
 */
const findEdited = (input: EditedInput, doctor: DoctorCode) =>
  listEditedCopies(doctor).find((file) => isAsked(file, input)) ?? refuse('not_found');

type EditedInput = Pick<EditedFile, 'copyId' | 'name'>;
const isAsked = (file: EditedFile, { copyId, name }: EditedInput) =>
  file.copyId === copyId && file.name === name;

async function copyOfStored(call: Call, fileId: number): Promise<Copy> {
  const file = await call.ask(fileOperations['get-file'], { fileId });
  const type = await call.ask(fileOperations['get-file-type'], { fileId });
  // An empty title falls through to the file's name, and an empty name to the id, so the copy has
  // a name in any case.
  return {
    name: fileNameFor(documentTitle(file) || file.name || String(fileId), type),
    isUntrusted: sourceRules(file.source).isUntrusted === true,
    // The name and the type are asked for at once because the checks need them, the bytes only
    // when the copy is written.
    open: async () => (await call.ask(fileOperations['read-file'], { fileId })).open().body,
  };
}

async function openWithSystem(
  { doctor, window }: Call,
  copy: Copy,
  document: Document = null,
): Promise<void> {
  const type = extensionOfName(copy.name);
  if (copy.isUntrusted && type === NEUTRAL_EXTENSION) refuse('patient_file_blocked');
  // Anybody who can send a result or a file could start a program here.
  if (!isKnownExtension(type)) refuse('file_type_not_opened', { type });
  const { isUntrusted } = copy;
  // The copy belongs to the doctor signed in at the window, while `document` keeps the doctor of
  // the call. If A opens a document of B, the copy is registered for A with B's document, and
  // `isInAccount` then keeps A from adding it to his own records.
  const opened = { doctor: (window && sessionOf(window).doctor) || doctor, document, isUntrusted };
  const path = await addCopy(opened, copy.name, (path) => writeCopy(copy, path));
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
  // An extension that isn't known gets the mark too, even if the source is trusted. Unlike
  // `openWithSystem`, saving doesn't refuse such a file.
  const isUntrusted = copy.isUntrusted || !isKnownExtension(extensionOfName(copy.name));
  await writeCopy({ ...copy, isUntrusted }, filePath);
  return { success: true as const, filePath };
}

/** A transfer that breaks off leaves no half file, and doesn't damage one that it would have replaced. */
export async function writeCopy(copy: Omit<Copy, 'name'>, path: string): Promise<void> {
  await requireAnswer(dirname(path));
  // The partial file stands in the target's folder, so that the rename stays on one disk and
  // replaces an older file in one step. The process id keeps two processes from writing to the
  // same partial file.
  const partial = `${path}.${process.pid}.part`;
  // Opened before the target is created: if this fails, there is no partial file to remove.
  const bytes = await copy.open();
  const target = createWriteStream(partial);
  try {
    await pipeline(bytes, target);
    await rename(partial, path);
  } catch (error) {
    // The stream has to be closed first, since Windows may not delete a file that is still open.
    await closed(target);
    await rm(partial, { force: true }).catch(() => {});
    // A refusal from the source keeps its own code. Other errors become disk_full or write_failed.
    if (error instanceof Refusal) throw error;
    const { code } = error as NodeJS.ErrnoException;
    console.error('save_patient_file_failed', code);
    refuse(code === 'ENOSPC' ? 'disk_full' : 'write_failed', { code });
  }
  // The mark goes on the final path, so it waits for the rename. If it fails, the file stays and
  // only a warning is logged.
  if (copy.isUntrusted)
    await markAsDownloaded(path).catch((error) => console.warn('[files] not marked:', error));
}

/** Office programs open a file with this mark in their protected view. Linux has no such mark. */
async function markAsDownloaded(path: string): Promise<void> {
  // Windows keeps the mark in a second stream of the file, macOS in an extended attribute.
  if (process.platform === 'win32')
    await writeFile(`${path}:Zone.Identifier`, '[ZoneTransfer]\r\nZoneId=3\r\n');
  if (process.platform === 'darwin')
    await promisify(execFile)('xattr', ['-w', 'com.apple.quarantine', '0081;00000000;Vuzo;', path]);
}
