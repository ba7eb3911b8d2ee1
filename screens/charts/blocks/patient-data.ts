/*
 * Reads what the chart blocks need to know of a patient: birth date, sex and the measures from
 * visits. Both hooks reduce the loading state of their queries to a few flags and a `retry`.
 */
import { useMemo } from 'react';
import { buildHealthMeasureSeries } from '#shared/charts/measure-series.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { useAnswer } from '../../data/operations.ts';
import { useColleaguesHistory, useOwnHistory } from '../../record/store/history.ts';

/**
 * `sex` accepts "m", "Male", "f" or "FEMALE" in any case, and anything else becomes null.
 * `hasFailed` is true only if the first load failed, not when a later refresh does.
 */
export function usePatientFacts(patientId: number) {
  const { data: card, isPending, isLoadingError, refetch } = useAnswer('get-patient', { id: patientId });
  const { birth_date = null, sex = '' } = card ? shownIdentity(card) : {};
  return {
    isPending,
    hasFailed: isLoadingError,
    retry: refetch,
    birthDate: birth_date?.slice(0, 10) ?? null,
    sex: /^m(ale)?$/i.test(sex) ? 'male' : /^f(emale)?$/i.test(sex) ? 'female' : null,
  };
}

/** The measures of the doctor's and the colleagues' visits. `rows` is undefined while they load. */
export function useMeasures(patientId: number, birthDate: string | null) {
  const own = useOwnHistory(patientId);
  const others = useColleaguesHistory(patientId);
  const colleagues = others.data?.colleagues;
  // Waits only for the doctor's own visits. The colleagues' measures join when their answer
  // arrives.
  const rows = useMemo(
    () => own.data && buildHealthMeasureSeries([own.data, ...(colleagues ?? [])], birthDate),
    [own.data, colleagues, birthDate],
  );
  // True if a part whose name begins with 'consultation' could not be read. Other failed parts
  // don't matter for the measures.
  const lacksVisits = ({ failed }: { failed: readonly string[] }) =>
    failed.some((member) => member.startsWith('consultation'));
  return {
    rows,
    hasFailed: own.isError || (!!own.data && lacksVisits(own.data)),
    /** The latest measure may be a colleague's, so the chart must say that it can't tell. */
    lacksColleagues: others.isError || !!others.data?.failed.length || !!colleagues?.some(lacksVisits),
    retry: () => Promise.all([own.refetch(), others.refetch()]),
  };
}
