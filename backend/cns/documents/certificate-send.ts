/*
 * Sends certificates to the CNS, revokes them, and settles what stayed open. `sendCertificate`
 * builds the document and gives `sendOnce` a `sendableCertificate`, which keeps the state of the
 * send in the certificate's own row. `sendNewCertificate` stores the row first and then takes the
 * same path. A send whose outcome isn't known stays 'unknown' until `resolveCertificateSend`
 * settles it, and `settleInterruptedSends` puts sends cut off by a crash into that state.
 * Revocations go through `withdraw` instead, and `revocationOf` supplies the step that marks the
 * record.
 */
import { isSame } from '#shared/changes.ts';
import { type CertificateKind, certificateKinds, isCertificateKind } from '#shared/cns/certificates.ts';
import { type BodyOf, canUpdate, type RowOf, rowOf } from '#shared/documents/pages/row-of.ts';
import { asObject, parseJson } from '#shared/json.ts';
import { recordKinds } from '#shared/records/kinds.ts';
import { heldDoctors } from '../../core/data/installation.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { Refusal, refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { getDoctorRow } from '../../doctors/doctors.ts';
import { formStore, printedPatient, transmissionStore } from '../../documents/documents.ts';
import { requireOwnDocument } from '../../record/record.ts';
import { econnectorTransport } from '../econnector/transport.ts';
import { readDocumentAnswer } from '../exchange/answers.ts';
import { exchange } from '../exchange/exchange.ts';
import { isSendRunning, type Sendable, sendOnce, settleSend } from '../exchange/send-once.ts';
import { certificateDocument } from './certificate-document.ts';
import { certificateArchive, keepOriginals, withoutOriginals } from './originals.ts';
import { completedSend, type StoredAnswer } from './outcomes.ts';
import { settleWithdrawal, type Withdrawal, withdraw, withdrawalOf } from './withdrawals.ts';

/**
 * `patientId` must be the patient of the stored row, or `sendableCertificate` refuses.
 */
export interface Certificate {
  kind: CertificateKind;
  id: number;
  patientId: number;
}

interface SendRequest {
  /** Repeating a request returns its first result. */
  requestId: string;
  saas: boolean;
}

/**
 * Sends a stored certificate at most once, with an edit if there is one. The edit is stored once the CNS accepts it.
 * Nothing is sent if the certificate isn't any more as `base`, which the user has seen.
 */
export async function sendCertificate(
  here: DoctorData,
  certificate: Certificate,
  { requestId, saas }: SendRequest,
  edit?: BodyOf<CertificateKind>,
  base?: object | null,
) {
  const { kind, id, patientId } = certificate;
  const store = formStore(kind);
  const thing = sendableCertificate(here, certificate);
  // Both the document and `check` rest on this one reading of the row.
  const row = store.get(here.db, id) ?? refuse('cns_certificate_changed');
  requireOwnDocument(here.db, recordKinds[kind].table, row);
  // Built before `sendOnce`, so that a certificate that can't be sent is refused while no send is
  // open. An edit without `createdAt` takes the row's, which keeps the date of issue.
  const { write, warningNoMatricule } = edit
    ? documentOfBody(here.db, kind, patientId, { ...edit, createdAt: edit.createdAt ?? row.created_at })
    : documentOf(here.db, kind, patientId, row);
  // Handed to `sendOnce` rather than run here: a repeated request must get its first result,
  // although completing that send has changed the row. The whole row is compared, so a change to
  // any column since the document was built refuses the send.
  const check = () => {
    const isUnchanged = JSON.stringify(store.get(here.db, id)) === JSON.stringify(row);
    if (!isUnchanged || !canUpdate(row) || row.revoked_at) refuse('cns_certificate_changed');
    if (base && !isSame(row, base)) refuse('changed_meanwhile', { present: row });
  };
  const sent = await sendOnce(
    here,
    { ...thing, check },
    {
      requestId,
      payload: edit ?? null,
      // The identifier is known only here, which is why `certificateDocument` returns a function.
      send: async (documentId, reservation) =>
        (await exchange(econnectorTransport(here, saas), 'certificate', write(documentId), reservation)).data,
      // `statut` has to be looked at first, because a refusal brings errors too and would
      // otherwise count as 'unknown'. Errors without a refusal leave the outcome open.
      judge(answer) {
        const { statut, errors } = readDocumentAnswer(answer);
        return statut === false ? 'refused' : errors.length ? 'unknown' : 'accepted';
      },
    },
  );
  const { answer, documentId } = completedSend(
    here.doctor,
    `econnector-send-${certificateKinds[kind].type.toLowerCase()}-error`,
    sent,
  );
  // The row of a completed send holds the answer without its originals. Leaving them out here too
  // gives a repeated request the same result as the first.
  return {
    ...withoutOriginals(answer),
    identifiantExterneDocument: documentId,
    warningNoMatricule,
    savedCertificate: { lastInsertRowId: id, changes: 1 },
  };
}

