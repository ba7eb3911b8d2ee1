import type { Readable } from 'node:stream';
import { localMoment } from '#shared/dates.ts';
import { extensionOfName, safePatientFileExtension, safePatientFileName } from '#shared/files/file-types.ts';
import { type FileSource, sourceRules } from '#shared/files/sources.ts';
import { runHooks } from '../core/data/hooks.ts';
import type { DoctorData } from '../core/database.ts';
import { refuse } from '../core/refusal.ts';
import { announceFiles, type FileDetails, requireLivePatient } from './file-rows.ts';
import { createFileNotification } from './notices.ts';
import { settleUploads, type WrittenBytes, writeBytes } from './stored-bytes.ts';

export interface DocumentPart {
  name: string;
  /** The default is the name's extension. */
  type?: string;
  bytes: Uint8Array | Readable;
  withDigest?: boolean;
}
export type StoredPart = WrittenBytes & { name: string };

export interface NewDocument<Result> {
  source: FileSource;
  /** The document, then its twins, such as the XML of a lab PDF. */
  parts: readonly [DocumentPart, ...DocumentPart[]];
  /** Without a patient, the document waits among the incoming ones if it has a notice. */
  patient?: number | null;
  details?: FileDetails & { cnsDocumentId?: string };
  notify?: 'unread' | 'read';
  /** It is from earlier, and no news for the patient. */
  isImport?: boolean;
  /** The import that brings it. */
  batchId?: number;
  /**
   * For a source that recognises repeats or finds the patient itself: runs as the transaction, and writes the rows or
   * calls `insert` for the ordinary ones. Parts that no row names afterwards are removed.
   */
  place?(parts: StoredPart[], insert: (found?: Filing) => number, found?: Filing): Result;
}

type Filing = Pick<NewDocument<unknown>, 'patient' | 'notify'>;

/** A document whose bytes are on disk, and whose rows belong to the caller's transaction. */
export interface PreparedDocument<Result = number> {
  parts: readonly StoredPart[];
  /** Returns the root row's id, or what `place` returned. */
  insert(found?: Filing): Result;
  /** To be called after the transaction, whatever became of it: bytes that no row names are removed. */
  settle(): Promise<void>;
}

/** The one way into the file store: the bytes first, then one transaction. Returns the root row's id. */
export async function storeDocument<Result = number>(
  data: DoctorData,
  document: NewDocument<Result>,
): Promise<Result> {
  return insertPrepared(data, await prepareDocument(data, document));
}

export async function insertPrepared<Result>(
  { db }: DoctorData,
  { insert, settle }: PreparedDocument<Result>,
): Promise<Result> {
  try {
    return db.transaction(() => insert());
  } finally {
    await settle();
  }
}

/** The first half of `storeDocument`, for a transaction that writes more than this document. */
export async function prepareDocument<Result = number>(
  data: DoctorData,
  document: NewDocument<Result>,
): Promise<PreparedDocument<Result>> {
  const { isUntrusted } = sourceRules(document.source);
  const parts: StoredPart[] = [];
  const settle = () => settleUploads(data, parts);
  try {
    for (const { name, type = extensionOfName(name), ...part } of document.parts) {
      const written = await writeBytes(data.doctor, {
        ...part,
        type: isUntrusted ? safePatientFileExtension(type) : type,
      });
      parts.push({ ...written, name: isUntrusted ? safePatientFileName(name) : name });
      if (written.size === 0) refuse('file_empty', { name });
    }
  } catch (error) {
    await settle();
    throw error;
  }
  const insertRows = (found?: Filing) => insertDocument(data, { ...document, ...found }, parts);
  return {
    parts,
    insert: (found) =>
      document.place ? document.place(parts, insertRows, found) : (insertRows(found) as Result),
    settle,
  };
}

function insertDocument(
  data: DoctorData,
  { source, patient = null, details = {}, notify, isImport, batchId }: NewDocument<unknown>,
  [root, ...twins]: StoredPart[],
): number {
  const { db, doctor } = data;
  // Checked here: the card may have been merged or deleted during a long upload.
  if (patient !== null) requireLivePatient(db, patient);
  const createdAt = details.createdAt ?? localMoment();
  const insertRow = ({ name, type, uuid }: StoredPart, parentId: number | null, own: typeof details) =>
    db.run`INSERT INTO files (uuid, name, type, source, patient_id, created_at, parent_id,
        title, description, content_type, content, cns_document_id, batch_id)
      VALUES (${uuid}, ${name}, ${type}, ${source}, ${patient}, ${createdAt}, ${parentId},
        ${own.title}, ${own.description}, ${own.contentType}, ${own.content}, ${own.cnsDocumentId}, ${batchId})`
      .id;
  const id = insertRow(root!, null, details);
  for (const twin of twins) insertRow(twin, id, {});
  if (notify) createFileNotification(data, id, notify === 'read');
  runHooks('file-filed', db, { doctor, fileId: id, isImport });
  announceFiles(data, id, patient);
  return id;
}
