import { filled, flag, shortText, text } from '../core/calls/fields.ts';
import { FailedRequest, reportError } from '../core/calls/reports.ts';
import { isSendReports, setSendReports } from '../core/data/installation.ts';
import { announce } from '../core/events.ts';
import { operation } from '../core/operation.ts';
import { fetchAlertMessage } from './alerts.ts';
import { hasErrorService, sendErrorReport } from './send-report.ts';

/** Receives a workstation's error. The doctor's consent is stored here, so the server decides whether to report it. */
const reportErrorOfWorkstation = operation('POST report-error', {
  // A fault can happen before anybody has signed in.
  needs: 'token',
  refusals: { service_refused: [400, { message: 'Bad Request' }] },
  input: {
    type: text(''),
    message: text(''),
    stack: text(''),
    errorCode: shortText.optional(),
    url: shortText.optional(),
    /** The fault concerns no doctor in particular, so it needs the consent of all. */
    isGeneral: flag.optional(),
  },
  run: async ({ type, message, stack, errorCode, url = '', isGeneral }, { doctor }) => {
    const error = errorCode ? new FailedRequest(message, { errorCode, url }) : new Error(message);
    const sent = await sendErrorReport(Object.assign(error, { stack }), type, isGeneral ? null : doctor);
    return sent ? { message: 'Error report processed successfully' } : undefined;
  },
});

/** Error reports, and each doctor's consent to them. */
export const reportOperations = {
  /** Null if no error service is configured. */
  'get-error-reports': operation('GET settings/error-reports', {
    needs: 'user',
    reads: 'settings',
    run: (_, { doctor }) => (hasErrorService() ? isSendReports(doctor) : null),
  }),
  'save-error-reports': operation('PUT settings/error-reports', {
    needs: 'settings.access',
    input: { value: flag },
    run: ({ value }, { doctor }) => {
      setSendReports(value, doctor);
      announce('settings', doctor, { key: 'error-reports' });
    },
  }),
  'report-error-of-workstation': reportErrorOfWorkstation,
  'get-alert-message': operation('desktop', { needs: 'start-page', run: () => fetchAlertMessage() }),
  'report-error': operation('desktop', {
    needs: 'nothing',
    input: { type: filled, message: text(), stack: text('') },
    run: (fault, { doctorIfAny }) => {
      reportError(Object.assign(new Error(fault.message), { stack: fault.stack }), fault.type, doctorIfAny);
    },
  }),
};
