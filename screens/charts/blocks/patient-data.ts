import { useMemo } from 'react';
import { buildHealthMeasureSeries } from '#shared/charts/measure-series.ts';
import { shownIdentity } from '#shared/patients/card.ts';
import { useAnswer } from '../../data/operations.ts';
import { useColleaguesHistory, useOwnHistory } from '../../record/store/history.ts';

export function usePatientFacts(patientId: number) {
  const { data: card, isPending } = useAnswer('get-patient', { id: patientId });
  const { birth_date = null, sex = '' } = card ? shownIdentity(card) : {};
  return {
    isPending,
    birthDate: birth_date?.slice(0, 10) ?? null,
    sex: /^m(ale)?$/i.test(sex) ? 'male' : /^f(emale)?$/i.test(sex) ? 'female' : null,
  };
}

/** The measures of the doctor's and the colleagues' visits. `rows` is undefined while they load. */
export function useMeasures(patientId: number, birthDate: string | null) {
  const own = useOwnHistory(patientId);
  const colleagues = useColleaguesHistory(patientId).data?.colleagues;
  const rows = useMemo(
    () => own.data && buildHealthMeasureSeries([own.data, ...(colleagues ?? [])], birthDate),
    [own.data, colleagues, birthDate],
  );
  const hasFailed = own.isError || own.data?.failed.some((member) => member.startsWith('consultation'));
  return { rows, hasFailed, retry: own.refetch };
}
