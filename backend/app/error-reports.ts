import { announce } from '../core/events.ts';
import { flag } from '../core/fields.ts';
import { isSendReports, setSendReports } from '../core/installation.ts';
import { operation } from '../core/operation.ts';
import { hasErrorService } from '../core/reports.ts';

/** Whether a doctor lets the maker know of faults: his own choice, kept where his data are. */
export const errorReportsOperations = {
  /** Nothing where there is nobody to report to. */
  'get-error-reports': operation('GET settings/error-reports', {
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
};
