import { oneOf, rowId } from '../../core/calls/fields.ts';
import { healthNetOperation } from '../healthnet-operation.ts';
import { printedMemo } from './on-demand.ts';

const reads = ['healthnet', 'invoices', 'patients', 'doctors', 'settings', 'documentTemplates'] as const;

/** Complete pages, to be shown, printed or made into a PDF. */
export const printOperations = {
  /** The memo, a reminder, or the request to the court. */
  'get-printed-healthnet-memo': healthNetOperation('memo-printed', {
    reads,
    input: { id: rowId, paper: oneOf('memo', 'rappel1', 'rappel2', 'tribunal').default('memo') },
    run: ({ id, paper }, { db }) => printedMemo(db, id, paper),
  }),
  /** The title of coverage, or the letter of refusal. */
  'get-printed-healthnet-decision': healthNetOperation('decision-printed', {
    reads,
    input: { id: rowId },
    run: async ({ id }, { db }) => (await import('./course.ts')).printedDecision(db, id),
  }),
  /** A dietetic report as it was saved last. */
  'get-printed-healthnet-report': healthNetOperation('report-printed', {
    reads,
    input: { id: rowId, kind: oneOf('rap1', 'rap2') },
    run: async ({ id, kind }, { db }) => (await import('./course.ts')).printedReport(db, id, kind),
  }),
};
