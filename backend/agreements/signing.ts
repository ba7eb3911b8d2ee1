/*
 * Carries out the signing of an agreement with the online backend, from the mailed code to the
 * stored acceptance. Each step prepares the document afresh from the database and renders the text
 * itself, so what the client sends back is compared and never taken over as the text. Verifying
 * yields a ticket and claims that the client returns with its confirmations; acceptance packs
 * them, has them archived, checks the receipt, and only then updates the row. The code steps
 * report failures as reasons, whereas acceptance raises refusals. Missing mail copies of agenda
 * documents are requested again on a timer.
 */
import { z } from 'zod';
import { areAllConfirmed, confirmationsOf, MIN_SCROLL_PERCENTAGE } from '#shared/agreements/agreements.ts';
import { isEmail } from '#shared/email.ts';
import { canonicalJson } from '#shared/json.ts';
import { sha256Hex } from '../core/data/sha256.ts';
import type { DoctorData } from '../core/database.ts';
import { announce } from '../core/events.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { sendBackendRequest } from '../online/online.ts';
import { appendAgreementAudit } from './documents.ts';
import { prepareSigning, type SigningPreparation } from './preparation.ts';
import { buildAgreementProof } from './proof.ts';
import { type Archive, checkReceipt, email } from './receipt.ts';
import { describeEnvironment, fromBase64, toBase64 } from './texts.ts';

/* Signing takes three steps: request a code, verify it, archive the acceptance. Nothing is stored before the last. */

export type SigningReason =
  | 'document_unavailable'
  | 'already_accepted'
  | 'not_activated'
  | 'invalid_email'
  | 'rejected'
  | 'too_many_attempts'
  | 'unreachable';

/**
 * `code` matters in the verify step; the request step sends the same fields without needing it.
 */
interface CodeRequest {
  type: string;
  version: number;
  documentId: number;
  email: string;
  code?: string;
}

/**
 * Shared by the verification answer and the acceptance evidence, because the client hands back
 * what it got from verifying. The identity fields are optional here, since each identity source
 * needs different ones and signerOf decides. Hashes are lowercased to match the output of
 * sha256Hex.
 */
const claims = {
  signerName: z.string().nullish(),
  renderValues: z.record(z.string(), z.string()).nullish(),
  authoritativeDoctorName: z.string().nullish(),
  doctorId: z.number().nullish(),
  acceptanceTicket: z.string().trim().min(1),
  verifiedEmail: email,
  documentTemplateHash: z.string().toLowerCase(),
  agreementHash: z.string().toLowerCase(),
};
/**
 * Informative only: a missing or malformed value becomes null instead of failing the whole answer.
 */
const expiresIn = z.number().nullable().catch(null);

const verification = z.object({
  ...claims,
  verified: z.literal(true),
  identitySource: z.string().nullish(),
  doctorCodePrestataire: z.string().nullish(),
  agreementTextBase64: z.string(),
  verifiedAt: z.string().nullable().catch(null),
  expiresIn,
});

/**
 * The evidence as the client submits it. A scroll percentage below the minimum fails here, whereas
 * a reading time of 0 is allowed.
 */
const acceptance = z.object({
  ...claims,
  confirmations: z.record(z.string(), z.boolean()),
  readingTimeSeconds: z.number().int().min(0),
  scrollPercentage: z.number().int().min(MIN_SCROLL_PERCENTAGE).max(100),
  scrollEventsCount: z.number().int().min(0),
});

/**
 * Returns a reason instead of throwing when the code can't be sent. An answer without
 * requestAccepted true counts as 'rejected'.
 */
export async function requestSignatureCode(data: DoctorData, request: CodeRequest) {
  const exchange = await exchangeCode(data, 'request', request);
  if (typeof exchange === 'string') return { sent: false as const, reason: exchange };
  const answer = z.object({ requestAccepted: z.literal(true), expiresIn }).safeParse(exchange.answer).data;
  return answer
    ? { sent: true as const, expiresIn: answer.expiresIn }
    : { sent: false as const, reason: 'rejected' as SigningReason };
}

/**
 * Accepts the backend's "verified" only if its answer agrees with the local document: same
 * address, template hash, text hash and text.
 */
