import { fileNameFor, normalizeExtension } from '#shared/files/file-types.ts';
import type { PatientDocumentKind } from '../record/record.ts';
import { listPatientFiles, readDocument } from './file-rows.ts';

export const storedFiles: PatientDocumentKind = {
  kind: 'files',
  labelKey: 'historyColumn.files',
  list: (here, patientId) =>
    listPatientFiles(here.db, patientId).map(({ id, created_at, type, ...file }) => {
      const title = [file.title, file.name, file.source].find((text) => text?.trim()) ?? `#${id}`;
      return {
        id,
        date: created_at,
        title,
        extension: normalizeExtension(type),
        async open() {
          const { row, path } = await readDocument(here, id);
          return { name: fileNameFor(title, row.type), content: { path } };
        },
      };
    }),
};
