/*
 * Serves the lab inbox over HTTP: it accepts deliveries, tells a token client which files are
 * known, and lists files and analyses for users. An upload is one stream of two parts, cut at the
 * announced XML size. The XML is held in memory, while the document stays a stream that the save
 * function reads. Empty form fields become null before any of this runs, so the code can use `??`
 * for its fallbacks.
 */
import { Readable } from 'node:stream';
import { z } from 'zod';
import { localMoment } from '#shared/dates.ts';
import { flag, shortText, whole } from '../../core/calls/fields.ts';
import { sql } from '../../core/database.ts';
import { operation } from '../../core/operation.ts';
import { refuse } from '../../core/refusal.ts';
import { byPatient } from '../../record/record.ts';
import { listPatientAnalyses } from '../reports.ts';
import { chooseLabInboxLabel } from '../type-rules.ts';
import { listRegiboxKnownNames, readRegiboxKnownState } from './receipts.ts';
import { saveRegiboxFileFromClient } from './save-delivery.ts';
import { collectedScope } from './scope.ts';

/** The XML is parsed whole. A long report has a few hundred kilobytes. */
const LARGEST_XML = 20 * 1024 ** 2;
const MOST_LISTED = 5000;

/** Forms send an empty text for a missing value. */
const hint = shortText.nullish().transform((text) => text || null);
/** A local time or an ISO timestamp, as local time. Anything else counts as absent. */
const time = hint.transform((text) => {
  // Text that doesn't begin like a date becomes an invalid date and then null. Without the test,
  // `new Date` would also accept loose input such as '5'.
  const date = new Date(text && /^\d{4}-\d\d-\d\d/.test(text) ? text.replace(' ', 'T') : Number.NaN);
  return Number.isNaN(date.getTime()) ? null : localMoment(date);
});

