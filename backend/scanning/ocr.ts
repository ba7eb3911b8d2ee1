/*
 * Has the text of a document recognised by the online service and proposes the patient it belongs
 * to. Stored files, scanned pages and Base64 images are first brought into one PDF, and an
 * uploaded PDF is taken as it is. All of them end in runPdfOcr, which checks the agreement, the
 * size and the doctor's code before it calls the service, then validates the answer and looks up
 * the patient. A scan on this computer gets there by asking recognizePdf, with its PDF as the
 * upload.
 */
import { readFile, stat } from 'node:fs/promises';
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { z } from 'zod';
import { normalizeExtension } from '#shared/files/file-types.ts';
import { asObject, parseJson } from '#shared/json.ts';
import { compactMatricule, isOnlyBirthDate } from '#shared/patients/matricule.ts';
import { isAgreementAccepted } from '../agreements/agreements.ts';
import { listOf, rowId } from '../core/calls/fields.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { operation } from '../core/operation.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { getDoctorRow } from '../doctors/doctors.ts';
import { readDocument } from '../files/files.ts';
import type { ServiceResponse } from '../network/services.ts';
import { callOnlineService } from '../online/online.ts';
import { lookupPatientByMatricule } from '../patients/patients.ts';
import { patientIdsOf } from '../record/record.ts';
import { buildScannedPagesPdf, pagePath } from './pages.ts';

/** The service takes the PDF inside JSON, so it is held in memory. */
const LARGEST_PDF = 50 * 2 ** 20;
/**
 * The 240 seconds exceed the 200 that runPdfOcr grants the online service, which leaves time for
 * building the PDF.
 */
const recognition = { needs: 'patients.profile', seconds: 240 } as const;

const recognizePdf = operation('POST files/scanned/ocr-pdf', {
  ...recognition,
  upload: { maxBytes: LARGEST_PDF },
  run: async (_, call) => runPdfOcr(call, await buffer(call.upload)),
});

/** A recognition stores nothing: the user reviews the text and the patient first. */
export const ocrOperations = {
  'recognize-file': operation('POST files/:fileId/ocr', {
    ...recognition,
    input: { fileId: rowId },
    refusals: { invalid_input: [400, { success: false, error: 'Invalid file id' }] },
    async run({ fileId }, call) {
      const { row, path } = await readDocument(call, fileId);
      const type = normalizeExtension(row.type);
      if (!['pdf', 'jpg', 'jpeg', 'png'].includes(type)) refuse('ocr_file_type');
      // The size is checked on disk, before a large file is read into memory. An image is measured
      // again as a PDF in runPdfOcr.
      if ((await stat(path)).size > LARGEST_PDF) refuse('ocr_too_large');
      return runPdfOcr(call, await (type === 'pdf' ? readFile(path) : buildScannedPagesPdf([path])));
    },
  }),

  'recognize-scanned-pdf': recognizePdf,
  /** The pages are on this computer; their text is recognised where the doctor's data are. */
  'recognize-scan': operation('desktop', {
    ...recognition,
    input: { pageIds: listOf(z.uuid(), 1000) },
    async run({ pageIds }, call) {
      const pdf = await buildScannedPagesPdf(pageIds.map(pagePath));
      if (pdf.length > LARGEST_PDF) refuse('ocr_too_large');
      // The array makes the PDF a single chunk: a bare Uint8Array would be iterated byte by byte.
      return call.ask(recognizePdf, {}, undefined, undefined, { upload: Readable.from([pdf]) });
    },
  }),
  'recognize-scanned-pages': operation('POST files/scanned/ocr', {
    ...recognition,
    largeInput: true,
    /** Each is a data URL, or bare Base64. */
    input: { base64Images: listOf(z.string(), 1000).catch([]) },
    refusals: {
      'No scanned images to recognize': [400, { success: false, error: 'No scanned images to recognize' }],
    },
    async run({ base64Images }, call) {
      // "data:image/png;base64,AAAA" is cut to "AAAA", and bare Base64 passes unchanged.
      // Buffer.from doesn't throw on bad Base64, so a broken image is noticed only when the PDF is
      // built.
      const images = base64Images.map((text) => Buffer.from(text.replace(/^data:[^,]*,/, ''), 'base64'));
      return runPdfOcr(call, await buildScannedPagesPdf(images));
    },
  }),
};

/**
 * A missing or mistyped field becomes an empty string, so that only a missing body makes the whole
 * answer fail.
 */
const optionalText = z.string().catch('');
const ocrAnswer = z.object({
  body: z.string(),
  cleanedText: optionalText,
  title: optionalText,
  conclusion: optionalText,
  matricule: optionalText,
});

async function runPdfOcr({ db }: DoctorData, pdf: Uint8Array) {
  if (!isAgreementAccepted(db, 'ocr')) refuse('ocr_agreement');
  if (pdf.length > LARGEST_PDF) refuse('ocr_too_large');
  const codePrestataire = getDoctorRow(db)?.code_prestataire?.trim() || refuse('no_doctor');
  const response = await callOnlineService('onlineBackend', {
    path: 'ocr/pdf',
    json: { pdfBase64: Buffer.from(pdf).toString('base64'), codePrestataire },
    timeoutMs: 200_000,
    ifLost: 'read',
  }).catch((error) => {
    // A service that isn't set up keeps its own code, and an error that is no Refusal passes
    // unchanged.
    if (error instanceof Refusal && error.code !== 'service_not_set_up') refuse('ocr_unreachable');
    throw error;
  });
  if (!response.ok) refuse(classifyOcrFailure(response));
  const answer = ocrAnswer.safeParse(jsonOf(response)).data ?? refuse('ocr_failed');
  const patient = patientOf(db, answer.matricule);
  return {
    success: true,
    text: answer.cleanedText || answer.body,
    title: answer.title,
    conclusion: answer.conclusion || null,
    matricule: answer.matricule || null,
    patientId: patient?.id ?? null,
    patient,
  };
}

function classifyOcrFailure(response: ServiceResponse) {
  // With any status but 429 this is false, which falls through to the general failure below.
  const error = response.status === 429 && asObject(jsonOf(response)).error;
  return error === 'ocr_daily_limit' || error === 'ocr_network_limit' ? error : 'ocr_failed';
}

const jsonOf = ({ body }: ServiceResponse) => parseJson(body.toString());

/** A removed card, or one whose number is made up or only a birth date, is never proposed. */
function patientOf(db: Database, recognized: string) {
  const matricule = compactMatricule(recognized);
  // "1893 12 01 057 32" is compacted to the 13 digits 1893120105732 and goes on to the lookup.
  if (!/^\d{13}$/.test(matricule) || isOnlyBirthDate(matricule)) return null;
  return patientIdsOf(db, { matricule }).length > 0 ? lookupPatientByMatricule(db, matricule) : null;
}
