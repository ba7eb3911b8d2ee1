/*
 * Puts one mail attachment into a patient's record and returns the id of the stored file. With a
 * ref the bytes are read from the mailbox, otherwise they come with the call, and both ways refuse
 * blocked content before the patient is checked. If the record already holds the same document,
 * its id is returned and nothing is inserted.
 */
import { buffer } from 'node:stream/consumers';
import { normalizeAddress } from '#shared/mail/addresses.ts';
import type { MessageRef } from '#shared/mail/mail.ts';
import type { Call } from '../../core/operation.ts';
import { findSameDocument, storeDocument } from '../../files/files.ts';
import { fromBase64 } from '../fields.ts';
import { fail } from '../mail-error.ts';
import { classifyAttachment, cleanAttachmentName } from '../reading/attachments.ts';
import { readMailAttachment } from '../reading/messages.ts';
import { matchAddresses } from './addresses.ts';

interface Request {
  patientId: number;
  ref?: MessageRef;
  partId?: string;
  name?: string;
  data?: string;
  address?: string | null;
}

export async function saveAttachmentToRecord(call: Call, request: Request): Promise<{ fileId: number }> {
  const { db } = call;
  const { patientId, ref, partId, address } = request;
  const { filename, content } = ref
    ? await readMailAttachment(call, ref, partId ?? fail('invalid'))
    : await suppliedFile(request, call);
  // An address that no longer leads to this patient, directly or through a family relation, ends
  // the call. Without an address, this check is skipped.
  if (address) {
    const hits = matchAddresses(db, [address])[normalizeAddress(address)];
    if (!hits?.some((hit) => hit.patientId === patientId)) fail('patient_changed');
  }
  if (!db.value`SELECT 1 FROM patients WHERE id = ${patientId} AND deleted_at IS NULL`) fail('not_found');
  return storeDocument(call, {
    source: 'from-patient',
    patient: patientId,
    parts: [{ name: filename, bytes: content }],
    // A colleague may have filed it already.
    place: ([stored], insert) =>
      call.once(() => ({
        fileId: findSameDocument(call, patientId, { name: stored!.name, bytes: content }) ?? insert(),
      })),
  });
}

/**
 * Data that is given, even if empty, is decoded, and the upload is then not read.
 */
async function suppliedFile({ name = '', data }: Request, call: Call) {
  const filename = cleanAttachmentName(name);
  const content = (data === undefined ? await buffer(call.upload) : fromBase64(data)) ?? fail('invalid');
  return classifyAttachment(filename, content).kind === 'blocked'
    ? fail('blocked', filename)
    : { filename, content };
}
