import { rowId } from '../../core/calls/fields.ts';
import { operation } from '../../core/operation.ts';
import { readDocumentForAi } from './document.ts';

/** A document of a record, as a model reads it. */
export const readFileForAi = operation('POST ai/files/:fileId', {
  needs: 'patients.profile',
  executors: true,
  seconds: 90,
  input: { fileId: rowId },
  run: ({ fileId }, call) => readDocumentForAi(call, fileId),
});