export async function verifySignatureCode(data: DoctorData, request: CodeRequest) {
  const exchange = await exchangeCode(data, 'verify', request);
  if (typeof exchange === 'string') return { verified: false as const, reason: exchange };
  const { identity, doctorCode, documentTemplateHash, render } = exchange.preparation;
  const answer = verification.safeParse(exchange.answer).data;
  const rendered = answer && render(answer, request.email);
  // A source with a label must also see its label and the doctor's code echoed. The register has
  // no label and skips that part; its name and id come from the answer through render.
  const isCoherent =
    rendered &&
    (!identity.label ||
      (answer.identitySource === identity.label && answer.doctorCodePrestataire === doctorCode)) &&
    answer.verifiedEmail === request.email &&
    answer.documentTemplateHash === documentTemplateHash &&
    answer.agreementHash === rendered.hash &&
    fromBase64(answer.agreementTextBase64) === rendered.text;
  if (!isCoherent) return { verified: false as const, reason: 'rejected' as SigningReason };
  // The base64 text has just been found equal to the rendered one, so the client gets the readable
  // form alone.
  const { agreementTextBase64: _, ...verified } = answer;
  return { ...verified, renderedText: rendered.text };
}

/**
 * The part that requesting and verifying a code have in common. A string result is the reason for
 * failure; otherwise the caller gets the raw answer, still to be parsed, with the preparation to
 * compare it with.
 */
async function exchangeCode(
  data: DoctorData,
  step: 'request' | 'verify',
  { type, version, documentId, email, code }: CodeRequest,
): Promise<SigningReason | { preparation: SigningPreparation; answer: unknown }> {
  const preparation = prepareSigning(data, type, documentId, version);
  if (typeof preparation === 'string') return preparation;
  // Checked after the preparation, so an accepted document reports 'already_accepted' even when
  // the address is malformed.
  if (!isEmail(email)) return 'invalid_email';
  const { credentials, documentTemplateHash, template, doctorCode, references } = preparation;
  const json = {
    ...credentials.fields,
    ...references,
    email,
    type,
    version,
    documentTemplateHash,
    documentTemplateBase64: toBase64(template),
    doctorCodePrestataire: doctorCode,
    code,
  };
  try {
    const answer = await sendBackendRequest(credentials.asDoctor, {
      path: `agreements/code/${step}`,
      json,
      ifLost: 'tell',
    });
    return { preparation, answer };
  } catch (error) {
    return reasonOf(error, `signature code ${step}`);
  }
}

/**
 * Translates a failed backend request into a reason. Errors other than a Refusal are rethrown, so
 * programming mistakes don't pass for network trouble. A refusal without a status counts as 503:
 * no status gives 'unreachable', 429 'too_many_attempts' and 400 'rejected'. The missing key is
 * tested first because its code says more than its status.
 */
function reasonOf(error: unknown, step: string): SigningReason {
  if (!(error instanceof Refusal)) throw error;
  const { status = 503 } = error.detail as { status?: number };
  console.warn(`Agreement ${step} failed:`, error.code, error.detail);
  if (error.code === 'Doctor secret public key not found') return 'not_activated';
  if (status === 429) return 'too_many_attempts';
  return status < 500 ? 'rejected' : 'unreachable';
}

/**
 * Accepting twice is a success, not an error. The answer to a fresh acceptance starts from this
 * object too and overrides what differs.
 */
const alreadyAccepted = { success: true, accepted: true, alreadyAccepted: true, copyPending: false };

/**
 * Checks the evidence, has the package archived, checks the receipt and stores the result. The
 * order matters: the local row changes last, so a refusal on the way leaves the document pending.
 */
