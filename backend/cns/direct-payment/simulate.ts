/*
 * Runs simulations and contestations with the CNS and judges what a simulation answers. `simulate`
 * and `contest` are bare exchanges that go through `ask`, which turns a failed exchange into a
 * refusal. `simulateInvoice` adds the checks around one: the patient and the invoice before
 * sending, then the person and the acts in the answer, then the merging and the history. The
 * payment code reuses the patient check and the recording of anomalies.
 */
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import {
  anomaliesOf,
  type CnsAnomaly,
  isBlocking,
  mergeSimulation,
  type PidSimulation,
  type PidTotalResult,
} from '#shared/billing/direct-payment.ts';
import type { PidVariant } from '#shared/billing/invoices/invoice-steps.ts';
import { directPaymentShares } from '#shared/billing/payments.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import type { Xml } from '#shared/xml/write.ts';
import { checkConvertible, insertPidHistory } from '../../billing/billing.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { refuse } from '../../core/refusal.ts';
import { lastNumber } from '../../db/numbers.ts';
import { sendFullReport } from '../../error-reports/error-reports.ts';
import { getNetworkTime } from '../../network/network-time.ts';
import { type AnswerOf, exchange } from '../exchange/exchange.ts';
import { classifyCnsFailure, ExchangeError } from '../exchange/failure.ts';
import { reportFailure, transportOf } from '../transports.ts';
import { contestationDocument, simulationDocument } from './documents.ts';
import type { Contestation, SimulationRequest } from './inputs.ts';

export interface InvoiceToSimulate {
  variant: PidVariant;
  patientId: number;
  codesCNS: CnsCodeLine[];
  /**
   * These acts are never sent to the CNS. They join the result only when its answer is merged.
   */
  codesNotCNS: CnsCodeLine[];
  codeJustificationMedical?: string;
  convertInvoiceId?: number;
}

/** Asks what the CNS pays of an invoice, and adds what the patient pays beyond. Anomalies go to the history. */
export async function simulateInvoice(owner: DoctorData, invoice: InvoiceToSimulate): Promise<PidSimulation> {
  const { db } = owner;
  const { variant, patientId, codesCNS, codesNotCNS, codeJustificationMedical, convertInvoiceId } = invoice;
  const matricule = matriculeOf(db, patientId);
  // Done before the exchange, so that the CNS isn't asked about an invoice that can't be
  // converted.
  if (convertInvoiceId) checkConvertible(db, convertInvoiceId, patientId);
  // A conversion keeps its invoice's number. Otherwise the next one is announced: after 41, "42"
  // is sent.
  const invoiceId = String(convertInvoiceId ?? lastNumber(db, 'invoices') + 1);
  const answer = await simulate(owner, variant, { matricule, codesCNS, codeJustificationMedical, invoiceId });

  // Must come before anything is recorded, or another person's answer would enter this patient's
  // history.
  refuseOtherPatient(owner, matricule, answer.total);
  // Acts are matched by the `uuid` that each line was sent with. A blocking anomaly on the total
  // excuses missing acts, since such an answer is shown for its anomaly.
  const answered = new Set(answer.lines.map(({ identifiantPrestation }) => identifiantPrestation));
  // An act that the answer leaves out would vanish from the invoice.
  if (!answer.total.anomalies.some(isBlocking) && !codesCNS.every(({ uuid }) => answered.has(uuid))) {
    // The exchange itself succeeded, so the error is built by hand to be classified as an
    // unreadable answer of the CNS.
    const marks = { stage: 'cns', httpStatus: 200, unreadable: true } as const;
    return refuseFailed(owner, 'simulate', new ExchangeError('The answer leaves out an act', marks));
  }
  const simulation = mergeSimulation(answer, codesCNS, codesNotCNS);
  const { total, lines } = simulation;
  // Any anomaly on a line is recorded, but one on the total only if it blocks. Either way the
  // simulation is still returned, so the caller must look at its anomalies.
  if (total.anomalies.some(isBlocking) || lines.some((line) => line.anomalies.length)) {
    recordAnomalies(owner, 'web-sim-anomalies', patientId, {
      codesCNS,
      codesNotCNS,
      totalResult: total,
      anomalies: anomaliesOf(simulation),
    });
  }
  return simulation;
}

