/*
 * Binds each direct payment call to its route, its input and the function that does the work. The
 * first group serves the steps of an invoice: simulate, contest, write, then look up or settle
 * what stayed open. The second offers the bare exchanges to other programs, where the route fixes
 * the transport or the `saas` flag chooses it. Only log reporting has logic of its own here; the
 * rest reshapes input or answers.
 */
import { z } from 'zod';
import type { PidSimulation } from '#shared/billing/direct-payment.ts';
import type { PidVariant } from '#shared/billing/invoices/invoice-steps.ts';
import { actLines } from '../../billing/billing.ts';
import { filled, flag, rowId } from '../../core/calls/fields.ts';
import { operation, type Route } from '../../core/operation.ts';
import { sendSupportLog } from '../../error-reports/error-reports.ts';
import { EXCHANGE_SECONDS } from '../exchange/exchange.ts';
import { readLastSoapLog } from '../exchange/exchange-log.ts';
import * as inputs from './inputs.ts';
import { contest, simulate, simulateInvoice } from './simulate.ts';
import { validateOnce } from './validate.ts';
import {
  getDirectPayment,
  listOpenDirectPayments,
  settleDirectPayment,
  writeDirectPayment,
} from './write.ts';

/**
 * Shared by the operations that talk to the CNS, so that their time limit covers a whole exchange.
 * `as const` keeps "user" a literal type when this is spread.
 */
const withCns = { needs: 'user', seconds: EXCHANGE_SECONDS } as const;

const steps = {
  'simulate-direct-payment': operation('POST direct-payments/simulation', {
    ...withCns,
    input: {
      variant: inputs.variant,
      patientId: rowId,
      codesCNS: inputs.someActLines,
      codesNotCNS: actLines.default([]),
      codeJustificationMedical: z.string().optional(),
      convertInvoiceId: rowId.optional(),
    },
    // The whole input goes on, since `simulateInvoice` reads the variant and the patient from it.
    run: (invoice, call) => simulateInvoice(call, invoice),
  }),
  'contest-direct-payment': operation('POST direct-payments/contestation', {
    ...withCns,
    input: { ...inputs.contestation.shape, variant: inputs.variant },
    // The variant is split off because it chooses the document's form and isn't part of the
    // contestation.
    run: ({ variant, ...contestation }, call) => contest(call, variant, contestation),
  }),
  'write-direct-payment': operation('POST direct-payments', {
    ...withCns,
    input: inputs.writeCommand.shape,
    // Sending the same command again is expected: its `requestKey` identifies the payment, so a
    // repeat leads to the outcome of the first.
    run: (command, call) => writeDirectPayment(call, command),
  }),
  'get-direct-payment': operation('GET direct-payments/requests/:requestKey', {
    needs: 'user',
    reads: 'cns-sends',
    input: { requestKey: filled },
    // Reads the stored state without contacting the CNS, so a window can ask repeatedly while the
    // payment is "validating".
    run: ({ requestKey }, call) => getDirectPayment(call, requestKey),
  }),
  'get-open-direct-payments': operation('GET direct-payments/open', {
    needs: 'user',
    reads: ['cns-sends', 'patients'],
    run: (_, call) => listOpenDirectPayments(call),
  }),
  'settle-direct-payment': operation('PUT direct-payments/requests/:requestKey', {
    needs: 'user',
    input: { requestKey: filled, received: flag },
    // `received` is the user's own finding on whether the money came. True leads to the invoice,
    // false releases the acts.
    run: ({ requestKey, received }, call) => settleDirectPayment(call, requestKey, received),
  }),
  'report-last-pid-request-response': operation('POST report-last-pid-request-response', {
    needs: 'user',
    // Without a log nothing is sent and `sent` is false. Otherwise the log passes through
    // `withoutIdentity` before it leaves, and `sent` tells whether the sending worked.
    run: async (_, { doctor }) => {
      const log = await readLastSoapLog(doctor);
      return { sent: log !== null && (await sendSupportLog(withoutIdentity(log), doctor)) };
    },
  }),
};

/** A deposit's log holds the memoire itself, so only the direct payment's documents are kept. */
const withoutIdentity = (log: string) =>
  log
    .replace(/(<((?:\w+:)?Security)\b[^>]*>).*?(<\/\2>)/gs, '$1***$3')
    .replace(/(<(sync:RequestInfo) modelId="(?![^"]*-PID-)[^>]*>).*?(<\/\2>)/gs, '$1private data$3')
    .replace(
      /(<((?:\w+:)?(?:matricule|contestationTexteLibre|codeJustificationMedical))>).*?(<\/\2>)/gs,
      '$1private data$3',
    );

/* The single exchanges, by transport, for other programs. */

const saas = flag.nullish();
/**
 * A missing or null flag means the local "econnector".
 */
const connectorOf = (isDeployed: boolean | null | undefined): PidVariant =>
  isDeployed ? 'saas' : 'econnector';
/**
 * Other programs receive an array, the total first and the lines second, instead of an object.
 */
const asPair = ({ total, lines }: PidSimulation) => [total, lines] as const;

/**
 * If the route names a SOAP variant, that one wins and `saas` has no effect.
 */
const simulation = (route: Route, soap?: PidVariant) =>
  operation(route, {
    ...withCns,
    input: { ...inputs.simulationRequest.shape, saas },
    // Calls `simulate` directly, so there is no check of the patient, no merging with other acts
    // and no history entry as in `simulateInvoice`.
    run: async (request, call) => asPair(await simulate(call, soap ?? connectorOf(request.saas), request)),
  });
/**
 * The simulation's identifier serves as the request's key, so these routes share one stored
 * outcome per simulation.
 */
const validation = (route: Route, soap?: PidVariant) =>
  operation(route, {
    ...withCns,
    input: { ...inputs.validation.shape, saas },
    run: (request, call) => validateOnce(call, soap ?? connectorOf(request.saas), request),
  });
/**
 * The variant is required here, because the eConnector's contestation has other field names and is
 * defined separately below.
 */
const challenge = (route: Route, soap: PidVariant) =>
  operation(route, {
    ...withCns,
    input: inputs.contestation.shape,
    run: (request, call) => contest(call, soap, request),
  });

export const directPaymentOperations = {
  ...steps,
  'CNS-request': simulation('POST soap/CNS-request', 'soap-v1'),
  'CNS-request2': simulation('POST soap/CNS-request2', 'soap-v2'),
  'econnector-simulation': simulation('POST econnector/simulation'),
  'CNS-val': validation('POST soap/CNS-val', 'soap-v1'),
  'CNS-val2': validation('POST soap/CNS-val2', 'soap-v2'),
  'econnector-validation': validation('POST econnector/validation'),
  'CNS-challenge': challenge('POST soap/CNS-challenge', 'soap-v1'),
  'CNS-challenge2': challenge('POST soap/CNS-challenge2', 'soap-v2'),
  'econnector-contest-simulation': operation('POST econnector/contest-simulation', {
    ...withCns,
    input: {
      identifiantReponseSimulation: inputs.identifier,
      identifiantAnomalie: inputs.identifier,
      codeContestation: inputs.identifier,
      contestationTexteLibre: z.string().default(''),
      saas,
    },
    // Two fields are renamed to those of `Contestation`, and the other two come with the spread.
    // The old names travel along, but `contestationDocument` doesn't read them.
    run: async (request, call) => ({
      identifiantReponseContestation: await contest(call, connectorOf(request.saas), {
        ...request,
        idReponseSimulation: request.identifiantReponseSimulation,
        textContestation: request.contestationTexteLibre,
      }),
    }),
  }),
};
