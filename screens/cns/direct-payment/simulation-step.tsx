/*
 * Takes a direct payment from the acts to the moment the payment starts. An earlier payment or
 * invoice of the patient comes first and fills the step until it is dealt with. Then the
 * simulation starts by itself, through the gate, and its answer decides what stands beside the
 * lines: a way to simulate again if an anomaly blocks, the payment choices if none does. A choice
 * builds the invoice from that same answer, starts the payment and gives its key to the host,
 * which moves on to the other step.
 */
import { Alert, Button, Stack, Text } from '@mantine/core';
import { use, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import { anomaliesOf, isBlocking, type PidSimulation } from '#shared/billing/direct-payment.ts';
import { writeDirectPaymentData } from '#shared/billing/invoices/invoice-data.ts';
import {
  type InvoiceStepState,
  noMedicalDetails,
  pidVariantOf,
} from '#shared/billing/invoices/invoice-steps.ts';
import { sourcesOf } from '#shared/billing/line-sources.ts';
import { directPaymentShares, type PaymentChoice } from '#shared/billing/payments.ts';
import { localDay } from '#shared/dates.ts';
import { lastPidVariant } from '../../billing/entry/payment/direct-payment.ts';
import type { DirectPaymentHost } from '../../billing/entry/payment/direct-payment-point.ts';
import { useAction, useAnswer, WindowDoctor } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import classes from './direct-payment.module.css';
import { EarlierPayment, useEarlierInvoice, useEarlierPayment } from './earlier-payment.tsx';
import { useGate } from './gate.ts';
import { SimulationFailure, Waiting } from './notices.tsx';
import { PatientPart } from './patient-part.tsx';
import { startPayment } from './payment-run.ts';
import { SimulationLines } from './simulation-lines.tsx';
import { InvoiceStepFooter } from './step-footer.tsx';

/** Asks what the CNS pays, lets the user contest a refusal, and takes the patient's part. */
export function PidSimulationStep(host: DirectPaymentHost) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  // The acts are prepared once, on mounting, so the simulation, the table and the invoice all work
  // with the same dates and codes. A later host.state is only taken up by a new mount, which the
  // page brings about by using the location's key.
  const [state, setState] = useState(() => prepared(host.state));
  const { patientId = 0, codesCNS = [], codesNotCNS = [], convertInvoiceId } = state;
  const acts = [...codesCNS, ...codesNotCNS];
  const variant = pidVariantOf(state);
  const alert = useAnswer('get-alert-message', {}).data;
  const earlierPayment = useEarlierPayment(patientId);
  const earlierInvoice = useEarlierInvoice(patientId);
  // An earlier payment takes precedence. The earlier invoice counts only if there is no such
  // payment and no invoice is being converted.
  const earlier = earlierPayment.kind === 'none' && !convertInvoiceId ? earlierInvoice : earlierPayment;
  const simulation = useAction('simulate-direct-payment', {
    // Remembered only after a simulation has succeeded, so a variant that fails doesn't become the
    // doctor's last one.
    onSuccess: () => lastPidVariant.set(doctor, variant),
    onError: () => {},
  });
  const gate = useGate(variant);
  // Shared by the automatic start, the button for simulating again and the retry after a failure,
  // so that each of them goes through the gate.
  const simulate = () =>
    gate.pass(() =>
      simulation.mutate({
        ...{ variant, patientId, codesCNS, codesNotCNS, convertInvoiceId },
        codeJustificationMedical: state.medicalDetails?.justification,
      }),
    );
  // The effect has no dependency list and runs after each render, because earlier may turn to
  // "none" at any later one. The ref keeps it to one automatic simulation, also when React's
  // strict mode runs effects twice.
  const isStarted = useRef(false);
  useEffect(() => {
    if (isStarted.current || earlier.kind !== 'none') return;
    isStarted.current = true;
    void simulate();
  });

  const again = useRef<HTMLButtonElement>(null);
  // A ref changes at once, whereas state would change only with the next render: a second click in
  // between would get a second requestKey and so make a second payment. It isn't set back, as go
  // leaves this step.
  const isPaying = useRef(false);
  const pay = (answer: PidSimulation, { method, bankAccountId }: PaymentChoice) => {
    if (isPaying.current) return;
    isPaying.current = true;
    // Identifies the payment from here on: it is stored with the invoice, goes into the history
    // and is what the payment is looked up by.
    const requestKey = crypto.randomUUID();
    const invoice = {
      patient_id: patientId,
      data: writeDirectPaymentData(acts, answer),
      ...directPaymentShares(answer.total),
      ...{ paymentMethod: method, bankAccountId, requestKey, v2: state.v2 },
      details: JSON.stringify({ ...noMedicalDetails, ...state.medicalDetails }),
    };
    // Ties the payment to the simulation whose amounts are on the screen.
    const validation = { idReponseSimulation: answer.total.identifiantReponseSimulation };
    // Must come before go: usePidWriteFlow looks for the latest payment on its first render only,
    // and takes a key that it doesn't find for a lost call.
    startPayment(
      {
        mode: 'validate',
        variant,
        validation,
        invoice,
        sources: sourcesOf(acts),
        convertInvoiceId,
        latestInvoiceId: state.latestInvoiceId,
      },
      acts,
      doctor,
    );
    host.go(host.state, requestKey);
  };

  // This early return has to stay below all the hooks, since React needs them in the same order on
  // each render.
  if (earlier.kind !== 'none') {
    // Raises the latest known invoice and never lowers it: with 12 known, 9 leaves 12 and 15 gives
    // 15. If the state has no latestInvoiceId, none is added.
    const know = (invoiceId: number) => {
      const { latestInvoiceId } = state;
      if (latestInvoiceId !== undefined)
        setState({ ...state, latestInvoiceId: Math.max(latestInvoiceId, invoiceId) });
    };
    return <EarlierPayment earlier={earlier} {...host} onAnother={know} />;
  }
  const { data } = simulation;
  // A shut gate counts as an error only while no simulation has been sent. After that the
  // simulation's own answer or error is what matters.
  const isGateShut = gate.isShut && simulation.isIdle;
  const error = isGateShut
    ? new ExplainedError(
        t(
          'invoicePIDStep2.dockerNotRunning',
          'L’eConnector n’est pas prêt. Démarrez-le, ou essayez une autre voie.',
        ),
      )
    : simulation.error;
  // One blocking anomaly is enough, be it in the total or on a single line, to withhold the
  // payment choices for the whole memoire.
  const isRefused = !!data && anomaliesOf(data).some(isBlocking);
  return (
    <div className={classes.step} data-fills-page>
      {alert && (
        <Alert color="red" fw={600}>
          {alert}
        </Alert>
      )}
      {data ? (
        <div className={classes.columns}>
          <SimulationLines
            simulation={data}
            acts={acts}
            variant={variant}
            onContested={() => again.current?.focus()}
          />
          {isRefused ? (
            <Stack align="center" className={classes.side}>
              <Text size="lg" fw={600} role="alert">
                {t('invoicePIDStep2.refused', 'La CNS ne paie pas ce mémoire tel quel.')}
              </Text>
              <Text c="dimmed">
                {t(
                  'invoicePIDStep2.refusedNext',
                  'Rien n’a été payé. Contestez le refus, modifiez les actes ou faites une facture classique.',
                )}
              </Text>
              <Button ref={again} variant="default" onClick={simulate}>
                {t('invoicePIDStep2.simulateAgain', 'Simuler à nouveau')}
              </Button>
            </Stack>
          ) : (
            <PatientPart total={data.total} onPay={(choice) => gate.pass(() => pay(data, choice))} />
          )}
        </div>
      ) : (
        <div className={classes.notice}>
          {error ? (
            <SimulationFailure error={error} retry={simulate} />
          ) : (
            <Waiting>{t('invoicePIDStep2.loader', 'La CNS calcule sa part…')}</Waiting>
          )}
        </div>
      )}
      {gate.dialogs}
      <InvoiceStepFooter {...host} offersTransports={isRefused || !!error} />
    </div>
  );
}

/** Every act gets a date, and a personal convenience goes by its first three characters. */
function prepared(state: InvoiceStepState): InvoiceStepState {
  // An empty date is replaced by today just like a missing one, hence || and not ??. The line is
  // copied, so the state in the history isn't touched.
  const dated = (line: CnsCodeLine) => ({ ...line, dateOfService: line.dateOfService || localDay() });
  // The pattern takes CP and one digit from 1 to 8 at the start: "CP3XY" becomes "CP3", while
  // "CP9" doesn't match and stays whole. Only the CNS acts are shortened, and a list that is
  // missing stays missing.
  return {
    ...state,
    codesCNS: state.codesCNS?.map((line) => ({
      ...dated(line),
      code: /^CP[1-8]/.exec(line.code)?.[0] ?? line.code,
    })),
    codesNotCNS: state.codesNotCNS?.map(dated),
  };
}
