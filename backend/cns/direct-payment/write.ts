import type { CnsAnomaly, PidPaymentResult } from '#shared/billing/direct-payment.ts';
import { readInvoiceData } from '#shared/billing/invoices/invoice-data.ts';
import { nameOf } from '#shared/billing/line-sources.ts';
import { directPaymentShares } from '#shared/billing/payments.ts';
import type { CnsFailure } from '#shared/cns/failure.ts';
import { type Addressee, fullName } from '#shared/documents/people.ts';
import { type Cents, cents } from '#shared/money.ts';
import {
  addPIDInvoice,
  checkConvertible,
  convertInvoiceToPID,
  findInvoiceWriteRequest,
  givenSources,
  knownPatient,
  refuseBilledVisit,
  refuseGoneSources,
  settleSources,
} from '../../billing/billing.ts';
import { logActivity } from '../../core/calls/activity-log.ts';
import { reportError } from '../../core/calls/reports.ts';
import type { Hooks } from '../../core/data/hooks.ts';
import { heldDoctors } from '../../core/data/installation.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import type { Call } from '../../core/operation.ts';
import { Refusal, refuse, refuses } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { isSendRunning, type Send, type Sendable, sendOnce, settleSend } from '../exchange/send-once.ts';
import { listOpenSends, storedSend } from '../exchange/stored-sends.ts';
import { reportFailure } from '../transports.ts';
import type { PidWriteCommand } from './inputs.ts';
import { matriculeOf, recordAnomalies, refuseOtherPatient } from './simulate.ts';
import { checkNotValidated, judgePayment, sendValidation } from './validate.ts';

type Here = Pick<Call, 'db' | 'doctor' | 'user'>;

/** Where a direct payment stands. */
export type PidWriteResult =
  | { kind: 'validating' }
  /** `paidByCns` only if it isn't what the simulation announced. */
  | { kind: 'saved'; invoiceId: number; paidByCns?: Cents }
  /** The CNS refused the payment. */
  | { kind: 'anomalies'; anomalies: CnsAnomaly[] }
  /** Nothing was paid. */
  | { kind: 'validation-error'; failure: CnsFailure | null }
  /** The CNS may have paid. The user settles it. */
  | { kind: 'unknown'; failure: CnsFailure | null }
  /** The CNS has paid, and the invoice remains to be written. */
  | { kind: 'write-error' };

/** Validates a simulation with the CNS at most once per request key, and writes its invoice. */
export async function writeDirectPayment(here: Here, given: PidWriteCommand): Promise<PidWriteResult> {
  const { variant, validation, invoice } = given;
  const { requestKey, patient_id: patientId } = invoice;
  const known = findInvoiceWriteRequest(here.db, requestKey);
  if (known && known.patientId !== patientId) refuse('request_key_taken', { invoiceId: known.invoiceId });
  const payment = paymentOf(here, requestKey, patientId);
  if (known || (given.mode === 'retry-write' && !payment.read())) return getDirectPayment(here, requestKey);
  const { lines = [], totalResult } = readInvoiceData(invoice.data) ?? {};
  if (totalResult?.identifiantReponseSimulation !== validation.idReponseSimulation) {
    refuse('invalid_input', { field: 'invoice.data', message: 'Not the simulation that is validated' });
  }
  const command = { ...given, invoice: { ...invoice, ...directPaymentShares(totalResult) } };

  const sent = await sendOnce(here, payment, {
    requestId: requestKey,
    payload: command,
    async send(_, reservation) {
      const answer = await sendValidation(here, variant, validation, reservation);
      const { anomalies } = answer;
      if (judgePayment(answer) === 'refused') {
        recordAnomalies(here, 'web-val-anomalies', patientId, {
          codesCNS: lines,
          codesNotCNS: [],
          totalResult,
          anomalies,
        });
      }
      return answer;
    },
    judge: judgePayment,
  });
  switch (sent.outcome) {
    case 'complete':
      return getDirectPayment(here, requestKey);
    case 'refused':
      return { kind: 'anomalies', anomalies: sent.answer.anomalies };
    case 'accepted':
      console.error('[cns] a paid invoice could not be written:', sent.error);
      reportError(
        sent.error,
        command.convertInvoiceId ? 'convert-invoice-to-pid' : 'add-facture-pid',
        here.doctor,
      );
      return { kind: 'write-error' };
    default:
      if (sent.failure) reportFailure(here.doctor, 'cns-validate-error', sent.failure);
      return { kind: sent.outcome === 'failed' ? 'validation-error' : 'unknown', failure: sent.failure };
  }
}

/** What became of a request, for a window that lost its answer. */
export function getDirectPayment(owner: DoctorData, requestKey: string): PidWriteResult {
  const written = findInvoiceWriteRequest(owner.db, requestKey);
  const store = storedSend<PidWriteCommand, PidPaymentResult>(owner, 'payment', requestKey, 0);
  if (written) return { kind: 'saved', invoiceId: written.invoiceId, ...unexpectedPayment(store.read()) };
  if (isSendRunning(owner, store.key)) return { kind: 'validating' };
  const state = store.read()?.state;
  if (state === 'accepted') return { kind: 'write-error' };
  return { kind: state ? 'unknown' : 'validation-error', failure: null };
}

/** Acts beyond the tariff raise the patient's part only, so the CNS's part is the one that both answers share. */
function unexpectedPayment(send: Send<PidWriteCommand, PidPaymentResult> | null): { paidByCns?: Cents } {
  const answered = send?.answer?.montantPartStatutaire;
  const paidByCns = answered ? cents(answered) : send?.payload.invoice.cnsAmount;
  return paidByCns === send?.payload.invoice.cnsAmount ? {} : { paidByCns };
}