export async function acceptAgreement(
  data: DoctorData,
  type: string,
  given: { documentId: number },
  signedFromClient: boolean,
) {
  // Without a version, the query takes the row's own, and prepareSigning still insists that it is
  // the newest of its type.
  const preparation = prepareSigning(data, type, given.documentId);
  if (preparation === 'already_accepted') return alreadyAccepted;
  if (typeof preparation === 'string') refuse('Current pending agreement not found');
  const { row, identity, template, documentTemplateHash, checkboxes } = preparation;
  const evidence = acceptance.safeParse(given).data;
  // Stays falsy if the evidence doesn't parse, the address isn't one, or a claim differs from what
  // is known here. The next test turns each of these into the same refusal.
  const rendered =
    evidence && isEmail(evidence.verifiedEmail) && preparation.render(evidence, evidence.verifiedEmail);
  if (
    !rendered ||
    evidence.documentTemplateHash !== documentTemplateHash ||
    evidence.agreementHash !== rendered.hash ||
    !areAllConfirmed(checkboxes, evidence.confirmations)
  )
    refuse('Acceptance evidence is invalid');

  const { signer, text, hash } = rendered;
  const confirmations = confirmationsOf(checkboxes, evidence.confirmations);
  // Serialized once, because the hash and the base64 copy sent below must come from the very same
  // string. The fields have to satisfy packageSchema in receipt.ts, including the fixed values for
  // ipAddress, networkEvidence and requirements; changing one side alone makes the receipt check
  // fail.
  const packageText = canonicalJson({
    agreementType: type,
    agreementVersion: row.version,
    documentTemplateHash,
    agreementHash: hash,
    acceptedAt: new Date().toISOString(),
    doctorName: signer.name,
    doctorCode: preparation.doctorCode,
    doctorEmail: evidence.verifiedEmail,
    doctorExternalId: signer.externalId,
    identitySource: identity.label,
    signedFromClient,
    ipAddress: null,
    networkEvidence: { source: 'backend_observed' },
    systemInfo: describeEnvironment(),
    readingTime: evidence.readingTimeSeconds,
    scrollPercentage: evidence.scrollPercentage,
    scrollEventsCount: evidence.scrollEventsCount,
    confirmations: confirmations.details,
    confirmationsChecked: confirmations.checked,
    requirements: { minReadingTimeSeconds: 0, minScrollPercentage: MIN_SCROLL_PERCENTAGE },
    referenceAgreement: preparation.reference,
    renderValues: signer.renderValues,
    hashAlgorithm: 'sha256',
  });
  // From here on, refusals tell the client that its ticket is used up. Reasons other than
  // 'unreachable' end as 'Archiving refused', so a 429 does as well.
  const answer = await sendBackendRequest(preparation.credentials.asDoctor, {
    path: 'agreements',
    json: {
      acceptanceTicket: evidence.acceptanceTicket,
      type,
      version: row.version,
      documentTemplateHash,
      agreementHash: hash,
      signaturePackageHash: sha256Hex(packageText),
      documentTemplateBase64: toBase64(template),
      agreementTextBase64: toBase64(text),
      signaturePackageBase64: toBase64(packageText),
    },
    ifLost: 'tell',
  }).catch((error) =>
    refuse(
      reasonOf(error, 'archiving') === 'unreachable' ? 'Signing service unreachable' : 'Archiving refused',
    ),
  );

  // The log gets the name of the failed check, while the client just learns that the receipt is
  // invalid. Nothing is stored in that case.
  const archive = checkReceipt(answer, { ...preparation, signer, address: evidence.verifiedEmail });
  if (typeof archive === 'string') {
    console.warn(`Agreement receipt failed its check: ${archive}`);
    refuse('Invalid server receipt');
  }
  // Built before storing, since it has to be awaited and the transaction's callback is
  // synchronous. Agenda documents use the register, which has no proof, so their pdf_data stays
  // null.
  const pdf = identity.hasProof ? await proofOf(type, archive) : null;
  if (!storeAcceptance(data, row.id, archive, pdf)) return alreadyAccepted;
  const { emailSent, copyPending } = archive.receipt;
  // The copy counts as pending unless the backend both sent the mail and reports nothing
  // outstanding. emailSent false gives copyPending true even if the receipt says false.
  return {
    ...alreadyAccepted,
    alreadyAccepted: false,
    serverSuccess: true,
    emailSent,
    copyPending: copyPending || !emailSent,
  };
}

/** The acceptance is already archived: a missing PDF must not lose it. */
const proofOf = (type: string, { text, signed, receipt }: Archive) =>
  buildAgreementProof({ type, text, signed, packageHash: receipt.signaturePackageHash, receipt }).catch(
    (error) => {
      console.error('Agreement proof PDF failed:', error);
      return null;
    },
  );

