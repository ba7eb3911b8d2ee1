/*
 * Deposits the memoire of an invoice with the CNS, cancels it again, and settles either step when
 * its outcome is given from outside. `sendableMemoire` ties an invoice to its stored send: what
 * must hold before sending, where the originals go, and what is written to the invoice at the end.
 * `depositMemoire` and `settleMemoire` both hand it over, so they share these rules. Cancelling
 * starts from the identifier in the response that a completed deposit left on the invoice.
 */
import { asObject, parseJson } from '#shared/json.ts';
import {
  getInvoiceForDocument,
  invoiceEconnectorResponse,
  markInvoiceAsFullyDeleted,
  printedInvoice,
  refuseClaimed,
  setInvoiceEconnectorResponse,
} from '../../billing/billing.ts';
import { reportError } from '../../core/calls/reports.ts';
import type { DoctorData } from '../../core/database.ts';
import type { Call } from '../../core/operation.ts';
import { desktop } from '../../core/processes/desktop.ts';
import { refuse } from '../../core/refusal.ts';
import { findMember, readDocumentAnswer } from '../exchange/answers.ts';
import { exchange } from '../exchange/exchange.ts';
import { type Sendable, sendOnce, settleSend } from '../exchange/send-once.ts';
import { storedSend } from '../exchange/stored-sends.ts';
import { transportOf } from '../transports.ts';
import { type Memoire, readMemoire } from './memoire.ts';
import { type Deposit, memoireDocument, type Road } from './memoire-document.ts';
import { checkMemoire, checkQuantities } from './memoire-rules.ts';
import { keepOriginals, withoutOriginals } from './originals.ts';
import { completedSend, type StoredAnswer } from './outcomes.ts';
import { settleWithdrawal, type Withdrawal, withdraw, withdrawalOf } from './withdrawals.ts';

type Here = Pick<Call, 'db' | 'doctor' | 'user'>;

/** The caller chooses the document's identifier, because the printed memoire's 2D code holds it. */
interface Payload {
  documentId: string;
  /** The acts that were sent. */
  data: string;
  /** The payments that the CNS's own page shows. */
  paymentAtSend?: object;
}

const SOAP_REASON_LENGTH = 200;

/**
 * Only the SOAP road has a transport of another name; the other two roads are named like theirs.
 */
const transportOn = (here: DoctorData, road: Road) => transportOf(here, road === 'soap' ? 'soap-v2' : road);

/** Deposits a classic invoice's memoire at most once, and returns the answer that is stored with the invoice. */
export async function depositMemoire(here: Here, invoiceId: number, deposit: Omit<Deposit, 'pdf'>) {
  const { road, documentId } = deposit;
  const memoire = readMemoire(here.db, invoiceId);
  // On the `saas` road the CNS prints the memoire, so everything has to fit its page. On the other
  // roads only the quantities matter.
  if (road === 'saas') checkMemoire(memoire);
  else checkQuantities(memoire);
  // Without a matricule, `identityElement` names the patient by birth date and names, so the date
  // can't be missing.
  if (!memoire.matricule && !memoire.patient.birth_date) refuse('cns_certificate_birth_date');
  // The document's identifier is also the identifier of the request. The payload keeps the
  // invoice's data exactly as read here, because `check` compares it with the invoice later. The
  // payments go in only for `saas`; on the other roads the spread of `false` adds nothing.
  const sent = await sendOnce(here, sendableMemoire(here, invoiceId), {
    requestId: documentId,
    payload: {
      documentId,
      data: memoire.invoice.data,
      ...(road === 'saas' && { paymentAtSend: paymentOf(memoire) }),
    },
    // The PDF is made before the exchange starts, so a memoire that can't be printed is never
    // deposited. The document is written from the memoire that was read and checked above.
    async send(_, reservation) {
      const pdf = road === 'saas' ? undefined : await memoirePdf(here, invoiceId, documentId);
      const document = memoireDocument(memoire, { ...deposit, pdf });
      return (await exchange(await transportOn(here, road), 'deposit', document, reservation)).data;
    },
    judge(answer) {
      // A null status is neither a yes nor a no, so it has to stay apart from a refusal: the CNS
      // may hold the document.
      const { statut } = readDocumentAnswer(answer);
      return statut === null ? 'unknown' : statut ? 'accepted' : 'refused';
    },
  });
  // `responseOf` also builds what `complete` stores, so the caller gets the same shape as the
  // invoice.
  const { answer, payload } = completedSend(here.doctor, 'econnector-send-mh-error', sent);
  return responseOf(answer, payload);
}

/**
 * Takes `received` as the outcome in place of an exchange with the CNS.
 */
export const settleMemoire = (here: Here, invoiceId: number, received: boolean) =>
  settleSend(here, sendableMemoire(here, invoiceId), received);

/** Cancels a deposited memoire. Once the CNS confirms, its invoice is deleted for good. */
export async function cancelDepositedMemoire(
  here: Here,
  invoiceId: number,
  road: Road,
  withdrawal: Withdrawal,
) {
  const { documentId, cancellation } = cancellationOf(here, invoiceId);
  // The caller's withdrawal has to name the document that this invoice holds. Otherwise another
  // document would be cancelled and this invoice deleted for it.
  if (documentId !== withdrawal.identifiantExterneDocumentAnnule) refuse('cns_document_not_held');
  // Only SOAP shortens the reason: of 250 characters, the first 200 are sent.
  const motif = road === 'soap' ? withdrawal.motif.slice(0, SOAP_REASON_LENGTH) : withdrawal.motif;
  const transport = await transportOn(here, road);
  const answer = await withdraw(here, transport, 'cancel', cancellation, { ...withdrawal, motif });
  // The strict comparison turns a null status into false, so an unclear answer isn't shown as a
  // cancellation.
  return { ...answer.data, statut: answer.statut === true, anomalies: answer.anomalies };
}

