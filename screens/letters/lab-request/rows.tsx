/*
 * Turns the stored analyses into history rows, one for each request, with their ticks and actions.
 * The dialogs are imported only when someone edits or prints.
 */
import { groupLabRequests, type LabRequest } from '#shared/letters/lab-requests.ts';
import { useAnswer, useRequest } from '../../data/operations.ts';
import { useIssuerContext } from '../../documents/issuer-context.ts';
import { marksOf, ticksOf } from '../../prescriptions/history/row-parts.tsx';
import type { HistoryItem, HistoryRows } from '../../record/history/history-kind.ts';
import { LAB_REQUESTS } from '../categories.ts';

export const labRequestRows: HistoryRows<LabRequest> = {
  entries: ({ analysesList }, { t }) =>
    groupLabRequests(analysesList).map((request) => ({
      key: `analyses-${request.id}`,
      date: request.created_at,
      categories: [LAB_REQUESTS],
      title: t('historyColumn.analyses', 'Analyses'),
      marks: marksOf(request, t),
      lines: () =>
        request.tests.map(({ desc }) => ({ text: desc || t('prescriptionRow.unnamed', 'Sans nom') })),
      document: { kind: 'analyses', id: request.id },
      record: request,
    })),
  Tick: ticksOf(usePickableTests),
  useActions(item, { openDialog }) {
    const { record: stored } = item;
    const request = useRequest();
    // Hooks may run only while rendering, so the reader is made here and called later by print.
    const readContext = useIssuerContext(item, stored.patient_id);
    return {
      async edit() {
        const { EditLabRequestDialog } = await import('./dialogs.tsx');
        openDialog((close) => <EditLabRequestDialog stored={stored} onClose={close} />);
      },
      async print() {
        // Context and dialog load side by side, and the dialog opens only once both are there.
        const [context, { StoredLabRequestDialog }] = await Promise.all([
          readContext(),
          import('./dialogs.tsx'),
        ]);
        openDialog((close) => <StoredLabRequestDialog {...{ stored, context }} onClose={close} />);
      },
      delete: () => request('delete-analyses-list', { id: stored.id }),
    };
  },
};

/** A colleague's id would name another analysis here, so the test is found by its code. */
function usePickableTests({ record: { tests }, origin }: HistoryItem<LabRequest>) {
  // The official list is asked for only if the item has an origin; other items keep their tests as
  // they are.
  const official = useAnswer('get-cns-codes-official-analyses', {}, { enabled: !!origin }).data;
  if (!origin) return tests.map((analysis) => ({ analysis }));
  // Until the list is there nothing is offered, so no foreign id gets through.
  if (!official) return [];
  // If the list has code A under id 12, a test with code A and id 40 gets 12. A code that isn't in
  // the list gives null.
  return tests.map((test) => ({
    analysis: { ...test, cnsCodeId: official.find(({ code }) => code === test.code)?.id ?? null },
  }));
}
