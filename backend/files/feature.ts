import type { PracticeTaskSettings } from '#shared/tasks/settings.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { heldDoctors } from '../core/data/installation.ts';
import { sql } from '../core/database.ts';
import { defineFeature } from '../core/feature.ts';
import { exchangeTables } from '../db/exchange-tables.ts';
import { patientDocuments } from '../record/record.ts';
import { copyOperations } from './copies.ts';
import { seedDemo } from './demo/demo.ts';
import type { FileRow } from './file-rows.ts';
import { incomingOperations } from './incoming/operations.ts';
import { copySettingsToNewDoctor, labelOperations } from './labels.ts';
import { mobileCategoryOperations } from './mobile-categories.ts';
import { findEditedCopies, removeOldCopies, takeOverCopies } from './opened-copies.ts';
import { fileOperations, noticeOperations } from './operations.ts';
import { storedFiles } from './patient-documents.ts';
import { removeKilledUploads } from './stored-bytes.ts';

export const files = defineFeature({
  operations: {
    ...fileOperations,
    ...noticeOperations,
    ...copyOperations,
    ...incomingOperations,
    ...labelOperations,
    ...mobileCategoryOperations,
  },
  changes: ['files', 'notices', 'file-labels', 'edited-copies'],
  hooks: [copySettingsToNewDoctor],
  extensions: [
    patientDocuments.add(storedFiles),
    exchangeTables.add({
      table: 'files',
      category: 'files',
      // Without a patient, those that wait to be filed. A task's attachments stay with the task.
      where: sql`patient_id IS NOT NULL OR coalesce(parent_id, id) IN (SELECT file_id FROM notifications)`,
      refs: { parent_id: 'files', content_type: 'file_labels' },
      followParent: 'parent_id',
      skipColumns: [
        'source_path',
        'patient_uuid',
        'backend_file_id',
        'uploaded_at',
        'regibox_backup_id',
        'regibox_origin',
      ],
      localTimes: ['created_at'],
    }),
    exchangeTables.add({ table: 'file_labels', category: 'settings', standardIds: 3 }),
    exchangeTables.add({
      table: 'notifications',
      category: 'files',
      where: sql`file_id IN (SELECT id FROM files WHERE patient_id IS NULL)`,
      refs: { file_id: 'files' },
      followParent: 'file_id',
      naturalKey: ['file_id'],
    }),
  ],
  demo: { step: 'scans', weight: 1, seed: seedDemo },
  prepare: takeOverCopies,
  jobs: [
    { name: 'edited copies', when: '*/4 * * * * *', run: findEditedCopies },
    { name: 'old copies', when: '20 3,13 * * *', run: () => removeOldCopies() },
  ],
  // Not before a staged restore has put its database into place.
  start: async () => void (await Promise.allSettled(heldDoctors().map(removeKilledUploads))),
});

declare module '../core/events.ts' {
  interface Changes {
    /** A document was stored, changed, moved or deleted. */
    files: { fileId: number };
    /** A notice of an incoming document was made or marked. */
    notices: undefined;
    'file-labels': undefined;
    /** Another program has saved an opened copy, or somebody has answered what becomes of it. */
    'edited-copies': undefined;
  }
}

declare module '../core/data/hooks.ts' {
  interface Hooks {
    /** A document was stored, got new bytes or went to another patient. One that comes from an import is no news. */
    'file-filed': { doctor: DoctorCode; fileId: number; isImport?: boolean };
    /** A database got another version of the practice's settings. `before` is what it held. */
    'task-settings-changed': {
      doctor: DoctorCode;
      settings: PracticeTaskSettings;
      before: PracticeTaskSettings | null;
    };
    /** A document got another title, date or label. */
    'file-changed': { doctor: DoctorCode; fileId: number };
    /** A document is about to be deleted, with its twins. One that was moved lives on at a colleague. */
    'files-removing': { doctor: DoctorCode; files: FileRow[]; reason: 'deleted' | 'moved' };
    /** A notice was made for a document. */
    'notice-created': { doctor: DoctorCode };
    /** The notices of these documents were marked as read, or as unread again. */
    'notices-marked': { doctor: DoctorCode; fileIds: readonly number[]; isRead: boolean };
  }
}

declare module '../core/refusal.ts' {
  interface Refusals {
    files:
      | 'FILES_DISK_UNAVAILABLE'
      | 'File not found'
      | 'Stored file is not available'
      | 'cnsOriginals.deleteRefused'
      | 'documents_disk_fixed'
      | 'edited_copy_busy'
      | 'fileType'
      | 'file_empty'
      | 'file_moved_meanwhile'
      | 'file_not_opened'
      | 'file_type_not_opened'
      | 'patient_file_blocked'
      | 'write_failed';
  }
}
