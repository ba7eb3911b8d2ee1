/*
 * Reads the stored payment settings of a doctor's or a practice's queue and turns a set of acts
 * into the invoice that they ask for. `startQueueInvoice` takes one of four ways: the entry of
 * acts, a stored prefacture, a classic invoice or a direct payment. The windows open through one
 * invoice flow, whose `paymentModal` is returned with the settings.
 */
import { useTranslation } from 'react-i18next';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import type { CnsCodeTable } from '#shared/billing/codes/cns-codes.ts';
import type { InvoiceStepState, PidVariant } from '#shared/billing/invoices/invoice-steps.ts';
import { awaitsDistance } from '#shared/billing/travel.ts';
import { useInvoiceFlow } from '../../billing/entry/invoice-window.tsx';
import { classicInvoice } from '../../billing/entry/payment/classic-invoice.ts';
import { directPayment } from '../../billing/entry/payment/direct-payment.ts';
import { useHasDirectPayment } from '../../billing/entry/payment/has-direct-payment.ts';
import { keepPaymentKeys } from '../../billing/entry/payment/payment-keys.ts';
import { useStorePreview } from '../../billing/entry/payment/store-preview.ts';
import { notifyError } from '../../data/notifications.ts';
import { useAnswer } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import type { Patient } from '../../patients/current-patient.ts';

/** The fast invoice types that are direct payments, with their transports. */
export const pidTypes = {
  PIDv2: 'soap-v2',
  PIDv3Docker: 'saas',
  PIDv3Econnector: 'econnector',
  PID: 'soap-v1',
} as const satisfies Record<string, PidVariant>;

/**
 * The settings list the types in this order, after those that aren't available have been filtered
 * out.
 */
const fastInvoiceTypes = ['Classicv2', 'Classic', 'Prefacture', ...Object.keys(pidTypes)];

export type QueueBilling = ReturnType<typeof useQueueBilling>;

/** The queue's payment settings, and the start of an invoice according to them. Render `paymentModal`. */
export function useQueueBilling(person: CalendarPerson, isPractice: boolean) {
  const { t } = useTranslation();
  const mode = isPractice ? 'Practice' : 'Doctor';
  // The mode is part of the key, so a practice reads 'calendarPracticeQueueViewFastInvoiceType'
  // and a doctor has a separate value.
  const typeKey = `calendar${mode}QueueViewFastInvoiceType` as const;
  const storedType = useAnswer('get-queue-fast-invoice-type', { key: typeKey });
  const buttons = useAnswer('get-queue-payment-buttons', {
    key: `calendar${mode}QueueViewPaymentButtonsType`,
  });
  const prefacture = useStorePreview({
    done: t('calendar.queue.prefactureMade', 'La préfacture est prête pour l’accueil.'),
  });
  const { openInvoice, paymentModal } = useInvoiceFlow();
  // A prefacture is what the doctor hands to the front desk, so the desk doesn't make any.
  const hasDirectPayment = useHasDirectPayment();
  // A practice without direct payment is left with 'Classicv2' and 'Classic'. A doctor who has it
  // gets all seven.
  const types = fastInvoiceTypes.filter(
    (each) => (!isPractice || each !== 'Prefacture') && (hasDirectPayment || !(each in pidTypes)),
  );
  // A stored type counts only while it is still on offer. If 'PIDv2' is stored but direct payment
  // is no longer available, the type becomes 'Classicv2'.
  const type =
    types.find((each) => each === storedType.data?.value) ?? (hasDirectPayment ? 'PIDv2' : 'Classicv2');

  /** Without acts, or with acts that need typing, the invoice opens at their entry. */
  function startQueueInvoice(
    patient: Patient,
    lines: CnsCodeLine[],
    codes: CnsCodeTable,
    visit: Pick<InvoiceStepState, 'latestInvoiceId' | 'visitDay'>,
  ) {
    const calendarReturn = {
      mode: isPractice ? 'practice' : 'doctor',
      selectedPersonId: String(person.id),
    } as const;
    // `visit` is spread after `state`, so its invoice id and day win over fields of the same name.
    // The doctor's code is passed only from a practice's window.
    const open = (flow: 'invoice' | 'classic' | 'pid', state: InvoiceStepState) =>
      openInvoice({
        flow,
        state: { ...state, ...visit, calendarReturn },
        doctor: isPractice ? person.doctorCode : undefined,
      });
    const acts = { patientId: patient.id, codesCNS: lines };
    // Checked before the type, so it holds for prefactures and direct payments too. One line with
    // a missing or zero `tarif`, or one that still awaits its distance, sends all the lines to the
    // entry.
    if (!lines.length || lines.some((line) => !line.tarif || awaitsDistance(line)))
      return open('invoice', acts);
    if (type === 'Prefacture') return prefacture.store(patient.id, lines);
    // The default matters for the last line of the function: a refused direct payment goes on in
    // the v2 format, while a chosen type passes its own format.
    const openClassic = (v2 = true) =>
      keepPaymentKeys(async () => {
        await open('classic', { ...classicInvoice(patient, lines), v2 });
        return true;
      });
    if (!(type in pidTypes)) return openClassic(type === 'Classicv2');
    // The result is either the state of the payment window or a string that says why this payment
    // can't be made.
    const state = directPayment(patient, lines, codes, pidTypes[type as keyof typeof pidTypes]);
    if (typeof state !== 'string') return open('pid', state);
    // The patient is at the desk: say why not, and go on to an invoice that he can pay.
    notifyError(new ExplainedError(state));
    return openClassic();
  }

  // While the answers are pending, `type` and `buttonsType` already hold their defaults, so
  // callers must wait for `isReady` before they act on them.
  return {
    ...{ isPractice, typeKey, type, types, startQueueInvoice, paymentModal },
    buttonsType: buttons.data?.value ?? (isPractice ? 'prefactures' : 'topCnsCodes'),
    isReady: !storedType.isPending && !buttons.isPending,
    isSaving: prefacture.isPending,
  };
}