/** Stores a certificate, then sends it. It is removed again if the CNS provably doesn't have it. */
export async function sendNewCertificate(
  here: DoctorData,
  { kind, patientId }: Omit<Certificate, 'id'>,
  request: SendRequest,
  body: BodyOf<CertificateKind>,
) {
  const store = formStore(kind);
  // Called for its refusals only; `sendCertificate` builds the document again from the stored row.
  documentOfBody(here.db, kind, patientId, body);
  const { idOfRequest, write } = transmissionStore(kind);
  // Runs in a transaction, because a row without its request id couldn't be found by a repetition,
  // which would then store a second one.
  const add = () => {
    const id = store.add(here, patientId, body);
    // The request may be repeated while this one still signs in.
    write(here, id, { cns_send_request_id: request.requestId });
    return id;
  };
  // A repeated request finds the row of the first and joins its send.
  const id = idOfRequest(here.db, request.requestId) ?? here.db.transaction(add);
  return sendCertificate(here, { kind, id, patientId }, request).catch((error) => {
    // Without a send state nothing is open at the CNS, so the row goes. With one, such as
    // 'unknown', the row stays, and the refusal names it so that the user can settle it.
    if (!transmissionStore(kind).read(here.db, id)?.cns_send_state) store.remove(here, id);
    else if (error instanceof Refusal) refuse(error.code, { ...error.detail, certificateId: id });
    // Reached after a removal, and for errors that aren't refusals, since `refuse` throws by
    // itself.
    throw error;
  });
}

/** A crash can leave a new certificate behind whose send isn't running any more. */
export function findCertificateOfSend(here: DoctorData, kind: CertificateKind, requestId: string) {
  const id = transmissionStore(kind).idOfRequest(here.db, requestId);
  return id ? { id, isRunning: isSendRunning(here, keyOf(kind, id)) } : null;
}

/** At start: nobody knows whether the CNS has got what was being sent when the application crashed. */
export function settleInterruptedSends(): void {
  for (const doctor of heldDoctors()) {
    // Caught for each doctor, so that one database that fails doesn't keep the others from being
    // settled.
    try {
      const here = { doctor, db: databaseOf(doctor) };
      for (const kind of Object.keys(certificateKinds).filter(isCertificateKind)) {
        // A row can say 'sending' while its send runs in this very process; such a row must be
        // left alone.
        const store = transmissionStore(kind);
        for (const { id } of store.sending(here.db))
          if (!isSendRunning(here, keyOf(kind, id))) store.write(here, id, { cns_send_state: 'unknown' });
      }
    } catch (error) {
      if (!(error instanceof Refusal))
        console.error(`[cns] certificates of ${doctor} could not be looked through:`, error);
    }
  }
}

/**
 * `received` is what the user found at the CNS: true completes the send and stores its edit, false
 * releases the certificate.
 */
export const resolveCertificateSend = (here: DoctorData, certificate: Certificate, received: boolean) =>
  settleSend(here, sendableCertificate(here, certificate), received);

interface Revocation extends Withdrawal {
  /**
   * Without it the document is withdrawn and no record is marked.
   */
  certificateId?: number | null;
  /**
   * Recorded only if that certificate holds the replacing document; otherwise the record is
   * revoked without a successor.
   */
  replacedById?: number | null;
}

/** Revokes a deposited certificate, and marks its record once the CNS has confirmed. */
export async function revokeCertificate(
  here: DoctorData,
  kind: CertificateKind,
  { saas, ...revocation }: Revocation & { saas: boolean },
) {
  const transport = econnectorTransport(here, saas);
  // Checked before anything goes out: a named certificate must hold the document to be revoked.
  const thing = revocationOf(here, kind, revocation);
  const { statut, errors, data } = await withdraw(here, transport, 'revoke', thing, revocation);
  return statut ? data : refuse('cns_document_refused', { reasons: errors.join('\n') });
}

/**
 * For a revocation whose answer was lost: `isRevoked` is what the user says became of it.
 */
export const settleRevocation = (
  here: DoctorData,
  kind: CertificateKind,
  revocation: Revocation,
  isRevoked: boolean,
): Promise<void> => settleWithdrawal(here, revocationOf(here, kind, revocation), revocation, isRevoked);

