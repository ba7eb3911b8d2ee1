/*
 * Does the work of the shared record's operations. Each function gets access to the card from
 * `withCard` and runs its requests with an assertion obtained for that access. Finding people and
 * checking rights need only the doctor's assertion; searching and reading documents go through
 * `onRecord`, which also brings the patient's presence password.
 */
import { normalizeDspId } from '#shared/esante/dsp-id.ts';
import type { Xml } from '#shared/xml/write.ts';
import type { Call } from '../core/operation.ts';
import { forgetPresencePasswords, presencePasswordOf, withCard } from './pins.ts';
import {
  buildIti18Query,
  buildIti43Request,
  type DocumentPlace,
  type DocumentSearch,
} from './platform/documents.ts';
import { extractEmbeddedPdf } from './platform/embedded-pdf.ts';
import { exchange } from './platform/exchange.ts';
import { buildAccessRightsRequest, type PatientSearch } from './platform/patients.ts';
import { withDoctor, withDsp } from './platform/session.ts';
import { lookupDspPatient } from './search.ts';
import { type Sending, sendToRecord } from './uploads.ts';

/* What the record's operations do. They load it at their first use, since its packages are large. */

export const findPatients = (call: Call, search: PatientSearch) => {
  // Happens before the card is asked for, so the passwords are gone even if the search fails.
  forgetPresencePasswords(call);
  return withCard(call, (access) => lookupDspPatient(access, search));
};

/**
 * Uses no presence password, so the answer tells what the doctor's own rights allow.
 */
export const checkAccess = (call: Call, dspId: string) =>
  withCard(call, (access) =>
    withDoctor(access, (assertion) =>
      exchange('checkAccessRights', assertion, buildAccessRightsRequest(normalizeDspId(dspId))),
    ),
  );

export const searchDspDocuments = (call: Call, search: DocumentSearch) =>
  onRecord(call, search.dspId, (assertion) =>
    exchange('searchDocuments', assertion, buildIti18Query(search)),
  );

/** A CDA that only wraps a PDF comes back as the PDF. */
export const retrieveDspDocument = (call: Call, { dspId, ...place }: DocumentPlace & { dspId: string }) =>
  onRecord(call, dspId, async (assertion) => {
    const { documentUniqueId, mimeType, bytes } = await exchange(
      'retrieveDocument',
      assertion,
      buildIti43Request(place),
    );
    // Without an embedded PDF the document keeps its own type and bytes. Either way the content
    // leaves as base64.
    return {
      documentUniqueId,
      ...(extractEmbeddedPdf(bytes) ?? { mimeType, base64: bytes.toString('base64') }),
    };
  });

export const sendDocument = (call: Call, sending: Sending): Promise<void> => {
  // Looked up by the record's id and added last, so it overrides a password already in `sending`.
  const presencePassword = presencePasswordOf(call, sending.patient.dspId);
  return withCard(call, (access) => sendToRecord(call, access, { ...sending, presencePassword }));
};

const onRecord = <Answer>(
  call: Call,
  dspId: string,
  run: (assertion: Xml) => Promise<Answer>,
): Promise<Answer> =>
  withCard(call, (access) =>
    withDsp(access, { dspId, presencePassword: presencePasswordOf(call, dspId) }, run),
  );
