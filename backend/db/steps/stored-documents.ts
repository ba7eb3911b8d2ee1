import { existsSync, mkdirSync, renameSync } from 'node:fs';
import { dirname } from 'node:path';
import { normalizeUuidHex } from '#backend/core/data/uuid.ts';
import type { Database } from '../../core/database.ts';
import type { MigrationContext, StoredDocuments } from './makers.ts';

const ASKED = 'moveStoredDocuments';

/**
 * Files can't be rolled back with the database, so they move after the commit. The request is persisted with the
 * migration: a process that dies before or during the moves resumes them at its next start.
 */
export function askToMoveStoredDocuments(db: Database): void {
  db.run`
    INSERT OR REPLACE INTO settings (key, value)
    SELECT ${ASKED}, 1 WHERE EXISTS (SELECT 1 FROM files WHERE source_path IS NULL)`;
}

/** Moves the bytes of stored documents from their patient's folder to the place named by their uuid. */
export function moveStoredDocuments(db: Database, { storedDocuments }: MigrationContext): void {
  if (!db.value`SELECT value FROM settings WHERE key = ${ASKED}`) return;
  const rows = db.all<StoredDocumentRow>`
    SELECT id, patient_id, type, uuid FROM files WHERE source_path IS NULL AND patient_id IS NOT NULL`;
  for (const row of rows) {
    try {
      move(row, storedDocuments);
    } catch (error) {
      console.error('Failed to move stored file to uuid path', error);
    }
  }
  db.run`DELETE FROM settings WHERE key = ${ASKED}`;
}

interface StoredDocumentRow {
  id: number;
  patient_id: number;
  type: string | null;
  uuid: Uint8Array | null;
}

function move({ id, patient_id, type, uuid }: StoredDocumentRow, documents: StoredDocuments): void {
  const digits = normalizeUuidHex(uuid);
  const extension = normalizeExtension(type);
  const from = documents.earlierPath(patient_id, id, type || extension);
  const to = digits && documents.path(digits, extension);
  // A file outside the folders of the early releases belongs to someone else and stays.
  if (!from?.includes('corvantide') || !to || !existsSync(from) || existsSync(to)) return;
  mkdirSync(dirname(to), { recursive: true });
  renameSync(from, to);
}

/** "PDF" and ".pdf" are stored as "pdf". */
function normalizeExtension(type: string | null): string {
  return type?.toLowerCase().replace(/^\.+/, '') || 'bin';
}