/**
 * The cast gives a string, which the strict comparison in `refuseOtherPatient` depends on.
 */
export const matriculeOf = (db: Database, patientId: number): string =>
  db.value<string>`SELECT CAST(matricule AS TEXT) FROM patients WHERE id = ${patientId}` ??
  refuse('patient_not_found');

/** Refuses a simulation that the CNS has made for somebody else. */
export function refuseOtherPatient(
  { doctor }: DoctorData,
  matricule: string,
  total: Pick<PidTotalResult, 'matricule'> | undefined,
): void {
  // Only digits are compared, so "1234 56" matches "123456". An answer without a matricule is let
  // through, as there is nothing to compare.
  const received = String(total?.matricule ?? '').replace(/\D/g, '');
  if (!received || received === matricule) return;
  // The report isn't awaited, so the refusal doesn't wait for it.
  void sendFullReport({ type: 'pid-matricule-mismatch' }, doctor);
  refuse('cns_matricule_mismatch', { m1: formatMatricule(matricule), m2: formatMatricule(received) });
}

export function recordAnomalies(
  owner: DoctorData,
  reportType: string,
  patientId: number,
  attempt: {
    codesCNS: CnsCodeLine[];
    codesNotCNS: CnsCodeLine[];
    totalResult: PidTotalResult;
    anomalies: CnsAnomaly[];
  },
): void {
  // The shares are computed from the CNS's total, so the history shows the amounts of this very
  // attempt.
  const { patientAmount, cnsAmount } = directPaymentShares(attempt.totalResult);
  insertPidHistory(owner, {
    patient_id: patientId,
    pid_id: attempt.totalResult.idMemoireHonoraire || '-',
    data: JSON.stringify(attempt),
    patient_amount: patientAmount,
    cns_amount: cnsAmount,
  });
  // Two anomalies give a text such as "T1 10, T2 20". The report gets only this text, while the
  // full attempt stays in the history.
  const code = attempt.anomalies.map(({ type, code }) => `${type} ${code}`).join(', ');
  void sendFullReport({ type: reportType, code }, owner.doctor);
}

export async function simulate(
  owner: DoctorData,
  variant: PidVariant,
  request: SimulationRequest,
): Promise<PidSimulation> {
  // One day is used for the document and for the returned total, so both agree even if midnight
  // passes during the exchange. The time is fetched only if the request has no date.
  const day = request.dateEtablissementMemoireHonoraires ?? (await getNetworkTime()).currentDate;
  const { total, lines } = await ask(
    owner,
    variant,
    'simulate',
    simulationDocument(variant, request, owner.doctor, day),
  );
  return { total: { ...total, dateEtablissementMemoireHonoraire: day }, lines };
}

export const contest = (owner: DoctorData, variant: PidVariant, contestation: Contestation) =>
  ask(owner, variant, 'contest', contestationDocument(variant, contestation));

/** Runs one exchange, and refuses with "cns_failed" if it fails. */
async function ask<Name extends 'simulate' | 'contest'>(
  owner: DoctorData,
  variant: PidVariant,
  name: Name,
  document: Xml,
): Promise<AnswerOf<Name>> {
  try {
    // The inner `await` matters: without it, a failed exchange would reject after the `try` had
    // been left, and the `catch` would miss it. The choice of transport is covered too.
    return await exchange(await transportOf(owner, variant), name, document);
  } catch (error) {
    // Other errors, refusals included, pass through unchanged.
    if (!(error instanceof ExchangeError)) throw error;
    return refuseFailed(owner, name, error);
  }
}

/**
 * It never returns normally, so callers can `return` it whatever their own result type. The name
 * becomes part of the report's type, as in "cns-simulate-error".
 */
async function refuseFailed({ doctor }: DoctorData, name: string, error: ExchangeError): Promise<never> {
  const pidFailure = await classifyCnsFailure(error);
  reportFailure(doctor, `cns-${name}-error`, pidFailure);
  return refuse('cns_failed', { pidFailure });
}
