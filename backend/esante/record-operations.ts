/*
 * Declares the calls through which a window works with the shared record, and describes the input
 * each one accepts. The work itself lies in `record.ts`, to which the checked input is handed
 * along with the call. Around it, the download adds the save dialog and opens the file, and the
 * two send operations bring a PDF or a written section into the one `content` form that
 * `sendDocument` takes. Asking whether the service is set up and opening the card software's page
 * need only a signed-in user; the rest needs access to patients' profiles.
 */
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { z } from 'zod';
import { normalizeCdaEntries } from '#shared/esante/cda/write.ts';
import { extensionOfMediaType, fileNameFor } from '#shared/files/file-types.ts';
import { filled, listOf, oneOf, record as recordOf, shortText } from '../core/calls/fields.ts';
import { operation } from '../core/operation.ts';
import { desktop } from '../core/processes/desktop.ts';
import { saveAs } from '../files/files.ts';
import { isServiceSetUp, serviceAddress } from '../network/services.ts';

const record = () => import('./record.ts');
const needs = 'patients.profile';
/**
 * 50 MiB, or 52,428,800 bytes.
 */
const MOST_BYTES = 50 * 1024 * 1024;

/**
 * Each part of a code may be missing, and so may the whole code.
 */
const dspCode = z
  .object({ code: shortText, codingScheme: shortText, displayName: shortText })
  .partial()
  .optional();
const patient = recordOf({
  dspId: filled,
  matricule: shortText.default(''),
  lastname: shortText,
  firstname: shortText,
  birthDate: shortText,
  gender: shortText,
});
/**
 * Shared by both send operations, so that a PDF and a written document are described in the same
 * way.
 */
const sending = {
  patient,
  metadata: recordOf({
    documentTitle: shortText,
    documentLanguage: shortText.optional(),
    documentClassCode: dspCode,
    documentConfidentialityCode: dspCode,
    documentFormatCode: dspCode,
    documentTypeCode: dspCode,
  }),
  /** The same for all attempts of one dialog. */
  subject: filled,
};
const place = {
  dspId: filled,
  documentUniqueId: filled,
  repositoryUniqueId: shortText.optional(),
  homeCommunityId: shortText.optional(),
};
const entry = z.object({
  code: shortText,
  codeSystem: shortText,
  displayName: shortText,
  value: shortText,
  unit: shortText.optional(),
  valueType: oneOf('PQ', 'ST'),
});

/** The shared record, opened where the doctor sits: his card is in this computer's reader. */
export const recordOperations = {
  'is-shared-record-set-up': operation('desktop', { needs: 'user', run: () => isServiceSetUp('dsp') }),
  'open-card-software-page': operation('desktop', {
    needs: 'user',
    // The path begins with a slash, so it replaces any path that the configured address has.
    run: () => desktop().shell.openAddress(new URL('/en/middleware', serviceAddress('luxtrust')).href),
  }),
  'find-shared-patients': operation('desktop', {
    needs,
    input: {
      matricule: shortText.trim(),
      lastname: shortText.trim(),
      firstname: shortText.trim(),
      birthDate: shortText.trim(),
    },
    run: async (given, call) => (await record()).findPatients(call, given),
  }),
  'check-shared-record-access': operation('desktop', {
    needs,
    input: { dspId: filled },
    run: async ({ dspId }, call) => (await record()).checkAccess(call, dspId),
  }),
  'find-shared-documents': operation('desktop', {
    needs,
    input: {
      dspId: filled,
      status: shortText.optional(),
      creationTimeFrom: shortText.optional(),
      creationTimeTo: shortText.optional(),
      typeCode: z.object({ code: shortText, codingScheme: shortText }).optional(),
    },
    run: async (search, call) => (await record()).searchDspDocuments(call, search),
  }),
  'read-shared-document': operation('desktop', {
    needs,
    input: place,
    run: async (place, call) => (await record()).retrieveDspDocument(call, place),
  }),
  /** Saves the document where the user wants it, and opens it with the program for its type. */
  'download-shared-document': operation('desktop', {
    needs,
    input: { ...place, fileName: shortText },
    async run({ fileName, ...place }, call) {
      // Fetched before the dialog opens: if the record refuses the document, the user isn't asked
      // for a place first. The extension follows the type that came back, not the name the window
      // gave.
      const { base64, mimeType } = await (await record()).retrieveDspDocument(call, place);
      const name = fileNameFor(fileName, extensionOf(mimeType));
      const copy = { name, isUntrusted: true, open: () => Readable.from([Buffer.from(base64, 'base64')]) };
      const saved = await saveAs(copy, call.language);
      // The file is already saved at this point, so a failure to open it is only logged and the
      // call still reports success.
      if (saved.success)
        await desktop()
          .shell.openPath(saved.filePath)
          .catch((error: Error) => console.warn('Failed to open downloaded document:', error.message));
      return { ...saved, canceled: !saved.success };
    },
  }),
  /** Adds a PDF to the record, or puts it in the place of another document. */
  'send-shared-pdf': operation('desktop', {
    needs,
    upload: { maxBytes: MOST_BYTES },
    input: { ...sending, documentEntryUuid: shortText.optional() },
    async run({ documentEntryUuid: replaces, ...sending }, call) {
      // Collects the whole upload in memory, which `MOST_BYTES` keeps within bounds.
      const pdf = await buffer(call.upload);
      if (!isPdfA1(pdf)) console.warn('[esante] PDF may not be PDF/A-1 compliant');
      await (await record()).sendDocument(call, { ...sending, replaces, content: { pdf } });
    },
  }),
  'send-shared-cda': operation('desktop', {
    needs,
    input: {
      ...sending,
      cda: recordOf({
        level: oneOf('1', '3'),
        sectionTitle: filled,
        sectionText: z.string().trim().min(1).max(100_000),
        entries: listOf(entry, 200),
      }),
    },
    // The entries are normalized here, before `sendDocument` sees them; level, title and text pass
    // as they were checked.
    run: async ({ cda, ...sending }, call) =>
      (await record()).sendDocument(call, {
        ...sending,
        content: { section: { ...cda, entries: normalizeCdaEntries(cda.entries) } },
      }),
  }),
};

/** The record wants PDF/A-1, but takes others as well. */
function isPdfA1(pdf: Buffer): boolean {
  // Latin-1 maps each byte to one character, so binary parts of the file can't disturb the search.
  // If the mark is missing, the text starts at the head of the file, and the anchored patterns
  // below don't match it.
  const near = (mark: string) => pdf.toString('latin1', pdf.indexOf(mark), pdf.indexOf(mark) + 200);
  // Both spellings of the XMP metadata count: `pdfaid:part>1<` and `pdfaid:part="1"`. Part 2 fails
  // the first pattern, and conformance U fails the second.
  return (
    pdf.includes('pdfaid:part') &&
    /^pdfaid:part\D*1\b/.test(near('pdfaid:part')) &&
    /^pdfaid:conformance[^a-z]*[ab]\b/i.test(near('pdfaid:conformance'))
  );
}

/** Structured documents have several XML types. */
const extensionOf = (mimeType: string) => extensionOfMediaType(mimeType) ?? 'xml';
