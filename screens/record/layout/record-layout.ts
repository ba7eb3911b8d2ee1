import type { UseQueryResult } from '@tanstack/react-query';
import { use, useRef } from 'react';
import { changesOf } from '#shared/changes.ts';
import { isDietitianDoctor } from '#shared/doctors/specialities.ts';
import type { PatientHeaderDisplay } from '#shared/records/header-display.ts';
import type { HistoryActionDisplayConfig } from '#shared/records/layout/action-display.ts';
import type { PatientLayout } from '#shared/records/layout/layout.ts';
import { classicTemplate } from '#shared/records/layout/templates.ts';
import { notifyError } from '../../data/notifications.ts';
import {
  type AnswerOf,
  fetchAnswer,
  queryClient,
  useAction,
  useAnswer,
  WindowDoctor,
} from '../../data/operations.ts';

type StoredSettings = AnswerOf<'get-patient-page-settings'>;
export type RecordSettings = StoredSettings & { layout: PatientLayout };

/** The layout and the other settings of the record page. Without a readable layout, the classic one applies. */
export const useRecordSettings = () =>
  useAnswer('get-patient-page-settings', {}, { select: withLayout }) as UseQueryResult<RecordSettings>;

/** Reads them ahead of the page, which then reports a failure. */
export const readSettingsAhead = (_patientId: number, doctor: string | undefined) =>
  void fetchAnswer('get-patient-page-settings', {}, doctor).catch(() => {});

const withLayout = (stored: StoredSettings): RecordSettings => ({
  ...stored,
  layout: stored.layout ?? classicTemplate.layout,
});

const useSettingsKey = () => ['get-patient-page-settings', {}, use(WindowDoctor) ?? null];

/** `show` redraws the page in a layout without storing it. If `save` fails, the stored layout comes back. */
export function useLayoutChange() {
  const queryKey = useSettingsKey();
  const start = useRef<PatientLayout | undefined>(undefined);
  const action = useAction('set-patient-layout', {
    onError: (error) => {
      notifyError(error);
      void queryClient.invalidateQueries({ queryKey });
    },
  });
  return {
    show(layout: PatientLayout): void {
      queryClient.setQueryData<StoredSettings>(queryKey, (stored) => {
        start.current ??= stored && withLayout(stored).layout;
        return stored && { ...stored, layout };
      });
    },
    save(layout: PatientLayout): void {
      const { changes, base } = changesOf({ value: start.current }, { value: layout });
      start.current = undefined;
      if (changes.value) action.mutate({ value: changes.value as PatientLayout, base });
    },
  };
}

/** How the forms open. A change shows at once; if it can't be saved, the stored choice comes back. */
export function useActionDisplay() {
  const queryKey = useSettingsKey();
  const config: HistoryActionDisplayConfig = useRecordSettings().data?.historyActionDisplay ?? {};
  const action = useAction('set-patient-history-action-display', {
    onError: (error) => {
      notifyError(error);
      void queryClient.invalidateQueries({ queryKey });
    },
  });
  const save = (value: HistoryActionDisplayConfig) => {
    queryClient.setQueryData<StoredSettings>(
      queryKey,
      (stored) => stored && { ...stored, historyActionDisplay: value },
    );
    const { changes, base } = changesOf({ value: config }, { value });
    if (changes.value) action.mutate({ value: changes.value as HistoryActionDisplayConfig, base });
  };
  return [config, save] as const;
}

/** Undefined until the doctor is known. */
export function useIsDietitian(): boolean | undefined {
  const doctor = useAnswer('get-doctor', {}).data;
  return doctor === undefined ? undefined : doctor !== null && isDietitianDoctor(doctor);
}

/** The header switches as they are stored, with a change shown while it is being saved. */
export function useEditedHeaderDisplay(stored: PatientHeaderDisplay) {
  const queryKey = useSettingsKey();
  const save = useAction('set-patient-header-display', {
    onSuccess: (headerDisplay) =>
      queryClient.setQueryData<StoredSettings>(queryKey, (before) => before && { ...before, headerDisplay }),
  });
  const display: PatientHeaderDisplay = save.isPending ? { ...stored, ...save.variables.value } : stored;
  return [display, (value: Partial<PatientHeaderDisplay>) => save.mutate({ value })] as const;
}
