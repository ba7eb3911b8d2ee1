/*
 * Declares the calls by which users deposit memoires and certificates, withdraw them, settle lost
 * answers and read the PDFs that the CNS returned. An operation names the permission it needs and
 * the shape of its input; its `run` renames the fields, picks the road and hands over to the
 * module that does the work. Certificates come in three kinds with the same behaviour, so
 * `sendNew` and `sendStored` build their operations from the kind, as `readOriginal` does for the
 * two sorts of originals. The document id comes from the caller, which lets a repeated request be
 * recognised and a lost one be looked up.
 */
import { z } from 'zod';
import { type CertificateKind, certificateKinds } from '#shared/cns/certificates.ts';
import { emptyState } from '#shared/documents/forms/field-values.ts';
import type { FormState } from '#shared/documents/forms/form-def.ts';
import { writeBody } from '#shared/documents/forms/form-state.ts';
import { loadForm } from '#shared/documents/forms/load-form.ts';
import type { BodyOf } from '#shared/documents/pages/row-of.ts';
import { file, splitUpload } from '../../core/calls/bytes.ts';
import {
  day,
  filled,
  flag,
  listOf,
  oneOf,
  record,
  rowId,
  shortText,
  whole,
} from '../../core/calls/fields.ts';
import { baseInput, operation } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { documentBody } from '../../documents/documents.ts';
import { listOpenSends } from '../exchange/stored-sends.ts';
import { findCnsOriginals, readOriginals } from './originals.ts';
import { countLegacyCnsPdfs, listSentCertificates, moveLegacyCnsPdfs } from './sent-certificates.ts';

// Writing and reading XML isn't needed at start-up.
const memoires = () => import('./memoire-deposit.ts');
/**
 * The module system caches an import, so the cost of loading falls on the first call.
 */
const certificates = () => import('./certificate-send.ts');

const seconds = 300;
const medical = { needs: 'patients.profile', seconds } as const;
/**
 * A caller that leaves this out doesn't use the SaaS road.
 */
const saas = flag.default(false);
/** It becomes part of a file's name. */
const documentId = z
  .string()
  .trim()
  .regex(/^[\w-]{1,100}$/);
/**
 * Shared by the eConnector and SOAP deposits. The first adds `saas` to it; the second has no such
 * choice.
 */
const deposit = {
  invoiceId: rowId,
  identifiantExterneDocument: documentId,
  complementInformation: flag.default(false),
};
const withdrawal = { identifiantExterneDocumentAnnule: filled, motif: filled, saas };

/**
 * Turns the table around, from the `certificateType` that callers send to the kind used inside.
 */
const kindByType = Object.fromEntries(
  Object.entries(certificateKinds).map(([kind, { certificateType }]) => [
    certificateType,
    kind as CertificateKind,
  ]),
);
/**
 * Each value here needs an entry in `kindByType`, because the lookups below assert with `!` that
 * one exists. A new certificate type has to be added in both places.
 */
const certificateType = oneOf('certificate-travail', 'certificate-familiales', 'certificate-maternite');

const revocation = {
  ...withdrawal,
  /** 1 revokes, 2 revokes and replaces. */
  type: whole.refine((type) => type === 1 || type === 2).default(1),
  identifiantExterneDocumentRemplacant: shortText.nullish(),
  certificateType: certificateType.default('certificate-travail'),
  certificateId: rowId.nullish(),
  replacedById: rowId.nullish(),
};
/**
 * Brings a request into the form the certificate module takes. Type 2 without a replacing id, or
 * with an empty one, is refused as invalid input. With type 1 a replacing id is dropped even if it
 * was sent, so a plain revocation can't name a replacement by accident. `type` itself isn't passed
 * on.
 */
const revocationOf = <
  Request extends { type: number; identifiantExterneDocumentRemplacant?: string | null },
>({
  type,
  identifiantExterneDocumentRemplacant: replacing,
  ...request
}: Request) => ({
  ...request,
  identifiantExterneDocumentRemplacant: type === 2 ? replacing || refuse('invalid_input') : null,
});

