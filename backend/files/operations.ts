/*
 * Defines the HTTP operations on a doctor's documents and on the notices about them, as two
 * records that share input shapes and small helpers. A handler gets the parsed input and the
 * doctor's data, and leaves the work on rows to file-rows and notices. The uploads go through
 * `storeDocument`: it writes the bytes to disk first, then calls the `place` given here within one
 * transaction, and afterwards removes bytes that no row names. Reading a document ends in
 * `answerBytes`, whether it was asked for by id or by uuid.
 */
import { z } from 'zod';
import { fileDetailsOf } from '#shared/files/file-details.ts';
import { fileNameFor, isKnownExtension, mediaTypeOf, normalizeExtension } from '#shared/files/file-types.ts';
import { documentTitle } from '#shared/labs/titles.ts';
import { file } from '../core/calls/bytes.ts';
import { flag, oneOf, rowId, shortText, whole } from '../core/calls/fields.ts';
import type { DoctorData } from '../core/database.ts';
import { extensionsOf } from '../core/feature.ts';
import { operation } from '../core/operation.ts';
import { refuse } from '../core/refusal.ts';
import { isLiveCard } from '../patients/patients.ts';
import { byMatricule, byPatient, localTime, patientIdsOf } from '../record/record.ts';
import {
  deleteFile,
  listPatientFiles,
  moveFile,
  readDocument,
  requireFile,
  updateFileData,
} from './file-rows.ts';
import {
  countNewNotifications,
  dropAmbiguousReferences,
  listNotifications,
  markNotification,
  setNotificationStatus,
} from './notices.ts';
import { previewSources } from './preview-sources.ts';
import { storeDocument } from './store-document.ts';

const needs = 'patients.profile';
/**
 * 2 * 1024 ** 3 is 2,147,483,648 bytes (2 GiB), the limit of the four uploads below.
 */
export const documentUpload = { maxBytes: 2 * 1024 ** 3 };
const byFile = { fileId: rowId };
/**
 * The keys are the codes given to `refuse`, so their wording is part of the logic:
 * `read-file-preview` refuses with the very text 'File not found', and a changed key would no
 * longer match it.
 */
const notFound = {
  'File not found': [404, { error: 'File not found' }],
  'Stored file is not available': [404, { error: 'Stored file is not available' }],
} as const;

/**
 * The fields that both an upload and `update-file` accept. When a document is inserted, a missing
 * or null `createdAt` becomes the present moment.
 */
const details = {
  title: shortText.nullish(),
  description: z.string().nullish(),
  createdAt: localTime.nullish(),
  // A form sends an empty text for "no label".
  contentType: z.union([whole, z.literal('').transform(() => null)]).nullish(),
};
const newDocument = {
  ...details,
  content: z.string().optional(),
  createNotification: flag.optional(),
  markAsRead: flag.optional(),
};
/**
 * `markAsRead` counts only together with `createNotification`: (true, true) gives 'read', (true,
 * undefined) gives 'unread', and (false, true) gives undefined, which means no notice at all.
 */
const noticeOf = (createNotification?: boolean, markAsRead?: boolean) =>
  createNotification ? (markAsRead ? 'read' : 'unread') : undefined;

/**
 * Looks up the row and the path together, so that the type and the name sent with the bytes belong
 * to them. An empty title falls back to the stored name, since `||` also skips empty text.
 */
async function answerBytes(data: DoctorData, fileId: number, isThumbnail = false) {
  const { row, path } = await readDocument(data, fileId, { isThumbnail });
  const type = mediaTypeOf(row.type);
  // An SVG still shows in an image, but a browser that is sent to it saves it instead of running it.
  return file(
    { path },
    { type, name: fileNameFor(row.title || row.name, row.type), download: /svg/.test(type) },
  );
}

/**
 * Reads the new row back by its id, so it must run after the insert, in the same transaction. The
 * uuid goes out without its dashes, as 32 digits instead of 36 characters.
 */
const answerStored = ({ db }: DoctorData, id: number) => ({
  id,
  uuid: requireFile(db, id).uuid!.replaceAll('-', ''),
});

