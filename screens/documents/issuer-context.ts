import { useRequest } from '../data/operations.ts';
import { recordDocumentOf } from '../record/history/history-items.ts';
import type { HistoryItem } from '../record/history/history-kind.ts';

/** Reads what a stored document is printed with: its author's name, and the patient as that database has him. */
export function useIssuerContext(item: HistoryItem, patientId: number) {
  const request = useRequest();
  const document = recordDocumentOf(item);
  return () =>
    item.origin
      ? request('get-document-context-for-doctor', {
          doctorCode: item.origin.doctorCode,
          patientId,
          document,
        })
      : request('get-document-context', { patientId, document });
}
