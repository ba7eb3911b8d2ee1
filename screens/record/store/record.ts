import { type UseQueryResult, useQuery } from '@tanstack/react-query';
import { use } from 'react';
import type { PatientAggregateFixedData } from '#shared/records/aggregate.ts';
import { type Consultation, parseConsultationData } from '#shared/records/consultations.ts';
import { measurementsText, parseMeasurements } from '#shared/records/measures.ts';
import { queryClient, WindowDoctor } from '../../data/operations.ts';
import { useRecordSettings } from '../layout/record-layout.ts';
import { consultationTypeOf } from '../page/item-types.ts';
import { type RecordStore, recordStoreOf } from './record-store.ts';

/** The store of the fields. Read it with `useSlice`. */
export const useRecordStore = (patientId: number): RecordStore => recordStoreOf(use(WindowDoctor), patientId);

/** The page needn't read again what was read on the way to it. */
const ON_THE_WAY_MS = 500;

const bundleOf = (store: RecordStore) => ({
  queryKey: ['get-patient-aggregate-fixed-data', { patientId: store.patientId }, store.doctor ?? null],
  queryFn: () => store.load(),
});

/** Reads it ahead of the page, which then reports a failure. */
export const readRecordAhead = (patientId: number, doctor: string | undefined) =>
  void queryClient
    .fetchQuery({ ...bundleOf(recordStoreOf(doctor, patientId)), staleTime: 0 })
    .catch(() => {});

/**
 * The types, chronic lists and other fixed data of a record. Texts are read from the store instead: those in this
 * answer lag behind the typing. Only the page passes `isOpening`, to pick up drafts from other workstations.
 */
export function useRecordData(
  patientId: number,
  isOpening = false,
): UseQueryResult<PatientAggregateFixedData> {
  return useQuery({
    ...bundleOf(useRecordStore(patientId)),
    refetchOnMount: ({ state }) =>
      isOpening && (state.isInvalidated || Date.now() - state.dataUpdatedAt > ON_THE_WAY_MS) && 'always',
  });
}

export const useBmiFormula = (): string | null => useRecordSettings().data?.bmiFormula ?? null;

/** Returns `restoreConsultationFromHistory`. It fills empty fields and missing measures, and never replaces a text. */
export function useRestoreConsultation(
  patientId: number,
): (consultation: Pick<Consultation, 'data'>) => void {
  const { visit } = useRecordStore(patientId);
  const types = useRecordData(patientId).data?.consultationDataTypes ?? [];
  const bmiFormula = useBmiFormula();
  const items = useRecordSettings().data?.layout.columns.flatMap((column) => column.items) ?? [];
  // A text without a field on the page would be saved unseen with today's visit.
  const shownTypes = items.flatMap(
    (item) => (item.component === 'consultationData' && consultationTypeOf(item, types)) || [],
  );
  return (consultation) => {
    const past = parseConsultationData(consultation.data);
    for (const { id, is_health_parameters } of shownTypes) {
      const [present = '', text] = [visit.state.texts[id], past[id]];
      if (!text) continue;
      if (is_health_parameters) {
        const values = { ...parseMeasurements(text), ...parseMeasurements(present) };
        visit.setTexts({ [id]: measurementsText(values, bmiFormula) });
      } else if (!present.trim()) visit.setTexts({ [id]: text });
    }
  };
}