export const documentOperations = {
  'econnector-send-mh': operation('POST econnector/send-mh', {
    needs: 'user',
    seconds,
    largeInput: true,
    input: { ...deposit, saas },
    run: async ({ invoiceId, identifiantExterneDocument: documentId, complementInformation, saas }, call) =>
      (await memoires()).depositMemoire(call, invoiceId, {
        road: saas ? 'saas' : 'econnector',
        documentId,
        complementInformation,
      }),
  }),
  'CNS-send-mh': operation('POST soap/CNS-send-mh', {
    needs: 'user',
    seconds,
    largeInput: true,
    input: deposit,
    // Same path as the deposit above, with the road fixed to `soap`.
    run: async ({ invoiceId, identifiantExterneDocument: documentId, complementInformation }, call) =>
      (await memoires()).depositMemoire(call, invoiceId, { road: 'soap', documentId, complementInformation }),
  }),
  'get-open-memoire-sends': operation('GET econnector/open-memoire-sends', {
    needs: 'user',
    reads: 'cns-sends',
    // Open sends keep their subject in a general form; for a memoire it is the invoice's id,
    // turned back into a number here.
    run: (_, call) =>
      listOpenSends(call, 'memoire').map(({ subject, state }) => ({ invoiceId: Number(subject), state })),
  }),
  'econnector-resolve-memoire-send': operation('POST econnector/resolve-memoire-send', {
    needs: 'user',
    input: { invoiceId: rowId, received: flag },
    run: async ({ invoiceId, received }, call) => (await memoires()).settleMemoire(call, invoiceId, received),
  }),
  'cancel-cns-invoice': operation('POST invoices/cancel-cns', {
    needs: 'invoice.delete',
    seconds,
    input: { ...withdrawal, invoiceId: rowId, provider: shortText.default('econnector') },
    // `soap` wins over the `saas` flag. Any other provider text falls through to the flag:
    // `econnector` with `saas: true` gives `saas`, without it `econnector`. What remains in
    // `request` is the document to withdraw and the reason.
    async run({ invoiceId, provider, saas, ...request }, call) {
      const road = provider === 'soap' ? provider : saas ? 'saas' : 'econnector';
      return (await memoires()).cancelDepositedMemoire(call, invoiceId, road, request);
    },
  }),

  /** After a lost answer or a refusal: what the user found at the CNS. */
  'settle-memoire-cancellation': operation('POST invoices/settle-cancel-cns', {
    needs: 'invoice.delete',
    input: { invoiceId: rowId, isWithdrawn: flag },
    // `true` completes the cancellation, and the invoice is removed. `false` releases it, so that
    // the cancellation can be sent again.
    run: async ({ invoiceId, isWithdrawn }, call) =>
      (await memoires()).settleCancellation(call, invoiceId, isWithdrawn),
  }),

  'econnector-send-dmcmal': sendNew('certTravail'),
  'econnector-send-dmcrf': sendNew('certFamiliales'),
  'econnector-send-dmcmat': sendNew('certMaternite'),
  'econnector-send-edited-dmcmal': sendStored('certTravail'),
  'econnector-send-edited-dmcrf': sendStored('certFamiliales'),
  'econnector-send-edited-dmcmat': sendStored('certMaternite'),
  /** After a lost answer: the new certificate that the request has stored, while the CNS has it or may get it. */
  'find-certificate-of-send': operation('GET econnector/certificate-sends/:requestId', {
    needs: 'patients.profile',
    reads: 'record',
    input: { certificateType, requestId: documentId },
    // `requestId` is the value that the send received as `identifiantExterneDocument`, so a caller
    // has to keep it until the answer is there.
    run: async ({ certificateType, requestId }, call) =>
      (await certificates()).findCertificateOfSend(call, kindByType[certificateType]!, requestId),
  }),
  'econnector-resolve-certificate-send': operation('POST econnector/resolve-certificate-send', {
    ...medical,
    input: { certificateType, id: rowId, patientId: rowId, received: flag },
    run: async ({ certificateType, received, ...ids }, call) =>
      (await certificates()).resolveCertificateSend(
        call,
        { kind: kindByType[certificateType]!, ...ids },
        received,
      ),
  }),
  'econnector-revoke-document': operation('POST econnector/revoke-document', {
    ...medical,
    input: revocation,
    run: async ({ certificateType, ...request }, call) =>
      (await certificates()).revokeCertificate(call, kindByType[certificateType]!, revocationOf(request)),
  }),
  'settle-certificate-revocation': operation('POST econnector/settle-revocation', {
    ...medical,
    input: { ...revocation, isWithdrawn: flag },
    // Takes the whole revocation again and passes it through the same conversion as the sending
    // call. Settling a type 2 revocation therefore needs the replacing id too.
    run: async ({ certificateType, isWithdrawn, ...request }, call) =>
      (await certificates()).settleRevocation(
        call,
        kindByType[certificateType]!,
        revocationOf(request),
        isWithdrawn,
      ),
  }),

  'get-cns-exchange-report': operation('GET cns-exchange-report', {
    needs: 'patients.profile',
    reads: 'record',
    input: { startDate: day.nullish(), endDate: day.nullish() },
    run: ({ startDate, endDate }, { db }) => listSentCertificates(db, startDate, endDate),
  }),
  'count-legacy-cns-pdfs': operation('GET cns-exchange-report/legacy-pdfs', {
    needs: 'patients.profile',
    reads: 'record',
    run: (_, { db }) => countLegacyCnsPdfs(db),
  }),
  'move-legacy-cns-pdfs': operation('POST cns-exchange-report/move-legacy-pdfs', {
    needs: 'patients.profile',
    seconds: 900,
    run: (_, call) => moveLegacyCnsPdfs(call),
  }),

  'find-cns-originals': operation('GET files/cns-originals/:documentId', {
    needs: 'user',
    input: { documentId: filled },
    // The names aren't stored separately: the archive is read and unpacked to list them, so a
    // damaged one is refused here as well. A document without originals gives null, not a refusal.
    async run({ documentId }, call) {
      const fileId = findCnsOriginals(call.db, documentId);
      return fileId ? { fileId, names: (await readOriginals(call, fileId)).map(({ name }) => name) } : null;
    },
  }),
  /** On the user's own computer. One PDF alone is an ordinary download. */
  'save-cns-original-pdfs': operation('desktop', {
    needs: 'user',
    upload: { maxBytes: 200 * 2 ** 20 },
    input: { documents: listOf(z.object({ fileName: filled, size: whole })) },
    // File names and contents are matched by position. The documents therefore have to be listed
    // in the order in which their bytes follow one another in the upload, and each `size` has to
    // be exact.
    async run({ documents }, { language, upload }) {
      const files = await splitUpload(
        upload,
        documents.map(({ size }) => size),
      );
      const pdfs = documents.map(({ fileName }, index) => ({ fileName, data: files[index]! }));
      return (await import('./save-originals.ts')).saveCnsOriginalPdfs(pdfs, language);
    },
  }),
  /** Whoever bills may see a memoire. A certificate names a diagnosis. */
  'read-cns-memoire-original': readOriginal('memoire', 'user'),
  'read-cns-certificate-original': readOriginal('certificate', 'patients.profile'),
};

