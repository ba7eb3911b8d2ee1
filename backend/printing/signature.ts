/*
 * Keeps the doctor's signature picture as one JSON setting and hands it to the documents that
 * print it. Saving checks the input strictly, while reading goes through a lenient schema, so a
 * damaged setting can't stop a document. Invoices have a switch of their own on top.
 */
import { z } from 'zod';
import type { Signature } from '#shared/documents/signature.ts';
import type { Database } from '../core/database.ts';
import { operation } from '../core/operation.ts';
import { doctorSetting } from '../db/doctor-setting.ts';
import { readJsonSetting, writeSetting } from '../db/settings.ts';

const KEY = 'document-signature';
const ON_INVOICES = 'document-signature-on-invoices';

/**
 * The limit counts the characters of the whole data URL, not the bytes of the picture.
 */
const picture = z
  .string()
  .max(4_000_000)
  .regex(/^data:image\/(png|jpeg);base64,[\w+/=]+$/)
  .nullable();
const settings = z.object({
  image: picture,
  /** The image without its white background. The window makes it, so that printing decodes no picture. */
  transparentImage: picture.default(null),
  removeWhiteBg: z.boolean(),
  widthMm: z.number().min(10).max(120),
});
const none = { image: null, transparentImage: null, removeWhiteBg: false, widthMm: 40 };
/**
 * A bad width alone is replaced: 300 becomes 40 and the picture stays. Any other fault falls back
 * to `none`, without a picture.
 */
const stored = settings.extend({ widthMm: settings.shape.widthMm.catch(none.widthMm) }).catch(none);

const readSettings = (db: Database) => stored.parse(readJsonSetting(db, KEY));

/** The doctor's stamp and signature as it is printed, or null without one. */
export function documentSignature(db: Database): Signature | null {
  const { image, transparentImage, removeWhiteBg, widthMm } = readSettings(db);
  // Falls back to the original picture when the transparent one is wanted but wasn't stored.
  return image ? { image: (removeWhiteBg && transparentImage) || image, widthMm } : null;
}

/**
 * Only a stored `true` counts, so invoices carry no signature until it is switched on.
 */
export const invoiceSignature = (db: Database): Signature | null =>
  readJsonSetting(db, ON_INVOICES) === true ? documentSignature(db) : null;

const [getOnInvoices, saveOnInvoices] = doctorSetting(ON_INVOICES, z.boolean(), false);

export const signatureOperations = {
  'get-document-signature': operation(`GET settings/${KEY}`, {
    needs: 'settings.access',
    reads: 'settings',
    run: (_, { db }) => readSettings(db),
  }),
  'save-document-signature': operation(`PUT settings/${KEY}`, {
    needs: 'settings.access',
    input: settings.shape,
    largeInput: true,
    run: (value, { db, doctor }) => writeSetting(db, doctor, KEY, JSON.stringify(value)),
  }),
  'get-printed-signature': operation(`GET settings/${KEY}/printed`, {
    needs: 'patients.profile',
    reads: 'settings',
    // Asks for the patient permission instead of the settings one, so users who can't open the
    // settings can still print the signature.
    run: (_, { db }) => documentSignature(db),
  }),
  'get-signature-on-invoices': getOnInvoices,
  'save-signature-on-invoices': saveOnInvoices,
};
