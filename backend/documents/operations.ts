/*
 * Gathers the operations on documents in one table, keyed by name. The kind and template
 * operations are spread in first, so an entry written here under the same key would replace
 * theirs. The handlers hold little logic: they pass their input on to the page context builders,
 * the Word reader or the `certTravail` store. That store checks the stored row before it writes,
 * and answers a change that it doesn't allow with 0 changes.
 */
import { z } from 'zod';
import { type RecordDocumentKind, recordKinds } from '#shared/records/kinds.ts';
import * as field from '../core/calls/fields.ts';
import { operation } from '../core/operation.ts';
import { doctorSetting } from '../db/doctor-setting.ts';
import { atColleague, byPatient } from '../record/record.ts';
import { workLeaveDiagnosisCodes } from './diagnosis-codes.ts';
import { kindOperations } from './kind-operations.ts';
import { blankContext, pageContext } from './page-context.ts';
import { formStore } from './store.ts';
import { templateOperations } from './templates.ts';
import { readWordDocumentText } from './word/word-text.ts';

const needs = 'patients.profile';
const workCertificates = formStore('certTravail');

const favourite = z.object({
  code: z.string().min(1).max(20),
  label: field.shortText,
  codeType: z.enum(['icd10', 'diagnosisCode']),
});
export type WorkLeaveFavourite = z.infer<typeof favourite>;

const [getFavourites, setFavourites] = doctorSetting<WorkLeaveFavourite[]>(
  'certificate-travail-codes-favorites',
  z.array(favourite),
  [],
);

/**
 * Shared by both context operations, so that they take a document in the same form. `kind` must be
 * a key of `recordKinds`, because `pageContext` looks up the table with it.
 */
const ofDocument = {
  ...byPatient,
  /** The stored document that is printed. */
  document: field
    .record({ kind: z.enum(Object.keys(recordKinds) as RecordDocumentKind[]), id: field.rowId })
    .optional(),
};

/** What `renderRecord` needs besides the row. */
const getContext = operation('GET documents/context/:patientId', {
  needs,
  reads: ['patients', 'doctors', 'documentTemplates', 'installation', 'record'],
  input: ofDocument,
  run: ({ patientId, document }, { db }) => pageContext(db, patientId, document),
});

export const documentOperations = {
  ...kindOperations,
  ...templateOperations,
  'get-document-context': getContext,
  'get-blank-document-context': operation('GET documents/blank-context', {
    needs: 'user',
    reads: ['doctors', 'documentTemplates', 'installation'],
    run: (_, { db }) => blankContext(db),
  }),
  'get-document-context-for-doctor': operation('desktop', {
    needs: 'delegated',
    input: { ...atColleague, ...ofDocument },
    // Without `doctorCode`, the input has the shape that `getContext` takes, so a colleague's
    // context needs no handler of its own.
    run: ({ doctorCode, ...wanted }, call) => call.ask(getContext, wanted, doctorCode),
  }),
  'read-word-document-text': operation('desktop', {
    needs: 'user',
    upload: { maxBytes: 100 * 1024 * 1024 },
    run: (_, { upload }) => readWordDocumentText(upload, true),
  }),
  'get-work-leave-diagnosis-codes': operation('GET documents/work-leave-diagnosis-codes', {
    needs: 'user',
    run: workLeaveDiagnosisCodes,
  }),
  'revoke-certificate-travail': operation('POST certificates-travail/:id/revoke', {
    needs,
    input: { id: field.whole, replacedById: field.rowId.nullish() },
    // An omitted `replacedById` is stored as null. Nothing changes unless the certificate has an
    // external identifier and a sent date and isn't revoked yet.
    run: ({ id, replacedById }, call) => workCertificates.revoke(call, id, replacedById),
  }),
  'update-certificate-travail-identifiant-externe': operation(
    'PATCH certificates-travail/:id/identifiant-externe',
    {
      needs,
      input: { id: field.whole, identifiantExterneDocument: field.filled },
      // Once a certificate has a sent date, its identifier can only be filled in while it is
      // empty. Before that, `canUpdate` decides.
      run: ({ id, identifiantExterneDocument }, call) =>
        workCertificates.setExternalId(call, id, identifiantExterneDocument),
    },
  ),
  'get-certificate-travail-codes-favorites': getFavourites,
  'set-certificate-travail-codes-favorites': setFavourites,
};
