import { readMeta } from '#shared/prescriptions/prescription.ts';
import { onHook } from '../core/data/hooks.ts';
import { defineFeature } from '../core/feature.ts';
import { leaveOut } from '../db/exchange-tables.ts';
import { previewSources } from '../files/files.ts';
import { copyTask, updateCopies, updateCopiesOf } from './copies.ts';
import { appointmentNotePreview, patientAppOperations } from './operations.ts';

/** Copies of documents in the patient app, and what patients write there. */
export const patientApp = defineFeature({
  operations: patientAppOperations,
  hooks: [
    onHook('prescription-changed', (db, { doctor, table, id, isImport }) => {
      const add = isImport ? undefined : 'add';
      updateCopies({ db, doctor }, table, id, add);
      if (table !== 'texts') return;
      // A text attached to medicines goes to the patient with them.
      const { attached_to_medication_id: listId } = readMeta(
        db.value<string | null>`SELECT meta FROM texts WHERE id = ${id}`,
      );
      if (typeof listId === 'number') updateCopies({ db, doctor }, 'medications_list', listId, add);
    }),
    onHook('file-filed', (db, { doctor, fileId, isImport }) => {
      const ids = db.all<{ id: number }>`SELECT id FROM files WHERE id = ${fileId} OR parent_id = ${fileId}`;
      for (const { id } of ids) updateCopies({ db, doctor }, 'files', id, isImport ? undefined : 'add');
    }),
    onHook('files-removing', (db, { doctor, files }) => {
      for (const { id } of files) updateCopies({ db, doctor }, 'files', id);
    }),
    onHook('app-account-left', (db, { doctor, account }) => updateCopiesOf({ db, doctor }, account)),
    // The records of the card that goes may have reached another account than those of the one that stays.
    onHook('patients-merging', (db, { doctor, goneId }) => {
      const account = db.value<number | null>`SELECT backend_patient_id FROM patients WHERE id = ${goneId}`;
      if (account) updateCopiesOf({ db, doctor }, account);
    }),
  ],
  outbox: [copyTask],
  extensions: [
    previewSources.add({ 'appointment-note': appointmentNotePreview }),
    ...leaveOut('traffic', 'patient_app_copies'),
  ],
});

declare module '../core/refusal.ts' {
  interface Refusals {
    patientApp: 'patient_app_refused';
  }
}