/** Returns false if another workstation was quicker. */
function storeAcceptance(
  { db, doctor }: DoctorData,
  documentId: number,
  { receipt, signed, text, packageText }: Archive,
  pdf: Uint8Array | null,
): boolean {
  const confirmations = { checked: signed.confirmationsChecked, details: signed.confirmations };
  return db.transaction(() => {
    // `accepted_at IS NULL` decides the race: the first workstation changes one row, a later one
    // changes none and leaves the stored evidence untouched. The values come from the checked
    // archive and not from the client's request.
    const { changes } = db.run`UPDATE user_agreement SET
        accepted_at = ${receipt.acceptedAt}, sent_to_server_at = CURRENT_TIMESTAMP, pdf_data = ${pdf},
        doctor_name = ${signed.doctorName}, doctor_code_prestataire = ${signed.doctorCode},
        doctor_email = ${signed.doctorEmail}, ip_address = NULL, system_info = ${JSON.stringify(signed.systemInfo)},
        reading_time_seconds = ${signed.readingTime}, scroll_percentage = ${signed.scrollPercentage},
        scroll_events_count = ${signed.scrollEventsCount}, confirmations = ${JSON.stringify(confirmations)},
        agreement_rendered_text = ${text}, agreement_hash = ${receipt.agreementHash},
        document_template_hash = ${receipt.documentTemplateHash},
        signature_package_payload = ${packageText}, signature_package_hash = ${receipt.signaturePackageHash},
        verified_email_at = ${receipt.verifiedAt}, identity_basis = ${receipt.identityBasis},
        server_received_at = ${receipt.receivedAt}, server_receipt_id = ${String(receipt.id)},
        evidence_chain_hash = ${receipt.chainHash}, evidence_seal = ${receipt.evidenceSeal},
        evidence_key_version = ${receipt.evidenceKeyVersion}
      WHERE id = ${documentId} AND accepted_at IS NULL`;
    // The loser of the race writes no audit entry and announces nothing.
    if (!changes) return false;
    appendAgreementAudit(db, documentId, 'accepted', {
      documentId,
      serverReceiptId: receipt.id,
      clientAcceptedAt: receipt.acceptedAt,
      serverReceivedAt: receipt.receivedAt,
      verifiedEmail: receipt.verifiedEmail,
      verifiedAt: receipt.verifiedAt,
      identityBasis: receipt.identityBasis,
      identitySource: signed.identitySource,
      documentTemplateHash: receipt.documentTemplateHash,
      agreementHash: receipt.agreementHash,
      signaturePackageHash: receipt.signaturePackageHash,
      evidenceSeal: receipt.evidenceSeal,
      evidenceKeyVersion: receipt.evidenceKeyVersion,
      evidenceChainHash: receipt.chainHash,
    });
    announce('agreements', doctor);
    return true;
  });
}

/**
 * Waits of 30 seconds, 2 minutes and 10 minutes. With the first call that makes four attempts at
 * most, since the fourth finds no delay and stops.
 */
const RESEND_DELAYS_MS = [30_000, 120_000, 600_000];

/** Asks the online backend to mail the signed agenda documents whose copy hasn't gone out. Never throws. */
export async function resendAgendaAgreementCopies(data: DoctorData, attempt = 0): Promise<void> {
  // Object() makes null or a primitive answer harmless to destructure. A failed request becomes
  // success false and so leads to a retry.
  const { success, failed } = Object(
    await sendBackendRequest(data, {
      path: 'agreements/resend-missing-copies',
      method: 'POST',
      timeoutMs: 15_000,
      ifLost: 'repeat',
    }).catch(() => ({ success: false })),
  );
  // Finished unless the answer says success false or counts at least one failed copy. {success:
  // true, failed: 2} is tried again; an answer with neither field is taken as complete.
  if (success !== false && !(typeof failed === 'number' && failed >= 1)) return;
  const delay = RESEND_DELAYS_MS[attempt];
  console.warn('[agenda-agreement] copy resend incomplete', {
    attempt: attempt + 1,
    failed,
    retryScheduled: !!delay,
  });
  // `unref` keeps a waiting retry from holding the process open. The schedule lives in memory, so
  // quitting drops the remaining attempts.
  if (delay) setTimeout(() => resendAgendaAgreementCopies(data, attempt + 1), delay).unref();
}
