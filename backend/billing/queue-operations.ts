import { rowId } from '../core/fields.ts';
import { operation } from '../core/operation.ts';
import { codesOperations } from './codes/codes-operations.ts';
import { listOpenEstimates } from './estimates/estimates.ts';
import { billingOperations } from './operations.ts';
import { billingSettings } from './settings.ts';

/** What the agenda's queue needs for paying, at the routes under which other programs ask the agenda for it. */
export const queueOperations = {
  /** The patient's dental estimates that haven't become an invoice yet. */
  'queue-patient-estimations': operation('GET calendar/patients/:patientId/estimations', {
    needs: 'user',
    reads: 'invoices',
    input: { patientId: rowId },
    run: ({ patientId }, { db }) => listOpenEstimates(db, patientId),
  }),
  'queue-patient-prefactures': {
    ...billingOperations['get-invoice-previews-by-patient'],
    route: 'GET calendar/patients/:patientId/prefactures',
  },
  'queue-cns-templates': {
    ...codesOperations['get-cns-codes-templates'],
    route: 'GET calendar/cns-templates',
  },
  'queue-cns-indexes': { ...codesOperations['get-cns-indexes'], route: 'GET calendar/cns/indexes' },
  'queue-cns-codes': {
    ...codesOperations['fetch-cns-codes-indexed-by-code-data'],
    route: 'GET calendar/cns/codes-indexed-by-code',
    needs: 'user',
  },
  'is-invoice-payment-in-modal': operation('GET settings/is-invoice-payment-in-modal', {
    needs: 'user',
    reads: 'settings',
    run: (_, { db }) => billingSettings(db).paymentInModal,
  }),
  'has-non-cns-insurance-surcharge': operation('GET settings/non-cns-insurance-surcharge', {
    needs: 'user',
    reads: 'settings',
    run: (_, { db }) => billingSettings(db).nonCnsInsuranceSurcharge,
  }),
} as const;
