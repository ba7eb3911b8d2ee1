import type { UseQueryResult } from '@tanstack/react-query';
import { use, useCallback } from 'react';
import type { PatientLayout } from '#shared/records/layout/layout.ts';
import { classicTemplate } from '#shared/records/layout/templates.ts';
import { notifyError } from '../../data/notifications.ts';
import { type AnswerOf, makeRequest, queryClient, useAnswer, WindowDoctor } from '../../data/operations.ts';

type StoredSettings = AnswerOf<'get-patient-page-settings'>;
export type RecordSettings = StoredSettings & { layout: PatientLayout };

/** The layout and the other settings of the record page. Without a readable layout, the classic one applies. */
export const useRecordSettings = () =>
  useAnswer('get-patient-page-settings', {}, { select: withLayout }) as UseQueryResult<RecordSettings>;

const withLayout = (stored: StoredSettings): RecordSettings => ({
  ...stored,
  layout: stored.layout ?? classicTemplate.layout,
});

/**
 * Returns a function that shows a layout at once and stores it. If that fails, the user is notified and the stored
 * layout comes back.
 */
export function useSaveLayout(): (layout: PatientLayout) => void {
  const doctor = use(WindowDoctor);
  return useCallback(
    (layout) => {
      const queryKey = ['get-patient-page-settings', {}, doctor ?? null];
      queryClient.setQueryData<StoredSettings>(queryKey, (stored) => stored && { ...stored, layout });
      makeRequest('set-patient-layout', { value: layout }, doctor).catch((error) => {
        notifyError(error);
        void queryClient.invalidateQueries({ queryKey });
      });
    },
    [doctor],
  );
}