export const fileOperations = {
  'get-patient-files': operation('GET files/patient/:patientId', {
    needs,
    reads: 'record',
    input: byPatient,
    run: ({ patientId }, { db }) => listPatientFiles(db, patientId),
  }),

  'get-files-by-matricule': operation('GET files/by-matricule/:matricule', {
    needs,
    reads: 'record',
    input: byMatricule,
    // One matricule can lead to several patient ids. Their lists are joined one after the other
    // and not sorted again, so dates are not in order across patients. No id gives an empty list.
    run: (identity, { db }) => patientIdsOf(db, identity).flatMap((id) => listPatientFiles(db, id)),
  }),

  'upload-patient-file': operation('POST files/patient/:patientId', {
    needs,
    once: true,
    upload: documentUpload,
    input: {
      ...byPatient,
      ...newDocument,
      fileName: shortText.min(1),
      fileType: shortText.optional(),
      /** Programs that don't send it are scanners. */
      source: oneOf('upload', 'scan', 'remarkable').default('scan'),
      fromPatient: flag.optional(),
    },
    // Takes out what isn't a document field, so that the remaining `details` hold just what
    // `storeDocument` writes to the row. This local name hides the shared input shape above.
    async run(input, call) {
      const {
        patientId,
        fileName,
        fileType,
        source,
        fromPatient,
        createNotification,
        markAsRead,
        ...details
      } = input;
      // `fromPatient` outranks any `source` that was sent. An empty `fileType` has to become
      // undefined, because only then does `prepareDocument` take the extension of the file name.
      return storeDocument(call, {
        source: fromPatient ? 'from-patient' : source,
        parts: [{ name: fileName, type: fileType || undefined, bytes: call.upload }],
        patient: patientId,
        details,
        notify: noticeOf(createNotification, markAsRead),
        // Runs inside the transaction, so the rows are undone if anything here throws. Should
        // `insert` not be called, no row names the uploaded bytes and they are removed afterwards.
        place: (_, insert) => call.once(() => answerStored(call, insert())),
      });
    },
  }),

  /** What another program has made of a document. It stands beside that one, which stays as it is. */
  'add-edited-file': operation('POST files/:fileId/edited', {
    needs,
    once: true,
    upload: documentUpload,
    input: { ...byFile, fileName: shortText.min(1), title: shortText.optional(), createdAt: localTime },
    async run({ fileId, fileName, title, createdAt }, call) {
      const row = requireFile(call.db, fileId);
      // A twin takes patient, source and label from its root: for file 12 with parent 10, row 10
      // is read. A file without a parent is its own root.
      const { patient_id: patient, ...root } = requireFile(call.db, row.parent_id ?? fileId);
      // The edited file gets a root row of its own, without a link to the earlier document. If no
      // title was sent, the root's is used, and an empty one is stored as null.
      return storeDocument(call, {
        // Who edits a page that an AI has filed hasn't said for whom it is, either.
        source: root.source === 'scan-ai' ? 'scan-ai' : 'upload',
        parts: [{ name: fileName, bytes: call.upload }],
        patient,
        details: {
          title: title ?? (documentTitle(root) || null),
          contentType: root.content_type,
          createdAt,
        },
        // Without a notice, a document that has no patient could be found nowhere.
        notify: patient === null ? 'read' : undefined,
        place: (_, insert) => call.once(() => answerStored(call, insert())),
      });
    },
  }),

  'upload-standalone-scan': operation('POST files/scanned/standalone', {
    needs,
    once: true,
    upload: documentUpload,
    input: { ...newDocument, patientId: rowId.optional() },
    async run({ createNotification, markAsRead, patientId, ...details }, call) {
      // There is always a notice here, even with a patient: without flags it is 'read', with
      // `createNotification` alone 'unread'. No type is passed, so it comes from the .pdf of the
      // generated name.
      return storeDocument(call, {
        source: 'scan',
        parts: [{ name: `scan-${Date.now()}.pdf`, bytes: call.upload }],
        patient: patientId,
        details,
        // Without a notice, a document that has no patient could be found nowhere.
        notify: noticeOf(createNotification, markAsRead) ?? 'read',
        place: (_, insert) => call.once(() => answerStored(call, insert())),
      });
    },
  }),

  /** The request names no patient, so the photo waits among the incoming documents. */
  'upload-photo': operation('POST files/photo', {
    needs,
    once: true,
    upload: documentUpload,
    input: { fileName: shortText.optional() },
    async run({ fileName = '' }, call) {
      // Keeps only what follows the last slash or backslash: 'C:\pics\eye.png' gives 'eye.png'. An
      // absent name, or one that ends in a slash, leaves empty text and gets a name with the
      // current time.
      const base = fileName.split(/[/\\]/).at(-1) || `patient-photo-${Date.now()}`;
      // A name without any dot gets .jpg, so 'eye' becomes 'eye.jpg'. `as const` keeps the array a
      // tuple, as `parts` must have at least one element.
      const parts = [{ name: base.includes('.') ? base : `${base}.jpg`, bytes: call.upload }] as const;
      return storeDocument(call, {
        source: 'upload',
        parts,
        notify: 'unread',
        place: (_, insert) => call.once(() => ({ success: true, ...answerStored(call, insert()) })),
      });
    },
  }),

  'get-file': operation('GET files/:fileId', {
    needs,
    reads: 'files',
    input: byFile,
    run: ({ fileId }, { db }) => requireFile(db, fileId),
  }),

  'get-file-type': operation('GET files/:fileId/type', {
    needs,
    input: byFile,
    async run({ fileId }, call) {
      const type = normalizeExtension(requireFile(call.db, fileId).type);
      // A known extension is answered from the row alone. Only another type costs a
      // `readDocument`, whose row then gives the answer.
      return isKnownExtension(type) ? type : (await readDocument(call, fileId)).row.type;
    },
  }),

  'read-file': operation('GET files/:fileId/open', {
    needs,
    input: byFile,
    refusals: notFound,
    run: ({ fileId }, call) => answerBytes(call, fileId),
  }),

  'read-file-preview': operation('GET files/preview', {
    needs,
    input: {
      source: shortText.default(''),
      fileUuid: shortText.default(''),
      thumbnail: flag.default(false),
      patientId: rowId.optional(),
      noteUuid: shortText.default(''),
    },
    refusals: {
      ...notFound,
      not_found: [400, { error: 'Unknown source' }],
      invalid_input: [400, { error: 'Invalid file uuid' }],
    },
    run({ source, thumbnail, ...address }, call) {
      const { fileUuid } = address;
      // 'files' matches in any case, whereas the other sources must equal their key exactly.
      if (source.toLowerCase() !== 'files') {
        const readers = Object.assign({}, ...extensionsOf(previewSources));
        // `hasOwn` keeps a source such as 'constructor' from finding something inherited from
        // Object. The empty default ends in the refusal too, unless an extension registers that
        // key.
        return Object.hasOwn(readers, source) ? readers[source](address, call) : refuse('not_found');
      }
      const dashed = z.guid().safeParse(fileUuid.trim()).data ?? refuse('invalid_input');
      // The column holds the 16 raw bytes that `writeBytes` made, so the text must become a buffer
      // before it can match.
      const uuid = Buffer.from(dashed.replaceAll('-', ''), 'hex');
      const id = call.db.value<number>`SELECT id FROM files WHERE uuid = ${uuid}`;
      return answerBytes(call, id ?? refuse('File not found'), thumbnail);
    },
  }),

  'update-file': operation('PUT files/:fileId', {
    needs,
    input: { ...byFile, ...details },
    stored: ({ fileId }, { db }) => fileDetailsOf(requireFile(db, fileId)),
    run({ fileId, ...details }, call) {
      updateFileData(call, fileId, details);
      return { success: true };
    },
  }),

  'set-file-content': operation('PUT files/:fileId/content', {
    needs,
    input: { ...byFile, content: z.string().nullish() },
    stored({ fileId }, { db }) {
      const { content } = requireFile(db, fileId);
      return { content };
    },
    refusals: { invalid_input: [400, { success: false, error: 'Invalid file id' }] },
    run({ fileId, content }, call) {
      // A null and an absent content both become empty text, so a request without `content` clears
      // what was stored.
      updateFileData(call, fileId, { content: content ?? '' });
      return { success: true };
    },
  }),

  'move-file': operation('PUT files/:fileId/patientId', {
    needs,
    /** `before` is the patient with whom the user saw it. */
    input: { ...byFile, patientId: rowId.nullable(), before: rowId.nullish() },
    run({ fileId, patientId, before }, call) {
      const { parent_id: rootId, patient_id: present } = requireFile(call.db, fileId);
      // Of a card that was deleted meanwhile, the user saw either the patient or nobody.
      const seen = present === null || isLiveCard(call.db, present) ? [present] : [present, null];
      // Refuses if the user decided on an outdated view: seen with 5, now with 7, to be moved to
      // 9. There is no conflict if the file is already where it should go, or if the caller sent
      // no `before`. A null `before` is a real answer, "with nobody", and differs from an absent
      // one.
      const isFiledElsewhere = before !== undefined && patientId !== present && !seen.includes(before);
      // Only a root is refused here; a twin goes on to `moveFile`. Nothing is awaited from the
      // lookup to the move, so no other request in this process can come between.
      if (isFiledElsewhere && rootId === null) refuse('file_moved_meanwhile');
      moveFile(call, fileId, patientId);
      return { success: true };
    },
  }),

  'delete-file': operation('DELETE files/:fileId', {
    needs,
    status: 204,
    input: byFile,
    run: ({ fileId }, call) => deleteFile(call, fileId),
  }),
};

