import { useMemo } from 'react';
import { fetchAnswer, useAnswer } from '../../data/operations.ts';

/** The doctor's own history of a patient. `data.failed` names the members that couldn't be read. */
export const useOwnHistory = (patientId: number) => useAnswer('get-patient-aggregate-history', { patientId });

/** Each colleague's history with its origin. `data.failed` names the colleagues who couldn't be asked. */
export const useColleaguesHistory = (patientId: number) => useAnswer('get-colleagues-history', { patientId });

/** Reads both ahead of the page, which then reports a failure. */
export function readHistoryAhead(patientId: number, doctor: string | undefined): void {
  fetchAnswer('get-patient-aggregate-history', { patientId }, doctor).catch(() => {});
  fetchAnswer('get-colleagues-history', { patientId }, doctor).catch(() => {});
}

export function useColleagueInvoices(patientId: number) {
  const colleagues = useColleaguesHistory(patientId).data?.colleagues;
  return useMemo(
    () =>
      (colleagues ?? []).flatMap(({ invoices, doctorCode, doctorName }) =>
        invoices.map((row) => ({ ...row, doctorCode, doctorDisplayName: doctorName })),
      ),
    [colleagues],
  );
}
