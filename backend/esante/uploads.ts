import { createHash, randomUUID } from 'node:crypto';
import { buildCdaLevel1Pdf, buildCdaStructured, type CdaSection } from '#shared/esante/cda/write.ts';
import { buildDspSubmission, type DspPatientData, type GivenMetadata } from '#shared/esante/submission.ts';
import { canonicalJson } from '#shared/json.ts';
import type { Call } from '../core/operation.ts';
import { Refusal } from '../core/refusal.ts';
import { getNetworkTime } from '../network/network-time.ts';
import { buildIti18Query } from './platform/documents.ts';
import { exchange } from './platform/exchange.ts';
import type { Access } from './platform/kept-session.ts';
import { withDsp } from './platform/session.ts';
import { buildIti41Request, packMessage } from './platform/upload.ts';
import { uploadOperations } from './upload-operations.ts';

export interface Sending {
  /** What is being sent, whatever its content: a summary, or one upload dialog. */
  subject: string;
  patient: DspPatientData;
  presencePassword?: string;
  metadata: GivenMetadata;
  content: { pdf: Buffer } | { section: CdaSection };
  /** What tells two contents apart; by default, the content itself. */
  digest?: string;
  /** The entry that the document takes the place of. */
  replaces?: string;
  /** Records the sending of this patient's summary. */
  summaryOf?: number;
}

/**
 * Stores a document in the patient's record once, even if the answer to an earlier attempt was lost. If the content has
 * changed since, the new document replaces what that attempt has stored.
 */
export async function sendToRecord(call: Call, access: Access, sending: Sending): Promise<void> {
  const { subject, patient, presencePassword, metadata, content, summaryOf } = sending;
  const digest = createHash('sha256')
    .update(canonicalJson([patient.dspId, metadata, sending.replaces ?? null]))
    .update(sending.digest ?? ('pdf' in content ? content.pdf : canonicalJson(content.section)))
    .digest('hex');
  const { uniqueId, earlier } = await call.ask(uploadOperations['begin-esante-upload'], { subject, digest });
  const end = (isStored: boolean) =>
    call.ask(uploadOperations['end-esante-upload'], { subject, digest, isStored, summaryOf });

  await withDsp(access, { dspId: patient.dspId, presencePassword }, async (assertion) => {
    let { replaces } = sending;
    if (earlier.length) {
      const entries = await exchange('searchDocuments', assertion, buildIti18Query({ dspId: patient.dspId }));
      for (const attempt of earlier) {
        const stored = entries.find((entry) => entry.documentUniqueId === attempt.uniqueId);
        if (stored && attempt.digest === digest) return;
        if (stored) replaces = stored.entryUuid;
        if (stored) break;
      }
    }
    const { currentTime: time } = await getNetworkTime();
    const { author } = access;
    const submission = buildDspSubmission(patient, metadata, uniqueId);
    const document =
      'pdf' in content
        ? wrapped(content.pdf, (pdf) => buildCdaLevel1Pdf(author, submission, time, pdf))
        : [Buffer.from(buildCdaStructured(author, submission, time, content.section))];
    const reference = `document.${uniqueId}@vuzo`;
    const request = buildIti41Request(
      { author, submission, dspId: patient.dspId, time, replaces },
      reference,
    );
    try {
      await exchange('upload', assertion, request, packMessage(reference, document));
    } catch (error) {
      const { code, status } = error instanceof Refusal ? error.detail : {};
      // Another window, or an attempt that was given up, has stored it meanwhile.
      if (code === 'XDSDuplicateUniqueIdInRegistry') return;
      // Any other answer, such as a server's own failure, may have come after it stored the document.
      if (code || (Number(status) >= 400 && Number(status) < 500)) await end(false);
      throw error;
    }
  });
  await end(true);
}

/** A large PDF is put between the two halves of its CDA, and never becomes a part of a longer text. */
function wrapped(pdf: Buffer, build: (pdf: string) => string): Buffer[] {
  const place = randomUUID();
  const [before, after] = build(place).split(place) as [string, string];
  return [Buffer.from(before), Buffer.from(pdf.toString('base64'), 'latin1'), Buffer.from(after)];
}