/**
 * Each kind gets its own route, because the permission is fixed per operation and the two kinds
 * need different ones.
 */
function readOriginal(kind: 'memoire' | 'certificate', needs: 'user' | 'patients.profile') {
  return operation(`GET files/cns-originals/:documentId/${kind}/:name`, {
    needs,
    input: { documentId: filled, name: filled },
    // The kind takes part in the search: under `memoire` just files whose name starts with `mh-`
    // match. A certificate's id given to that route ends in `not_found`, though the caller holds
    // no more than `user`.
    async run({ documentId, name }, call) {
      const fileId = findCnsOriginals(call.db, documentId, kind) ?? refuse('not_found');
      // The requested name is compared with the names inside the archive and isn't used as a path.
      const original =
        (await readOriginals(call, fileId)).find((each) => each.name === name) ?? refuse('not_found');
      return file(original.data, { type: 'application/pdf', name });
    },
  });
}

/**
 * Sends a certificate that already has a record. `payload` may carry edited content; when it is
 * left out, `sendCertificate` gets undefined in its place.
 */
function sendStored(kind: CertificateKind) {
  return operation(`POST econnector/send-edited-${certificateKinds[kind].type.toLowerCase()}`, {
    ...medical,
    input: {
      identifiantExterneDocument: documentId,
      certificateEdit: record({ id: rowId, patientId: rowId, payload: documentBody(kind).optional() }),
      saas,
      // Not as `stored`: a repeated send would be refused because of what the first one has written.
      ...baseInput,
    },
    async run({ identifiantExterneDocument: requestId, certificateEdit, saas, base }, call) {
      const { payload, ...ids } = certificateEdit;
      return (await certificates()).sendCertificate(
        call,
        { kind, ...ids },
        { requestId, saas },
        payload,
        base,
      );
    },
  });
}

