/*
 * Turns the outcome of a CNS send into either the finished send or a refusal. completedSend sorts
 * the outcomes, and a failed one goes on to refuseFailure, which the withdrawals use as well.
 * Failures are reported before the refusal, because refuse never returns and nothing after it
 * would run. The declaration at the end adds this area's refusal codes to the shared Refusals
 * interface.
 */
import { cnsAnswerErrorTexts } from '#shared/cns/anomalies.ts';
import type { CnsFailure } from '#shared/cns/failure.ts';
import { reportError } from '../../core/calls/reports.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import { refuse } from '../../core/refusal.ts';
import type { Send, SendOutcome } from '../exchange/send-once.ts';
import { reportFailure } from '../transports.ts';

/** A document's answer as it is stored: the CNS's own data. */
export type StoredAnswer = Record<string, unknown>;

/** Returns the completed send. Any other outcome becomes the refusal that tells the user what to do. */
export function completedSend<Payload>(
  doctor: DoctorCode,
  reportType: string,
  sent: SendOutcome<Payload, StoredAnswer>,
): Send<Payload, StoredAnswer> {
  switch (sent.outcome) {
    case 'complete':
      return sent.send;
    case 'refused':
      return refuse('cns_document_refused', { reasons: cnsAnswerErrorTexts(sent.answer).join('\n') });
    case 'failed':
      return refuseFailure(doctor, reportType, sent.failure);
    case 'unknown':
      // An unknown outcome may carry no failure; the refusal is the same either way.
      if (sent.failure) reportFailure(doctor, reportType, sent.failure);
      return refuse('cns_document_unconfirmed');
    case 'accepted':
      // An accepted send that still carries an error is refused under a code of its own, apart
      // from the unconfirmed and the refused ones.
      reportError(sent.error, 'econnector-record-document-error', doctor);
      return refuse('cns_document_unrecorded');
  }
}

export function refuseFailure(doctor: DoctorCode, reportType: string, failure: CnsFailure): never {
  reportFailure(doctor, reportType, failure);
  // Tested before the kind, so an unclear outcome wins: an 'unavailable' failure with
  // outcomeUnknown set ends here and not as unreachable.
  if (failure.outcomeUnknown) refuse('cns_withdrawal_unconfirmed');
  const detail = failure.detail ?? '';
  if (failure.kind === 'unavailable') refuse('cns_document_unreachable', { detail });
  if (failure.kind === 'invoice-refused') refuse('cns_document_refused', { reasons: detail });
  // Left are 'unknown' and the other kinds, which count as a refusal of the sender.
  return refuse(failure.kind === 'unknown' ? 'cns_document_failed' : 'cns_sender_refused', { detail });
}

declare module '../../core/refusal.ts' {
  interface Refusals {
    cnsDocuments:
      | 'cns_certificate_accident'
      | 'cns_certificate_birth_date'
      | 'cns_certificate_changed'
      | 'cns_certificate_child'
      | 'cns_certificate_country'
      | 'cns_certificate_dates'
      | 'cns_certificate_diagnosis'
      | 'cns_certificate_due_date'
      | 'cns_certificate_matricule'
      | 'cns_certificate_parent'
      | 'cns_certificate_period'
      | 'cns_document_failed'
      | 'cns_document_not_held'
      | 'cns_document_refused'
      | 'cns_document_unconfirmed'
      | 'cns_document_unreachable'
      | 'cns_document_unrecorded'
      | 'cns_memoire_invalid'
      | 'cns_memoire_not_sendable'
      | 'cns_memoire_number'
      | 'cns_memoire_pdf'
      | 'cns_originals_damaged'
      | 'cns_revocation_unrecorded'
      | 'cns_sender_refused'
      | 'cns_withdrawal_unconfirmed';
  }
}
