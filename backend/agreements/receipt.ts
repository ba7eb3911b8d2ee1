/*
 * Decides whether the online backend's answer to an acceptance really describes the document that
 * was sent. The receipt is parsed first, then the signed package inside it is decoded and parsed,
 * and finally a table of named checks compares both with the local preparation, signer and
 * address. The caller gets either the decoded archive, ready to be stored, or the name of what
 * failed, for the log.
 */
import { z } from 'zod';
import { areAllConfirmed, confirmationsOf, MIN_SCROLL_PERCENTAGE } from '#shared/agreements/agreements.ts';
import { canonicalJson, parseJson } from '#shared/json.ts';
import { sha256Hex } from '../core/data/sha256.ts';
import type { Signer, SigningPreparation } from './preparation.ts';
import { fromBase64 } from './texts.ts';

/**
 * Lowercase hex only, because hashes are compared as plain strings.
 */
const hash = z.string().regex(/^[\da-f]{64}$/);
/**
 * Any text that Date.parse understands will do, so instants must be compared by value and not as
 * strings.
 */
const instant = z.string().refine((text) => !Number.isNaN(Date.parse(text)));
/**
 * Normalizes but doesn't validate: an empty string passes. Callers that need a real address also
 * call isEmail.
 */
export const email = z.string().trim().toLowerCase();

/**
 * The two flags about the mailed copy fall back to false, so a bad value there can't invalidate an
 * acceptance. A bad value in the evidence fields fails the whole receipt.
 */
const receiptSchema = z.object({
  id: z.number().int().positive(),
  identityBasis: z.literal('professional_email_otp'),
  identitySource: z.string().nullish(),
  evidenceKeyVersion: z.literal(1),
  evidenceSeal: hash,
  chainHash: hash,
  verifiedAt: instant,
  acceptedAt: instant,
  receivedAt: instant,
  verifiedEmail: email,
  documentTemplateHash: hash,
  agreementHash: hash,
  signaturePackageHash: hash,
  agreementTextBase64: z.string(),
  signaturePackageBase64: z.string(),
  emailSent: z.boolean().catch(false),
  copyPending: z.boolean().catch(false),
});

/**
 * Must accept what acceptAgreement writes into the package. Keys not listed, such as
 * signedFromClient, are dropped from the parsed object but remain in packageText, which is what
 * gets hashed and stored.
 */
const packageSchema = z.object({
  agreementType: z.string(),
  agreementVersion: z.number(),
  documentTemplateHash: hash,
  agreementHash: hash,
  acceptedAt: instant,
  doctorName: z.string().trim(),
  doctorCode: z.string().trim(),
  doctorEmail: email,
  doctorExternalId: z.number().nullable(),
  identitySource: z.string().optional(),
  ipAddress: z.null(),
  networkEvidence: z.object({ source: z.literal('backend_observed') }),
  hashAlgorithm: z.literal('sha256'),
  requirements: z.object({
    minReadingTimeSeconds: z.literal(0),
    minScrollPercentage: z.literal(MIN_SCROLL_PERCENTAGE),
  }),
  systemInfo: z.record(z.string(), z.unknown()).catch({}),
  readingTime: z.number().catch(0),
  scrollPercentage: z.number().catch(0),
  scrollEventsCount: z.number().catch(0),
  confirmations: z.array(z.object({ id: z.string(), label: z.string(), checked: z.boolean() })),
  confirmationsChecked: z.record(z.string(), z.boolean()),
  referenceAgreement: z.unknown(),
  renderValues: z.record(z.string(), z.string()).optional(),
});

/** What the online backend says it has archived. */
export interface Archive {
  receipt: z.output<typeof receiptSchema>;
  text: string;
  /**
   * The decoded package exactly as it was hashed. Serializing `signed` again wouldn't give the
   * same text.
   */
  packageText: string;
  signed: z.output<typeof packageSchema>;
}

/**
 * What the answer is measured against: the preparation, plus the signer and address taken from the
 * acceptance evidence.
 */
interface Sent extends SigningPreparation {
  signer: Signer;
  address: string;
}

/**
 * The keys are the names that reach the log. They are tried in this order and the first failure is
 * reported.
 */
const checks: Record<string, (archive: Archive, sent: Sent) => boolean> = {
  'identity source': ({ receipt, signed }, { identity: { label } }) =>
    !label || (receipt.identitySource === label && signed.identitySource === label),
  address: ({ receipt, signed }, { address }) =>
    receipt.verifiedEmail === address && signed.doctorEmail === address,
  signer: ({ signed }, { signer, doctorCode }) =>
    signed.doctorName === signer.name &&
    signed.doctorCode === doctorCode &&
    signed.doctorExternalId === signer.externalId,
  document: ({ signed }, { row, reference }) =>
    signed.agreementType === row.type &&
    signed.agreementVersion === row.version &&
    canonicalJson(signed.referenceAgreement) === canonicalJson(reference),
  template: ({ receipt, signed }, { documentTemplateHash }) =>
    receipt.documentTemplateHash === documentTemplateHash &&
    signed.documentTemplateHash === documentTemplateHash,
  // Renders the text again from the package's own claims. The name is passed in both forms because
  // the declared source reads signerName, while the register reads authoritativeDoctorName and
  // doctorId. If render refuses the claims, undefined never equals the text and the check fails.
  text({ text, signed: { doctorName, doctorExternalId, renderValues } }, { render, address }) {
    const claims = {
      signerName: doctorName,
      authoritativeDoctorName: doctorName,
      doctorId: doctorExternalId,
    };
    return render({ ...claims, renderValues }, address)?.text === text;
  },
  'hash of the text': ({ receipt, signed, text }) =>
    receipt.agreementHash === sha256Hex(text) && signed.agreementHash === receipt.agreementHash,
  'hash of the package': ({ receipt, packageText }) =>
    receipt.signaturePackageHash === sha256Hex(packageText),
  // Compares instants, so 10:00:00Z and 12:00:00+02:00 count as equal.
  time: ({ receipt, signed }) => Date.parse(signed.acceptedAt) === Date.parse(receipt.acceptedAt),
  // The details are rebuilt from the local checkboxes, so a changed label fails as surely as a box
  // left unticked.
  confirmations: ({ signed }, { checkboxes }) =>
    areAllConfirmed(checkboxes, signed.confirmationsChecked) &&
    canonicalJson({ checked: signed.confirmationsChecked, details: signed.confirmations }) ===
      canonicalJson(confirmationsOf(checkboxes, signed.confirmationsChecked)),
};

/** Returns the archive that a receipt describes, or the name of the first check that it fails. */
export function checkReceipt(answer: unknown, sent: Sent): Archive | string {
  const receipt = receiptSchema.safeParse(answer).data;
  if (!receipt) return 'form of the receipt';
  const packageText = fromBase64(receipt.signaturePackageBase64);
  const signed = packageSchema.safeParse(parseJson(packageText)).data;
  if (!signed) return 'form of the package';
  const archive = { receipt, signed, packageText, text: fromBase64(receipt.agreementTextBase64) };
  return Object.keys(checks).find((name) => !checks[name]!(archive, sent)) ?? archive;
}