/** The payments that have no invoice and may have been made. */
export function listOpenDirectPayments(owner: DoctorData) {
  return listOpenSends<PidWriteCommand, PidPaymentResult>(owner, 'payment').map((send) => ({
    requestKey: send.subject,
    isAccepted: send.state === 'accepted',
    sentAt: send.sentAt,
    patientId: send.patientId,
    patient: fullName(
      owner.db.get<Addressee>`SELECT surname, maiden_name, name FROM patients WHERE id = ${send.patientId}` ??
        {},
    ),
    simulationId: send.payload.validation.idReponseSimulation,
    cnsAmount: send.payload.invoice.cnsAmount,
  }));
}

/** Writes the invoice if the CNS has paid, or frees the acts for another try if it hasn't. */
export async function settleDirectPayment(
  here: Here,
  requestKey: string,
  received: boolean,
): Promise<PidWriteResult> {
  await settleSend(here, paymentOf(here, requestKey, 0), received);
  logActivity(here, 'invoices', 'settleDirectPayment', { requestKey, received });
  return getDirectPayment(here, requestKey);
}

/** At start: writes the invoices of payments that the CNS accepted just before a crash. */
export async function resumeDirectPayments(): Promise<void> {
  for (const doctor of heldDoctors()) {
    try {
      const here = { doctor, db: databaseOf(doctor), user: null };
      for (const { requestKey, isAccepted } of listOpenDirectPayments(here)) {
        if (isAccepted) await settleDirectPayment(here, requestKey, true);
      }
    } catch (error) {
      // What remains is shown among the open payments.
      if (!(error instanceof Refusal))
        console.error(`[cns] payments of ${doctor} could not be resumed:`, error);
    }
  }
}

function paymentOf(
  here: Here,
  requestKey: string,
  patientId: number,
): Sendable<PidWriteCommand, PidPaymentResult> {
  const { db } = here;
  return {
    ...storedSend(here, 'payment', requestKey, patientId),
    check: (command) => checkPayable(here, command),
    complete({ payload: { invoice, convertInvoiceId, ...named }, sentAt: paidAt }) {
      // The patient's card may have been merged into another since.
      const patient_id = db.value<number>`
        SELECT patient_id FROM cns_sends WHERE kind = 'payment' AND subject = ${requestKey}`!;
      // Also if the invoice to convert was paid or deleted meanwhile: the CNS's money needs one.
      const invoiceId =
        convertInvoiceId && !refuses(() => checkConvertible(db, convertInvoiceId, patient_id))
          ? convertInvoiceToPID(here, convertInvoiceId, { ...invoice, patient_id, paidAt })
          : addPIDInvoice(here, { ...invoice, patient_id, paidAt });
      settleSources(here, patient_id, givenSources(db, named), invoiceId);
    },
  };
}

/** A new request key must not get round an open outcome, or pay the same thing again. */
function checkPayable(here: Here, command: PidWriteCommand): void {
  const { db } = here;
  const { invoice, validation, convertInvoiceId } = command;
  const patientId = knownPatient(db, invoice.patient_id);
  if (convertInvoiceId) checkConvertible(db, convertInvoiceId, patientId);
  refuseBilledVisit(db, patientId, command.latestInvoiceId);
  checkNotValidated(db, validation);
  refuseDuringPayment(db, { patientId });
  refuseGoneSources(db, patientId, givenSources(db, command));
  refuseOtherPatient(here, matriculeOf(db, patientId), readInvoiceData(invoice.data)?.totalResult);
}

/**
 * Vetoes an invoice while the CNS may be paying the same acts. For another visit it may be written, but not from what
 * the open payment was made from.
 */
export function refuseDuringPayment(
  db: Database,
  { patientId, sources = [], isAnotherVisit }: Partial<Hooks['invoice-adding']>,
): void {
  const open = db.all<{ payload: string }>`
    SELECT payload FROM cns_sends WHERE patient_id = ${patientId} AND kind = 'payment' AND state <> 'complete'`;
  const taken = open.flatMap(({ payload }) => givenSources(db, JSON.parse(payload)).map(nameOf));
  const isTaken = sources.some((source) => taken.includes(nameOf(source)));
  if (open.length && (isTaken || !isAnotherVisit)) refuse('direct_payment_open');
}

/** Vetoes the deletion of a card that may need an invoice for the CNS's money. A merged card's payments have moved. */
export function refuseDeletionDuringPayment(db: Database, { patientId }: Hooks['patient-changed']): void {
  const isOpen = db.value`
    SELECT 1 FROM cns_sends WHERE patient_id = ${patientId} AND kind = 'payment' AND state <> 'complete'
      AND patient_id NOT IN (SELECT id FROM patients)`;
  if (isOpen) refuse('direct_payment_open');
}

/** Vetoes a change to an invoice that the CNS may be paying directly. Otherwise that payment would need a second one. */
export function refuseDuringConversion(db: Database, { invoiceIds, by }: Hooks['invoices-changing']): void {
  if (by === 'conversion') return;
  const isOpen = db.value`
    SELECT 1 FROM cns_sends
    WHERE kind = 'payment' AND state <> 'complete' AND payload ->> '$.convertInvoiceId' IN ${sql.list(invoiceIds)}`;
  if (isOpen) refuse('direct_payment_open');
}