/**
 * Rebuilds the withdrawal from the stored identifier, with an empty reason, and passes on
 * `isCancelled` as its outcome.
 */
export async function settleCancellation(here: Here, invoiceId: number, isCancelled: boolean): Promise<void> {
  const { documentId, cancellation } = cancellationOf(here, invoiceId);
  const withdrawal = { identifiantExterneDocumentAnnule: documentId, motif: '' };
  await settleWithdrawal(here, cancellation, withdrawal, isCancelled);
}

/**
 * Needs both a stored identifier and a patient, and refuses if either is missing. The `?? ''`
 * matters: without it, a missing identifier would become the text "undefined" or "null" and pass
 * the test. `record` is only handed over here; the invoice isn't deleted by this call.
 */
function cancellationOf(here: Here, invoiceId: number) {
  const response = parseJson(invoiceEconnectorResponse(here.db, invoiceId));
  const documentId = String(findMember(response, 'identifiantExterneDocument') ?? '');
  const patientId = getInvoiceForDocument(here.db, invoiceId)?.patient_id;
  if (!documentId || !patientId) return refuse('cns_document_not_held');
  const record = () => markInvoiceAsFullyDeleted(here, invoiceId);
  return { documentId, cancellation: withdrawalOf(here, documentId, patientId, record) };
}

/**
 * The send is stored under the kind "memoire" and the invoice's id, so each invoice has its own
 * record. An unknown invoice is refused before a record is looked up.
 */
function sendableMemoire(here: Here, invoiceId: number): Sendable<Payload, StoredAnswer> {
  const { db, doctor } = here;
  const row = getInvoiceForDocument(db, invoiceId) ?? refuse('invoice_not_found', { invoiceId });
  const store = storedSend<Payload, StoredAnswer>(here, 'memoire', String(invoiceId), row.patient_id);
  const number = row.invoice_custom_number || invoiceId;
  return {
    ...store,
    // Has to come after `...store`, which would otherwise put the plain `write` back. Only a
    // completed send loses its originals; in any other state they stay in the record, since
    // `beforeComplete` may still need them.
    write: (send) =>
      store.write(send?.state === 'complete' ? { ...send, answer: withoutOriginals(send.answer) } : send),
    check({ data }) {
      // Reads the invoice again, because `row` dates from when this object was built. Data that
      // differs from the payload means that the acts were edited in between, and the CNS would get
      // other acts than the invoice shows.
      const now = getInvoiceForDocument(db, invoiceId);
      if (!now || now.invoice_is_pid || now.invoice_deleted_at) refuse('cns_memoire_not_sendable');
      if (now.invoice_data !== data) refuse('invoice_changed');
      refuseClaimed(db, invoiceId);
      // The next statement would claim it as well.
      const isOwedByCns = db.value`
        SELECT 1 FROM other_payers WHERE id = ${now.invoice_other_payer_id} AND is_cns = 1`;
      if (isOwedByCns) refuse('cns_memoire_not_sendable');
      // The CNS would pay the doctor and refund the patient for the same acts.
      const isBeingConverted = db.value`
        SELECT 1 FROM cns_sends
        WHERE kind = 'payment' AND state <> 'complete' AND payload ->> '$.convertInvoiceId' = ${invoiceId}`;
      // A payment send stands in the way until its state is "complete".
      if (isBeingConverted) refuse('direct_payment_open');
      // Older versions stored refusals too.
      if (asObject(parseJson(invoiceEconnectorResponse(db, invoiceId))).statut === true)
        refuse('cns_sent_already');
    },
    // The memoire is deposited even if its originals can't be stored.
    beforeComplete: ({ answer, payload: { documentId } }) =>
      keepOriginals(here, answer, {
        kind: 'memoire',
        patientId: row.patient_id,
        documentId,
        name: `mh-${number}-${documentId}`,
        title: `Mémoire d'honoraires n° ${number} (PDF CNS)`,
      }).then(
        () => {},
        (error) => reportError(error, 'econnector-keep-mh-originals-error', doctor),
      ),
    // Stores `statut: true` with the invoice, which makes `check` refuse a second deposit with
    // "cns_sent_already".
    complete: ({ answer, payload, sentAt }) =>
      setInvoiceEconnectorResponse(here, invoiceId, responseOf(answer, payload), sentAt),
  };
}

/** The history reads the identifier and the status at the top, wherever the transport had them. */
const responseOf = (answer: StoredAnswer | null, { documentId, paymentAtSend }: Payload) => ({
  ...withoutOriginals(answer),
  identifiantExterneDocument: documentId,
  statut: true,
  paymentAtSend,
});

/**
 * Copies both payments as they stand at the deposit, so later changes to the invoice don't alter
 * what is kept in the payload.
 */
const paymentOf = ({ invoice }: Memoire) => ({
  paidAt: invoice.paid_by_patient_at,
  patientAmount: invoice.patient_amount,
  secondPaidAt: invoice.paid_by_patient_at_2,
  secondPatientAmount: invoice.patient_amount_2,
});

/**
 * The identifier goes into the page before it is rendered, so the PDF and the XML around it name
 * the same document. The cause of a failure goes to the error report, and the caller gets only the
 * refusal.
 */
async function memoirePdf({ db, doctor }: DoctorData, id: number, externalDocumentId: string) {
  try {
    const { html } = await printedInvoice(db, id, { externalDocumentId });
    return await desktop().hidden.pdf(html);
  } catch (error) {
    reportError(error, 'econnector-send-mh-error', doctor);
    return refuse('cns_memoire_pdf');
  }
}