const byNotice = { id: rowId };

export const noticeOperations = {
  'get-notifications': operation('GET notifications', {
    needs,
    reads: ['notices', 'files'],
    /** With 2, the caller tells results that share a reference apart by itself. */
    input: { regiboxGroups: whole.optional() },
    // Any value but 2, and also none, gets the list without the ambiguous references.
    run: ({ regiboxGroups }, { db }) =>
      regiboxGroups === 2 ? listNotifications(db) : dropAmbiguousReferences(listNotifications(db)),
  }),

  'count-new-notifications': operation('GET notifications/count', {
    needs,
    reads: ['notices', 'files'],
    run: (_, { db }) => countNewNotifications(db),
  }),

  'mark-notification-read': operation('PUT notifications/:id/read', {
    needs,
    input: byNotice,
    run: ({ id }, call) => markNotification(call, id, true),
  }),

  'mark-notification-unread': operation('PUT notifications/:id/unread', {
    needs,
    input: byNotice,
    run: ({ id }, call) => markNotification(call, id, false),
  }),

  'set-notification-status': operation('PUT notifications/:id/status', {
    needs,
    input: { ...byNotice, status: oneOf('important').nullish() },
    // An absent status is passed on as null, so 'important' and null are the only values that
    // arrive.
    run: ({ id, status }, call) => setNotificationStatus(call, id, status ?? null),
  }),
};
