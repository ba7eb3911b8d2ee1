/*
 * Leads from choosing a patient, through choosing what to bill, to paying a classic invoice. No
 * step counter exists: the step follows from which of patient, invoiced lines and patient card are
 * there. A caller that passes a patient or lines skips the steps before. The choice of services is
 * held here rather than in the entry step, so it survives going to the payment and back.
 */
import { use, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import { fetchVisit } from '../../billing/entry/billed-visit.tsx';
import { ChoosePatient, EntryPatient } from '../../billing/entry/entry-patient.tsx';
import { classicInvoice } from '../../billing/entry/payment/classic-invoice.ts';
import { PaymentStep } from '../../billing/entry/payment/payment-step.tsx';
import { StepTitle } from '../../billing/entry/step-title.tsx';
import { WindowDoctor } from '../../data/operations.ts';
import { usePatient } from '../../patients/current-patient.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { useToday } from '../../ui/today.ts';
import { type InvoiceOptions, openHealthNetModal } from '../modals.ts';
import { type Billed, WhatToBill } from './what-to-bill.tsx';

interface Props extends InvoiceOptions {
  patientId?: number;
  onClose(): void;
}

/** Bills a course's sessions to the CNS on a fee note, and anything else to the patient on a classic invoice. */
export function InvoiceDialog({ patientId: given, lines, onClose, ...options }: Props) {
  const { t } = useTranslation();
  const [patientId, setPatientId] = useState(given);
  const card = usePatient(patientId ?? null);
  const patient = card.data;
  const today = useToday();
  // Read from the options once, at the first render. Later changes come through onChange of the
  // entry step.
  const [billed, setBilled] = useState<Billed>({
    courseId: options.ordonnanceId,
    day: options.day ?? today,
    services: {},
  });
  const doctor = use(WindowDoctor);
  const [latestInvoiceId, setLatestInvoiceId] = useState(options.latestInvoiceId);
  // Looks up the latest invoice if the caller gave none and a patient is known. A failed lookup is
  // swallowed, so the id stays undefined and the dialog goes on without it.
  useEffect(() => {
    if (patientId && latestInvoiceId === undefined)
      fetchVisit(patientId, doctor).then(
        (visit) => setLatestInvoiceId(visit.latestInvoiceId),
        () => {},
      );
  }, [patientId, latestInvoiceId, doctor]);
  /** What is being paid. */
  const [invoiced, setInvoiced] = useState<readonly CnsCodeLine[] | undefined>(lines);
  // Set by the payment step. While it is true the dialog has no onClose, so it can't be left in
  // the middle.
  const [isLocked, setLocked] = useState(false);
  // Falsy until both the card and the lines are there. With lines but no card yet, the dialog
  // shows the card's loading or error state instead of a payment. The latest invoice id is merged
  // in at each render, so one that arrives late still reaches the payment step.
  const state = patient && invoiced && { ...classicInvoice(patient, invoiced), latestInvoiceId };
  return (
    <Dialog
      size="wide"
      title={
        <StepTitle
          step={state ? 'payment' : 'entry'}
          state={state ?? {}}
          isLocked={isLocked}
          onBack={!lines && !!invoiced && (() => setInvoiced(undefined))}
        />
      }
      isChanged={Object.keys(billed.services).length > 0}
      onClose={isLocked ? undefined : onClose}
    >
      {!patientId && <ChoosePatient onChoose={setPatientId} />}
      {patientId && !invoiced && (
        <>
          <EntryPatient
            patientId={patientId}
            noAddress={t('healthNet.invoices.noAddress', 'Adresse incomplète')}
          />
          <WhatToBill
            {...{ patientId, options, billed, onClose }}
            onChange={setBilled}
            onInvoice={setInvoiced}
          />
        </>
      )}
      {invoiced && !state && <Answered by={card}>{() => null}</Answered>}
      {state && (
        <PaymentStep
          state={state}
          setLocked={setLocked}
          onWritten={(invoiceId) => {
            // Hands over to the sheet of the invoice just written, from which it can be printed or
            // mailed.
            onClose();
            openHealthNetModal('facture', { invoiceId });
          }}
        />
      )}
    </Dialog>
  );
}
