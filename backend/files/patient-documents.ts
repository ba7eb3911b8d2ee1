/*
 * Presents a patient's files as one kind of patient document, with a title for each and its bytes
 * looked up only when it is opened.
 */
import { fileNameFor, normalizeExtension } from '#shared/files/file-types.ts';
import { findSupersededResults, type PatientDocumentKind } from '../record/record.ts';
import { listPatientFiles, readDocument } from './file-rows.ts';

export const storedFiles: PatientDocumentKind = {
  kind: 'files',
  labelKey: 'historyColumn.files',
  list(here, patientId) {
    const files = listPatientFiles(here.db, patientId);
    const replaced = findSupersededResults(
      here.db,
      files.map(({ id }) => id),
    );
    return files.map(({ id, created_at, type, ...file }) => {
      // Blank text counts as missing: title ' ' and name 'a.pdf' give 'a.pdf'. If all three are
      // blank, file 12 is called '#12'.
      const title = [file.title, file.name, file.source].find((text) => text?.trim()) ?? `#${id}`;
      return {
        id,
        date: created_at,
        title,
        extension: normalizeExtension(type),
        isReplaced: replaced.has(id),
        async open() {
          const { row, path } = await readDocument(here, id);
          return { name: fileNameFor(title, row.type), content: { path } };
        },
      };
    });
  },
};