export const inboxOperations = {
  /** The upload is the XML's `xmlFileSize` bytes, followed by the document's `fileSize` bytes. */
  'save-regibox-delivery': operation('POST files/regibox', {
    needs: 'token',
    upload: { maxBytes: 1024 ** 3, files: ['xmlFile', 'file'] },
    // A first delivery may hold 1,500 patients. A collector that gives up sends it again, before any other result.
    seconds: 300,
    refusals: { no_delivery: [400, { error: 'No file uploaded' }] },
    input: {
      xmlFileSize: whole.optional(),
      fileSize: whole.optional(),
      fileName: hint,
      fileType: hint,
      xmlFileName: hint,
      contentType: whole.catch(0),
      matricule: hint,
      matriculePrefix: hint,
      surname: hint,
      regiboxPath: hint,
      regiboxOrigin: hint,
      namesPath: hint,
      rulesPath: hint,
      fileCreatedAt: time,
      pdfFileCreatedAt: time,
      pdfModifiedAt: time,
      xmlModifiedAt: time,
    },
    async run(input, call) {
      const { xmlFileSize = 0, fileSize = 0, fileName, xmlFileName, fileCreatedAt, regiboxPath } = input;
      // Must come before the split, which reads as many bytes into memory as the size announces.
      if (xmlFileSize > LARGEST_XML) refuse('too_large', { maxBytes: LARGEST_XML });
      const [hasXml, hasDocument] = [xmlFileSize > 0, fileSize > 0];
      if (!hasXml && !hasDocument) refuse('no_delivery');
      const [xmlBytes, documentBytes] = await splitStream(call.upload, hasXml ? xmlFileSize : 0);
      // The chosen label is spread after the input and so replaces fields of the same name. A part
      // that has bytes but no name is refused. `fileCreatedAt` belongs to the XML if there is one,
      // and serves as the document's arrival only when the document comes alone.
      const saved = await saveRegiboxFileFromClient(call, {
        ...input,
        ...chooseLabInboxLabel(call, { ...input, hasXml }),
        folder: regiboxPath,
        scope: collectedScope(regiboxPath, input.regiboxOrigin),
        ...(hasDocument && {
          document: {
            name: fileName ?? refuse('no_delivery'),
            type: input.fileType ?? 'pdf',
            bytes: documentBytes,
            arrivedAt: input.pdfFileCreatedAt ?? (hasXml ? null : fileCreatedAt),
            modifiedAt: input.pdfModifiedAt,
          },
        }),
        ...(hasXml && {
          xml: {
            name: xmlFileName ?? refuse('no_delivery'),
            bytes: xmlBytes,
            arrivedAt: fileCreatedAt,
            modifiedAt: input.xmlModifiedAt,
          },
        }),
      });
      return { success: true, ...saved };
    },
  }),

  'get-regibox-known-names': operation('GET files/regibox/names', {
    needs: 'token',
    input: { receipts: z.string().optional() },
    // Only the exact text '2' selects the full state. Without the parameter, or with another
    // value, the client gets the list of names.
    run: ({ receipts }, { db }) => (receipts === '2' ? readRegiboxKnownState(db) : listRegiboxKnownNames(db)),
  }),

  'get-regibox-files': operation('GET files/regibox/list', {
    needs: 'patients.profile',
    reads: ['files', 'notices'],
    input: {
      since: hint,
      months: whole.catch(0).default(0),
      limit: whole.catch(0).default(0),
      unread: flag.default(false),
    },
    run({ since, months, limit, unread }, { db }) {
      // `since` wins over `months`, and an empty `since` counts as missing. With neither, the list
      // has no lower bound. `months` = 3 counts back from today's local date.
      const from =
        since ??
        (months > 0 ? db.value<string>`SELECT date('now', 'localtime', ${`-${months} months`})` : null);
      // Limited to roots, so a delivery with two files appears once among the unread ones.
      const isUnread = sql`AND parent_id IS NULL AND id IN (SELECT file_id FROM notifications WHERE read_at IS NULL)`;
      // A limit of 0 becomes -1, which SQLite takes as no limit. A positive one is capped: 9000
      // gives 5000. `unread` in the answer repeats the requested filter and isn't looked up for
      // each file.
      return db.all<ListedFile>`SELECT id, name, type, created_at AS createdAt, patient_id AS patientId,
          regibox_has_lab_data AS hasLabData
        FROM files WHERE source = 'regibox' ${from ? sql`AND created_at >= ${from}` : sql.none} ${unread ? isUnread : sql.none}
        ORDER BY created_at DESC LIMIT ${limit > 0 ? Math.min(limit, MOST_LISTED) : -1}`.map((file) => ({
        ...file,
        hasLabData: file.hasLabData === 1,
        unread,
      }));
    },
  }),

  'get-patient-analyses': operation('GET files/patient/:patientId/analyses', {
    needs: 'patients.profile',
    reads: 'record',
    input: byPatient,
    run: ({ patientId }, call) => listPatientAnalyses(call, patientId),
  }),
};

/**
 * The row as SQLite returns it. `hasLabData` is a number or null here, and the answer turns
 * everything but 1 into false.
 */
interface ListedFile {
  id: number;
  name: string | null;
  type: string | null;
  createdAt: string | null;
  patientId: number | null;
  hasLabData: number | null;
}

/** Reads the first bytes into memory, and returns them with a stream of the rest. */
async function splitStream(stream: Readable, size: number): Promise<[Buffer, Readable]> {
  // The iterator is advanced by hand because leaving a `for await` loop early would destroy the
  // stream, and the document would be lost.
  const chunks: AsyncIterableIterator<Buffer> = stream[Symbol.asyncIterator]();
  const read: Buffer[] = [];
  // With a size of 100 and chunks of 64 bytes, two chunks are read. The first 100 bytes are
  // returned, and the other 28 open the rest. A size of 0 reads nothing.
  for (let length = 0; length < size; length += read.at(-1)!.length) {
    const { done, value } = await chunks.next();
    if (done) refuse('invalid_input', { field: 'xmlFileSize', message: 'The upload is shorter' });
    read.push(value);
  }
  const head = Buffer.concat(read);
  // The surplus of the last chunk belongs to the document, so it has to go out before the chunks
  // that are still unread.
  async function* rest() {
    yield head.subarray(size);
    yield* chunks;
  }
  return [head.subarray(0, size), Readable.from(rest())];
}