/** The certificate comes as it is stored, in `payload`, or as the fields of its form. The patient is read from the card. */
function sendNew(kind: CertificateKind) {
  return operation(`POST econnector/send-${certificateKinds[kind].type.toLowerCase()}`, {
    ...medical,
    input: {
      identifiantExterneDocument: documentId,
      patientId: rowId,
      payload: documentBody(kind).optional(),
      data: z
        .record(z.string(), z.union([shortText, z.boolean(), z.number().transform(String)]).nullable())
        .default({}),
      certificateDiagnosisCodeType: oneOf('diagnosisCode', 'icd10').default('diagnosisCode'),
      saas,
    },
    async run(
      { identifiantExterneDocument: requestId, patientId, payload, data, certificateDiagnosisCodeType, saas },
      call,
    ) {
      // The diagnosis code is preferred just when one was filled in. `codeIcd10` is then emptied,
      // so that the form doesn't hold two competing codes. With an empty `codeDiagnostic` the
      // ICD-10 code stays, whatever type was asked for.
      const prefersCode = certificateDiagnosisCodeType === 'diagnosisCode' && data.codeDiagnostic;
      // The order of the spreads decides: `datePresumee` serves as the due date unless `data` has
      // an `estimatedDueDate` key of its own, and the emptied code has to come last to override
      // the one in `data`.
      const state = {
        estimatedDueDate: data.datePresumee,
        ...data,
        ...(prefersCode ? { codeIcd10: '' } : {}),
      };
      // A stored body wins over form fields. `data` isn't looked at for the body when `payload` is
      // present.
      const body = payload ?? (await bodyOfForm(kind, state as FormState));
      return (await certificates()).sendNewCertificate(call, { kind, patientId }, { requestId, saas }, body);
    },
  });
}

/**
 * Builds the same body that filling in the form would give: defaults first, then the caller's
 * values, written by the form's own definition.
 */
async function bodyOfForm(kind: CertificateKind, state: FormState): Promise<BodyOf<CertificateKind>> {
  const form = await loadForm(kind);
  // Null and undefined are dropped so that they don't overwrite a default. An empty string or
  // `false` is a real value and stays.
  const typed = Object.entries(state).filter(([, value]) => value != null);
  const body = writeBody(form, {
    ...emptyState(form.fields, { now: new Date() }),
    ...Object.fromEntries(typed),
  });
  // The result has to pass the same schema as a `payload`. If it doesn't, the refusal points at
  // `data`, the field that the caller did send.
  return documentBody(kind).safeParse(body).data ?? refuse('invalid_input', { field: 'data' });
}