function revocationOf(here: DoctorData, kind: CertificateKind, given: Revocation) {
  const { certificateId, identifiantExterneDocumentAnnule: documentId } = given;
  const store = formStore(kind);
  // The test for an empty `document` matters: a missing identifier would otherwise equal that of a
  // certificate never deposited.
  const holds = (id: number, document: string | null | undefined) =>
    !!document && store.get(here.db, id)?.identifiant_externe_document === document;
  if (certificateId && !holds(certificateId, documentId)) refuse('cns_document_not_held');
  const row = certificateId ? store.get(here.db, certificateId) : null;
  if (row) requireOwnDocument(here.db, recordKinds[kind].table, row);
  // Without a certificate there is no patient, and 0 takes that place. The callback works from the
  // revocation it is handed, not from `given`.
  return withdrawalOf<Revocation>(here, documentId, row?.patient_id ?? 0, (revocation) => {
    const { certificateId: id, replacedById, identifiantExterneDocumentRemplacant } = revocation;
    if (!id) return;
    const isReplaced = replacedById && holds(replacedById, identifiantExterneDocumentRemplacant);
    const { changes } = store.revoke(here, id, isReplaced ? replacedById : null);
    if (!changes) throw new Error(`certificate ${id} can't be marked as revoked`);
  });
}

/**
 * Reads card and doctor at each call, so the same row can give another document, or a refusal,
 * once the card has been edited.
 */
const documentOf = (db: Database, kind: CertificateKind, patientId: number, row: RowOf<CertificateKind>) =>
  certificateDocument(
    kind,
    row,
    printedPatient(db, patientId) ?? refuse('patient_missing'),
    getDoctorRow(db) ?? refuse('no_doctor'),
  );

/** Refuses a body that couldn't be sent, before it is stored. */
const documentOfBody = (
  db: Database,
  kind: CertificateKind,
  patientId: number,
  body: BodyOf<CertificateKind>,
) => documentOf(db, kind, patientId, rowOf(kind, body, printedPatient(db, patientId)));

/**
 * The kind belongs in the key because the kinds have tables of their own, so that two certificates
 * can share an id.
 */
const keyOf = (kind: CertificateKind, id: number) => `${kind} ${id}`;

/** A certificate's send lives in its own row, which is frozen meanwhile. Its payload is the edit that is sent. */
function sendableCertificate(
  here: DoctorData,
  { kind, id, patientId }: Certificate,
): Sendable<BodyOf<CertificateKind> | null, StoredAnswer> {
  const store = transmissionStore(kind);
  // Refuses a certificate that is gone as well, as its patient then reads as undefined.
  if (store.read(here.db, id)?.patient_id !== patientId) refuse('cns_certificate_changed');
  // Null stays null and empties the column, where `JSON.stringify` would store the text 'null'.
  const asJson = (value: object | null) => value && JSON.stringify(value);
  return {
    key: keyOf(kind, id),
    read() {
      const row = store.read(here.db, id);
      if (!row?.cns_send_state) return null;
      // 'accepted' in the column covers two states: with `sent_at` the send is complete, without
      // it the answer has come but the certificate isn't updated yet. `sentAt` falls back to the
      // time of reservation kept in the payload.
      return {
        state: row.sent_at ? 'complete' : row.cns_send_state,
        requestId: row.cns_send_request_id ?? '',
        documentId: row.cns_send_document_id ?? '',
        payload: (asObject(parseJson(row.cns_send_payload)).edit as BodyOf<CertificateKind>) ?? null,
        answer: (parseJson(row.cns_send_response) as StoredAnswer) ?? null,
        sentAt: row.cns_send_sent_at ?? String(asObject(parseJson(row.cns_send_payload)).reservedAt),
      };
    },
    write(send) {
      const isComplete = send?.state === 'complete';
      // Null empties the columns, and `read` then finds no send. The answer keeps its originals
      // until the send is complete, because `beforeComplete` takes them from there.
      store.write(here, id, {
        cns_send_state: send && (send.state === 'complete' ? 'accepted' : send.state),
        cns_send_request_id: send?.requestId ?? null,
        cns_send_document_id: send?.documentId ?? null,
        cns_send_payload: asJson(send && { reservedAt: send.sentAt, edit: send.payload }),
        cns_send_response: asJson(send && (isComplete ? withoutOriginals(send.answer) : send.answer)),
        cns_send_sent_at: isComplete || send?.state === 'accepted' ? send.sentAt : null,
      });
    },
    // Has to precede the completed `write`, which drops the originals from the row; the other way
    // round, a failure here would lose them.
    async beforeComplete({ answer, documentId, sentAt }) {
      await keepOriginals(here, answer, { ...certificateArchive(kind, patientId, documentId), sentAt });
    },
    // An edit leaves the state empty here, so the completed send must be written after this, or
    // `read` would find none.
    complete({ documentId, sentAt, answer, payload: edit }) {
      if (edit) {
        // An open send would freeze the row.
        store.write(here, id, { cns_send_state: null });
        formStore(kind).update(here, id, edit);
      }
      store.write(here, id, {
        identifiant_externe_document: documentId,
        sent_at: sentAt,
        cns_response: asJson(withoutOriginals(answer)),
      });
    },
  };
}
