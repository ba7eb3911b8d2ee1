import { z } from 'zod';
import { record, rowId, shortText, whole } from '../core/calls/fields.ts';

/** Not a row id: the demo's accounts have negative ones. */
export const accountId = whole;
export const serverId = z.string().min(1).max(2000);
export const messageRef = record({ accountId, folder: serverId, id: serverId });
export const recordMark = {
  patientId: rowId,
  kind: shortText,
  documentId: rowId,
  addressee: whole.optional(),
};

/** Returns null for a text that is empty or isn't Base64. */
export const fromBase64 = (text: string): Buffer | null =>
  text && text.length % 4 === 0 && !/[^A-Za-z\d+/]/.test(text.replace(/={1,2}$/, ''))
    ? Buffer.from(text, 'base64')
    : null;
