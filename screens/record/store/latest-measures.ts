/*
 * Lists the histories of the colleagues, the doctor's own and the visit still in the fields,
 * builds one series from them and takes the latest `tai` and `poi`. A history that isn't read yet
 * is left out, so the result fills in as the answers arrive. The visit counts while it is typed,
 * before any save.
 */
import { useMemo } from 'react';
import { buildHealthMeasureSeries, latestMeasuresIn } from '#shared/charts/measure-series.ts';
import type { LatestMeasures } from '#shared/records/measures.ts';
import { useSlice } from '../../data/observable.ts';
import { useColleaguesHistory, useOwnHistory } from './history.ts';
import { useRecordData, useRecordStore } from './record.ts';

/** From the doctor's and the colleagues' visits, and the one that is being written. */
export function useLatestMeasures(patientId: number): LatestMeasures {
  const { visit } = useRecordStore(patientId);
  const types = useRecordData(patientId).data?.consultationDataTypes;
  // Until the types are read the id is 0, under which the store keeps no text, so the written
  // visit adds an empty one.
  const typeId = types?.find((type) => type.is_health_parameters)?.id ?? 0;
  const text = useSlice(visit, ({ texts }) => texts[typeId] ?? '');
  const measuredAt = visit.measuredAt(typeId);
  const own = useOwnHistory(patientId).data;
  const colleagues = useColleaguesHistory(patientId).data?.colleagues;
  const { tai, poi } = useMemo(() => {
    const written = { created_at: measuredAt, data: JSON.stringify({ [typeId]: text }) };
    const histories = [...(colleagues ?? []), ...(own ? [own] : [])];
    const present = { consultations: [written], consultationDataTypes: types ?? [] };
    return latestMeasuresIn(buildHealthMeasureSeries([...histories, present], null));
  }, [own, colleagues, types, typeId, text, measuredAt]);
  // Another measure that is typed leaves them as they are.
  return useMemo(() => ({ tai, poi }), [tai?.value, tai?.day, poi?.value, poi?.day]);
}
